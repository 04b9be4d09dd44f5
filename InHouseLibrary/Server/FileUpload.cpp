/*
 * Writes an upload's bytes one after the other into a temporary file, and looks after disk space
 * and progress on the way. init must come first, since write and the destructor use its progress
 * object; then come open, the writes and close. The destructor removes what is still at the path,
 * so a finished file has to be moved away before.
 */
#include "InHouseLibrary/Server/FileUpload.h"

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Files/DiskRoom.h"
#include "Platform/Files/FileManager.h"

void FileUpload::init(const Url &remoteUrl, quint64 total) {
    m_total = total;
    m_progress = KTNSProgress::downloadingURLProgress(remoteUrl);
    m_progress->setDisplaysNetworkActivity(true);
    m_progress->setMaxProgress(float(std::max<quint64>(total, 1)));
}

FileUpload::~FileUpload() {
    m_file.close();
    if (!m_path.isNull())
        FileManager::defaultManager().removeItem(m_path);
    m_progress->progressFinished();
}

bool FileUpload::hasRoom(Error *error) const {
    // What is still to come: 70 for a total of 100 with 30 written, and 0 for an unknown total,
    // where a plain difference would wrap.
    return leavesRoomForRecordings(m_path, std::max(m_total, m_size) - m_size) ||
           fail(error, Error::cocoa(CocoaError::FileWriteOutOfSpace, m_path));
}

bool FileUpload::open(const QString &path, Error *error) {
    // Set before anything can fail, so that the destructor removes the file even then.
    m_path = path;
    if (path.isNull())
        return fail(error, Error::cocoa(CocoaError::FileWriteUnknown));
    return hasRoom(error) && m_file.open(path, DiskFile::Mode::Writing, error);
}

bool FileUpload::write(QByteArrayView bytes, Error *error) {
    constexpr quint64 bytesBetweenLooks = 16 << 20;
    if (m_size >= m_checkedSize + bytesBetweenLooks) {
        m_checkedSize = m_size;
        if (!hasRoom(error))
            return false;
    }
    if (!m_file.writeAt(m_size, bytes, error))
        return false;
    m_size += quint64(bytes.size());
    m_progress->setCurrentProgress(float(m_size));
    return true;
}

QString FileUpload::close(Error *error) {
    const bool isSafe = m_file.sync(error);
    m_file.close();
    const QVariant size = FileManager::defaultManager().attributesOfItem(m_path).value(FileAttribute::size);
    // The size on the disk must match what write has counted, or the path isn't given out.
    if (isSafe && size.isValid() && size.toULongLong() == m_size)
        return m_path;
    if (isSafe)
        fail(error, Error::cocoa(CocoaError::FileWriteUnknown, m_path));
    return {};
}
