#include "Platform/Audio/M4aWriter.h"

#include "Platform/Audio/AacBitRates.h"

bool M4aWriter::open(
    const QString &path, const AudioFileSettings &settings, Placement placement, Error *error) {
    m_format = settings.format;
    const AudioFormat format{aacSampleRate(m_format.sampleRate), m_format.channels};
    if (format != m_format)
        m_converter = std::make_unique<AudioConverter>(m_format, format);
    const int bitRate = aacBitRate(settings, format);
    m_encoder = AacEncoder::create(format, bitRate, error);
    return m_isOpen = m_encoder &&
                      m_file.open(path, {format, m_encoder->configuration(), bitRate, AacEncoder::Priming},
                          placement, error);
}

M4aWriter::~M4aWriter() {
    if (m_isOpen && m_file.isGrowing())
        finish(nullptr);
}

bool M4aWriter::write(const float *samples, qint64 frames, Error *error) {
    m_length += frames;
    if (!m_converter)
        return encode(samples, frames, error);
    const AudioBuffer converted = m_converter->convert(samples, frames);
    return encode(converted.samples(), converted.frames(), error);
}

bool M4aWriter::encode(const float *samples, qint64 frames, Error *error) {
    QList<AacEncoder::Packet> packets;
    if (!m_failure && m_encoder->encode(samples, frames, packets, &m_failure))
        m_file.append(packets, &m_failure);
    return !m_failure || fail(error, m_failure);
}

bool M4aWriter::finish(Error *error) {
    if (!m_isOpen)
        return fail(error, m_failure);
    m_isOpen = false;
    if (!m_failure && m_converter) {
        const AudioBuffer rest = m_converter->drain();
        encode(rest.samples(), rest.frames(), nullptr);
    }
    QList<AacEncoder::Packet> packets;
    // Without any packet there would be no track, and nobody could go on with the file.
    const bool isEmpty = m_file.packets() == 0 && m_length == 0;
    if (isEmpty && !m_failure)
        m_encoder->encode(AudioBuffer({1, m_format.channels}, 1).samples(), 1, packets, &m_failure);
    if (!m_failure && m_encoder->drain(packets, &m_failure))
        m_file.append(isEmpty ? packets.first(1) : packets, &m_failure);
    m_file.finish(bool(m_failure), m_failure ? nullptr : &m_failure);
    return !m_failure || fail(error, m_failure);
}
