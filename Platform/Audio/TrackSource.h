#pragma once

#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/RenderGraph.h"

#include <QHash>

#include <algorithm>
#include <list>
#include <vector>

/// The segments of a track, one after the other, in one format.
///
/// Where segments of one sample rate follow each other without a gap, they are joined before they are
/// resampled, so that a file cut in pieces sounds like the file. At all other edges the resampler hears what
/// the file has beyond the cut.
class TrackSource final : public AudioSource {
public:
    TrackSource(const QList<RenderSegment> &segments, AudioFormat format);

    AudioFormat format() const override { return m_format; }
    qint64 length() const override { return m_segments.empty() ? 0 : m_segments.back().endFrame; }
    qint64 position() const override { return m_position; }
    void seek(qint64 frame) override { m_position = std::clamp<qint64>(frame, 0, length()); }
    qint64 read(float *samples, qint64 frames, Error *error) override;

private:
    struct Segment : RenderSegment {
        MediaTime endTime;
        /// In frames of the track.
        qint64 firstFrame = 0, endFrame = 0;
    };
    struct OpenFile {
        QString path;
        std::unique_ptr<AudioFileReader> reader;
    };

    AudioFileReader *reader(size_t segment, Error *error);
    int sampleRate(size_t segment);
    bool areJoined(size_t first);
    bool readGrid(size_t index, int sampleRate, qint64 frame, float *samples, qint64 frames, Error *error);
    bool readFile(size_t segment, qint64 frame, float *samples, qint64 frames, Error *error);
    bool readResampled(size_t segment, float *samples, qint64 frames, Error *error);

    const AudioFormat m_format;
    std::vector<Segment> m_segments;
    qint64 m_position = 0;

    /// The latest used first.
    std::list<OpenFile> m_files;
    QHash<QString, int> m_sampleRates;
    std::vector<float> m_scratch;

    std::unique_ptr<AudioConverter> m_resampler;
    size_t m_resampledSegment = 0;
    /// What the resampler gets next, counted in its sample rate from the start of the track.
    qint64 m_nextInput = 0;
    /// What it gave and nobody has read yet.
    AudioBuffer m_ready;
    qint64 m_readyStart = 0;
};
