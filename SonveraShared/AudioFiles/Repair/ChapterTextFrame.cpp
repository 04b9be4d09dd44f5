#include "SonveraShared/AudioFiles/Repair/ChapterTextFrame.h"

#include "Platform/Kernel/FourCharCode.h"

bool readChapterText(BitReader &reader) {
    if (!reader.isAtByte() || !reader.ensure(16))
        return false;
    // What follows the text tells more than the text does.
    quint32 left = reader.read(16);
    const quint64 text = reader.position();
    if (!reader.skip(left * 8) || !reader.ensure(96) || reader.read(32) != 12 ||
        reader.read(32) != fourCharCode("encd"))
        return false;
    const quint64 end = reader.position() + 32;
    reader.setPosition(text);
    for (; left > 0; --left) {
        // Titles hold no control characters below the line feed; media data is full of them.
        if (!reader.ensure(8) || reader.read(8) < '\n')
            return false;
    }
    return reader.setPosition(end);
}
