#include "Platform/Audio/Mp3Writer.h"

int mp3VariableQuality(int quality) {
    return quality <= 0 ? 9 : quality <= 64 ? 4 : quality <= 96 ? 2 : 0;
}

bool Mp3Writer::open(
    const QString &path, const AudioFileSettings &settings, Placement placement, Error *error) {
    m_format = settings.format;
    m_encoder = Mp3Encoder::create({settings.format, 0, false, settings.bitRateMode, settings.bitRate,
                                       mp3VariableQuality(settings.quality)},
        error);
    return m_isOpen = m_encoder && m_target.open(path, placement, error);
}

Mp3Writer::~Mp3Writer() {
    if (m_isOpen && m_target.isGrowing())
        finish(nullptr);
}

bool Mp3Writer::append(const QByteArray &bytes) {
    if (m_failure || !m_target.file().writeAt(m_size, bytes, &m_failure))
        return false;
    m_size += quint64(bytes.size());
    return true;
}

bool Mp3Writer::write(const float *samples, qint64 frames, Error *error) {
    m_length += frames;
    if (!m_failure)
        append(m_encoder->encode(samples, frames, &m_failure));
    return !m_failure || fail(error, m_failure);
}

bool Mp3Writer::finish(Error *error) {
    if (!m_isOpen)
        return fail(error, m_failure);
    m_isOpen = false;
    if (!m_failure)
        append(m_encoder->drain(&m_failure));
    if (m_size)
        m_target.file().writeAt(0, m_encoder->firstFrame(), m_failure ? nullptr : &m_failure);
    if (!m_failure)
        m_target.finish(&m_failure);
    m_target.abandon();
    return !m_failure || fail(error, m_failure);
}
