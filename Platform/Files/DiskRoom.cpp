#include "Platform/Files/DiskRoom.h"

#include "Platform/Files/FileManager.h"

#include <QFileInfo>

bool leavesRoomForRecordings(const QString &path, quint64 bytes) {
    constexpr quint64 reserve = 500'000'000;
    const QVariant free =
        FileManager::defaultManager().attributesOfFileSystem(path).value(FileAttribute::systemFreeSize);
    return !free.isValid() || free.toULongLong() >= bytes + reserve;
}

GrowthLimit::GrowthLimit(const QString &path, qint64 mostBytes)
    : m_folder(QFileInfo(path).path())
    , m_mostBytes(mostBytes) {}

bool GrowthLimit::allows(qint64 size, Error *error) {
    if (m_mostBytes > 0 && size > m_mostBytes)
        return fail(error, Error::cocoa(CocoaError::FileReadTooLarge));
    if (m_mostBytes != Room || size < m_nextLook)
        return true;
    m_nextLook = size + lookEvery;
    return leavesRoomForRecordings(m_folder, 0) ||
           fail(error, Error::cocoa(CocoaError::FileWriteOutOfSpace, m_folder));
}
