#include "Sonvera/Transcription/MemoSound.h"

#include "SonveraShared/Audio/AudioFileConverter.h"

namespace {
class MemoSound : public AudioSource {
public:
    explicit MemoSound(const Recording::Pointer &recording)
        : m_recording(recording) {}

    bool open(Error *error) {
        QVariantList parts = m_recording->sourceFileDescriptions();
        Url url;
        if (parts.isEmpty()) {
            url = m_recording->coordinateReadingURLError(error);
            if (!url)
                return false;
            parts.append(QVariantMap{{AudioFileConverterSourceDescriptionURL, QVariant::fromValue(url)}});
        }
        const auto asset = AudioFileConverter::assetMergingFiles(parts, false, false, error);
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
        const AudioFormat format = m_graph->format();
        const qint64 length = m_graph->length(), position = m_graph->position();
        if (!open(error) || m_graph->format() != format || m_graph->length() != length)
            return -1;
        m_graph->seek(position);
        return m_graph->read(samples, frames, error);
    }

private:
    const Recording::Pointer m_recording;
    std::unique_ptr<RenderGraph> m_graph;
};
} // namespace

std::unique_ptr<AudioSource> soundOfMemo(const Recording::Pointer &recording, Error *error) {
    auto sound = std::make_unique<MemoSound>(recording);
    if (!sound->open(error))
        return nullptr;
    return sound;
}
