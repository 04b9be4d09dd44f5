#include "Platform/Audio/SpeedSource.h"

#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/TempoFilter.h"

#include <algorithm>
#include <atomic>
#include <cmath>

struct SpeedSource::Private {
    std::unique_ptr<AudioSource> source;
    std::atomic<double> wantedRate = 1;
    bool keepsPitch = true;

    /// The rate that is played, from where in the source, and how much of it has been given.
    double rate = 1;
    qint64 start = 0;
    qint64 given = 0;

    std::unique_ptr<TempoFilter> tempo;
    std::unique_ptr<AudioConverter> converter;
    AudioBuffer ready;
    qint64 used = 0;
    bool isDrained = false;

    qint64 position() const { return std::min(start + std::llround(double(given) * rate), source->length()); }
    void restart(qint64 frame) {
        rate = wantedRate;
        start = frame;
        given = used = 0;
        isDrained = false;
        ready = AudioBuffer(source->format());
        source->seek(frame);
        tempo.reset();
        converter.reset();
        const AudioFormat format = source->format();
        if (rate == 1)
            return;
        if (keepsPitch) {
            tempo = std::make_unique<TempoFilter>(format, rate);
        } else {
            // Only the ratio counts; larger numbers hit it better.
            constexpr int Finer = 16;
            converter = std::make_unique<AudioConverter>(
                AudioFormat{int(std::lround(format.sampleRate * rate * Finer)), format.channels},
                AudioFormat{format.sampleRate * Finer, format.channels});
        }
    }
    bool fill(Error *error);
};

/// Gets more to give. Silence when there is nothing more: the stages give about the right length, not
/// exactly.
bool SpeedSource::Private::fill(Error *error) {
    AudioBuffer input(source->format(), 2048);
    used = 0;
    if (isDrained) {
        ready = std::move(input);
        return true;
    }
    const qint64 count = source->read(input.samples(), input.frames(), error);
    if (count < 0)
        return false;
    isDrained = count == 0;
    if (tempo)
        ready = tempo->convert(input.samples(), count);
    else
        ready = count ? converter->convert(input.samples(), count) : converter->drain();
    return true;
}

SpeedSource::SpeedSource(std::unique_ptr<AudioSource> source, double rate, bool keepsPitch)
    : d(std::make_unique<Private>()) {
    d->source = std::move(source);
    d->keepsPitch = keepsPitch;
    setRate(rate);
    d->restart(d->source->position());
}

SpeedSource::~SpeedSource() = default;

void SpeedSource::setRate(double rate) {
    d->wantedRate = std::clamp(rate, 1.0 / 16, 16.0);
}

double SpeedSource::rate() const {
    return d->wantedRate;
}

AudioFormat SpeedSource::format() const {
    return d->source->format();
}

qint64 SpeedSource::length() const {
    return d->source->length();
}

qint64 SpeedSource::position() const {
    return d->position();
}

void SpeedSource::seek(qint64 frame) {
    d->restart(std::clamp<qint64>(frame, 0, length()));
}

qint64 SpeedSource::read(float *samples, qint64 frames, Error *error) {
    if (d->rate != d->wantedRate)
        d->restart(d->position());
    frames = std::clamp<qint64>(std::llround(double(length() - d->start) / d->rate) - d->given, 0, frames);
    if (d->rate == 1) {
        const qint64 count = d->source->read(samples, frames, error);
        d->given += std::max<qint64>(count, 0);
        return count;
    }
    const int channels = format().channels;
    for (qint64 done = 0; done < frames;) {
        if (d->used == d->ready.frames() && !d->fill(error))
            return -1;
        const qint64 count = std::min(frames - done, d->ready.frames() - d->used);
        std::copy_n(d->ready.samples(d->used), count * channels, samples + done * channels);
        d->used += count;
        d->given += count;
        done += count;
    }
    return frames;
}
