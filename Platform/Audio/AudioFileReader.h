#pragma once

#include "Platform/Audio/AudioSource.h"
#include "Platform/Kernel/FourCharCode.h"

#include <QByteArray>
#include <QString>

#include <memory>

/// How a file keeps its sound.
struct AudioFileFormat {
    static constexpr quint32 LinearPcm = fourCharCode("lpcm");
    static constexpr quint32 Aac = fourCharCode("aac ");
    static constexpr quint32 Mp3 = fourCharCode(".mp3");

    /// One of the above, or another encoding's code.
    quint32 formatID = 0;
    AudioFormat format;
    /// Of a sample as stored; 0 for a compressed file.
    int bitDepth = 0;
    bool isFloat = false;

    bool operator==(const AudioFileFormat &) const = default;
};

/// An audio file, read sample by sample: any stretch equals the same stretch of the whole file decoded.
///
/// A read that meets a damaged place fails as a whole. Opens M4A, MP4, AAC, MP3, WAV, AIFF and CAF files,
/// told apart by content. A recording that was never closed has the length 0.
class AudioFileReader : public AudioSource {
public:
    /// Null when it can't be opened or holds no sound.
    static std::unique_ptr<AudioFileReader> open(const QString &path, Error *error = nullptr);
    /// Reads a file that no other program knows. While the answer is kept, opening it is quick, under
    /// whatever name and however new it is. Null as above.
    static std::shared_ptr<const void> keepOwnFile(const QString &path);
    /// The same for a copy of the file that `original` reads, which isn't read again. Null, too, where that
    /// file may have changed since it was opened.
    static std::shared_ptr<const void> keepOwnCopy(const QString &path, const AudioFileReader &original);

    virtual const AudioFileFormat &fileFormat() const = 0;
    AudioFormat format() const override { return fileFormat().format; }
    /// What had to be read of the file to open it, which takes long for hours of compressed sound. While
    /// somebody keeps it, opening the file again is quick, if it hasn't changed.
    virtual std::shared_ptr<const void> contents() const = 0;
    /// Of all channels together, in kbit/s, on average.
    virtual int bitRate() const = 0;

    // The sound as it's stored, in packets. Uncompressed sound has packets of some thousand frames.
    virtual qint64 packetCount() const = 0;
    /// The packet that holds a frame.
    virtual qint64 packetAt(qint64 frame) const = 0;
    /// Negative where a packet only prepares the decoder.
    virtual qint64 firstFrameOf(qint64 packet) const = 0;
    /// Null on failure.
    virtual QByteArray storedPacket(qint64 packet, Error *error = nullptr) const = 0;
    /// What a decoder must know before its first packet, such as AAC's AudioSpecificConfig.
    virtual QByteArray decoderConfiguration() const = 0;
};
