#pragma once

#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/Libav.h"
#include "Platform/Audio/NewFile.h"

/// A new MPEG-4 file, filled with packets of AAC.
class AacFile {
public:
    struct Settings {
        AudioFormat format;
        QByteArray configuration;
        /// kbit/s for all channels.
        int bitRate = 0;
        /// How many frames of the first packets aren't part of the sound.
        qint64 priming = AacEncoder::Priming;
    };
    bool open(const QString &path, const Settings &settings, AudioFileWriter::Placement placement,
        Error *error = nullptr);
    bool append(const QList<AacEncoder::Packet> &packets, Error *error = nullptr);
    qint64 packets() const { return m_packets; }
    /// A recording is closed whatever happened, with all that it got; an export that has failed goes.
    bool finish(bool hasFailed, Error *error = nullptr);
    bool isGrowing() const { return m_target.isGrowing(); }

private:
    bool writeTrailer(Error *error);
    void writeMinorVersion(quint32 version);

    NewFile m_target;
    std::unique_ptr<LibavFile> m_io;
    std::unique_ptr<AVFormatContext, LibavDeleter<avformat_free_context>> m_container;
    Packet m_packet{av_packet_alloc()};
    qint64 m_time = 0;
    qint64 m_packets = 0;
    quint64 m_reserved = 0;
};
