#pragma once

#include "Platform/Audio/AudioSource.h"
#include "Platform/Kernel/MediaTime.h"

#include <QList>
#include <QString>

#include <atomic>
#include <memory>

/// A stretch of one file at a place of its track. The track's time between segments is silent.
struct RenderSegment {
    QString path;
    MediaTimeRange source;
    MediaTime start;
};

/// Makes a track louder: a compressor (threshold -10 dB) with a gain that may change while the track plays.
///
/// What setGain() sets holds, also after a seek, until playing reaches the next scheduled change. Any thread.
class RenderBoost {
public:
    struct Change {
        /// On the track's own timeline.
        MediaTime time;
        float decibels = 0;
    };

    explicit RenderBoost(float decibels = 0)
        : m_decibels(decibels) {}
    /// In the order of time.
    explicit RenderBoost(QList<Change> schedule)
        : m_schedule(std::move(schedule)) {
        follow(MediaTime::zero());
    }

    const QList<Change> &schedule() const { return m_schedule; }
    float gain() const { return m_decibels; }
    void setGain(float decibels) {
        m_decibels = decibels;
        m_isSetByHand = true;
    }
    /// Takes the gain that is scheduled for a moment.
    void follow(const MediaTime &time);
    bool isSetByHand() const { return m_isSetByHand; }

private:
    const QList<Change> m_schedule;
    std::atomic<float> m_decibels = 0;
    std::atomic<bool> m_isSetByHand = false;
};

struct RenderTrack {
    /// In the order of their starts, without overlaps.
    QList<RenderSegment> segments;
    /// Null for a track that is never boosted.
    std::shared_ptr<RenderBoost> boost;
    /// 2 plays the whole track, its gaps included, in half the time.
    double rate = 1;
    bool keepsPitch = true;
};

/// The sound of several tracks together, in one format. What the player plays and an export writes.
///
/// Files are opened when their time comes; one that can't be read fails the read that begins there.
class RenderGraph : public AudioSource {
public:
    RenderGraph(const QList<RenderTrack> &tracks, AudioFormat format);
    ~RenderGraph() override;

    AudioFormat format() const override;
    qint64 length() const override;
    qint64 position() const override;
    void seek(qint64 frame) override;
    qint64 read(float *samples, qint64 frames, Error *error = nullptr) override;

private:
    struct Private;
    std::unique_ptr<Private> d;
};
