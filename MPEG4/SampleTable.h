#pragma once

#include "MPEG4/Box.h"

#include <optional>
#include <vector>

/// One sample of a track, in the units of its media.
struct Mpeg4Sample {
    quint64 offset = 0;
    quint32 size = 0;
    quint32 duration = 0;
    /// Shown this much later than it is decoded.
    qint32 renderingOffset = 0;
    bool isSync = true;
    /// Which sample description it follows, from 1.
    quint32 description = 1;
};

/// Bytes of a file that belong to one track.
struct MediaExtent {
    quint64 offset = 0;
    quint64 size = 0;
};

// All of these take a track's "stbl" box.

quint32 sampleCount(const Box &table);
/// How long they last together.
quint64 durationOfSamples(const Box &table);
/// The samples in their order, as far as the tables agree on them. Nothing when a table is missing or claims
/// more than the budget allows.
std::optional<std::vector<Mpeg4Sample>> readSamples(const Box &table, ReadingBudget &budget);
/// Replaces the tables of times, sizes and places; the descriptions stay.
void writeSamples(Box &table, const std::vector<Mpeg4Sample> &samples);

/// Where the chunks lie, in the order of the track. Nothing when the tables don't tell.
std::optional<std::vector<MediaExtent>> readChunks(const Box &table);
/// Gives every chunk a new place; they keep their content and order.
void writeChunkOffsets(Box &table, const std::vector<quint64> &offsets);
std::vector<quint64> readChunkOffsets(const Box &table);
