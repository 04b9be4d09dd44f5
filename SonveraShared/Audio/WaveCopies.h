#pragma once

#include "Platform/Audio/AudioAsset.h"
#include "Platform/Audio/AudioFileWriter.h"
#include "Platform/Files/DiskFile.h"

class KTNSProgress;

/// The sound of an asset that is nothing but stretches of WAV files, whose samples have the form that a new
/// file asks for already: they are copied as they are.
class WaveCopies {
public:
    static std::optional<WaveCopies> find(const AudioAsset &asset, const AudioFileSettings &settings);
    /// In frames.
    qint64 length() const;
    /// The progress follows the seconds written, and cancels. Without success there is no file.
    bool write(const QString &path, KTNSProgress &progress, Error *error) const;

private:
    struct Copy {
        std::shared_ptr<const DiskFile> file;
        /// In bytes.
        qint64 offset = 0;
        qint64 frames = 0;
    };
    AudioFileSettings m_settings;
    qint64 m_bytesPerFrame = 0;
    QList<Copy> m_copies;
};
