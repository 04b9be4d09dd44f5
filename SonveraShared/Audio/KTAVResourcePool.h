#pragma once

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/Url.h"

#include <QHash>

/// What one operation has learned about its source files. An edit list names the same few again and again;
/// each is opened once, and none stays open.
class KTAVResourcePool {
public:
    struct Asset {
        AudioFileFormat fileFormat;
        /// In frames.
        qint64 length = 0;
        /// Why the file gives no sound.
        Error error;
        /// AudioFileReader::contents().
        std::shared_ptr<const void> contents;
    };
    const QHash<Url, Asset> &assets() const { return m_assets; }
    const Asset &assetWithURL(const Url &url);

private:
    QHash<Url, Asset> m_assets;
};
