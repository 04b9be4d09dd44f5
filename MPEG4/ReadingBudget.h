#pragma once

#include <QtGlobal>

#include <algorithm>

/// How much memory may still be taken for what one file claims to hold.
///
/// A few bytes of a damaged file can claim millions of boxes, samples or texts, and name one place over and
/// over. Who keeps them takes room for all of them from here first.
class ReadingBudget {
public:
    explicit ReadingBudget(quint64 fileSize = 0)
        : m_left(fileSize + always + std::min(most, fileSize * perByte)) {}

    /// False when that is more than there is; nothing is taken then.
    [[nodiscard]] bool take(quint64 count, quint64 bytesEach) {
        if (count > m_left / std::max<quint64>(bytesEach, 1))
            return false;
        m_left -= count * bytesEach;
        return true;
    }

private:
    // The samples of 100 hours, or their words.
    static constexpr quint64 most = 1 << 29;
    // Small files have many boxes and bookmarks for their size.
    static constexpr quint64 always = 1 << 26;
    static constexpr quint64 perByte = 16;

    quint64 m_left;
};
