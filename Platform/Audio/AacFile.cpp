#include "Platform/Audio/AacFile.h"

#include <QtEndian>

bool AacFile::open(
    const QString &path, const Settings &settings, AudioFileWriter::Placement placement, Error *error) {
    if (!m_target.open(path, placement, error))
        return false;
    m_time = -settings.priming;
    m_io = std::make_unique<LibavFile>(m_target.file(), true);
    AVFormatContext *container = nullptr;
    int result = avformat_alloc_output_context2(&container, nullptr, "ipod", nullptr);
    if (result < 0)
        return fail(error, m_io->error(result));
    m_container.reset(container);
    container->pb = m_io->context();
    const int sampleRate = settings.format.sampleRate;
    AVStream *stream = avformat_new_stream(container, nullptr);
    stream->time_base = {1, sampleRate};
    AVCodecParameters &codec = *stream->codecpar;
    codec.codec_type = AVMEDIA_TYPE_AUDIO;
    codec.codec_id = AV_CODEC_ID_AAC;
    codec.sample_rate = sampleRate;
    codec.frame_size = AacEncoder::FramesInPacket;
    codec.initial_padding = int(settings.priming);
    codec.bit_rate = settings.bitRate * 1000;
    av_channel_layout_default(&codec.ch_layout, settings.format.channels);
    setExtraData(codec, settings.configuration);

    // The length is kept in this unit, and it must be exact.
    AVDictionary *options = nullptr;
    av_dict_set_int(&options, "movie_timescale", sampleRate, 0);
    result = avformat_write_header(container, &options);
    av_dict_free(&options);
    avio_flush(container->pb);
    if (result < 0 || container->pb->error < 0) {
        m_target.discard();
        return fail(error, m_io->error(result));
    }
    // The sound of an interrupted recording doesn't tell its rate, so it stands in the header until the end.
    if (isGrowing())
        writeMinorVersion(quint32(sampleRate));
    return true;
}

bool AacFile::append(const QList<AacEncoder::Packet> &packets, Error *error) {
    for (const AacEncoder::Packet &packet : packets) {
        // When the disk is full, there is still room for the list of packets that a recording ends with.
        constexpr quint64 Step = 1 << 20, BytesInListPerPacket = 8;
        const quint64 needed = quint64(avio_tell(m_io->context())) + quint64(packet.data.size()) +
                               quint64(++m_packets) * BytesInListPerPacket + 4096;
        if (isGrowing() && needed > m_reserved) {
            m_reserved = m_target.file().reserve(needed + Step) ? needed + Step : needed;
            if (!m_target.file().reserve(m_reserved, error))
                return false;
        }

        m_packet->data = reinterpret_cast<uint8_t *>(const_cast<char *>(packet.data.constData()));
        m_packet->size = int(packet.data.size());
        m_packet->pts = m_packet->dts = m_time;
        m_packet->duration = packet.frames;
        m_packet->flags = AV_PKT_FLAG_KEY;
        m_time += packet.frames;
        const int result = av_write_frame(m_container.get(), m_packet.get());
        if (isGrowing())
            avio_flush(m_io->context());
        if (result < 0 || m_io->context()->error < 0)
            return fail(error, m_io->error(result));
    }
    return true;
}

bool AacFile::finish(bool hasFailed, Error *error) {
    const bool isClosed = (hasFailed && !isGrowing()) || writeTrailer(error);
    const bool isFinished = !hasFailed && isClosed && m_target.finish(error);
    m_target.abandon();
    return isFinished;
}

void AacFile::writeMinorVersion(quint32 version) {
    constexpr quint64 Offset = 12;
    version = qToBigEndian(version);
    m_target.file().writeAt(Offset, QByteArrayView(reinterpret_cast<const char *>(&version), sizeof version));
}

bool AacFile::writeTrailer(Error *error) {
    m_io->forgetError();
    const int result = av_write_trailer(m_container.get());
    avio_flush(m_io->context());
    if (result < 0 || m_io->context()->error < 0)
        return fail(error, m_io->error(result));
    constexpr quint32 UsualMinorVersion = 0x200;
    if (isGrowing())
        writeMinorVersion(UsualMinorVersion);
    const quint64 end = m_target.file().size();
    return m_target.file().truncate(end, error);
}
