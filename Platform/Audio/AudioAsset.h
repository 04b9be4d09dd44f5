#pragma once

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/RenderGraph.h"

/// Sound made of files, to be played or written: RenderGraph(asset.tracks, asset.format()) reads it.
///
/// Copies share their boosts, so a boost can be changed while a copy plays.
struct AudioAsset {
    QList<RenderTrack> tracks;
    /// The first file's, with the highest sample rate and bit depth and the most channels among all.
    AudioFileFormat fileFormat;
    /// AudioFileReader::contents() of its files, so that playing begins at once, each time.
    QList<std::shared_ptr<const void>> contents;

    AudioFormat format() const { return fileFormat.format; }
};
