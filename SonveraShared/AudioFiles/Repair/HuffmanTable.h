#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

/// An entry of a decoding table. A positive length marks a leaf: `value` is the symbol, and so many bits of
/// the code fall into this level. Else it is a link: `value` is where the next table starts, −length the
/// number of bits that index it. Entries that no code reaches stay zero and decode to nothing.
struct HTTableEntry_s {
    quint32 value = 0;
    qint8 length = 0;
};
struct HTTableEntry16_s {
    quint16 value = 0;
    qint8 length = 0;
};

/// Builds a decoding table of several levels and returns the number of its entries; -1 on failure. Without a
/// table it only counts them. Without lengths a code is as long as its value; without symbols its symbol is
/// its index.
int HTCreateLengthTable(const quint32 *codes, const quint8 *lengths, const quint32 *symbols, int count,
    HTTableEntry_s *table, int tableSize);
int HTCreateLengthTable16(const quint16 *codes, const quint8 *lengths, const quint16 *symbols, int count,
    HTTableEntry16_s *table, int tableSize);

/// Bits that index the first level of every table.
inline constexpr quint32 HTFirstLevelBits = 8;

template <class Entry>
int HTReadSymbol(const Entry *table, int tableSize, BitReader_s *reader, quint32 *symbol) {
    quint32 base = 0, levelBits = HTFirstLevelBits, consumed = 0;
    for (;;) {
        const quint32 index = base + BRPeekPaddedBits(reader, levelBits);
        if (index >= quint32(tableSize))
            return -5;
        const Entry entry = table[index];
        const quint32 used = entry.length > 0 ? quint32(entry.length) : levelBits;
        consumed += used;
        if (entry.length == 0 || consumed > 32)
            return -5;
        if (!BREnsureBits(reader, used))
            return -2;
        reader->bitPosition += used;
        if (entry.length > 0) {
            *symbol = entry.value;
            return 0;
        }
        base = entry.value;
        levelBits = quint32(-entry.length);
    }
}

/// Decodes one symbol. Returns 0, -2 at the end of the file, or -5 for bits that are no code.
inline int HTReadSymbolFromTable(
    const HTTableEntry_s *table, int tableSize, BitReader_s *reader, quint32 *symbol) {
    return HTReadSymbol(table, tableSize, reader, symbol);
}
inline int HTReadSymbolFromTable16(
    const HTTableEntry16_s *table, int tableSize, BitReader_s *reader, quint32 *symbol) {
    return HTReadSymbol(table, tableSize, reader, symbol);
}
