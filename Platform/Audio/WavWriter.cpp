#include "Platform/Audio/WavWriter.h"

#include "Platform/Audio/PcmSamples.h"

#include <QtEndian>

#include <cerrno>
#include <limits>

namespace {
constexpr qint64 HeaderSize = 44;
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
    return m_isOpen = m_target.open(path, placement, error) && writeHeader(0, 0, error);
}

WavWriter::~WavWriter() {
    if (m_isOpen && m_target.isGrowing())
        finish(nullptr);
}

bool WavWriter::writeHeader(qint64 dataSize, qint64 chunksSize, Error *error) {
    return m_target.file().writeAt(0, RiffFile::header(m_format, dataSize, chunksSize), error);
}

bool WavWriter::write(const float *samples, qint64 frames, Error *error) {
    const QByteArray bytes =
        pcmSamples(samples, frames * m_format.channels, m_format.bitsPerSample, m_format.tag == 3);
    const DiskFile::Lock lock(m_target.file());
    if (!m_failure && m_dataSize + bytes.size() > LargestDataSize)
        m_failure = Error::fromErrno(EFBIG, m_target.file().path(), true);
    if (!m_failure && takeBackChunks(&m_failure) &&
        m_target.file().writeAt(quint64(HeaderSize + m_dataSize), bytes, &m_failure))
        m_dataSize += bytes.size();
    return !m_failure || fail(error, m_failure);
}

/// Whoever put a chunk into the growing file has finished it, as far as it went. It goes on growing, and gets
/// the chunks back at its end.
bool WavWriter::takeBackChunks(Error *error) {
    if (!m_target.isGrowing())
        return true;
    const QByteArray header = m_target.file().readAt(0, quint64(HeaderSize), error);
    if (header.isNull())
        return false;
    const qint64 audioEnd = HeaderSize + m_dataSize + (m_dataSize & 1);
    const qint64 end = 8 + qint64(qFromLittleEndian<quint32>(header.constData() + 4));
    const quint32 dataSize = qFromLittleEndian<quint32>(header.constData() + 40);
    if (!dataSize && end <= HeaderSize)
        return true;
    QByteArray chunks;
    if (end > audioEnd &&
        (chunks = m_target.file().readAt(quint64(audioEnd), quint64(end - audioEnd), error)).isNull())
        return false;
    m_chunks = withOlderChunks(chunks, m_chunks);
    return m_target.file().truncate(quint64(HeaderSize + m_dataSize), error) && writeHeader(0, 0, error);
}

bool WavWriter::finish(Error *error) {
    if (!m_isOpen)
        return fail(error, m_failure);
    m_isOpen = false;
    {
        const DiskFile::Lock lock(m_target.file());
        Error failure;
        // Whatever happened to a recording, it's closed with all that it got.
        const bool complete =
            takeBackChunks(&failure) && m_target.file().writeAt(quint64(HeaderSize + m_dataSize),
                                            QByteArray(m_dataSize & 1, '\0') + m_chunks, &failure);
        writeHeader(m_dataSize, complete ? m_chunks.size() : 0, &failure);
        if (!m_failure)
            m_failure = failure;
    }
    if (!m_failure)
        m_target.finish(&m_failure);
    m_target.abandon();
    return !m_failure || fail(error, m_failure);
}
