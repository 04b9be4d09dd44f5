#pragma once

#include "Platform/Kernel/Date.h"

#include <QString>

#include <optional>

/// What proves the right to use an account: a password, or a service's tokens. Null texts are absent.
///
/// All of it fits into one text, which is kept among the user's secrets and stands in the account's service
/// URL as the password.
struct KTACAccountCredential {
    QString password, token, refreshToken;
    std::optional<Date> expirationDate;
    /// What a service wants to know beside the tokens, as an address.
    QString stringURL;
    QString version;
    /// Tells under which client key the tokens were obtained.
    QString clientId;

    /// A text that isn't packed is a password.
    static KTACAccountCredential credentialWithString(const QString &string);
    /// A text that isn't packed only changes the password.
    void setValuesUsingString(const QString &string);
    /// The password alone when there is nothing else, but for an expiration date, which is lost then. Null
    /// when there is nothing.
    QString stringForValues() const;
    /// Whether it has a password or a token.
    bool isValid() const { return !password.isEmpty() || !token.isEmpty(); }
    bool operator==(const KTACAccountCredential &) const = default;
};

// The names in the packed text.
inline const QString KTACAccountCredentialVersionIdentifierKey = u"ktacaccount"_s;
inline const QString KTACAccountCredentialPasswordKey = u"p"_s;
inline const QString KTACAccountCredentialTokenKey = u"t"_s;
inline const QString KTACAccountCredentialRefreshTokenKey = u"r"_s;
inline const QString KTACAccountCredentialExpirationDateKey = u"e"_s;
inline const QString KTACAccountCredentialURLKey = u"u"_s;
inline const QString KTACAccountCredentialVersionKey = u"v"_s;
inline const QString KTACAccountCredentialClientIdKey = u"c"_s;
