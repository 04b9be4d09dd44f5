#include "SonveraShared/AudioFiles/Repair/ChapterTextFrame.h"

#include "Platform/Kernel/FourCharCode.h"

int CTReadFrame(BitReader_s *reader) {
    if (reader->bitPosition % 8 != 0 || !BREnsureBits(reader, 16))
        return -1;
    // What follows the text tells more than the text does.
    quint32 left = BRReadBits(reader, 16);
    const quint64 text = BRReaderPosition(reader);
    if (!BRSkipBits(reader, left * 8) || !BREnsureBits(reader, 96) || BRReadBits(reader, 32) != 12 ||
        BRReadBits(reader, 32) != fourCharCode("encd"))
        return -1;
    const quint64 end = BRReaderPosition(reader) + 32;
    BRSetReaderPosition(reader, text);
    for (; left > 0; --left) {
        // Titles hold no control characters below the line feed; media data is full of them.
        if (!BREnsureBits(reader, 8) || BRReadBits(reader, 8) < '\n')
            return -1;
    }
    return BRSetReaderPosition(reader, end) ? 0 : -1;
}
