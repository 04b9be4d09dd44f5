#pragma once

#include "Platform/Audio/AudioFormat.h"
#include "Platform/Kernel/Error.h"

#include <QString>

#include <limits>
#include <memory>

/// How a new file keeps its sound.
struct AudioFileSettings {
    enum class Type { M4a, Wav, Mp3 };
    enum class BitRateMode { Constant, Average, Variable };

    Type type = Type::M4a;
    /// Of the samples that come. The file has the same, or the nearest that its encoding knows.
    AudioFormat format;

    /// WAV: 16, 24 or 32, or 32 and floating point. 0 leaves it open, which makes 16.
    int bitDepth = 0;
    bool isFloat = false;

    /// 0 to 127, for M4A and for MP3 of variable bit rate.
    int quality = 64;
    /// kbit/s for all channels together; 0 leaves it to the quality.
    int bitRate = 0;
    /// MP3.
    BitRateMode bitRateMode = BitRateMode::Variable;
};

/// Writes an audio file. One thread at a time.
class AudioFileWriter {
public:
    enum class Placement {
        /// The file takes its name when it's finished; until then, whatever had that name stays. Without
        /// finish() nothing is left. For exports.
        WhenFinished,
        /// The file is there at once, replacing another, and grows on the disk as the samples come. All but
        /// the last moment survives a crash. For recordings.
        AtOnce,
    };

    /// Null on failure.
    static std::unique_ptr<AudioFileWriter> create(
        const QString &path, const AudioFileSettings &settings, Placement placement, Error *error = nullptr);
    /// Without finish(), a recording is finished as well as it can be.
    virtual ~AudioFileWriter() = default;

    /// Of the samples that write() takes.
    virtual AudioFormat format() const = 0;
    /// Frames in the file.
    virtual qint64 length() const = 0;
    /// The most frames that the format allows.
    virtual qint64 maximumLength() const { return std::numeric_limits<qint64>::max(); }
    /// The frame that the next write starts with.
    virtual qint64 position() const { return length(); }
    /// What is written next replaces what is there, and goes on behind the end. False where that can't be
    /// done, as in a new file of compressed sound.
    virtual bool seek(qint64 frame) { return frame == length(); }
    /// After a failure only finish() may follow.
    virtual bool write(const float *samples, qint64 frames, Error *error = nullptr) = 0;
    /// Encodes what is left and closes the file. An export that failed before fails again and leaves nothing.
    /// A recording is whole for everybody then, but the disk may still be at work: whoever can wait syncs it.
    virtual bool finish(Error *error = nullptr) = 0;
};
