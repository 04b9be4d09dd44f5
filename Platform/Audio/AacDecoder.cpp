#include "Platform/Audio/AacDecoder.h"

#include "Platform/Audio/PacketDecoder.h"

#include <algorithm>

struct AacDecoder::Private {
    PacketDecoder decoder;
    std::vector<float> samples;
};

std::unique_ptr<AacDecoder> AacDecoder::create(const QByteArray &configuration, Error *error) {
    const CodecParameters codec(avcodec_parameters_alloc());
    codec->codec_type = AVMEDIA_TYPE_AUDIO;
    codec->codec_id = AV_CODEC_ID_AAC;
    setExtraData(*codec, configuration);
    auto d = std::make_unique<Private>();
    if (!d->decoder.open(*codec, {}, error))
        return nullptr;
    return std::unique_ptr<AacDecoder>(new AacDecoder(std::move(d)));
}

AacDecoder::AacDecoder(std::unique_ptr<Private> other)
    : d(std::move(other)) {}

AacDecoder::~AacDecoder() = default;

AudioBuffer AacDecoder::decode(const QByteArray &bytes) {
    const Packet packet(av_packet_alloc());
    if (av_new_packet(packet.get(), int(bytes.size())) < 0)
        return {};
    std::copy(bytes.begin(), bytes.end(), packet->data);
    if (!d->decoder.decode(packet.get(), d->samples))
        return {};
    const AudioFormat format = d->decoder.format();
    AudioBuffer sound(format, qint64(d->samples.size()) / format.channels);
    std::copy(d->samples.begin(), d->samples.end(), sound.samples());
    return sound;
}
