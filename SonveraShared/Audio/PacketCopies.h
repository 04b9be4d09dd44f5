#pragma once

#include "Platform/Audio/AudioAsset.h"
#include "SonveraShared/Audio/PacketExport.h"

/// Which packets of its files a new file of an asset can take over.
struct PacketCopies {
    /// Packets have places a packet apart. So that those behind a cut fit, the sound behind it moves by up to
    /// 13 ms within its stretch; every stretch keeps its place and length.
    AudioAsset asset;
    qint64 priming = 0;
    std::vector<PacketExport::Copy> copies;

    /// The codec then encodes no worse than the files do.
    static PacketCopies find(const AudioAsset &asset, AudioFormat format, PacketCodec &codec);
};
