#include "Platform/Audio/Riff.h"

#include <QHash>
#include <QStringDecoder>
#include <QtEndian>

#include <algorithm>
#include <cerrno>
#include <limits>

namespace {
constexpr quint32 Riff = fourCharCode("RIFF"), Wave = fourCharCode("WAVE"), Format = fourCharCode("fmt "),
                  Data = fourCharCode("data"), Cue = fourCharCode("cue "), List = fourCharCode("LIST"),
                  LabelList = fourCharCode("adtl"), Label = fourCharCode("labl"), Junk = fourCharCode("JUNK"),
                  Filler = fourCharCode("FLLR"), Unknown = fourCharCode("PAD ");
constexpr qint64 LargestSize = std::numeric_limits<quint32>::max();
constexpr int CueSize = 24;
// Whoever makes more of them wants the program to stall.
constexpr int MostChunks = 10'000;

template <typename T>
T number(const QByteArray &bytes, qsizetype offset) {
    return qFromLittleEndian<T>(bytes.constData() + offset);
}

template <typename T>
void appendNumber(QByteArray &bytes, T value) {
    value = qToLittleEndian(value);
    bytes.append(reinterpret_cast<const char *>(&value), sizeof value);
}

void appendIdentifier(QByteArray &bytes, quint32 identifier) {
    identifier = qToBigEndian(identifier);
    bytes.append(reinterpret_cast<const char *>(&identifier), sizeof identifier);
}

quint32 identifierAt(const QByteArray &bytes, qsizetype offset) {
    return qFromBigEndian<quint32>(bytes.constData() + offset);
}

QByteArray chunkHeader(quint32 identifier, qint64 size) {
    QByteArray bytes;
    appendIdentifier(bytes, identifier);
    appendNumber(bytes, quint32(size));
    return bytes;
}

QByteArray padded(QByteArray payload) {
    if (payload.size() & 1)
        payload.append('\0');
    return payload;
}

bool isPrintable(quint32 identifier) {
    for (int shift = 0; shift < 32; shift += 8)
        if (const quint32 letter = identifier >> shift & 0xff; letter < 0x20 || letter > 0x7e)
            return false;
    return true;
}

bool failWithStatus(Error *error, quint32 status) {
    return fail(error, Error(OSStatusErrorDomain, status));
}

/// Runs through the sub-chunks of a label list: identifier, whole sub-chunk with header, payload.
template <typename Visitor>
void visitLabels(const QByteArray &list, Visitor visit) {
    for (qsizetype offset = 4; offset + 8 <= list.size();) {
        const qint64 size = number<quint32>(list, offset + 4);
        if (size > list.size() - offset - 8)
            return;
        visit(identifierAt(list, offset), padded(list.mid(offset, 8 + size)), list.mid(offset + 8, size));
        offset += 8 + size + (size & 1);
    }
}

/// Names are UTF-8; other programs also write Latin-1.
QString nameFrom(QByteArray bytes) {
    if (const auto end = bytes.indexOf('\0'); end >= 0)
        bytes.truncate(end);
    if (bytes.isEmpty())
        return {};
    QStringDecoder decoder(QStringDecoder::Utf8);
    const QString name = decoder(bytes);
    return decoder.hasError() ? QString::fromLatin1(bytes) : name;
}
} // namespace

QByteArray RiffFile::header(const RiffFormat &format) {
    QByteArray chunks;
    appendIdentifier(chunks, Wave);
    chunks += chunkHeader(Format, 16);
    appendNumber(chunks, format.tag);
    appendNumber(chunks, format.channels);
    appendNumber(chunks, format.sampleRate);
    appendNumber(chunks, format.sampleRate * format.bytesPerFrame);
    appendNumber(chunks, format.bytesPerFrame);
    appendNumber(chunks, format.bitsPerSample);
    chunks += chunkHeader(Data, 0);
    return chunkHeader(Riff, chunks.size()) + chunks;
}

QByteArray RiffFile::filler(qint64 size) {
    return chunkHeader(Junk, size - 8);
}

bool RiffFile::isFiller(quint32 identifier) {
    return identifier == Junk || identifier == Filler;
}

bool RiffFile::open(const QString &path, Access access, Error *error) {
    close();
    using enum DiskFile::Mode;
    if (access == Access::ReadLocked
            ? !m_file.open(path, Reading, error)
            : !m_file.openLocked(path, access == Access::Read ? Reading : Writing, error))
        return false;
    if (scan(error))
        return true;
    close();
    return false;
}

bool RiffFile::close(Error *error) {
    if (!m_file.isOpen())
        return true;
    const bool isChanged = std::exchange(m_isChanged, false), isSynced = !isChanged || m_file.sync(error);
    if (isChanged && isSynced)
        clearFillers();
    m_file.close();
    return isSynced;
}

/// What the user has taken away isn't for whoever gets the file. Once the disk knows them as fillers: what
/// has failed so far may have made one a chunk again. All is saved, whatever becomes of this.
void RiffFile::clearFillers() {
    if (!scan(nullptr))
        return;
    for (const Chunk &chunk : std::as_const(m_chunks))
        if (isFiller(chunk.identifier))
            m_file.clear(quint64(chunk.payloadOffset()), quint64(chunk.size));
}

bool RiffFile::scan(Error *error) {
    m_chunks.clear();
    m_format = {};
    m_dataOffset = m_correctDataSize = -1;
    m_dataSize = 0;
    m_isUnfinished = false;
    m_readFailure = {};
    const auto size = m_file.size(error);
    if (!size)
        return false;
    const qint64 fileSize = qint64(*size);
    QByteArray head;
    if (fileSize >= 12 && (head = m_file.readAt(0, 12, error)).isNull())
        return false;
    if (head.isEmpty() || identifierAt(head, 0) != Riff || identifierAt(head, 8) != Wave)
        return failWithStatus(error, UnsupportedTypeStatus);

    // Past the end that the header names, an interrupted change may have left something, which begins as
    // filler. All else belongs to the file: others count wrongly, and no more than 4 GiB, or never come to
    // it.
    const qint64 namedEnd = 8 + qint64(number<quint32>(head, 4));
    m_end = namedEnd >= 12 && hasLeftoverAt(namedEnd, fileSize) ? namedEnd : fileSize;

    qint64 offset = 12;
    while (offset + 8 <= m_end) {
        const QByteArray bytes = m_file.readAt(offset, 8, error);
        if (bytes.isNull())
            return false;
        Chunk chunk{identifierAt(bytes, 0), offset, number<quint32>(bytes, 4)};
        if (!isPrintable(chunk.identifier))
            break;
        if (chunk.identifier == Data && m_dataOffset < 0) {
            m_dataOffset = chunk.payloadOffset();
            if (m_dataOffset + chunk.size > m_end)
                m_end = fileSize;
            if (const qint64 end = m_dataOffset + chunk.size;
                end > m_end ||
                (chunk.size > 0 && m_end > std::max(namedEnd, end + 1) && !isBehindSound(end, namedEnd) &&
                    !(chunk.size & 1 && isBehindSound(end + 1, namedEnd))))
                chunk.size = m_correctDataSize = m_end - m_dataOffset;
            m_dataSize = chunk.size;
        } else if (chunk.payloadOffset() + chunk.size > m_end) {
            if (chunk.payloadOffset() + chunk.size > fileSize)
                break;
            // A chunk that begins inside the named end belongs to the file: others count wrongly.
            m_end = std::min(fileSize, chunk.end());
        }
        chunk.isPadded =
            !(chunk.size & 1) || hasChunkAt(chunk.end(), m_end) || !hasChunkAt(chunk.end() - 1, m_end);
        // A hole gives no more room than the file has.
        if (isFiller(chunk.identifier) && chunk.end() > m_end)
            chunk.isPadded = false;
        if (m_chunks.size() == MostChunks)
            return failWithStatus(error, UnsupportedTypeStatus);
        m_chunks.append(chunk);
        offset = chunk.end();
    }
    // Audio that happens to look like a chunk doesn't go on as chunks to the very end.
    const bool hasOnlyChunks = offset >= m_end && offset > m_dataOffset;
    if (m_dataOffset >= 0 && m_dataSize == 0 && offset < fileSize && !hasOnlyChunks) {
        m_end = fileSize;
        m_correctDataSize = fileSize - m_dataOffset;
        m_isUnfinished = true;
        while (m_chunks.last().payloadOffset() != m_dataOffset)
            m_chunks.removeLast();
    }
    for (const Chunk &chunk : std::as_const(m_chunks))
        if (chunk.identifier == Format && chunk.size >= 16) {
            const QByteArray payload =
                m_file.readAt(chunk.payloadOffset(), std::min<qint64>(chunk.size, 40), error);
            if (payload.isNull())
                return false;
            readFormat(payload);
            break;
        }
    return !m_readFailure || fail(error, m_readFailure);
}

/// Null where none fits before `end`.
QByteArray RiffFile::headerAt(qint64 offset, qint64 end) const {
    const QByteArray bytes = offset + 8 <= end ? m_file.readAt(offset, 8, &m_readFailure) : QByteArray();
    return !bytes.isEmpty() && isPrintable(identifierAt(bytes, 0)) ? bytes : QByteArray();
}

bool RiffFile::hasFillerAt(qint64 offset, qint64 end) const {
    const QByteArray header = headerAt(offset, end);
    return !header.isEmpty() && isFiller(identifierAt(header, 0));
}

bool RiffFile::hasLeftoverAt(qint64 offset, qint64 end) const {
    return hasFillerAt(offset, end) || (offset & 1 && hasFillerAt(offset + 1, end));
}

/// Nothing else behind the end is known to be of no use.
bool RiffFile::removeLeftover(Error *error) {
    const auto size = m_file.size(error);
    return size && (!hasLeftoverAt(m_end, qint64(*size)) || m_file.truncate(quint64(m_end), error));
}

/// Whether a chunk stands there that leads on to others or to `end`.
bool RiffFile::hasChunkAt(qint64 offset, qint64 end) const {
    const QByteArray header = headerAt(offset, end);
    const qint64 next = header.isEmpty() ? end + 1 : offset + 8 + number<quint32>(header, 4);
    // One byte off, a header may still look like one, but it leads nowhere.
    return next <= end &&
           (next + 8 > end || !headerAt(next, end).isEmpty() || !headerAt(next + 1, end).isEmpty());
}

/// Whether that place is where the sound ends, although the file is longer than its header says.
bool RiffFile::isBehindSound(qint64 offset, qint64 namedEnd) const {
    return hasChunkAt(offset, namedEnd) || hasChunkAt(offset, m_end) || hasFillerAt(offset, m_end);
}

void RiffFile::readFormat(const QByteArray &payload) {
    m_format = {number<quint16>(payload, 0), number<quint16>(payload, 2), number<quint32>(payload, 4),
        number<quint16>(payload, 12), number<quint16>(payload, 14)};
    constexpr quint16 Extensible = 0xfffe;
    if (m_format.tag == Extensible && payload.size() >= 26)
        m_format.tag = number<quint16>(payload, 24);
}

QList<RiffFile::Chunk> RiffFile::chunksNamed(quint32 identifier) const {
    QList<Chunk> found;
    std::copy_if(m_chunks.begin(), m_chunks.end(), std::back_inserter(found),
        [=](const Chunk &chunk) { return chunk.identifier == identifier; });
    return found;
}

bool RiffFile::hasChunk(quint32 identifier) const {
    return !chunksNamed(identifier).isEmpty();
}

QByteArray RiffFile::chunk(quint32 identifier, Error *error) const {
    const auto found = chunksNamed(identifier);
    if (!found.isEmpty())
        return payloadOf(found.first(), error);
    failWithStatus(error, InvalidChunkStatus);
    return {};
}

bool RiffFile::setChunk(quint32 identifier, const QByteArray &payload, Error *error) {
    const auto found = chunksNamed(identifier);
    return (payload.isEmpty() && found.isEmpty()) || replace(found, identifier, payload, error);
}

bool RiffFile::setChunkWithoutMarkers(quint32 identifier, const QByteArray &payload, Error *error) {
    return replace(chunksNamed(identifier) + chunksNamed(Cue), identifier, payload, error);
}

bool RiffFile::isHole(const Chunk &chunk) const {
    // Filler before the audio may be there for a purpose, alignment for one.
    return isFiller(chunk.identifier) && chunk.offset > m_dataOffset;
}

/// Writes the new chunk where nobody looks yet, makes it valid with one small write, then turns the old ones
/// into filler. `next` is a whole chunk that comes with it and stands right behind it.
bool RiffFile::replace(const QList<Chunk> &old, quint32 identifier, const QByteArray &payload, Error *error,
    const QByteArray &next) {
    const QByteArray whole = next.isEmpty() ? payload : padded(payload) + next;
    if (old.size() == (next.isEmpty() ? 1 : 2) && old.first().size == payload.size() &&
        m_file.readAt(old.first().payloadOffset(), whole.size()) == whole)
        return true;
    if (m_dataOffset < 0)
        return failWithStatus(error, UnsupportedTypeStatus);
    m_isChanged = true;
    if (!correctDataSize(error) || !removeLeftover(error))
        return false;
    if (!payload.isEmpty()) {
        const QByteArray header = chunkHeader(identifier, payload.size()), content = padded(whole);
        const auto hole = std::find_if(m_chunks.begin(), m_chunks.end(), [&](const Chunk &chunk) {
            const qint64 rest = chunk.end() - chunk.payloadOffset() - content.size();
            return isHole(chunk) && (rest == 0 || rest >= 10);
        });
        const bool written =
            hole != m_chunks.end() ? fill(*hole, header, content, error) : append(header, content, error);
        if (!written || !m_file.sync(error))
            return false;
    }
    // The first one counts, so it goes last: what an interrupted change left behind it must not come back.
    for (auto chunk = old.crbegin(); chunk != old.crend(); ++chunk)
        if (!m_file.writeAt(chunk->offset, chunkHeader(Junk, chunk->size), error))
            return false;
    return scan(error) && reclaim(error);
}

bool RiffFile::fill(const Chunk &hole, const QByteArray &header, QByteArray content, Error *error) {
    if (const qint64 rest = hole.end() - hole.payloadOffset() - content.size())
        content += chunkHeader(Junk, rest - 8);
    return m_file.writeAt(hole.payloadOffset(), content, error) && m_file.sync(error) &&
           m_file.writeAt(hole.offset, header, error);
}

bool RiffFile::append(const QByteArray &header, const QByteArray &content, Error *error) {
    const Chunk stray{Unknown, m_chunks.last().end(), m_end - m_chunks.last().end() - 8};
    const qint64 offset = stray.size >= 0 ? stray.end() : stray.offset;
    // The new chunk counts as filler until it's whole and inside the file's end.
    const QByteArray chunk = chunkHeader(Junk, content.size()) + content;
    if (offset + chunk.size() - 8 > LargestSize)
        return fail(error, Error::fromErrno(EFBIG, m_file.path(), true));
    // Bytes that are no chunk would end the list before the new one. Whatever they are, they stay.
    if (stray.size >= 0 && !m_file.writeAt(stray.offset, chunkHeader(Unknown, stray.size), error))
        return false;
    return m_file.writeAt(offset, chunk, error) && m_file.sync(error) &&
           setEnd(offset + chunk.size(), error) && m_file.writeAt(offset, header, error);
}

bool RiffFile::setEnd(qint64 end, Error *error) {
    if (!m_file.writeAt(0, chunkHeader(Riff, end - 8), error))
        return false;
    m_end = end;
    return true;
}

/// Joins neighbouring holes and cuts off one at the end.
bool RiffFile::reclaim(Error *error) {
    for (qsizetype index = m_chunks.size() - 1; index > 0 && isHole(m_chunks[index]); --index) {
        if (!setEnd(m_chunks[index].offset, error))
            return false;
        m_chunks.removeLast();
    }
    for (qsizetype index = m_chunks.size() - 2; index > 0; --index) {
        Chunk &chunk = m_chunks[index];
        if (!isHole(chunk) || !isHole(m_chunks[index + 1]))
            continue;
        chunk.size = m_chunks[index + 1].end() - chunk.payloadOffset();
        chunk.isPadded = false;
        if (!m_file.writeAt(chunk.offset, chunkHeader(Junk, chunk.size), error))
            return false;
        m_chunks.removeAt(index + 1);
    }
    return removeLeftover(error);
}

bool RiffFile::correctDataSize(Error *error) {
    if (m_correctDataSize < 0)
        return true;
    if (m_correctDataSize > LargestSize - m_dataOffset)
        return fail(error, Error::fromErrno(EFBIG, m_file.path(), true));
    return m_file.writeAt(m_dataOffset - 8, chunkHeader(Data, m_correctDataSize), error) &&
           setEnd(m_end, error) && scan(error);
}

std::optional<QList<RiffFile::Labels>> RiffFile::labelLists(Error *error) const {
    QList<Labels> lists;
    for (const Chunk &chunk : m_chunks) {
        if (chunk.identifier != List || chunk.size < 4)
            continue;
        const QByteArray kind = m_file.readAt(chunk.payloadOffset(), 4, error);
        const bool hasLabels = kind == chunkHeader(LabelList, 0).first(4);
        const QByteArray payload = hasLabels ? payloadOf(chunk, error) : kind;
        if (payload.isNull())
            return {};
        if (hasLabels)
            lists.append({chunk, payload});
    }
    return lists;
}

std::optional<QList<RiffMarker>> RiffFile::markers(Error *error) const {
    QList<RiffMarker> markers;
    if (!hasChunk(Cue))
        return markers;
    const QByteArray cues = chunk(Cue, error);
    const auto lists = cues.isNull() ? std::nullopt : labelLists(error);
    if (!lists)
        return {};
    for (qsizetype offset = 4; offset + CueSize <= cues.size(); offset += CueSize)
        markers.append({number<qint32>(cues, offset), double(number<quint32>(cues, offset + 20)), {}});
    if (cues.size() >= 4)
        markers.resize(std::min<qsizetype>(markers.size(), number<quint32>(cues, 0)));

    // Where several markers share a number, their labels stand in the markers' order.
    QHash<qint32, QList<QString>> names;
    for (const Labels &list : *lists)
        visitLabels(list.payload, [&](quint32 identifier, const QByteArray &, const QByteArray &payload) {
            if (identifier == Label && payload.size() >= 4)
                names[number<qint32>(payload, 0)].append(nameFrom(payload.mid(4)));
        });
    for (RiffMarker &marker : markers)
        if (auto found = names.find(marker.identifier); found != names.end() && !found->isEmpty())
            marker.name = found->takeFirst();
    return markers;
}

bool RiffFile::setMarkers(const QList<RiffMarker> &markers, Error *error) {
    QByteArray cues, labels;
    appendNumber(cues, quint32(markers.size()));
    appendIdentifier(labels, LabelList);
    QHash<qint32, int> uses;
    for (const RiffMarker &marker : markers)
        ++uses[marker.identifier];
    for (const RiffMarker &marker : markers) {
        const quint32 frame = quint32(std::clamp(marker.framePosition, 0.0, double(LargestSize)));
        appendNumber(cues, marker.identifier);
        appendNumber(cues, frame);
        appendIdentifier(cues, Data);
        appendNumber(cues, quint32(0));
        appendNumber(cues, quint32(0));
        appendNumber(cues, frame);

        if (marker.name.isEmpty() && uses[marker.identifier] == 1)
            continue;
        QByteArray label;
        appendNumber(label, marker.identifier);
        label += marker.name.toUtf8() + '\0';
        labels += chunkHeader(Label, label.size()) + padded(label);
    }

    // Notes that other programs hang on a marker stay as long as the marker does.
    const auto lists = labelLists(error);
    if (!lists)
        return false;
    QList<Chunk> oldLists;
    for (const Labels &list : *lists) {
        oldLists.append(list.chunk);
        visitLabels(
            list.payload, [&](quint32 identifier, const QByteArray &whole, const QByteArray &payload) {
                // An interrupted change leaves them twice.
                if (identifier != Label && payload.size() >= 4 && uses.contains(number<qint32>(payload, 0)) &&
                    !labels.contains(whole))
                    labels += whole;
            });
    }
    if (labels.size() == 4)
        labels.clear();
    // First the names: new markers with old ones would look like another program's.
    if (!oldLists.isEmpty() && !replace(oldLists, List, labels, error))
        return false;
    if (markers.isEmpty())
        cues.clear();
    QList<Chunk> old = chunksNamed(Cue);
    if (labels.isEmpty())
        return (cues.isEmpty() && old.isEmpty()) || replace(old, Cue, cues, error);
    // Others know only the names that stand behind the markers.
    const auto named = labelLists(error);
    for (const Labels &list : named.value_or(QList<Labels>()))
        old.append(list.chunk);
    return named && replace(old, Cue, cues, error, chunkHeader(List, labels.size()) + labels);
}
