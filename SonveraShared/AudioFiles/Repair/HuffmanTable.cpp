#include "SonveraShared/AudioFiles/Repair/HuffmanTable.h"

#include <algorithm>
#include <bit>
#include <type_traits>

namespace {

constexpr int maximumLevels = 9;
constexpr quint32 maximumLevelBits = 8;

template <class Value>
class TableBuilder {
public:
    using Entry = HuffmanEntry<Value>;

    TableBuilder(const Value *codes, const quint8 *lengths, int count, Entry *table, int tableSize)
        : m_codes(codes)
        , m_lengths(lengths)
        , m_count(count)
        , m_table(table)
        , m_tableSize(tableSize) {}

    int build() {
        std::vector<int> all;
        for (int i = 0; i < m_count; ++i)
            all.push_back(i);
        if (m_table)
            std::fill(m_table, m_table + m_tableSize, Entry());
        return addLevel(all, 0, firstHuffmanLevelBits, 1) ? int(m_used.size()) : -1;
    }

private:
    quint32 length(int i) const {
        return m_lengths ? m_lengths[i] : std::max(1, int(std::bit_width(m_codes[i])));
    }

    bool put(size_t index, quint32 value, int length) {
        if (m_used[index] || value > std::numeric_limits<Value>::max() >> (sizeof(Value) == 2 ? 1 : 0))
            return false;
        m_used[index] = true;
        if (m_table) {
            m_table[index].value = Value(value);
            m_table[index].length = qint8(length);
        }
        return true;
    }

    // Adds the table that `levelBits` bits index, for codes whose first `consumed` bits lie behind.
    bool addLevel(const std::vector<int> &codes, quint32 consumed, quint32 levelBits, int level) {
        const size_t start = m_used.size();
        m_used.resize(start + (size_t(1) << levelBits));
        if (level > maximumLevels || (m_table && m_used.size() > size_t(m_tableSize)))
            return false;

        std::vector<bool> placed(codes.size());
        for (size_t i = 0; i < codes.size(); ++i) {
            if (placed[i])
                continue;
            const quint32 code = m_codes[codes[i]];
            const quint32 left = length(codes[i]) - consumed;
            if (left <= levelBits) {
                const quint32 first = (code & ((quint64(1) << left) - 1)) << (levelBits - left);
                for (quint32 k = 0; k < quint32(1) << (levelBits - left); ++k)
                    if (!put(start + first + k, quint32(codes[i]), int(left)))
                        return false;
                continue;
            }
            const auto prefix = [&](int c) { return m_codes[c] >> (length(c) - consumed - levelBits); };
            std::vector<int> below;
            quint32 longest = 0;
            for (size_t k = i; k < codes.size(); ++k) {
                if (length(codes[k]) - consumed > levelBits && prefix(codes[k]) == prefix(codes[i])) {
                    placed[k] = true;
                    below.push_back(codes[k]);
                    longest = std::max(longest, length(codes[k]) - consumed - levelBits);
                }
            }
            const quint32 nextBits = std::min(longest, maximumLevelBits);
            const quint32 index = quint32(prefix(codes[i])) & ((1u << levelBits) - 1);
            if (!put(start + index, quint32(m_used.size()), -int(nextBits)) ||
                !addLevel(below, consumed + levelBits, nextBits, level + 1))
                return false;
        }
        return true;
    }

    const Value *m_codes;
    const quint8 *m_lengths;
    int m_count;
    Entry *m_table;
    int m_tableSize;
    std::vector<bool> m_used;
};

} // namespace

template <class Value>
int makeHuffmanTable(
    const Value *codes, const quint8 *lengths, int count, HuffmanEntry<Value> *table, int tableSize) {
    return TableBuilder<Value>(codes, lengths, count, table, tableSize).build();
}
template int makeHuffmanTable(const quint16 *, const quint8 *, int, HuffmanEntry<quint16> *, int);
template int makeHuffmanTable(const quint32 *, const quint8 *, int, HuffmanEntry<quint32> *, int);
