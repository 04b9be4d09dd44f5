#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <algorithm>

static constexpr quint32 smallestWindow = 8192;

bool RepairStream::open(const QString &path, Error *error) {
    const auto size = m_file.open(path, DiskFile::Mode::Writing, error) ? m_file.size(error) : std::nullopt;
    if (!size)
        return false;
    m_size = *size;
    return m_size <= largestFile || fail(error, Error::cocoa(CocoaError::FileReadTooLarge, path));
}

qint64 RepairStream::read(quint64 offset, void *bytes, quint64 count) {
    if (offset >= m_size)
        return 0;
    count = std::min(count, m_size - offset);
    return m_file.readAt(offset, bytes, count, &m_error) ? qint64(count) : -1;
}

bool RepairStream::write(quint64 offset, QByteArrayView bytes) {
    m_windowSize = 0;
    if (!m_file.writeAt(offset, bytes, &m_error))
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

bool RepairStream::move(quint64 from, quint64 to, quint64 count) {
    QByteArray block(qsizetype(std::min<quint64>(count, 1 << 20)), Qt::Uninitialized);
    for (quint64 done = 0; done < count;) {
        const quint64 size = std::min<quint64>(quint64(block.size()), count - done);
        const quint64 position = to > from ? count - done - size : done;
        if (read(from + position, block.data(), size) != qint64(size) ||
            !write(to + position, QByteArrayView(block).first(qsizetype(size))))
            return false;
        done += size;
    }
    return true;
}
