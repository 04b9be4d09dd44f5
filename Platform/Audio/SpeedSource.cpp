#include "Platform/Audio/SpeedSource.h"

#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/TempoFilter.h"

#include <algorithm>
#include <atomic>
#include <cmath>

/// A change of speed must not click.
constexpr double BlendSeconds = 0.02;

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
    /// Why there is no more.
    Error failure;

    /// What would have come without the last change, and how much of it is past.
    AudioBuffer before;
    qint64 blended = 0;

    qint64 position() const { return std::min(start + std::llround(double(given) * rate), source->length()); }
    void restart(qint64 frame) {
        rate = wantedRate;
        start = frame;
        given = used = 0;
        isDrained = false;
        failure = {};
        before = AudioBuffer(source->format());
        ready = AudioBuffer(source->format());
        source->seek(frame);
        tempo.reset();
        converter.reset();
        const AudioFormat format = source->format();
        if (rate == 1)
            return;
        if (keepsPitch) {
            tempo = TempoFilter::create(format, rate, &failure);
        } else {
            // Only the ratio counts; larger numbers hit it better.
            constexpr int Finer = 16;
            converter = std::make_unique<AudioConverter>(
                AudioFormat{int(std::lround(format.sampleRate * rate * Finer)), format.channels},
                AudioFormat{format.sampleRate * Finer, format.channels});
        }
    }
    bool fill(Error *error);
    qint64 give(float *samples, qint64 frames, Error *error);
    void blend(float *samples, qint64 frames);
};

/// Gets more to give. Silence when there is nothing more: the stages give about the right length, not
/// exactly.
bool SpeedSource::Private::fill(Error *error) {
    if (failure)
        return fail(error, failure);
    AudioBuffer input(source->format(), 2048);
    used = 0;
    if (isDrained) {
        ready = std::move(input);
        return true;
    }
    Error reason;
    qint64 count = source->read(input.samples(), input.frames(), &reason);
    if (count < 0) {
        // What the stage still keeps comes first.
        failure = reason;
        count = 0;
    }
    isDrained = count == 0;
    if (tempo)
        return tempo->convert(input.samples(), count, ready, &failure) || fail(error, failure);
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

void SpeedSource::seek(qint64 frame, const AudioBuffer &before) {
    seek(frame);
    d->before = before;
    d->before.resize(std::min(before.frames(), std::llround(BlendSeconds * format().sampleRate)));
    d->blended = 0;
}

qint64 SpeedSource::read(float *samples, qint64 frames, Error *error) {
    if (d->rate != d->wantedRate) {
        const qint64 frame = d->position();
        AudioBuffer before(format(), std::llround(BlendSeconds * format().sampleRate));
        d->give(before.samples(), before.frames(), nullptr);
        seek(frame, before);
    }
    const qint64 count = d->give(samples, frames, error);
    d->blend(samples, count);
    return count;
}

void SpeedSource::Private::blend(float *samples, qint64 frames) {
    const int channels = before.format().channels;
    for (; blended < before.frames() && frames > 0; ++blended, --frames) {
        const float part = float(blended + 1) / float(before.frames() + 1);
        for (int channel = 0; channel < channels; ++channel, ++samples)
            *samples = std::lerp(before.samples(blended)[channel], *samples, part);
    }
}

qint64 SpeedSource::Private::give(float *samples, qint64 frames, Error *error) {
    frames = std::clamp<qint64>(std::llround(double(source->length() - start) / rate) - given, 0, frames);
    if (rate == 1) {
        const qint64 count = source->read(samples, frames, error);
        given += std::max<qint64>(count, 0);
        return count;
    }
    const int channels = source->format().channels;
    for (qint64 done = 0; done < frames;) {
        if (used == ready.frames() && !fill(error))
            return done ? done : -1;
        const qint64 count = std::min(frames - done, ready.frames() - used);
        std::copy_n(ready.samples(used), count * channels, samples + done * channels);
        used += count;
        given += count;
        done += count;
    }
    return frames;
}
