/*
 * Feeds float samples to LAME and collects the MP3 bytes it returns. create() configures the
 * encoder, encode() mixes the input down to at most two channels and passes it on, and drain()
 * fetches what LAME still holds. firstFrame() describes the whole stream, so it belongs after
 * drain().
 */
#include "Platform/Audio/Mp3Encoder.h"

#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/PcmSamples.h"

#include <lame/lame.h>

#include <algorithm>
#include <vector>

static bool failToEncode(Error *error) {
    return fail(error, Error::cocoa(CocoaError::FileWriteUnknown));
}

std::unique_ptr<Mp3Encoder> Mp3Encoder::create(const Settings &settings, Error *error) {
    using enum AudioFileSettings::BitRateMode;
    Lame lame(lame_init(), lame_close);
    // What the library has to say comes as an error.
    const auto silent = [](const char *, va_list) {};
    lame_set_errorf(lame.get(), silent);
    lame_set_msgf(lame.get(), silent);
    lame_set_debugf(lame.get(), silent);

    // encode() mixes down by the same rule, so six channels are announced as two and arrive as
    // two. The constructor gets the full count, which encode() needs to read its input.
    const int channels = std::min(settings.format.channels, 2);
    lame_set_in_samplerate(lame.get(), settings.format.sampleRate);
    lame_set_num_channels(lame.get(), channels);
    if (settings.sampleRate)
        lame_set_out_samplerate(lame.get(), settings.sampleRate);
    lame_set_bWriteVbrTag(lame.get(), settings.hasFirstFrame);
    if (settings.isMono)
        lame_set_mode(lame.get(), MONO);
    lame_set_VBR(lame.get(), settings.mode == Constant  ? vbr_off
                             : settings.mode == Average ? vbr_abr
                                                        : vbr_mtrh);
    if (settings.mode == Variable)
        lame_set_VBR_quality(lame.get(), float(settings.variableQuality));
    if (settings.bitRate && settings.mode == Constant)
        lame_set_brate(lame.get(), settings.bitRate);
    else if (settings.bitRate && settings.mode == Average)
        lame_set_VBR_mean_bitrate_kbps(lame.get(), settings.bitRate);
    else if (settings.bitRate)
        lame_set_VBR_min_bitrate_kbps(lame.get(), settings.bitRate);
    // The parameters take effect together here, so every setter has to come before. LAME also
    // refuses combinations here that it can't encode.
    if (!settings.format.isValid() || lame_init_params(lame.get()) < 0) {
        fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
        return nullptr;
    }
    return std::unique_ptr<Mp3Encoder>(new Mp3Encoder(std::move(lame), settings.format.channels));
}

QByteArray Mp3Encoder::encode(const float *samples, qint64 frames, Error *error) {
    const int channels = std::min(m_channels, 2);
    std::vector<float> clipped(size_t(frames * channels));
    mixChannels(samples, m_channels, clipped.data(), channels, frames);
    std::transform(clipped.begin(), clipped.end(), clipped.begin(), clippedSample);
    // The library's own bound for what a call can give.
    QByteArray bytes(frames * 5 / 4 + 7200, Qt::Uninitialized);
    auto to = reinterpret_cast<unsigned char *>(bytes.data());
    // The call for separate channels wants a left and a right buffer, so mono passes the same one
    // twice.
    const int size = channels == 1 ? lame_encode_buffer_ieee_float(m_lame.get(), clipped.data(),
                                         clipped.data(), int(frames), to, int(bytes.size()))
                                   : lame_encode_buffer_interleaved_ieee_float(
                                         m_lame.get(), clipped.data(), int(frames), to, int(bytes.size()));
    if (size < 0) {
        failToEncode(error);
        return {};
    }
    // LAME may keep all samples for later and return 0. The result is then empty but not null,
    // which tells it from a failure.
    bytes.truncate(size);
    return bytes;
}

QByteArray Mp3Encoder::drain(Error *error) {
    QByteArray bytes(7200, Qt::Uninitialized);
    const int size =
        lame_encode_flush(m_lame.get(), reinterpret_cast<unsigned char *>(bytes.data()), int(bytes.size()));
    if (size < 0) {
        failToEncode(error);
        return {};
    }
    bytes.truncate(size);
    return bytes;
}

QByteArray Mp3Encoder::firstFrame() const {
    // Asked with no room, LAME only returns the size that the tag needs; the second call fills it
    // in.
    QByteArray bytes(qsizetype(lame_get_lametag_frame(m_lame.get(), nullptr, 0)), Qt::Uninitialized);
    lame_get_lametag_frame(
        m_lame.get(), reinterpret_cast<unsigned char *>(bytes.data()), size_t(bytes.size()));
    return bytes;
}
