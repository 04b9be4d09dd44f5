#include "Platform/Audio/WavWriter.h"

#include "Platform/Audio/PcmSamples.h"

#include <QtEndian>

#include <cerrno>
#include <limits>

namespace {
/// Room for what belongs to the memo stays below the format's limit of 4 GiB.
constexpr qint64 LargestDataSize = std::numeric_limits<quint32>::max() - (64 << 20);

/// `newer`, and those of `older` that it has no chunk of the same name for.
QByteArray withOlderChunks(const QByteArray &newer, const QByteArray &older) {
    const auto visit = [](const QByteArray &chunks, auto block) {
        for (qsizetype offset = 0; offset + 8 <= chunks.size();) {
            const qint64 size = qFromLittleEndian<quint32>(chunks.constData() + offset + 4);
            block(chunks.mid(offset, 4), chunks.mid(offset, 8 + size + (size & 1)));
            offset += 8 + size + (size & 1);
        }
    };
    QByteArrayList names;
    visit(newer, [&](const QByteArray &name, const QByteArray &) { names.append(name); });
    QByteArray chunks = newer;
    visit(older, [&](const QByteArray &name, const QByteArray &chunk) {
        if (!names.contains(name))
            chunks += chunk;
    });
    return chunks;
}
} // namespace

bool WavWriter::open(
    const QString &path, const AudioFileSettings &settings, Placement placement, Error *error) {
    const int bits = settings.isFloat ? 32 : settings.bitDepth;
    if ((bits != 16 && bits != 24 && bits != 32) || !settings.format.isValid() ||
        settings.format.channels > 256)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path));
    m_format = {quint16(settings.isFloat ? 3 : 1), quint16(settings.format.channels),
        quint32(settings.format.sampleRate), quint16(settings.format.channels * bits / 8), quint16(bits)};
    const QByteArray header = RiffFile::header(m_format);
    m_dataOffset = header.size();
    m_isMarked = true;
    return m_isOpen = m_target.open(path, placement, error) && m_target.file().writeAt(0, header, error);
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
    if (!m_target.openExisting(path, error))
        return false;
    m_dataOffset = riff.dataOffset();
    m_dataSize = riff.isUnfinished() ? qint64(m_target.file().size()) - m_dataOffset : riff.dataSize();
    m_dataSize -= m_dataSize % m_format.bytesPerFrame;
    m_position = m_dataSize;
    return m_isOpen = true;
}

WavWriter::~WavWriter() {
    if (m_isOpen && m_target.isGrowing())
        finish(nullptr);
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
    if (!m_failure && end > LargestDataSize)
        m_failure = Error::fromErrno(EFBIG, m_target.file().path(), true);
    if (!m_failure && (end <= m_dataSize || makeRoom(end, &m_failure)) &&
        m_target.file().writeAt(quint64(m_dataOffset + m_position), bytes, &m_failure)) {
        m_position = end;
        m_dataSize = std::max(m_dataSize, end);
    }
    return !m_failure || fail(error, m_failure);
}

/// Gets the audio ready to grow to `dataSize` bytes.
bool WavWriter::makeRoom(qint64 dataSize, Error *error) {
    if (!takeChunks(error))
        return false;
    // Even when the disk is full, the chunks must fit behind the audio again.
    constexpr qint64 Step = 1 << 20;
    const qint64 needed = m_dataOffset + dataSize + 1 + m_chunks.size();
    if (m_chunks.isEmpty() || needed <= m_reserved)
        return true;
    m_reserved = m_target.file().reserve(quint64(needed + Step)) ? needed + Step : needed;
    return m_target.file().reserve(quint64(m_reserved), error);
}

/// Marks the file as unfinished and keeps what follows the audio until it's finished. Others may put chunks
/// there while it grows: that finishes the file, as far as it went, and it's marked again.
bool WavWriter::takeChunks(Error *error) {
    if (!m_target.isGrowing())
        return true;
    DiskFile &file = m_target.file();
    quint32 riffSize = 0, dataSize = 0;
    if (!file.readAt(4, &riffSize, sizeof riffSize, error) ||
        !file.readAt(quint64(m_dataOffset - 4), &dataSize, sizeof dataSize, error))
        return false;
    const qint64 audioEnd = m_dataOffset + m_dataSize + (m_dataSize & 1);
    const qint64 end = std::min(8 + qint64(qFromLittleEndian(riffSize)), qint64(file.size()));
    if (!dataSize && end <= m_dataOffset)
        return true;
    QByteArray chunks;
    if (end > audioEnd && (chunks = file.readAt(quint64(audioEnd), quint64(end - audioEnd), error)).isNull())
        return false;
    m_chunks = withOlderChunks(chunks, m_chunks);
    m_isMarked = true;
    return writeSizes(0, 0, error) && file.truncate(quint64(m_dataOffset + m_dataSize), error);
}

bool WavWriter::writeSizes(qint64 dataSize, qint64 chunksSize, Error *error) {
    const auto write = [&](qint64 offset, qint64 size) {
        const quint32 bytes = qToLittleEndian(quint32(size));
        return m_target.file().writeAt(
            quint64(offset), QByteArrayView(reinterpret_cast<const char *>(&bytes), sizeof bytes), error);
    };
    return write(m_dataOffset - 4, dataSize) &&
           write(4, m_dataOffset - 8 + dataSize + (dataSize & 1) + chunksSize);
}

bool WavWriter::finish(Error *error) {
    if (!m_isOpen)
        return fail(error, m_failure);
    m_isOpen = false;
    if (m_isMarked) {
        const DiskFile::Lock lock(m_target.file());
        Error failure;
        // Whatever happened to a recording, it's closed with all that it got.
        const QByteArray padding(m_dataSize & 1, '\0');
        const quint64 audioEnd = quint64(m_dataOffset + m_dataSize);
        const bool complete =
            takeChunks(&failure) && m_target.file().writeAt(audioEnd, padding + m_chunks, &failure);
        writeSizes(m_dataSize, complete ? m_chunks.size() : 0, &failure);
        if (m_reserved)
            m_target.file().truncate(m_target.file().size(), &failure);
        if (!m_failure)
            m_failure = failure;
    }
    if (!m_failure)
        m_target.finish(&m_failure);
    m_target.abandon();
    return !m_failure || fail(error, m_failure);
}
