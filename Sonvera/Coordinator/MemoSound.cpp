/*
 * Plays a memo, or chosen stretches of it, as one AudioSource. MemoSound renders the memo's merged
 * parts and opens them again when reading fails. Stretches lies on top and translates its own
 * frames into the memo's, so that the pieces follow each other without the sound between them.
 * Both must be opened or built before use, which the two functions at the end do.
 */
#include "Sonvera/Coordinator/MemoSound.h"

#include "SonveraShared/Audio/AudioFileConverter.h"

namespace {
class MemoSound : public AudioSource {
public:
    explicit MemoSound(const Recording::Pointer &recording)
        : m_recording(recording) {}

    bool open(Error *error) {
        // Lets go of the access held so far before asking for a new one, as read() comes here
        // again.
        m_file = {};
        if (!m_recording->containsSourceFileDescriptions()) {
            m_file = m_recording->coordinateReadingURLError(error);
            if (!m_file)
                return false;
        }
        const auto asset =
            AudioFileConverter::assetMergingFiles(m_recording->soundParts(), false, false, error);
        if (asset)
            m_graph = std::make_unique<RenderGraph>(asset->tracks, asset->format());
        return bool(asset);
    }

    AudioFormat format() const override { return m_graph->format(); }
    qint64 length() const override { return m_graph->length(); }
    qint64 position() const override { return m_graph->position(); }
    void seek(qint64 frame) override { m_graph->seek(frame); }
    qint64 read(float *samples, qint64 frames, Error *error) override {
        const qint64 count = m_graph->read(samples, frames, error);
        if (count >= 0)
            return count;
        // The files may have been renamed, so they are looked up once more. Format, length and
        // position are noted first because open() replaces the graph. Only sound of the same
        // format and length can go on at the same frame; otherwise the read fails.
        const AudioFormat format = m_graph->format();
        const qint64 length = m_graph->length(), position = m_graph->position();
        if (!open(error) || m_graph->format() != format || m_graph->length() != length)
            return -1;
        m_graph->seek(position);
        return m_graph->read(samples, frames, error);
    }

private:
    const Recording::Pointer m_recording;
    MemoFileAccess m_file;
    std::unique_ptr<RenderGraph> m_graph;
};

class Stretches : public AudioSource {
public:
    Stretches(std::unique_ptr<AudioSource> sound, const QList<HeardStretch> &stretches)
        : m_sound(std::move(sound)) {
        const int rate = m_sound->format().sampleRate;
        for (const HeardStretch &stretch : stretches) {
            // Clamped to the memo, so a stretch beyond its end becomes an empty part. At 48000
            // frames a second, stretches of 1 s at 2 s and 0.5 s at 10 s give the parts {96000, 0}
            // and {480000, 48000}, and a length of 72000.
            const qint64 from =
                std::clamp<qint64>(std::llround(stretch.position * rate), 0, m_sound->length());
            const qint64 to = std::clamp(std::llround(stretch.end() * rate), from, m_sound->length());
            m_parts.append({from, m_length});
            m_length += to - from;
        }
    }

    AudioFormat format() const override { return m_sound->format(); }
    qint64 length() const override { return m_length; }
    qint64 position() const override { return m_position; }
    void seek(qint64 frame) override { m_position = std::clamp<qint64>(frame, 0, m_length); }
    qint64 read(float *samples, qint64 frames, Error *error) override {
        qint64 done = 0;
        while (done < frames && m_position < m_length) {
            // Searching from the back passes over empty parts, which share their start with the
            // next one. The first part starts at 0, so the search ends there at the latest.
            qsizetype index = m_parts.size() - 1;
            while (m_parts[index].start > m_position)
                --index;
            const qint64 end = index + 1 < m_parts.size() ? m_parts[index + 1].start : m_length;
            // With the parts {96000, 0} and {480000, 48000}, position 50000 is the memo's frame
            // 482000.
            const qint64 from = m_parts[index].from + m_position - m_parts[index].start;
            if (m_sound->position() != from)
                m_sound->seek(from);
            // Once some frames are there, a failure only shortens this read and isn't told. The
            // next call starts at the same place with nothing done, and passes the error on if it
            // fails again.
            const qint64 count = m_sound->read(samples + done * format().channels,
                std::min(frames - done, end - m_position), done > 0 ? nullptr : error);
            if (count <= 0)
                return done > 0 ? done : count;
            done += count;
            m_position += count;
        }
        return done;
    }

private:
    struct Part {
        /// In the memo's frames, and in this source's.
        qint64 from, start;
    };
    const std::unique_ptr<AudioSource> m_sound;
    QList<Part> m_parts;
    qint64 m_length = 0, m_position = 0;
};
} // namespace

std::unique_ptr<AudioSource> soundOfMemo(const Recording::Pointer &recording, Error *error) {
    auto sound = std::make_unique<MemoSound>(recording);
    if (!sound->open(error))
        return nullptr;
    return sound;
}

std::unique_ptr<AudioSource> soundOfStretches(
    const Recording::Pointer &recording, const QList<HeardStretch> &stretches, Error *error) {
    auto sound = soundOfMemo(recording, error);
    return sound ? std::make_unique<Stretches>(std::move(sound), stretches) : nullptr;
}
