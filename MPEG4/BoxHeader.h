#pragma once

#include "Platform/Kernel/FourCharCode.h"

#include <QByteArrayView>

#include <optional>
#include <vector>

class DiskFile;
class Error;

/// As fourCharCode() makes it.
using BoxType = quint32;

/// Where a box lies and what it says about itself.
struct BoxHeader {
    BoxType type = 0;
    quint64 offset = 0;
    /// With the header.
    quint64 size = 0;
    /// 8, or 16 where the size takes 64 bits.
    quint32 headerSize = 8;
    /// Stored without a size: it reaches to the end of the file.
    bool isOpenEnded = false;

    quint64 end() const { return offset + size; }
    quint64 contentOffset() const { return offset + headerSize; }
    quint64 contentSize() const { return size - headerSize; }
    bool operator==(const BoxHeader &) const = default;
};

/// The header at `offset`, of which `bytes` are the first 16 bytes or all that there are. Nothing unless the
/// whole box fits before `end`.
std::optional<BoxHeader> parseBoxHeader(QByteArrayView bytes, quint64 offset, quint64 end);

/// A sound file has a handful of them at its top; walking through a damaged one must end.
constexpr size_t mostBoxes = 100'000;
/// The boxes of a file that follow each other from `offset`, up to `end` or the first place that holds none.
/// No more than the most. Nothing when one can't be read, so that nobody takes the file for shorter than it
/// is.
std::optional<std::vector<BoxHeader>> readBoxHeaders(
    const DiskFile &file, Error *error, quint64 offset = 0, quint64 end = UINT64_MAX);
