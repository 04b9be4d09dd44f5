/*
 * Gives one interface to bytes in memory and to those of an open file. Each value is a window,
 * m_range, onto a source that its copies share; taking a part only moves the window, and getBytes
 * adds the window's start to find the place in the source. A file's contents aren't read when the
 * value is made, but its size and modification time are noted, so that hasChanged can compare them
 * later.
 */
#include "InHouseLibrary/Server/KTNSData64.h"

#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/Format.h"

#include <sys/stat.h>

#include <cstring>

namespace {
/// What changes with a file's contents.
struct Version {
    explicit Version(int file) {
        struct stat status {};
        if (::fstat(file, &status) == 0)
            size = quint64(status.st_size), modified = status.st_mtim;
    }
    bool operator==(const Version &other) const {
        return size == other.size && modified.tv_sec == other.modified.tv_sec &&
               modified.tv_nsec == other.modified.tv_nsec;
    }

    quint64 size = 0;
    timespec modified{};
};
} // namespace

struct KTNSData64::Source {
    explicit Source(DiskFile opened)
        : file(std::move(opened))
        , version(file.descriptor()) {}

    // Must stay declared before version, whose initializer takes the descriptor from it.
    const DiskFile file;
    const Version version;
};

KTNSData64 KTNSData64::dataWithData(const QByteArray &data) {
    KTNSData64 result;
    result.m_bytes = data;
    result.m_range.length = quint64(data.size());
    return result;
}

KTNSData64 KTNSData64::dataWithContentsOfMappedFile(const QString &path, Error *error) {
    KTNSData64 result = dataWithContentsOfMappedFile(path, {}, error);
    if (result.m_file)
        result.m_range.length = result.m_file->version.size;
    return result;
}

KTNSData64 KTNSData64::dataWithContentsOfMappedFile(const QString &path, KTRange64 range, Error *error) {
    KTNSData64 result;
    if (DiskFile file; file.open(path, DiskFile::Mode::Reading, error)) {
        result.m_file = std::make_shared<const Source>(std::move(file));
        result.m_range = range;
    }
    return result;
}

void KTNSData64::checkRange(KTRange64 range) const {
    // Subtracting after the first test, instead of adding, can't overflow. With 10 bytes, location
    // 8 and length 3 throw, as 3 > 2; location 10 with length 0 passes.
    if (range.location > length() || range.length > length() - range.location)
        throw Exception(RangeException, format("Range (location:%qu length:%qu) exceeds data length (%qu)",
                                            range.location, range.length, length()));
}

bool KTNSData64::getBytes(void *buffer, KTRange64 range) const {
    checkRange(range);
    // In a part that starts at 100, location 10 is byte 110 of the source.
    const quint64 location = m_range.location + range.location;
    if (m_file)
        return m_file->file.readAt(location, buffer, range.length);
    std::memcpy(buffer, m_bytes.constData() + location, range.length);
    return true;
}

KTNSData64 KTNSData64::subdata64WithRange(KTRange64 range) const {
    checkRange(range);
    KTNSData64 result = *this;
    result.m_range = {m_range.location + range.location, range.length};
    return result;
}

QByteArray KTNSData64::subdataWithRange(KTRange64 range) const {
    checkRange(range);
    QByteArray result(qsizetype(range.length), Qt::Uninitialized);
    return getBytes(result.data(), range) ? result : QByteArray();
}

bool KTNSData64::hasChanged() const {
    // Asks the open descriptor, so another file put at the same path doesn't count. False for
    // bytes in memory.
    return m_file && !(Version(m_file->file.descriptor()) == m_file->version);
}
