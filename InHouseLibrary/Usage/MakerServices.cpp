#include "InHouseLibrary/Usage/MakerServices.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/ApplicationExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"
#include "Platform/Kernel/Format.h"

Url KT_servicesURLWithPath(const QString &path, const QString &query) {
    QString base = KTLibrarySettings::sharedSettings().objectForKey(u"ServicesURL"_qs).toString();
    while (base.endsWith(u'/'))
        base.chop(1);
    const Url url = Url::fromString(base + path);
    if (!isSafeServer(url))
        return {};
    return query.isNull() ? url : KT_URLReplacingQuery(url, query);
}

void KT_addWebClipToHomeScreenWithTitle(const QString &title, const Url &url, quint64 iconId) {
    const QString application =
        KTLibrarySettings::sharedSettings().objectForKey(u"AppInternalID"_qs).toString();
    const Url page = KT_servicesURLWithPath(u"/ip/WebClipCreator.php"_qs,
        format("app=%@&r=%@&l=%@&p=%ld", application,
            KT_stringBySanitizingURLQueryValue(KT_stringBySanitizingURLPath(url.path())),
            KT_stringBySanitizingURLQueryValue(title), iconId));
    if (page)
        KT_openURL(page);
}

QByteArray KT_dataWithContentsOfURLShortTimeout(const Url &url) {
    HttpRequest request{url};
    request.cachePolicy = HttpRequest::CachePolicy::ReloadIgnoringLocal;
    request.timeoutSeconds = 10;
    request.isSafeOnly = true;
    const auto download = make<KTNSURLDownload>(request);
    download->setShowNetworkActivity(false);
    return download->getSynchronousData();
}
