#pragma once

#include "Platform/Audio/AudioAsset.h"
#include "SonveraShared/Audio/AacExport.h"

/// Which packets of its files an M4A file of an asset can take over.
struct AacCopies {
    /// Packets have places a packet apart. So that those behind a cut fit, the sound behind it moves by up to
    /// 12 ms within its stretch; every stretch keeps its place and length.
    AudioAsset asset;
    qint64 priming = AacEncoder::Priming;
    std::vector<AacExport::Copy> copies;

    static AacCopies find(const AudioAsset &asset, AudioFormat format);
};
