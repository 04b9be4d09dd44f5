/*
 * Wraps a PacketDecoder that is opened for AAC: create() describes the codec and answers an object
 * only if opening succeeds, and decode() passes packets on.
 */
#include "Platform/Audio/AacDecoder.h"

#include "Platform/Audio/PacketDecoder.h"

struct AacDecoder::Private {
    PacketDecoder decoder;
};

std::unique_ptr<AacDecoder> AacDecoder::create(const QByteArray &configuration, Error *error) {
    const CodecParameters codec(avcodec_parameters_alloc());
    codec->codec_type = AVMEDIA_TYPE_AUDIO;
    codec->codec_id = AV_CODEC_ID_AAC;
    // Raw AAC packets don't tell their sample rate, so it must come from here.
    setExtraData(*codec, configuration);
    auto d = std::make_unique<Private>();
    if (!d->decoder.open(*codec, {}, error))
        return nullptr;
    return std::unique_ptr<AacDecoder>(new AacDecoder(std::move(d)));
}

AacDecoder::AacDecoder(std::unique_ptr<Private> other)
    : d(std::move(other)) {}

AacDecoder::~AacDecoder() = default;

AudioBuffer AacDecoder::decode(const QByteArray &packet) {
    return d->decoder.decode(packet);
}
