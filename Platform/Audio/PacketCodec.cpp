#include "Platform/Audio/PacketCodec.h"

#include "Platform/Audio/AacBitRates.h"
#include "Platform/Audio/AacFile.h"
#include "Platform/Audio/Mp3File.h"
#include "Platform/Audio/Mp3Writer.h"
#include "Platform/Audio/PacketDecoder.h"
#include "Platform/Audio/PacketJoint.h"

#include <algorithm>
#include <limits>

namespace {
bool hasEvenPackets(const AudioFileReader &file, qint64 frames) {
    for (qint64 packet = 1; packet < file.packetCount(); ++packet)
        if (file.firstFrameOf(packet) - file.firstFrameOf(packet - 1) != frames)
            return false;
    return file.packetCount() > 0;
}

class AacPacketFile final : public PacketFile {
public:
    bool append(const QByteArray &packet, int frames, Error *error) override {
        return file.append({{packet, frames}}, error);
    }
    bool finish(Error *error) override { return file.finish(false, error); }
    AacFile file;
};

class AacPacketSource final : public PacketSource {
public:
    explicit AacPacketSource(std::shared_ptr<AudioFileReader> file)
        : m_file(std::move(file)) {}
    QByteArray packet(qint64 index, Error *error) override { return m_file->storedPacket(index, error); }

private:
    const std::shared_ptr<AudioFileReader> m_file;
};

class AacCodec final : public PacketCodec {
public:
    bool open(const AudioFileSettings &settings) {
        m_format = settings.format;
        m_bitRate = aacBitRate(settings, m_format);
        const auto encoder = AacEncoder::create(m_format, m_bitRate);
        m_configuration = encoder ? encoder->configuration() : QByteArray();
        return m_configuration.size() >= 2;
    }
    qint64 packetFrames() const override { return AacEncoder::FramesInPacket; }
    qint64 priming() const override { return AacEncoder::Priming; }
    QList<QByteArray> encode(const AudioBuffer &sound) const override {
        QList<AacEncoder::Packet> packets;
        const auto encoder = AacEncoder::create(m_format, m_bitRate);
        QList<QByteArray> result;
        if (encoder && encoder->encode(sound.samples(), sound.frames(), packets) && encoder->drain(packets))
            for (const AacEncoder::Packet &packet : packets)
                result.append(packet.data);
        return result;
    }
    double mismatch(const QByteArray &before, const QByteArray &after, const float *expected) const override {
        return PacketJoint::mismatch(m_configuration, before, after, m_format, expected);
    }
    std::unique_ptr<PacketSource> open(const std::shared_ptr<AudioFileReader> &file) const override {
        // The first two bytes tell all but extensions, which would show in the format.
        const bool isSame = file->fileFormat().formatID == AudioFileFormat::Aac &&
                            file->format() == m_format &&
                            file->decoderConfiguration().startsWith(m_configuration.first(2)) &&
                            hasEvenPackets(*file, packetFrames());
        return isSame ? std::make_unique<AacPacketSource>(file) : nullptr;
    }
    std::unique_ptr<PacketFile> create(const QString &path, qint64 priming, Error *error) const override {
        auto result = std::make_unique<AacPacketFile>();
        const AacIndex::Track track{m_format, m_configuration, m_bitRate, priming};
        return result->file.open(path, track, AudioFileWriter::Placement::WhenFinished, error)
                   ? std::move(result)
                   : nullptr;
    }
    void keepUpWith(const AudioFileReader &file) override {
        const int highest = aacBitRates(m_format.sampleRate).last() * m_format.channels;
        m_bitRate = std::max(m_bitRate, std::min(file.bitRate(), highest));
    }

private:
    AudioFormat m_format;
    int m_bitRate = 0;
    QByteArray m_configuration;
};

class Mp3PacketFile final : public PacketFile {
public:
    bool append(const QByteArray &packet, int frames, Error *error) override {
        return file.append(packet, frames, error);
    }
    bool finish(Error *error) override { return file.finish(false, error); }
    Mp3File file;
};

class Mp3PacketSource final : public PacketSource {
public:
    explicit Mp3PacketSource(std::shared_ptr<AudioFileReader> file)
        : m_file(std::move(file)) {}
    QByteArray packet(qint64 index, Error *error) override {
        // A frame's data may begin that many frames before it, where they are small.
        constexpr qint64 FurthestBack = 32;
        if (index != m_next || !index) {
            m_unpacker = {};
            m_next = std::max<qint64>(index - FurthestBack, 0);
        }
        QByteArray packet;
        for (; m_next <= index; ++m_next) {
            const QByteArray frame = m_file->storedPacket(m_next, error);
            if (frame.isNull())
                return {};
            packet = m_unpacker.add(frame);
        }
        if (packet.isNull())
            fail(error, Error::cocoa(CocoaError::FileReadCorruptFile));
        return packet;
    }

private:
    const std::shared_ptr<AudioFileReader> m_file;
    Mp3Unpacker m_unpacker;
    qint64 m_next = 0;
};

class Mp3Codec final : public PacketCodec {
public:
    bool open(const AudioFileSettings &settings) {
        // The rates that MP3 knows.
        constexpr int Rates[] = {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000};
        const int rate = settings.format.sampleRate;
        m_settings = {settings.format, rate, false, AudioFileSettings::BitRateMode::Variable, 0,
            mp3VariableQuality(settings.quality), false};
        return std::find(std::begin(Rates), std::end(Rates), rate) != std::end(Rates) &&
               settings.format.channels <= 2 &&
               settings.bitRateMode == AudioFileSettings::BitRateMode::Variable;
    }
    qint64 packetFrames() const override { return m_settings.sampleRate >= 32000 ? 1152 : 576; }
    qint64 priming() const override { return EncoderDelay + Mp3File::DecoderDelay; }
    qint64 leastPriming() const override { return Mp3File::DecoderDelay; }
    /// The first is silent.
    qint64 leadIn() const override { return 3; }
    QList<QByteArray> encode(const AudioBuffer &sound) const override {
        const auto encoder = Mp3Encoder::create(m_settings);
        QByteArray stream = encoder ? encoder->encode(sound.samples(), sound.frames()) : QByteArray();
        const QByteArray rest = stream.isNull() ? QByteArray() : encoder->drain();
        if (rest.isNull())
            return {};
        stream += rest;
        Mp3Unpacker unpacker;
        QList<QByteArray> packets;
        for (const QByteArray &frame : mp3Frames(stream))
            packets.append(unpacker.add(frame));
        return packets;
    }
    double mismatch(const QByteArray &before, const QByteArray &after, const float *expected) const override {
        constexpr double Unusable = std::numeric_limits<double>::max();
        const CodecParameters codec(avcodec_parameters_alloc());
        codec->codec_type = AVMEDIA_TYPE_AUDIO;
        codec->codec_id = AV_CODEC_ID_MP3;
        PacketDecoder decoder;
        if (!decoder.open(*codec, {}))
            return Unusable;
        // A silent frame gives room to those that are too large for one.
        Mp3Packer packer;
        QByteArray stream = packer.add(silentMp3Packet(before));
        stream += packer.add(before) + packer.add(after);
        stream += packer.finish();
        AudioBuffer heard;
        for (const QByteArray &frame : mp3Frames(stream))
            heard = decoder.decode(frame);
        return PacketJoint::difference(heard, m_settings.format, packetFrames(), expected);
    }
    std::unique_ptr<PacketSource> open(const std::shared_ptr<AudioFileReader> &file) const override {
        const auto header = file->packetCount() ? Mp3Header::read(file->storedPacket(0)) : std::nullopt;
        const bool isSame = file->fileFormat().formatID == AudioFileFormat::Mp3 && header &&
                            file->format() == m_settings.format && header->frames() == packetFrames() &&
                            hasEvenPackets(*file, packetFrames());
        return isSame ? std::make_unique<Mp3PacketSource>(file) : nullptr;
    }
    std::unique_ptr<PacketFile> create(const QString &path, qint64 priming, Error *error) const override {
        auto result = std::make_unique<Mp3PacketFile>();
        return result->file.open(path, priming, error) ? std::move(result) : nullptr;
    }
    void keepUpWith(const AudioFileReader &file) override {
        // About what the qualities 2 and 0 give.
        constexpr int Good = 120, Best = 200;
        const int quality = file.bitRate() > Best ? 0 : file.bitRate() > Good ? 2 : 4;
        m_settings.variableQuality = std::min(m_settings.variableQuality, quality);
    }

private:
    static constexpr qint64 EncoderDelay = 576;
    Mp3Encoder::Settings m_settings;
};

template <typename Codec>
std::unique_ptr<PacketCodec> opened(const AudioFileSettings &settings) {
    auto codec = std::make_unique<Codec>();
    return codec->open(settings) ? std::move(codec) : nullptr;
}
} // namespace

std::unique_ptr<PacketCodec> PacketCodec::create(const AudioFileSettings &settings) {
    // Who asks for a bit rate gets it.
    if (settings.bitRate || !settings.format.isValid())
        return nullptr;
    const bool isKnown = aacSampleRate(settings.format.sampleRate) == settings.format.sampleRate;
    if (settings.type == AudioFileSettings::Type::M4a && isKnown)
        return opened<AacCodec>(settings);
    return settings.type == AudioFileSettings::Type::Mp3 ? opened<Mp3Codec>(settings) : nullptr;
}
