#pragma once

#include <QByteArrayView>

#include <optional>
#include <vector>

class DiskFile;

/// Four characters, the first in the highest byte.
using BoxType = quint32;

constexpr BoxType boxType(const char (&name)[5]) {
    return BoxType(quint8(name[0])) << 24 | BoxType(quint8(name[1])) << 16 | BoxType(quint8(name[2])) << 8 |
           quint8(name[3]);
}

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
};

/// The header at `offset`, of which `bytes` are the first 16 bytes or all that there are. Nothing unless the
/// whole box fits before `end`.
std::optional<BoxHeader> parseBoxHeader(QByteArrayView bytes, quint64 offset, quint64 end);
std::optional<BoxHeader> readBoxHeader(const DiskFile &file, quint64 offset, quint64 end);

/// The boxes of a file that follow each other from `offset`, up to the first place that holds none.
std::vector<BoxHeader> readBoxHeaders(const DiskFile &file, quint64 offset = 0);
