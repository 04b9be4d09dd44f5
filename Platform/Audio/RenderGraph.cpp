#include "Platform/Audio/RenderGraph.h"

#include "Platform/Audio/BoostSource.h"
#include "Platform/Audio/SpeedSource.h"
#include "Platform/Audio/TrackSource.h"

#include <algorithm>
#include <cmath>
#include <vector>

struct RenderGraph::Private {
    struct Track {
        std::unique_ptr<AudioSource> source;
        double rate = 1;
        /// In frames of the graph.
        qint64 length = 0;
    };
    AudioFormat format;
    std::vector<Track> tracks;
    qint64 length = 0;
    qint64 position = 0;
    std::vector<float> scratch;

    void seek(qint64 frame) {
        position = frame;
        for (const Track &track : tracks)
            track.source->seek(std::llround(double(frame) * track.rate));
    }
};

RenderGraph::RenderGraph(const QList<RenderTrack> &tracks, AudioFormat format)
    : d(std::make_unique<Private>()) {
    d->format = format;
    for (const RenderTrack &track : tracks) {
        std::unique_ptr<AudioSource> source = std::make_unique<TrackSource>(track.segments, format);
        if (track.boost)
            source = std::make_unique<BoostSource>(std::move(source), track.boost);
        const double rate = track.rate > 0 ? track.rate : 1;
        if (rate != 1)
            source = std::make_unique<SpeedSource>(std::move(source), rate, track.keepsPitch);
        const qint64 length = std::llround(double(source->length()) / rate);
        d->length = std::max(d->length, length);
        d->tracks.push_back({std::move(source), rate, length});
    }
}

RenderGraph::~RenderGraph() = default;

AudioFormat RenderGraph::format() const {
    return d->format;
}

qint64 RenderGraph::length() const {
    return d->length;
}

qint64 RenderGraph::position() const {
    return d->position;
}

void RenderGraph::seek(qint64 frame) {
    frame = std::clamp<qint64>(frame, 0, d->length);
    if (frame != d->position)
        d->seek(frame);
}

qint64 RenderGraph::read(float *samples, qint64 frames, Error *error) {
    frames = std::clamp<qint64>(d->length - d->position, 0, frames);
    const qint64 count = frames * d->format.channels;
    std::fill_n(samples, count, 0.0f);
    d->scratch.resize(size_t(count));
    qint64 readable = frames;
    for (const Private::Track &track : d->tracks) {
        qint64 done = 0, read = 1;
        Error failure;
        while (done < readable && read > 0) {
            read =
                track.source->read(d->scratch.data() + done * d->format.channels, readable - done, &failure);
            done += std::max<qint64>(read, 0);
        }
        if (read < 0) {
            if (!done) {
                d->seek(d->position);
                return fail(error, failure) - 1;
            }
            readable = done;
        }
        for (qint64 index = 0; index < done * d->format.channels; ++index)
            samples[index] += d->scratch[size_t(index)];
    }
    d->position += readable;
    // Some tracks are further than the one that fails next.
    if (readable < frames)
        d->seek(d->position);
    return readable;
}
