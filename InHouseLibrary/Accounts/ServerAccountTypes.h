#pragma once

#include "InHouseLibrary/Accounts/KTACAccountType.h"

// The options of accounts on servers.
inline const QString KTACAccountTypeFTPKeyPassiveMode = QStringLiteral("FTPPassiveMode");
inline const QString KTACAccountTypeFTPKeyFileNameEncoding = QStringLiteral("FileNameEncoding");
inline const QString KTACAccountTypeFTPUnicodeNormalizationKey = QStringLiteral("UnicodeNormalization");
inline const QString KTACAccountTypeWebDAVKeyFileNameEncoding = KTACAccountTypeFTPKeyFileNameEncoding;
inline const QString KTACAccountTypeWebDAVUnicodeNormalizationKey = KTACAccountTypeFTPUnicodeNormalizationKey;
/// The server's key; another one is refused.
inline const QString KTACAccountTypeSFTPFingerprintKey = QStringLiteral("KTACAccountTypeSFTPFingerprintKey");

/// FTP, SFTP and WebDAV: the user names a server, and enters a password.
QList<KTACAccountType::Pointer> serverAccountTypes();
