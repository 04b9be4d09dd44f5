#pragma once

#include "Platform/Files/DiskFile.h"

#include <vector>

/// The one read/write byte stream over a file under repair. Small reads are served from a window that is kept
/// in memory, so that a search may walk byte by byte.
class RepairStream {
public:
    /// Sizes in the files that are repaired have 32 bits.
    static constexpr quint64 largestFile = 0xFFFFFFFF;

    /// Opens a file for reading and writing, without changing it. A larger one is left alone, which the error
    /// says.
    bool open(const QString &path, Error *error = nullptr);
    /// Grows with what is written behind the end.
    quint64 size() const { return m_size; }
    /// Why something couldn't be read or written, if that happened.
    const Error &error() const { return m_error; }

    /// The `count` bytes at `offset`, valid until the next call; null when the file ends before them.
    const quint8 *bytesAt(quint64 offset, quint32 count) {
        if (offset >= m_windowStart && offset - m_windowStart + count <= m_windowSize)
            return m_window.data() + (offset - m_windowStart);
        return fill(offset, count);
    }
    /// Reads past the window. Returns the number of bytes, fewer only at the end of the file; -1 on failure.
    qint64 read(quint64 offset, void *bytes, quint64 count);
    bool write(quint64 offset, QByteArrayView bytes);
    /// Moves bytes within the file; the two ranges may overlap.
    bool move(quint64 from, quint64 to, quint64 count);

private:
    const quint8 *fill(quint64 offset, quint32 count);

    DiskFile m_file;
    Error m_error;
    quint64 m_size = 0;
    std::vector<quint8> m_window;
    quint64 m_windowStart = 0;
    quint64 m_windowSize = 0;
};
