#pragma once

#include "SonveraShared/AudioFiles/Repair/BitReader.h"

/// An entry of a decoding table. A positive length marks a leaf: `value` is the symbol, and so many bits of
/// the code fall into this level. Else it is a link: `value` is where the next table starts, −length the
/// number of bits that index it. Entries that no code reaches stay zero and decode to nothing.
template <class Value>
struct HuffmanEntry {
    Value value = 0;
    qint8 length = 0;
};

/// Builds a decoding table of several levels and returns the number of its entries; -1 on failure. Without a
/// table it only counts them. Without lengths a code is as long as its value. A code's symbol is its index.
template <class Value>
int makeHuffmanTable(
    const Value *codes, const quint8 *lengths, int count, HuffmanEntry<Value> *table, int tableSize);

/// Bits that index the first level of every table.
inline constexpr quint32 firstHuffmanLevelBits = 8;

/// Decodes one symbol. False at the end of the file, and for bits that are no code.
template <class Value>
bool readHuffmanSymbol(const HuffmanEntry<Value> *table, int tableSize, BitReader &reader, quint32 *symbol) {
    quint32 base = 0, levelBits = firstHuffmanLevelBits, consumed = 0;
    for (;;) {
        const quint32 index = base + reader.peekPadded(levelBits);
        if (index >= quint32(tableSize))
            return false;
        const HuffmanEntry<Value> entry = table[index];
        const quint32 used = entry.length > 0 ? quint32(entry.length) : levelBits;
        consumed += used;
        if (entry.length == 0 || consumed > 32 || !reader.ensure(used))
            return false;
        reader.consume(used);
        if (entry.length > 0) {
            *symbol = entry.value;
            return true;
        }
        base = entry.value;
        levelBits = quint32(-entry.length);
    }
}
