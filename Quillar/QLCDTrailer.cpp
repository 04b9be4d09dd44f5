#include "Quillar/QLCDTrailer.h"

#include "Platform/Kernel/Format.h"
#include "Quillar/QLBytes.h"

namespace {
constexpr quint64 fixedLength = 22;
constexpr quint64 searchWindow = 65536;
constexpr quint64 largestCount = 0xFFFF;
constexpr quint64 largestSize = 0xFFFFFFFF;
constexpr qsizetype longestComment = 0xFFFF;

template <typename Record>
std::optional<Record> recordInFile(const QString &path, quint64 offset) {
    DiskFile file;
    return file.open(path, DiskFile::Mode::Reading) ? Record::recordWithData(file, offset) : std::nullopt;
}
} // namespace

std::optional<quint64> QLCDTrailer::offsetInData(const QLSource &data) {
    const QByteArray signature = ql_dataWithLittleInt32(magicNumber);
    const quint64 size = data.size();
    if (size < fixedLength)
        return {};
    // A match may begin up to here; each window holds a whole signature beyond its last beginning.
    quint64 end = size - fixedLength + 1;
    while (end > 0) {
        const quint64 start = end - std::min(end, searchWindow);
        const QByteArray window = data.bytesAt(start, end - start + 3);
        const qsizetype found = window.lastIndexOf(signature);
        if (found >= 0)
            return start + static_cast<quint64>(found) > 0 ? std::optional(start + found) : std::nullopt;
        if (window.isNull())
            return {};
        end = start;
    }
    return {};
}

std::optional<QLCDTrailer> QLCDTrailer::recordWithData(const QLSource &data) {
    const auto offset = offsetInData(data);
    return offset ? recordWithData(data, *offset) : std::nullopt;
}

std::optional<QLCDTrailer> QLCDTrailer::recordWithArchivePath(const QString &path) {
    DiskFile file;
    return file.open(path, DiskFile::Mode::Reading) ? recordWithData(file) : std::nullopt;
}

std::optional<QLCDTrailer> QLCDTrailer::recordWithData(const QLSource &data, quint64 offset) {
    const QByteArray bytes = data.bytesAt(offset, fixedLength);
    qsizetype cursor = 0;
    if (ql_hostInt32(bytes, cursor) != magicNumber)
        return {};
    QLCDTrailer record;
    record.thisDiskNumber = ql_hostInt16(bytes, cursor);
    record.diskNumberWithStartOfCentralDirectory = ql_hostInt16(bytes, cursor);
    record.numberOfCentralDirectoryEntriesOnThisDisk = ql_hostInt16(bytes, cursor);
    record.totalNumberOfCentralDirectoryEntries = ql_hostInt16(bytes, cursor);
    record.sizeOfCentralDirectory = ql_hostInt32(bytes, cursor);
    record.offsetOfStartOfCentralDirectory = ql_hostInt32(bytes, cursor);
    const quint64 available = data.size() - offset - fixedLength;
    record.m_comment = data.bytesAt(offset + fixedLength, std::min(ql_hostInt16(bytes, cursor), available));
    return record;
}

QString QLCDTrailer::comment() const {
    qsizetype cursor = 0;
    return ql_string(m_comment, cursor, m_comment.size());
}

void QLCDTrailer::setComment(const QString &comment) {
    m_comment.clear();
    ql_appendPrecomposedUTF8String(m_comment, comment);
    if (m_comment.size() > longestComment) {
        qsizetype end = longestComment;
        while ((m_comment[end] & 0xC0) == 0x80)
            --end;
        m_comment.truncate(end);
    }
}

bool QLCDTrailer::useZip64Extensions() const {
    return sizeOfCentralDirectory >= largestSize || offsetOfStartOfCentralDirectory >= largestSize ||
           totalNumberOfCentralDirectoryEntries >= largestCount;
}

QByteArray QLCDTrailer::data() const {
    const bool isFull = useZip64Extensions();
    QByteArray data = ql_dataWithLittleInt32(magicNumber);
    ql_appendLittleInt16(data, thisDiskNumber);
    ql_appendLittleInt16(data, diskNumberWithStartOfCentralDirectory);
    ql_appendLittleInt16(data, std::min(numberOfCentralDirectoryEntriesOnThisDisk, largestCount));
    ql_appendLittleInt16(data, std::min(totalNumberOfCentralDirectoryEntries, largestCount));
    ql_appendLittleInt32(data, isFull ? largestSize : sizeOfCentralDirectory);
    ql_appendLittleInt32(data, isFull ? largestSize : offsetOfStartOfCentralDirectory);
    ql_appendLittleInt16(data, commentLength());
    return data + m_comment;
}

QString QLCDTrailer::description() const {
    return format("%lu entries (%qu bytes) @: %qu", totalNumberOfCentralDirectoryEntries,
        sizeOfCentralDirectory, offsetOfStartOfCentralDirectory);
}

std::optional<QLCDTrailer64> QLCDTrailer64::recordWithData(const QLSource &data, quint64 offset) {
    QLCDTrailer64 record;
    const QByteArray bytes = data.bytesAt(offset, record.length());
    qsizetype cursor = 0;
    if (ql_hostInt32(bytes, cursor) != magicNumber)
        return {};
    record.sizeOfTrailer = ql_hostInt64(bytes, cursor);
    record.versionMadeBy = ql_hostInt16(bytes, cursor);
    record.versionNeededToExtract = ql_hostInt16(bytes, cursor);
    record.thisDiskNumber = ql_hostInt32(bytes, cursor);
    record.diskNumberWithStartOfCentralDirectory = ql_hostInt32(bytes, cursor);
    record.numberOfCentralDirectoryEntriesOnThisDisk = ql_hostInt64(bytes, cursor);
    record.totalNumberOfCentralDirectoryEntries = ql_hostInt64(bytes, cursor);
    record.sizeOfCentralDirectory = ql_hostInt64(bytes, cursor);
    record.offsetOfStartOfCentralDirectory = ql_hostInt64(bytes, cursor);
    return record;
}

std::optional<QLCDTrailer64> QLCDTrailer64::recordWithArchivePath(const QString &path, quint64 offset) {
    return recordInFile<QLCDTrailer64>(path, offset);
}

QByteArray QLCDTrailer64::data() const {
    QByteArray data = ql_dataWithLittleInt32(magicNumber);
    ql_appendLittleInt64(data, sizeOfTrailer);
    ql_appendLittleInt16(data, versionMadeBy);
    ql_appendLittleInt16(data, versionNeededToExtract);
    ql_appendLittleInt32(data, thisDiskNumber);
    ql_appendLittleInt32(data, diskNumberWithStartOfCentralDirectory);
    ql_appendLittleInt64(data, numberOfCentralDirectoryEntriesOnThisDisk);
    ql_appendLittleInt64(data, totalNumberOfCentralDirectoryEntries);
    ql_appendLittleInt64(data, sizeOfCentralDirectory);
    ql_appendLittleInt64(data, offsetOfStartOfCentralDirectory);
    return data;
}

QString QLCDTrailer64::description() const {
    return format("%qu entries @ offset of CD: %qu (%qu bytes)", numberOfCentralDirectoryEntriesOnThisDisk,
        offsetOfStartOfCentralDirectory, sizeOfCentralDirectory);
}

std::optional<QLCDTrailer64Locator> QLCDTrailer64Locator::recordWithData(
    const QLSource &data, quint64 offset) {
    QLCDTrailer64Locator record;
    const QByteArray bytes = data.bytesAt(offset, record.length());
    qsizetype cursor = 0;
    if (ql_hostInt32(bytes, cursor) != magicNumber)
        return {};
    record.diskNumberWithStartOfCentralDirectory = ql_hostInt32(bytes, cursor);
    record.offsetOfStartOfCentralDirectoryTrailer64 = ql_hostInt64(bytes, cursor);
    record.numberOfDisks = ql_hostInt32(bytes, cursor);
    return record;
}

std::optional<QLCDTrailer64Locator> QLCDTrailer64Locator::recordWithArchivePath(
    const QString &path, quint64 cdTrailerLength) {
    DiskFile file;
    const auto size = file.open(path, DiskFile::Mode::Reading) ? file.size() : std::nullopt;
    // An offset before the file's start wraps and is answered with nothing.
    return size ? recordWithData(file, *size - cdTrailerLength - QLCDTrailer64Locator().length())
                : std::nullopt;
}

QByteArray QLCDTrailer64Locator::data() const {
    QByteArray data = ql_dataWithLittleInt32(magicNumber);
    ql_appendLittleInt32(data, diskNumberWithStartOfCentralDirectory);
    ql_appendLittleInt64(data, offsetOfStartOfCentralDirectoryTrailer64);
    ql_appendLittleInt32(data, numberOfDisks);
    return data;
}

QString QLCDTrailer64Locator::description() const {
    return format("offset of CD64: %qu", offsetOfStartOfCentralDirectoryTrailer64);
}
