#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QString>

#include <utility>

/// An open file, read and written at any place by offset. Closed when it goes. Reading may be shared by
/// threads.
class DiskFile {
public:
    enum class Mode { Reading, Writing };

    DiskFile() = default;
    DiskFile(DiskFile &&other) noexcept
        : m_descriptor(std::exchange(other.m_descriptor, -1))
        , m_path(std::move(other.m_path)) {}
    DiskFile &operator=(DiskFile &&other) noexcept;
    ~DiskFile() { close(); }

    /// Opens a regular file that exists; Writing reads as well. Nothing is created or cut.
    bool open(const QString &path, Mode mode, Error *error = nullptr);
    void close();
    bool isOpen() const { return m_descriptor >= 0; }
    const QString &path() const { return m_path; }
    int descriptor() const { return m_descriptor; }
    /// 0 when it can't be told.
    quint64 size() const;

    /// All `size` bytes or failure.
    bool readAt(quint64 offset, void *bytes, size_t size, Error *error = nullptr) const;
    /// Null when the file doesn't hold that many bytes there.
    QByteArray readAt(quint64 offset, quint64 size, Error *error = nullptr) const;
    bool writeAt(quint64 offset, QByteArrayView bytes, Error *error = nullptr);
    /// Copies a stretch of another file, sharing its blocks where the file system can.
    bool copyFrom(const DiskFile &source, quint64 from, quint64 size, quint64 to, Error *error = nullptr);
    bool truncate(quint64 size, Error *error = nullptr);
    /// Returns when everything written so far is on the disk.
    bool sync(Error *error = nullptr);

private:
    int m_descriptor = -1;
    QString m_path;
};
