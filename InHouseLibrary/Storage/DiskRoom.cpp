#include "InHouseLibrary/Storage/DiskRoom.h"

#include "Platform/Files/FileManager.h"

bool leavesRoomForRecordings(const QString &path, quint64 bytes) {
    constexpr quint64 reserve = 500'000'000;
    const QVariant free =
        FileManager::defaultManager().attributesOfFileSystem(path).value(FileAttribute::systemFreeSize);
    return !free.isValid() || free.toULongLong() >= bytes + reserve;
}
