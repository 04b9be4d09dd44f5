#include "Platform/Audio/TrackSource.h"

#include <algorithm>
#include <numeric>

TrackSource::TrackSource(const QList<RenderSegment> &segments, AudioFormat format)
    : m_format(format) {
    for (const RenderSegment &segment : segments) {
        const MediaTime end = segment.start + segment.source.duration;
        const qint64 from = segment.start.converted(format.sampleRate).value();
        const qint64 to = end.converted(format.sampleRate).value();
        if (to > from)
            m_segments.push_back({segment, end, from, to});
    }
}

qint64 TrackSource::read(float *samples, qint64 frames, Error *error) {
    frames = std::clamp<qint64>(length() - m_position, 0, frames);
    // What a file has before a damaged place is read in portions up to there.
    constexpr qint64 Portion = 4096;
    for (qint64 done = 0; done < frames;) {
        float *to = samples + done * m_format.channels;
        const auto segment = std::upper_bound(m_segments.begin(), m_segments.end(), m_position,
            [](qint64 frame, const Segment &one) { return frame < one.endFrame; });
        qint64 count = frames - done;
        if (m_position < segment->firstFrame) {
            count = std::min(count, segment->firstFrame - m_position);
            std::fill_n(to, count * m_format.channels, 0.0f);
        } else {
            count = std::min({count, segment->endFrame - m_position, Portion});
            const size_t index = size_t(segment - m_segments.begin());
            const AudioFileReader *file = reader(index, error);
            const bool isRead =
                file && (file->format().sampleRate == m_format.sampleRate
                                ? readGrid(index, m_format.sampleRate, m_position, to, count, error)
                                : readResampled(index, to, count, error));
            if (!isRead)
                return done ? done : -1;
        }
        done += count;
        m_position += count;
    }
    return frames;
}

AudioFileReader *TrackSource::reader(size_t segment, Error *error) {
    const QString &path = m_segments[segment].path;
    const auto found =
        std::find_if(m_files.begin(), m_files.end(), [&](const OpenFile &file) { return file.path == path; });
    if (found != m_files.end()) {
        m_files.splice(m_files.begin(), m_files, found);
        return m_files.front().reader.get();
    }
    auto opened = AudioFileReader::open(path, error);
    if (!opened)
        return nullptr;
    constexpr size_t MostOpenFiles = 8;
    if (m_files.size() == MostOpenFiles)
        m_files.pop_back();
    m_sampleRates.insert(path, opened->format().sampleRate);
    m_files.push_front({path, std::move(opened)});
    return m_files.front().reader.get();
}

/// 0 for a file that can't be opened.
int TrackSource::sampleRate(size_t segment) {
    const QString &path = m_segments[segment].path;
    if (!m_sampleRates.contains(path) && !reader(segment, nullptr))
        m_sampleRates.insert(path, 0);
    return m_sampleRates.value(path);
}

bool TrackSource::areJoined(size_t first) {
    return first + 1 < m_segments.size() && m_segments[first].endTime == m_segments[first + 1].start &&
           sampleRate(first) == sampleRate(first + 1);
}

/// Reads from `frame` of the track, counted in a sample rate that is the files' own. Before and after a run
/// of joined segments stands what its first and last file have there.
bool TrackSource::readGrid(
    size_t index, int sampleRate, qint64 frame, float *samples, qint64 frames, Error *error) {
    while (frames > 0) {
        const Segment &segment = m_segments[index];
        const qint64 start = segment.start.converted(sampleRate).value();
        const qint64 end = segment.endTime.converted(sampleRate).value();
        if (frame < start && index > 0 && areJoined(index - 1)) {
            --index;
            continue;
        }
        if (frame >= end && areJoined(index)) {
            ++index;
            continue;
        }
        const qint64 count = std::min(frames, frame < start ? start - frame
                                              : frame < end ? end - frame
                                                            : frames);
        const qint64 inFile = segment.source.start.converted(sampleRate).value() + frame - start;
        if (!readFile(index, inFile, samples, count, error))
            return false;
        samples += count * m_format.channels;
        frame += count;
        frames -= count;
    }
    return true;
}

/// Silent where the file has nothing.
bool TrackSource::readFile(size_t segment, qint64 frame, float *samples, qint64 frames, Error *error) {
    AudioFileReader *file = reader(segment, error);
    if (!file)
        return false;
    const qint64 before = std::clamp<qint64>(-frame, 0, frames);
    std::fill_n(samples, before * m_format.channels, 0.0f);
    samples += before * m_format.channels;
    frames -= before;
    if (file->position() != frame + before)
        file->seek(frame + before);

    const int channels = file->format().channels;
    float *to = samples;
    if (channels != m_format.channels) {
        m_scratch.resize(size_t(frames * channels));
        to = m_scratch.data();
    }
    const qint64 count = frames ? file->read(to, frames, error) : 0;
    if (count < 0)
        return false;
    if (to != samples)
        mixChannels(to, channels, samples, m_format.channels, count);
    std::fill_n(samples + count * m_format.channels, (frames - count) * m_format.channels, 0.0f);
    return true;
}

bool TrackSource::readResampled(size_t segment, float *samples, qint64 frames, Error *error) {
    const int rate = sampleRate(segment);
    const bool goesOn = m_resampler && m_resampler->from().sampleRate == rate && m_position >= m_readyStart &&
                        m_position <= m_readyStart + m_ready.frames() &&
                        (segment == m_resampledSegment ||
                            (segment == m_resampledSegment + 1 && areJoined(m_resampledSegment)));
    if (!goesOn) {
        // At these places a frame of one rate meets one of the other, and the result is the same from
        // wherever it's started. The first frames are given up: the filter doesn't know yet what precedes
        // them.
        const int divisor = std::gcd(rate, m_format.sampleRate);
        const qint64 inputs = rate / divisor, outputs = m_format.sampleRate / divisor;
        constexpr qint64 FilterLength = 64;
        const qint64 block = m_position / outputs - (FilterLength + inputs - 1) / inputs;
        m_resampler = std::make_unique<AudioConverter>(AudioFormat{rate, m_format.channels}, m_format);
        m_nextInput = block * inputs;
        m_readyStart = block * outputs;
        m_ready = AudioBuffer(m_format);
    }
    m_resampledSegment = segment;

    AudioBuffer input({rate, m_format.channels}, 1024);
    while (m_readyStart + m_ready.frames() < m_position + frames) {
        if (!readGrid(segment, rate, m_nextInput, input.samples(), input.frames(), error)) {
            m_resampler.reset();
            return false;
        }
        m_nextInput += input.frames();
        const AudioBuffer more = m_resampler->convert(input);
        const qint64 old = m_ready.frames();
        m_ready.resize(old + more.frames());
        std::copy_n(more.samples(), more.frames() * m_format.channels, m_ready.samples(old));
    }
    std::copy_n(m_ready.samples(m_position - m_readyStart), frames * m_format.channels, samples);
    const qint64 used = m_position + frames - m_readyStart;
    AudioBuffer rest(m_format, m_ready.frames() - used);
    std::copy_n(m_ready.samples(used), rest.frames() * m_format.channels, rest.samples());
    m_ready = std::move(rest);
    m_readyStart += used;
    return true;
}
