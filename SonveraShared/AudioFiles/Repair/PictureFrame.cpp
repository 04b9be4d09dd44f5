#include "SonveraShared/AudioFiles/Repair/PictureFrame.h"

#include <algorithm>

static constexpr int longestSkip = 1024;

enum Marker : quint8 {
    FirstRestart = 0xD0,
    LastRestart = 0xD7,
    StartOfImage = 0xD8,
    EndOfImage = 0xD9,
    StartOfScan = 0xDA,
};

static bool isFrameHeader(quint8 marker) {
    return (marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC) ||
           marker == 0xF7;
}

// Consumes the next marker and stores its code in `marker`, which holds the code of the one before. Returns
// the length of its segment, counted from the length field on, where the reader then stands; 0 for a marker
// that has none; -1 when no marker follows.
static int findNextMarker(BitReader &reader, quint8 *marker) {
    const bool isInsideScan = *marker == StartOfScan || (*marker >= FirstRestart && *marker <= LastRestart);
    for (int skipped = 0;; ++skipped) {
        if (!reader.ensure(16) || (skipped > longestSkip && !isInsideScan))
            return -1;
        const quint32 pair = reader.peek(16);
        if (pair >= 0xFFC0 && pair <= 0xFFFE)
            break;
        reader.skip(8);
    }
    *marker = quint8(reader.read(16));
    if (*marker >= FirstRestart && *marker <= EndOfImage)
        return 0;
    return reader.ensure(16) ? int(reader.peek(16)) : -1;
}

bool readPicture(BitReader &reader, PictureSize *size) {
    if (!reader.isAtByte() || reader.peek(24) != 0xFFD8FF)
        return false;
    reader.skip(16);
    for (quint8 marker = StartOfImage;;) {
        const int length = findNextMarker(reader, &marker);
        if (length < 0 || marker == StartOfImage)
            return false;
        if (marker == EndOfImage)
            return true;
        const quint64 segment = reader.position();
        if (isFrameHeader(marker)) {
            if (!reader.ensure(56))
                return false;
            reader.skip(24);
            size->height = std::max(size->height, quint16(reader.read(16)));
            size->width = std::max(size->width, quint16(reader.read(16)));
        }
        if (!reader.setPosition(segment + quint64(length) * 8))
            return false;
    }
}
