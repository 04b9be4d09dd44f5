#pragma once

#include <QString>

// What the types of accounts are called in stored accounts.
inline const QString KTACAccountTypeIdentifierFTP = u"FTP"_s;
inline const QString KTACAccountTypeIdentifierSFTP = u"SFTP"_s;
/// Read as WebDAV.
inline const QString KTACAccountTypeIdentifieriDisk = u"iDisk"_s;
inline const QString KTACAccountTypeIdentifierWebDAV = u"WebDAV"_s;
inline const QString KTACAccountTypeIdentifierDropbox = u"Dropbox"_s;
inline const QString KTACAccountTypeIdentifierEvernote = u"Evernote"_s;
inline const QString KTACAccountTypeIdentifierGoogleDrive = u"Google Drive"_s;
/// Read as OneDrive.
inline const QString KTACAccountTypeIdentifierSkyDrive = u"SkyDrive"_s;
inline const QString KTACAccountTypeIdentifierOneDrive = u"OneDrive"_s;
inline const QString KTACAccountTypeIdentifierSharePoint = u"SharePoint"_s;
inline const QString KTACAccountTypeIdentifierBox = u"Box"_s;
inline const QString KTACAccountTypeIdentifierLocal = u"Local"_s;
inline const QString KTACAccountTypeIdentifierUbiquitous = u"Ubiquitous"_s;
inline const QString KTACAccountTypeIdentifierPhotos = u"Photos"_s;
inline const QString KTACAccountTypeIdentifierSecurityScopedURL = u"Files"_s;
inline const QString KTACAccountTypeIdentifierWatchConnectivity = u"WatchConnectivity"_s;
