#pragma once

#include <QString>

// What the types of accounts are called in stored accounts.
inline const QString KTACAccountTypeIdentifierFTP = QStringLiteral("FTP");
inline const QString KTACAccountTypeIdentifierSFTP = QStringLiteral("SFTP");
/// Read as WebDAV.
inline const QString KTACAccountTypeIdentifieriDisk = QStringLiteral("iDisk");
inline const QString KTACAccountTypeIdentifierWebDAV = QStringLiteral("WebDAV");
inline const QString KTACAccountTypeIdentifierDropbox = QStringLiteral("Dropbox");
inline const QString KTACAccountTypeIdentifierEvernote = QStringLiteral("Evernote");
inline const QString KTACAccountTypeIdentifierGoogleDrive = QStringLiteral("Google Drive");
/// Read as OneDrive.
inline const QString KTACAccountTypeIdentifierSkyDrive = QStringLiteral("SkyDrive");
inline const QString KTACAccountTypeIdentifierOneDrive = QStringLiteral("OneDrive");
inline const QString KTACAccountTypeIdentifierSharePoint = QStringLiteral("SharePoint");
inline const QString KTACAccountTypeIdentifierBox = QStringLiteral("Box");
inline const QString KTACAccountTypeIdentifierLocal = QStringLiteral("Local");
inline const QString KTACAccountTypeIdentifierUbiquitous = QStringLiteral("Ubiquitous");
inline const QString KTACAccountTypeIdentifierPhotos = QStringLiteral("Photos");
inline const QString KTACAccountTypeIdentifierSecurityScopedURL = QStringLiteral("Files");
inline const QString KTACAccountTypeIdentifierWatchConnectivity = QStringLiteral("WatchConnectivity");
