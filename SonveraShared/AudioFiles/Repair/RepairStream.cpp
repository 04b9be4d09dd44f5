#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <algorithm>

static constexpr quint32 smallestWindow = 8192;

bool RepairStream::open(const QString &path, Error *error) {
    if (!m_file.open(path, DiskFile::Mode::Writing, error))
        return false;
    m_size = m_file.size();
    return m_size <= largestFile || fail(error, Error::cocoa(CocoaError::FileReadTooLarge, path));
}

qint64 RepairStream::read(quint64 offset, void *bytes, quint64 count) {
    if (offset >= m_size)
        return 0;
    count = std::min(count, m_size - offset);
    return m_file.readAt(offset, bytes, count) ? qint64(count) : -1;
}

bool RepairStream::write(quint64 offset, QByteArrayView bytes) {
    m_windowSize = 0;
    if (!m_file.writeAt(offset, bytes))
        return false;
    m_size = std::max(m_size, offset + quint64(bytes.size()));
    return true;
}

const quint8 *RepairStream::fill(quint64 offset, quint32 count) {
    if (m_window.size() < std::max(smallestWindow, count))
        m_window.resize(std::max(smallestWindow, count));
    m_windowStart = offset;
    m_windowSize = quint64(std::max(read(offset, m_window.data(), m_window.size()), qint64(0)));
    return m_windowSize >= count ? m_window.data() : nullptr;
}
