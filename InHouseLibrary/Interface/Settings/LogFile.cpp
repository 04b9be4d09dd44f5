/*
 * Reads a log file in stretches of whole lines, so that a viewer can start at the end, go back,
 * and follow what is added. The begin and end of one answer are the places to ask from next.
 */
#include "InHouseLibrary/Interface/Settings/LogFile.h"

#include "Platform/Files/DiskFile.h"

namespace {

constexpr quint64 earlierLinesSize = maximumLogLinesSize / 4;

/// The whole lines of a stretch. At its end there may be one that is still being written; that comes later.
LogLines linesBetween(const DiskFile &file, quint64 begin, quint64 end, bool beginsWithLine) {
    // If reading fails, the places stay as asked, next to the error.
    LogLines lines{{}, begin, end, {}};
    const QByteArray bytes = file.readAt(begin, end - begin, &lines.error);
    if (bytes.isNull())
        return lines;
    const bool mayGrow = end == file.size() && quint64(bytes.size()) < maximumLogLinesSize;
    // Without a line break in a stretch that may grow, last is 0: the text is empty and end stays
    // at begin, so the next call tries again.
    const qsizetype last = mayGrow ? bytes.lastIndexOf('\n') + 1 : bytes.size();
    qsizetype first = beginsWithLine ? 0 : bytes.indexOf('\n') + 1;
    // Of a line that is too long, a part is better than nothing.
    if (first >= last)
        first = 0;
    lines.text = QString::fromUtf8(bytes.constData() + first, last - first);
    lines.begin = begin + quint64(first);
    lines.end = begin + quint64(last);
    return lines;
}

LogLines linesBefore(const DiskFile &file, quint64 end, quint64 size) {
    // The check keeps the unsigned difference from wrapping. With end 300000 and size 262144,
    // begin is 37856, probably inside a line, so the part up to the first line break is dropped.
    const quint64 begin = end > size ? end - size : 0;
    return linesBetween(file, begin, end, begin == 0);
}

} // namespace

LogLines lastLogLines(const QString &path) {
    return logLinesAfter(path, std::numeric_limits<quint64>::max());
}

LogLines logLinesBefore(const QString &path, quint64 place) {
    LogLines failure;
    DiskFile file;
    if (!file.open(path, DiskFile::Mode::Reading, &failure.error))
        return failure;
    const auto size = file.size(&failure.error);
    return size ? linesBefore(file, std::min(place, *size), earlierLinesSize) : failure;
}

LogLines logLinesAfter(const QString &path, quint64 place) {
    LogLines failure;
    DiskFile file;
    if (!file.open(path, DiskFile::Mode::Reading, &failure.error))
        return failure;
    const auto size = file.size(&failure.error);
    if (!size)
        return failure;
    // The first test must come first, as the subtraction would wrap for a place beyond the file's
    // end.
    if (*size < place || *size - place > maximumLogLinesSize)
        return linesBefore(file, *size, maximumLogLinesSize);
    return linesBetween(file, place, *size, true);
}
