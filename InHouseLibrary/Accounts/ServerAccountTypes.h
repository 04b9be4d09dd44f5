#pragma once

#include "InHouseLibrary/Accounts/KTACAccountType.h"

// The options of accounts on servers.
inline const QString KTACAccountTypeFTPKeyPassiveMode = u"FTPPassiveMode"_s;
inline const QString KTACAccountTypeFTPKeyFileNameEncoding = u"FileNameEncoding"_s;
inline const QString KTACAccountTypeFTPUnicodeNormalizationKey = u"UnicodeNormalization"_s;
inline const QString KTACAccountTypeWebDAVKeyFileNameEncoding = KTACAccountTypeFTPKeyFileNameEncoding;
inline const QString KTACAccountTypeWebDAVUnicodeNormalizationKey = KTACAccountTypeFTPUnicodeNormalizationKey;
/// The server's key; another one is refused.
inline const QString KTACAccountTypeSFTPFingerprintKey = u"KTACAccountTypeSFTPFingerprintKey"_s;

/// FTP, SFTP and WebDAV: the user names a server, and enters a password.
QList<KTACAccountType::Pointer> serverAccountTypes();
