#pragma once

#include "Platform/Kernel/FourCharCode.h"
#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"
#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <optional>

// The atoms of a damaged MPEG-4 file. An atom that is stored without a size is not valid here.

/// The four letters of an atom, as fourCharCode() makes them.
using AtomID = quint32;

/// As it is written here; where other programs gave the size 64 bits, a header is longer.
inline constexpr quint32 AtomHeaderSize = 8;
struct AtomHeader {
    /// With the header.
    quint64 size = 0;
    AtomID identifier = 0;
    quint32 headerSize = AtomHeaderSize;
};

struct AtomPlace {
    static constexpr quint64 notFound = ~quint64(0);
    quint64 offset = notFound;
    /// With the header.
    quint64 size = 0;
    quint32 headerSize = AtomHeaderSize;

    bool isFound() const { return offset != notFound; }
    quint64 contentOffset() const { return offset + headerSize; }
    quint64 end() const { return offset + size; }
};

bool readAtomHeader(RepairStream &stream, quint64 offset, AtomHeader *header);
bool writeAtomHeader(RepairStream &stream, quint64 offset, AtomID identifier, quint64 size);
/// Whether it is one of the atoms that a memo is made of.
bool isAtomValid(const AtomHeader &header);

/// True when a valid atom starts at `start` and, unless it reaches exactly to `end`, another one right behind
/// it.
bool isValidAtomAt(RepairStream &stream, quint64 start, quint64 end);

// Searches. They answer nothing as well when a read fails or the progress asks to stop.

/// The first place from `start` on where the four letters stand as in an atom's header, whatever its size.
std::optional<quint64> findAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader *header, const RepairProgress &progress);
/// The same for an atom that passes isValidAtomAt.
std::optional<quint64> findValidAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader *header, const RepairProgress &progress);
/// The first place that holds any valid atom.
std::optional<quint64> findValidAtomFrom(
    RepairStream &stream, quint64 start, quint64 end, const RepairProgress &progress);
/// Where the zeros end that fill the file from `start` on, if there are more than `minimum`.
std::optional<quint64> findNonZero(
    RepairStream &stream, quint64 minimum, quint64 start, quint64 end, const RepairProgress &progress);
