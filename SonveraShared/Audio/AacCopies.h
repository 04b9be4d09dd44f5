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
    /// The highest among the files of that format, whether they are taken over or not; 0 without any.
    int bitRate = 0;

    static AacCopies find(const AudioAsset &asset, AudioFormat format);
};
