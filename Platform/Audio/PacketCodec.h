#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/AudioFileWriter.h"

/// A new file that is filled with packets. Without finish() nothing is left of it.
class PacketFile {
public:
    virtual ~PacketFile() = default;
    /// `frames` is how many of the packet's are part of the file; fewer than all only in the last one.
    virtual bool append(const QByteArray &packet, int frames, Error *error) = 0;
    virtual bool finish(Error *error) = 0;
};

/// The packets of a file of compressed sound. One thread at a time.
class PacketSource {
public:
    virtual ~PacketSource() = default;
    /// Null on failure.
    virtual QByteArray packet(qint64 index, Error *error) = 0;
};

/// A compression whose packets all have the same length, and may come from several encodings. Any thread.
/// See PacketJoint.h for where they meet.
class PacketCodec {
public:
    /// For new files of these settings; null where they can't be filled with packets, as for a constant bit
    /// rate.
    static std::unique_ptr<PacketCodec> create(const AudioFileSettings &settings);
    virtual ~PacketCodec() = default;

    virtual qint64 packetFrames() const = 0;
    /// How many frames of an encoder's packets precede the first that it got.
    virtual qint64 priming() const = 0;
    /// What a file must have of that, at least.
    virtual qint64 leastPriming() const { return 0; }
    /// How many packets a decoder must get before the one from which on the sound is right.
    virtual qint64 leadIn() const { return 1; }
    /// Packets of the sound and of the silence around it. Empty on failure.
    virtual QList<QByteArray> encode(const AudioBuffer &sound) const = 0;
    /// How far two neighbours are from the sound that they should make together.
    virtual double mismatch(
        const QByteArray &before, const QByteArray &after, const float *expected) const = 0;

    /// Null for a file whose packets can't stand beside the codec's own.
    virtual std::unique_ptr<PacketSource> open(const std::shared_ptr<AudioFileReader> &file) const = 0;
    virtual std::unique_ptr<PacketFile> create(const QString &path, qint64 priming, Error *error) const = 0;
    /// Encodes no worse than a file that sound is taken from.
    virtual void keepUpWith(const AudioFileReader &file) = 0;
};
