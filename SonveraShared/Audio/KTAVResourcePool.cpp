#include "SonveraShared/Audio/KTAVResourcePool.h"

#include "Platform/Audio/Riff.h"
#include "SonveraShared/Audio/RecorderFiles.h"

const KTAVResourcePool::Asset &KTAVResourcePool::assetWithURL(const Url &url) {
    const auto known = m_assets.constFind(url);
    if (known != m_assets.constEnd())
        return *known;
    // Who has just stopped a recording may play it at once.
    RecorderClosing::waitUntilClosed(url.path());
    Asset asset;
    if (const auto reader = AudioFileReader::open(url.path(), &asset.error))
        asset = {reader->fileFormat(), reader->length(), {}, reader->contents()};
    // A recording that was never closed looks empty, but isn't.
    RiffFile riff;
    if (!asset.error && !asset.length && riff.open(url.path(), RiffFile::Access::Read) && riff.isUnfinished())
        asset.error = Error::cocoa(CocoaError::FileReadCorruptFile, url.path());
    return *m_assets.insert(url, asset);
}
