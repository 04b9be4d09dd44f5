#pragma once

#include "InHouseLibrary/Accounts/KTACAccountType.h"

/// The types of storage that needs no server: the application's files, folders, the photo library, the cloud
/// container and the watch.
QList<KTACAccountType::Pointer> localAccountTypes();
