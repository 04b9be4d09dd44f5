#include "SonveraShared/AudioFiles/Repair/ChapterTextFrame.h"

int CTReadFrame(BitReader_s *reader) {
    if (reader->bitPosition % 8 != 0 || !BREnsureBits(reader, 16))
        return -1;
    for (quint32 left = BRReadBits(reader, 16); left > 0; --left) {
        // Titles hold no control characters below the line feed; media data is full of them.
        if (!BREnsureBits(reader, 8) || BRReadBits(reader, 8) < '\n')
            return -1;
    }
    if (!BREnsureBits(reader, 96))
        return -1;
    const bool isEncoding = BRReadBits(reader, 32) == 12 && BRReadBits(reader, 32) == 0x656E6364; // "encd"
    return isEncoding && BRSkipBits(reader, 32) ? 0 : -1;
}
