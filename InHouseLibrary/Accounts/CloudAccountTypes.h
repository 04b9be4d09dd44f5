#pragma once

#include "InHouseLibrary/Accounts/CloudAccountType.h"

/// Of KTACAccountTypeGoogleDrive: 1 when the user has signed in, but hasn't allowed access to files.
inline const QString KTACAccountTypeGoogleDriveErrorDomain = u"KTACAccountTypeGoogleDriveErrorDomain"_s;
/// What Dropbox answers to a sign-in that it refuses.
inline const QString KTACAccountLinkerDropboxErrorDomain = u"KTACAccountLinkerDropboxErrorDomain"_s;

/// Files that the program has made itself; the service's other scopes let it see all.
inline const QString GoogleDriveFileScope = u"https://www.googleapis.com/auth/drive.file"_s;

/// The types of storage at cloud services.
QList<KTACAccountType::Pointer> cloudAccountTypes();

/// At the program's start, once the clients are registered: gives the types what the library's settings know
/// of the program's registration at the services, and lets the stores find the accounts.
void startCloudAccounts();
