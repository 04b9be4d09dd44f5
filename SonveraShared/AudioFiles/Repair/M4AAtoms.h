#pragma once

#include "Platform/Kernel/FourCharCode.h"
#include "SonveraShared/AudioFiles/Repair/RepairProgress.h"
#include "SonveraShared/AudioFiles/Repair/RepairStream.h"

#include <optional>

// The atoms of a damaged MPEG-4 file. Only sizes of 32 bits are understood, and only those that count their
// own header: an atom that is stored without a size, or with a longer one, is not valid here.

/// The four letters of an atom, as fourCharCode() makes them.
using AtomID = quint32;

struct AtomHeader_s {
    quint32 size = 0;
    AtomID identifier = 0;
};
inline constexpr quint32 AtomHeaderSize = 8;

struct ReadAtom_s {
    static constexpr quint64 notFound = ~quint64(0);
    quint64 offset = notFound;
    /// With the header.
    quint64 size = 0;

    bool isFound() const { return offset != notFound; }
    quint64 end() const { return offset + size; }
};

bool readAtomHeaderFrom(RepairStream &stream, quint64 offset, AtomHeader_s *header);
bool writeAtomIDAndSize(RepairStream &stream, quint64 offset, AtomID identifier, quint64 size);
/// Whether it is one of the atoms that a memo is made of.
bool isAtomValid(const AtomHeader_s &header);

/// True when a valid atom starts at `start` and, unless it reaches exactly to `end`, another one right behind
/// it.
bool KT_isAtomContainerTreeValid(RepairStream &stream, quint64 start, quint64 end);

// Searches. They answer nothing as well when a read fails or the progress asks to stop.

/// The first place from `start` on where the four letters stand as in an atom's header, whatever its size.
std::optional<quint64> findAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader_s *header, Progress_s *parent);
/// The same for an atom that passes KT_isAtomContainerTreeValid.
std::optional<quint64> findValidAtomNamed(RepairStream &stream, AtomID identifier, quint64 start, quint64 end,
    AtomHeader_s *header, Progress_s *parent);
/// The first place that holds any valid atom.
std::optional<quint64> findValidAtomFrom(
    RepairStream &stream, quint64 start, quint64 end, Progress_s *parent);
/// Where the zeros end that fill the file from `start` on, if there are more than `minimum`.
std::optional<quint64> findNonZero(
    RepairStream &stream, quint64 minimum, quint64 start, quint64 end, Progress_s *parent);

/// Moves bytes within the file; the two ranges may overlap.
bool copyFromOffsetToOffset(RepairStream &stream, quint64 from, quint64 to, quint64 count);
