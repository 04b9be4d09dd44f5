#pragma once

#include "Platform/Audio/AudioFormat.h"
#include "Platform/Kernel/Error.h"

/// Sound that can be pulled: a file, a stage of the render graph, the whole graph.
///
/// Reading in any portions gives the same samples, and so does reading after a seek, but for stages with a
/// memory (boost, speed with the pitch kept), which start afresh. One thread at a time; reading may wait for
/// the disk, so it's never done on a device's thread.
class AudioSource {
public:
    virtual ~AudioSource() = default;

    /// Stays the same for the life of the source.
    virtual AudioFormat format() const = 0;
    /// In frames.
    virtual qint64 length() const = 0;
    /// The frame that the next read starts with.
    virtual qint64 position() const = 0;
    /// Clamped to 0…length. Costs little; what goes wrong is told by the next read.
    virtual void seek(qint64 frame) = 0;
    /// Writes up to `frames` frames to `samples` and answers how many, -1 on failure. Fewer than asked for
    /// come at the end and before a place that can't be read: the next read answers 0 or fails.
    virtual qint64 read(float *samples, qint64 frames, Error *error = nullptr) = 0;
};
