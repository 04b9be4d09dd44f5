#pragma once

#include <QString>

// What the types of accounts are called in stored accounts.
inline const QString KTACAccountTypeIdentifierWebDAV = QStringLiteral("WebDAV");
inline const QString KTACAccountTypeIdentifierDropbox = QStringLiteral("Dropbox");
inline const QString KTACAccountTypeIdentifierGoogleDrive = QStringLiteral("Google Drive");
inline const QString KTACAccountTypeIdentifierOneDrive = QStringLiteral("OneDrive");
inline const QString KTACAccountTypeIdentifierSharePoint = QStringLiteral("SharePoint");
inline const QString KTACAccountTypeIdentifierBox = QStringLiteral("Box");
