/*
 * Builds store links from the library settings, read anew at each call. Most of them pass through
 * linkWith(), which turns a missing store into a null link, so callers can test the result instead
 * of the settings. An app is addressed by its ID if there is one, otherwise by its name.
 */
#include "InHouseLibrary/Usage/StoreLinks.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Kernel/Format.h"

#include <QLocale>

namespace {
QString setting(const QString &key) {
    return KTLibrarySettings::sharedSettings().objectForKey(key).toString();
}

/// Null without a store.
Url linkWith(const QString &rest) {
    const QString base = KT_baseAppStoreURLString();
    return base.isEmpty() ? Url() : Url::fromString(base + rest);
}
} // namespace

QString KT_baseAppStoreURLString() {
    const QString base = setting(u"StoreURL"_s);
    // An empty base stays empty, because a lone "/" would no longer mean that there is no store.
    return base.isEmpty() || base.endsWith(u'/') ? base : base + u'/';
}

// Begins with "&", so it can only follow a query that has already been started, such as "?mt=8". A
// built-in token replaces a missing "PHGID".
QString KT_affiliateQuerry() {
    const QString token = setting(u"PHGID"_s);
    return format("&uo=4&at=%@&ct=app-%@", token.isEmpty() ? u"47q81Z"_s : token,
        KT_stringBySanitizingURLQueryValue(setting(u"AppInternalID"_s)));
}

Url KT_appStoreURLForAppID(const QString &appID, bool withAffiliation) {
    // With ID 123 and no affiliation the rest is "app/id123?mt=8".
    return linkWith(format("app/id%@?mt=8%@", appID, withAffiliation ? KT_affiliateQuerry() : QString()));
}

Url KT_affiliateURLForAppID(const QString &appID) {
    return KT_appStoreURLForAppID(appID, true);
}

Url KT_appStoreURLWithAffiliate(bool withAffiliate) {
    if (const QString appID = setting(u"AppiTunesID"_s); !appID.isEmpty())
        return KT_appStoreURLForAppID(appID, withAffiliate);
    // A link by name carries no affiliate part, whatever was asked for.
    const QString name = setting(u"AppiTunesName"_s);
    return name.isEmpty() ? Url() : linkWith(name);
}

Url KT_appStoreReviewURL() {
    const QString appID = setting(u"AppiTunesID"_s);
    // Only an ID can lead straight to writing a review; with just a name, the program's ordinary
    // page has to do.
    return appID.isEmpty() ? KT_appStoreURLWithAffiliate(false)
                           : linkWith(format("app/appName/id%@?mt=8&action=write-review", appID));
}

Url KT_appStoreUpdateURL() {
    return KT_appStoreURLWithAffiliate(false);
}

Url KT_appStoreCompanyURL() {
    const QString companyID = setting(u"iTunesCompanyID"_s);
    return companyID.isEmpty() ? Url()
                               : linkWith(format("/artist/id%@?mt=8%@", companyID, KT_affiliateQuerry()));
}

// Goes by the region of the default locale, not by where the device is. The list is wider than the
// EU: CH, UA and GB are in it.
bool KT_isLocaleCountryInEU() {
    static const QStringList countries =
        u"AL AT BY BE BG HR CY CZ DK EE FI FR DE GR HU IS IE IT LV LT LU MK MT MD NL "
        "NO PL PT RO SK SI ES SE CH UA GB"_s.split(u' ');
    return countries.contains(QLocale::territoryToCode(QLocale().territory()));
}
