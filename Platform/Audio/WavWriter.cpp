#include "Platform/Audio/WavWriter.h"

#include "Platform/Audio/PcmSamples.h"

#include <QtEndian>

#include <cerrno>

namespace {
/// What belongs to the memo moves this far ahead of the audio that grows towards it.
constexpr qint64 Gap = 4 << 20;

constexpr qint64 HeaderSize = 8;
} // namespace

bool WavWriter::open(
    const QString &path, const AudioFileSettings &settings, Placement placement, Error *error) {
    const int bits = settings.isFloat ? 32 : settings.bitDepth ? settings.bitDepth : 16;
    if ((bits != 16 && bits != 24 && bits != 32) || !settings.format.isValid() ||
        settings.format.channels > 256)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path));
    m_format = {quint16(settings.isFloat ? 3 : 1), quint16(settings.format.channels),
        quint32(settings.format.sampleRate), quint16(settings.format.channels * bits / 8), quint16(bits)};
    const QByteArray header = RiffFile::header(m_format);
    m_dataOffset = header.size();
    if (!m_target.open(path, placement, error))
        return false;
    m_isOpen = m_target.file().writeAt(0, header, error);
    if (!m_isOpen)
        m_target.discard();
    return m_isOpen;
}

bool WavWriter::openExisting(const QString &path, Error *error) {
    RiffFile riff;
    if (!riff.open(path, RiffFile::Access::Read, error))
        return false;
    m_format = riff.format();
    const bool isKnown = m_format.tag == 3 ? m_format.bitsPerSample == 32
                                           : m_format.tag == 1 && (m_format.bitsPerSample == 16 ||
                                                                      m_format.bitsPerSample == 24 ||
                                                                      m_format.bitsPerSample == 32);
    if (!isKnown || riff.dataOffset() < 0 || !m_format.channels ||
        m_format.bytesPerFrame != m_format.channels * m_format.bitsPerSample / 8)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path));
    const auto size = m_target.openExisting(path, error) ? m_target.file().size(error) : std::nullopt;
    if (!size)
        return false;
    m_dataOffset = riff.dataOffset();
    m_dataSize = riff.isUnfinished() ? qint64(*size) - m_dataOffset : riff.dataSize();
    m_dataSize -= m_dataSize % m_format.bytesPerFrame;
    m_position = m_dataSize;
    return m_isOpen = true;
}

WavWriter::~WavWriter() {
    if (m_isOpen && m_target.isGrowing())
        finish(nullptr);
}

qint64 WavWriter::maximumLength() const {
    return std::max(LargestDataSize, m_dataSize) / m_format.bytesPerFrame;
}

bool WavWriter::seek(qint64 frame) {
    m_position = std::clamp<qint64>(frame, 0, length()) * m_format.bytesPerFrame;
    return true;
}

bool WavWriter::write(const float *samples, qint64 frames, Error *error) {
    const QByteArray bytes =
        pcmSamples(samples, frames * m_format.channels, m_format.bitsPerSample, m_format.tag == 3);
    const DiskFile::Lock lock(m_target.file());
    const qint64 end = m_position + bytes.size();
    if (!m_failure && end > std::max(LargestDataSize, m_dataSize))
        m_failure = Error::fromErrno(EFBIG, m_target.file().path(), true);
    const quint64 start = quint64(m_dataOffset + m_position);
    if (!m_failure &&
        (end > m_dataSize ? grow(bytes, &m_failure) : m_target.file().writeAt(start, bytes, &m_failure))) {
        m_position = end;
        m_dataSize = std::max(m_dataSize, end);
    }
    return !m_failure || fail(error, m_failure);
}

bool WavWriter::copy(const DiskFile &source, qint64 offset, qint64 frames, Error *error) {
    const qint64 size = frames * m_format.bytesPerFrame;
    if (!m_failure && m_dataSize + size > LargestDataSize)
        m_failure = Error::fromErrno(EFBIG, m_target.file().path(), true);
    if (!m_failure && m_target.file().copyFrom(source, quint64(offset), quint64(size),
                          quint64(m_dataOffset + m_dataSize), &m_failure))
        m_position = m_dataSize += size;
    return !m_failure || fail(error, m_failure);
}

bool WavWriter::grow(const QByteArray &bytes, Error *error) {
    const qint64 start = m_dataOffset + m_position, end = padded(start + bytes.size());
    qint64 room = 0;
    if (m_target.isGrowing() && !makeRoom(end + 2 * HeaderSize, &room, error))
        return false;
    DiskFile &file = m_target.file();
    if (!room)
        return file.writeAt(quint64(start), bytes, error);
    // The filler's old header is replaced last, when it's inside the audio and nobody looks for a chunk
    // there. A few samples don't cover it: then the audio takes more for a moment.
    const qint64 last = audioEnd() + HeaderSize - start,
                 covered = end < start + last ? end + HeaderSize : end;
    const QByteArray content = bytes + QByteArray(covered - start - bytes.size(), '\0');
    const qint64 size = start + bytes.size() - m_dataOffset;
    return file.writeAt(
               quint64(start + last), content.sliced(last) + RiffFile::filler(room - covered), error) &&
           writeSize(m_dataOffset - 4, covered == end ? size : covered - m_dataOffset, error) &&
           file.writeAt(quint64(start), content.first(last), error) &&
           (covered == end || (file.writeAt(quint64(end), RiffFile::filler(room - end), error) &&
                                  writeSize(m_dataOffset - 4, size, error)));
}

/// Has filler reach from the audio to `end` at least. What belongs to the memo begins behind it, at `room`,
/// and so is in the file at every moment. Where there is nothing but audio, the file is marked as unfinished,
/// and `room` stays 0.
bool WavWriter::makeRoom(qint64 end, qint64 *room, Error *error) {
    bool isMarked = false;
    if (!readMark(&isMarked, error) || isMarked)
        return isMarked;
    if (const qint64 filled = fillerEnd(); filled >= end) {
        *room = filled;
        return true;
    }
    DiskFile &file = m_target.file();
    QByteArray chunks;
    qint64 chunksEnd = 0;
    const auto size = file.size(error);
    if (!size || !readChunks(&chunks, &chunksEnd, error))
        return false;
    if (chunks.isEmpty())
        return file.truncate(quint64(m_dataOffset + m_dataSize), error) &&
               writeSize(4, m_dataOffset - HeaderSize, error) && writeSize(m_dataOffset - 4, 0, error);
    *room = padded(std::max({qint64(*size), chunksEnd + HeaderSize, end + Gap, end + chunks.size()}));
    const QByteArray pad(m_storedSize & 1, '\0');
    // Chunks lead from one to the next all the time, or a memo without audio would look unfinished.
    return file.writeAt(quint64(chunksEnd), RiffFile::filler(*room - chunksEnd), error) &&
           file.writeAt(quint64(*room), chunks, error) && file.sync(error) &&
           writeSize(4, *room + chunks.size() - HeaderSize, error) && file.sync(error) &&
           file.writeAt(quint64(audioEnd() - pad.size()), pad + RiffFile::filler(*room - audioEnd()), error);
}

/// Puts what belongs to the memo right behind the audio again.
void WavWriter::closeGap() {
    DiskFile &file = m_target.file();
    QByteArray chunks;
    qint64 chunksEnd = 0;
    const qint64 from = audioEnd();
    const auto size = file.size();
    if (!size || !readChunks(&chunks, &chunksEnd, nullptr) || chunks.isEmpty() ||
        from + chunks.size() >= qint64(*size))
        return;
    // Both copies have their place for a moment.
    qint64 room = 0;
    const bool isCopied = makeRoom(from + chunks.size() + HeaderSize, &room, nullptr) &&
                          file.writeAt(quint64(from + HeaderSize),
                              chunks.sliced(HeaderSize) + RiffFile::filler(room - from - chunks.size())) &&
                          file.sync() && file.writeAt(quint64(from), chunks.first(HeaderSize));
    if (isCopied && writeSize(4, from + chunks.size() - HeaderSize, nullptr) && file.sync())
        file.truncate(quint64(from + chunks.size()));
}

/// The place of a chunk that follows audio which ends at `offset`.
qint64 WavWriter::padded(qint64 offset) const {
    return offset + ((offset - m_dataOffset) & 1);
}

qint64 WavWriter::audioEnd() const {
    return padded(m_dataOffset + m_storedSize);
}

/// Where the filler behind the audio ends; without any, where the audio does.
qint64 WavWriter::fillerEnd() {
    const QByteArray header = m_target.file().readAt(quint64(audioEnd()), HeaderSize);
    const bool isFiller = !header.isNull() && RiffFile::isFiller(qFromBigEndian<quint32>(header.constData()));
    return audioEnd() + (isFiller ? HeaderSize + qFromLittleEndian<quint32>(header.constData() + 4) : 0);
}

/// Whether the file says that it's unfinished. Others may put chunks into it while it grows, which ends that.
bool WavWriter::readMark(bool *isMarked, Error *error) {
    quint32 riffSize = 0, dataSize = 0;
    const auto size = m_target.file().size(error);
    if (!size || !m_target.file().readAt(4, &riffSize, sizeof riffSize, error) ||
        !m_target.file().readAt(quint64(m_dataOffset - 4), &dataSize, sizeof dataSize, error))
        return false;
    *isMarked = !dataSize && HeaderSize + qint64(qFromLittleEndian(riffSize)) <= m_dataOffset;
    // Part of a frame may follow the last whole one, as after a write that failed.
    m_storedSize =
        *isMarked ? m_dataSize : std::min(qint64(qFromLittleEndian(dataSize)), qint64(*size) - m_dataOffset);
    return true;
}

/// What stands behind the audio, without filler, and where the last chunk ends.
bool WavWriter::readChunks(QByteArray *chunks, qint64 *end, Error *error) {
    const DiskFile &file = m_target.file();
    RiffFile riff;
    if (!riff.open(file.currentPath(), RiffFile::Access::ReadLocked, error))
        return false;
    for (const RiffFile::Chunk &chunk : riff.chunks()) {
        *end = chunk.end();
        if (chunk.offset < m_dataOffset || RiffFile::isFiller(chunk.identifier))
            continue;
        const QByteArray bytes = file.readAt(quint64(chunk.offset), quint64(HeaderSize + chunk.size), error);
        if (bytes.isNull())
            return false;
        *chunks += bytes + QByteArray(chunk.size & 1, '\0');
    }
    return true;
}

bool WavWriter::writeSize(qint64 offset, qint64 size, Error *error) {
    if (size > std::numeric_limits<quint32>::max())
        return fail(error, Error::fromErrno(EFBIG, m_target.file().path(), true));
    const quint32 bytes = qToLittleEndian(quint32(size));
    return m_target.file().writeAt(
        quint64(offset), QByteArrayView(reinterpret_cast<const char *>(&bytes), sizeof bytes), error);
}

bool WavWriter::finish(Error *error) {
    if (!m_isOpen)
        return fail(error, m_failure);
    m_isOpen = false;
    {
        const DiskFile::Lock lock(m_target.file());
        Error failure;
        bool isMarked = false;
        if (readMark(&isMarked, &failure) && isMarked) {
            // Whatever happened to a recording, it's closed with all that it got.
            m_target.file().writeAt(
                quint64(m_dataOffset + m_dataSize), QByteArray(m_dataSize & 1, '\0'), &failure);
            writeSize(m_dataOffset - 4, m_dataSize, &failure);
            writeSize(4, audioEnd() - HeaderSize, &failure);
        } else if (!failure) {
            // A gap that stays does no harm.
            closeGap();
        }
        if (!m_failure)
            m_failure = failure;
    }
    if (!m_failure)
        m_target.finish(&m_failure);
    m_target.abandon();
    return !m_failure || fail(error, m_failure);
}
