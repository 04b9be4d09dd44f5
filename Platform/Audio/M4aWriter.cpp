#include "Platform/Audio/M4aWriter.h"

#include "Platform/Audio/AacBitRates.h"

#include <QtEndian>

bool M4aWriter::open(
    const QString &path, const AudioFileSettings &settings, Placement placement, Error *error) {
    m_format = settings.format;
    const AudioFormat format{aacSampleRate(m_format.sampleRate), m_format.channels};
    if (format != m_format)
        m_converter = std::make_unique<AudioConverter>(m_format, format);
    const int bitRate = aacBitRate(settings, format);
    m_encoder = AacEncoder::create(format, bitRate, error);
    if (!m_encoder || !m_target.open(path, placement, error))
        return false;

    m_io = std::make_unique<LibavFile>(m_target.file(), true);
    AVFormatContext *container = nullptr;
    int result = avformat_alloc_output_context2(&container, nullptr, "ipod", nullptr);
    if (result < 0)
        return fail(error, m_io->error(result));
    m_container.reset(container);
    container->pb = m_io->context();
    AVStream *stream = avformat_new_stream(container, nullptr);
    stream->time_base = {1, format.sampleRate};
    AVCodecParameters &codec = *stream->codecpar;
    codec.codec_type = AVMEDIA_TYPE_AUDIO;
    codec.codec_id = AV_CODEC_ID_AAC;
    codec.sample_rate = format.sampleRate;
    codec.frame_size = AacEncoder::FramesInPacket;
    codec.initial_padding = AacEncoder::Priming;
    codec.bit_rate = bitRate * 1000;
    av_channel_layout_default(&codec.ch_layout, format.channels);
    setExtraData(codec, m_encoder->configuration());

    // The length is kept in this unit, and it must be exact.
    AVDictionary *options = nullptr;
    av_dict_set_int(&options, "movie_timescale", format.sampleRate, 0);
    result = avformat_write_header(container, &options);
    av_dict_free(&options);
    avio_flush(container->pb);
    if (result < 0 || container->pb->error < 0) {
        m_target.discard();
        return fail(error, m_io->error(result));
    }
    // The sound of an interrupted recording doesn't tell its rate, so it stands in the header until the end.
    if (m_target.isGrowing())
        writeMinorVersion(quint32(format.sampleRate));
    return m_isOpen = true;
}

M4aWriter::~M4aWriter() {
    if (m_isOpen && m_target.isGrowing())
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
        writePackets(packets, &m_failure);
    return !m_failure || fail(error, m_failure);
}

bool M4aWriter::writePackets(const QList<AacEncoder::Packet> &packets, Error *error) {
    for (const AacEncoder::Packet &packet : packets) {
        // When the disk is full, there is still room for the list of packets that a recording ends with.
        constexpr quint64 Step = 1 << 20, BytesInListPerPacket = 8;
        const quint64 needed = quint64(avio_tell(m_io->context())) + quint64(packet.data.size()) +
                               quint64(++m_packets) * BytesInListPerPacket + 4096;
        if (m_target.isGrowing() && needed > m_reserved) {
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
        if (m_target.isGrowing())
            avio_flush(m_io->context());
        if (result < 0 || m_io->context()->error < 0)
            return fail(error, m_io->error(result));
    }
    return true;
}

bool M4aWriter::finish(Error *error) {
    if (!m_isOpen)
        return fail(error, m_failure);
    m_isOpen = false;
    Error failure = m_failure;
    if (!failure && m_converter) {
        const AudioBuffer rest = m_converter->drain();
        encode(rest.samples(), rest.frames(), &failure);
    }
    QList<AacEncoder::Packet> packets;
    // Without any packet there would be no track, and nobody could go on with the file.
    const bool isEmpty = m_packets == 0 && m_length == 0;
    const int channels = m_container->streams[0]->codecpar->ch_layout.nb_channels;
    if (isEmpty && !failure)
        m_encoder->encode(AudioBuffer({1, channels}, 1).samples(), 1, packets, &failure);
    if (!failure && m_encoder->drain(packets, &failure))
        writePackets(isEmpty ? packets.first(1) : packets, &failure);
    // A recording is closed whatever happened, with all that it got.
    if (!failure || m_target.isGrowing())
        writeTrailer(failure ? nullptr : &failure);
    if (!failure)
        m_target.finish(&failure);
    m_target.abandon();
    return !failure || fail(error, m_failure = failure);
}

void M4aWriter::writeMinorVersion(quint32 version) {
    constexpr quint64 Offset = 12;
    version = qToBigEndian(version);
    m_target.file().writeAt(Offset, QByteArrayView(reinterpret_cast<const char *>(&version), sizeof version));
}

bool M4aWriter::writeTrailer(Error *error) {
    m_io->forgetError();
    const int result = av_write_trailer(m_container.get());
    avio_flush(m_io->context());
    if (result < 0 || m_io->context()->error < 0)
        return fail(error, m_io->error(result));
    constexpr quint32 UsualMinorVersion = 0x200;
    if (m_target.isGrowing())
        writeMinorVersion(UsualMinorVersion);
    const quint64 end = m_target.file().size();
    return m_target.file().truncate(end, error);
}
