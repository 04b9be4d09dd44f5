#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/AudioSource.h"

#include <memory>

/// Plays another source faster or slower, its pitch kept or following. The rate may change at any time.
///
/// Unlike those of other sources, its length and positions count the frames of the source that it plays; what
/// is read has length ÷ rate of them, exactly. At the rate 1 the samples pass unchanged.
class SpeedSource : public AudioSource {
public:
    explicit SpeedSource(std::unique_ptr<AudioSource> source, double rate = 1, bool keepsPitch = true);
    ~SpeedSource() override;

    /// Any thread; takes effect with the next read. Rates from 1/16 to 16.
    void setRate(double rate);
    double rate() const;

    AudioFormat format() const override;
    qint64 length() const override;
    qint64 position() const override;
    void seek(qint64 frame) override;
    /// Blends over from what would have been heard otherwise.
    void seek(qint64 frame, const AudioBuffer &before);
    qint64 read(float *samples, qint64 frames, Error *error = nullptr) override;

private:
    struct Private;
    std::unique_ptr<Private> d;
};
