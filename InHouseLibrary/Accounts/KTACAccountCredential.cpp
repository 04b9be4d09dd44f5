/*
 * Packs a credential into one text and unpacks it again. What marks a packed text is the presence
 * of the version identifier key; a text without it is taken whole as the password. Null and empty
 * texts stay apart on both ways, as null means absent.
 */
#include "InHouseLibrary/Accounts/KTACAccountCredential.h"

#include "InHouseLibrary/Foundation/Values/DictionaryExtensions.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"

#include <QLocale>

namespace {
// A key that is there with nothing behind it gives an empty text; only a missing key gives null.
QString textOrNull(const QVariantMap &values, const QString &key) {
    const QString text = values.value(key).toString();
    return text.isEmpty() && values.contains(key) ? u""_s : text;
}
} // namespace

KTACAccountCredential KTACAccountCredential::credentialWithString(const QString &string) {
    KTACAccountCredential credential;
    credential.setValuesUsingString(string);
    return credential;
}

void KTACAccountCredential::setValuesUsingString(const QString &string) {
    const QVariantMap values = KT_parameterDictionary(string);
    // Returns early, so an existing token, refresh token or date outlives a new plain password.
    if (!values.contains(KTACAccountCredentialVersionIdentifierKey)) {
        password = string;
        return;
    }
    password = textOrNull(values, KTACAccountCredentialPasswordKey);
    token = textOrNull(values, KTACAccountCredentialTokenKey);
    refreshToken = textOrNull(values, KTACAccountCredentialRefreshTokenKey);
    expirationDate.reset();
    if (const QString date = textOrNull(values, KTACAccountCredentialExpirationDateKey); !date.isNull())
        expirationDate = Date::since1970(date.toDouble());
    stringURL = textOrNull(values, KTACAccountCredentialURLKey);
    version = textOrNull(values, KTACAccountCredentialVersionKey);
    clientId = textOrNull(values, KTACAccountCredentialClientIdKey);
}

QString KTACAccountCredential::stringForValues() const {
    // These tests are for null, not for empty: a password with an empty token is packed, too.
    if (token.isNull() && refreshToken.isNull() && stringURL.isNull() && version.isNull() &&
        clientId.isNull())
        return password;
    // Reading only asks whether this key is there, not for its value.
    QVariantMap values = {{KTACAccountCredentialVersionIdentifierKey, u"1"_s}};
    const auto add = [&](const QString &key, const QString &value) {
        if (!value.isNull())
            values.insert(key, value);
    };
    add(KTACAccountCredentialPasswordKey, password);
    add(KTACAccountCredentialTokenKey, token);
    add(KTACAccountCredentialRefreshTokenKey, refreshToken);
    if (expirationDate)
        add(KTACAccountCredentialExpirationDateKey,
            QString::number(expirationDate->secondsSince1970(), 'f', QLocale::FloatingPointShortest));
    add(KTACAccountCredentialURLKey, stringURL);
    add(KTACAccountCredentialVersionKey, version);
    add(KTACAccountCredentialClientIdKey, clientId);
    return KT_parameterString(values);
}
