#pragma once

#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/Libav.h"
#include "Platform/Audio/NewFile.h"

/// AAC in an MPEG-4 file.
class M4aWriter final : public AudioFileWriter {
public:
    ~M4aWriter() override;
    bool open(const QString &path, const AudioFileSettings &settings, Placement placement, Error *error);

    AudioFormat format() const override { return m_format; }
    qint64 length() const override { return m_length; }
    bool write(const float *samples, qint64 frames, Error *error) override;
    bool finish(Error *error) override;

private:
    bool encode(const float *samples, qint64 frames, Error *error);
    bool writePackets(const QList<AacEncoder::Packet> &packets, Error *error);
    bool writeTrailer(Error *error);
    void writeMinorVersion(quint32 version);

    NewFile m_target;
    AudioFormat m_format;
    std::unique_ptr<LibavFile> m_io;
    std::unique_ptr<AVFormatContext, LibavDeleter<avformat_free_context>> m_container;
    std::unique_ptr<AacEncoder> m_encoder;
    /// For sample rates that AAC doesn't know.
    std::unique_ptr<AudioConverter> m_converter;
    Packet m_packet{av_packet_alloc()};
    Error m_failure;
    qint64 m_length = 0;
    qint64 m_time = -AacEncoder::Priming;
    qint64 m_packets = 0;
    quint64 m_reserved = 0;
    bool m_isOpen = false;
};
