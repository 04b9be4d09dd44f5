#pragma once

#include "Platform/Files/DiskFile.h"

#include <time.h>

struct KTRange64 {
    quint64 location = 0, length = 0;
};

/// Bytes that are read when they are needed: of a file, or in memory. A value; copies share the open file,
/// and may be read from different threads.
class KTNSData64 {
public:
    /// Null: not even empty.
    KTNSData64() = default;
    static KTNSData64 data() { return dataWithData(QByteArray("")); }
    static KTNSData64 dataWithData(const QByteArray &data);
    /// Null when the file can't be opened.
    static KTNSData64 dataWithContentsOfMappedFile(const QString &path, Error *error = nullptr);
    /// The range isn't checked against the file.
    static KTNSData64 dataWithContentsOfMappedFile(
        const QString &path, KTRange64 range, Error *error = nullptr);

    bool isNull() const { return !m_file && m_bytes.isNull(); }
    quint64 length() const { return m_range.length; }
    /// False when the file doesn't hold these bytes any more. Throws for a range that isn't inside this one.
    bool getBytes(void *buffer, KTRange64 range) const;
    KTNSData64 subdata64WithRange(KTRange64 range) const;
    /// Null on failure.
    QByteArray subdataWithRange(KTRange64 range) const;
    QByteArray bytes() const { return subdataWithRange({0, length()}); }
    /// Whether somebody has written into the file since it was opened: what was read before and what comes
    /// now don't belong together.
    bool hasChanged() const;
    /// Until the last copy has gone.
    void keep(std::shared_ptr<const void> hold) { m_hold = std::move(hold); }

private:
    struct Source;
    void checkRange(KTRange64 range) const;

    std::shared_ptr<const Source> m_file;
    std::shared_ptr<const void> m_hold;
    QByteArray m_bytes;
    KTRange64 m_range;
};
