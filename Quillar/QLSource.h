#pragma once

#include "Platform/Files/DiskFile.h"

/// Where records are read from: an archive in memory or an open one on disk, which must stay until then.
class QLSource {
public:
    QLSource(const QByteArray &data)
        : m_data(&data)
        , m_size(static_cast<quint64>(data.size())) {}
    /// Reads at least `readAhead` bytes at a time, for many records in a row. Of a file whose size can't be
    /// told, nothing can be read.
    QLSource(const DiskFile &file, quint64 readAhead = 0)
        : m_file(&file)
        , m_size(file.size().value_or(0))
        , m_readAhead(readAhead) {}

    bool isFile() const { return m_file; }
    quint64 size() const { return m_size; }
    /// Null when there are not that many bytes.
    QByteArray bytesAt(quint64 offset, quint64 size) const;

private:
    const QByteArray *m_data = nullptr;
    const DiskFile *m_file = nullptr;
    quint64 m_size;
    quint64 m_readAhead = 0;
    mutable QByteArray m_window;
    mutable quint64 m_windowStart = 0;
};
