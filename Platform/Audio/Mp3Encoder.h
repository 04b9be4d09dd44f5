#pragma once

#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Audio/AudioFormat.h"

#include <QByteArray>

struct lame_global_struct;

/// Encodes samples as an MP3 stream.
class Mp3Encoder {
public:
    struct Settings {
        /// Of the samples that come.
        AudioFormat format;
        /// Of the stream; 0 leaves it to the encoder.
        int sampleRate = 0;
        bool isMono = false;
        AudioFileSettings::BitRateMode mode = AudioFileSettings::BitRateMode::Variable;
        /// kbit/s: the constant or average one, or the least of a variable one. 0 leaves it to the encoder.
        int bitRate = 0;
        /// Of a variable bit rate: 0 is the best, 9 the smallest.
        int variableQuality = 4;
        /// Whether the stream begins with room for firstFrame().
        bool hasFirstFrame = true;
    };

    static std::unique_ptr<Mp3Encoder> create(const Settings &settings, Error *error = nullptr);

    /// The bytes that are ready; null on failure.
    QByteArray encode(const float *samples, qint64 frames, Error *error = nullptr);
    /// The rest. Nothing may follow.
    QByteArray drain(Error *error = nullptr);
    /// After the end: what belongs in the place of the stream's first bytes. It tells players how long the
    /// sound is and where it starts.
    QByteArray firstFrame() const;

private:
    using Lame = std::unique_ptr<lame_global_struct, int (*)(lame_global_struct *)>;
    Mp3Encoder(Lame lame, int channels)
        : m_lame(std::move(lame))
        , m_channels(channels) {}
    Lame m_lame;
    int m_channels;
};
