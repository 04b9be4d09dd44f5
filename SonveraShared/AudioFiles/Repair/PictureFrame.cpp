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
static int JPEGFindNextMarker(BitReader_s *reader, quint8 *marker) {
    const bool isInsideScan = *marker == StartOfScan || (*marker >= FirstRestart && *marker <= LastRestart);
    for (int skipped = 0;; ++skipped) {
        if (!BREnsureBits(reader, 16) || (skipped > longestSkip && !isInsideScan))
            return -1;
        const quint32 pair = BRPeekBits(reader, 16);
        if (pair >= 0xFFC0 && pair <= 0xFFFE)
            break;
        BRSkipBits(reader, 8);
    }
    *marker = quint8(BRReadBits(reader, 16));
    if (*marker >= FirstRestart && *marker <= EndOfImage)
        return 0;
    return BREnsureBits(reader, 16) ? int(BRPeekBits(reader, 16)) : -1;
}

int JPEGReadFrame(BitReader_s *reader, JPEGContextType_s *context) {
    if (reader->bitPosition % 8 != 0 || BRPeekBits(reader, 24) != 0xFFD8FF)
        return -1;
    BRSkipBits(reader, 16);
    for (quint8 marker = StartOfImage;;) {
        const int length = JPEGFindNextMarker(reader, &marker);
        if (length < 0 || marker == StartOfImage)
            return -1;
        if (marker == EndOfImage)
            return 0;
        const quint64 segment = BRReaderPosition(reader);
        if (isFrameHeader(marker)) {
            if (!BREnsureBits(reader, 56))
                return -1;
            BRSkipBits(reader, 24);
            context->height = std::max(context->height, quint16(BRReadBits(reader, 16)));
            context->width = std::max(context->width, quint16(BRReadBits(reader, 16)));
        }
        if (!BRSetReaderPosition(reader, segment + quint64(length) * 8))
            return -1;
    }
}
