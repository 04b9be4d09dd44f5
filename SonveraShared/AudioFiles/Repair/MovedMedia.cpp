#include "SonveraShared/AudioFiles/Repair/MovedMedia.h"

#include "SonveraShared/AudioFiles/Repair/ByteSearch.h"

#include <algorithm>
#include <cstdlib>
#include <map>

MovedMedia::MovedMedia(
    M4AFile &file, const std::vector<MediaDescription> &found, const RepairProgress &progress) {
    addNamed(file, fourCharCode("stco"), 4, progress);
    addNamed(file, fourCharCode("co64"), 8, progress);
    for (const MediaDescription &track : found)
        m_found.insert(m_found.end(), track.sampleOffsets.begin(), track.sampleOffsets.end());
    std::ranges::sort(m_named);
    std::ranges::sort(m_found);
}

void MovedMedia::addNamed(M4AFile &file, AtomID table, quint32 entrySize, const RepairProgress &progress) {
    constexpr quint32 headerSize = 12;
    const quint64 end = file.stream.size();
    quint64 from = file.ftypSize;
    while (const auto found = findIdentifier(file.stream, table, from, end, progress)) {
        from = *found + 1;
        const quint8 *header = file.stream.bytesAt(*found, headerSize);
        const quint64 count = header ? qFromBigEndian<quint32>(header + 8) : 0;
        if (count > (end - *found) / entrySize)
            continue;
        for (quint64 i = 0; i < count; ++i) {
            const quint8 *entry = file.stream.bytesAt(*found + headerSize + i * entrySize, entrySize);
            if (!entry)
                break;
            m_named.push_back(
                entrySize == 4 ? qFromBigEndian<quint32>(entry) : qFromBigEndian<quint64>(entry));
        }
    }
}

qint64 MovedMedia::distanceAt(quint64 offset) const {
    constexpr qint64 farthest = 2048;
    constexpr ptrdiff_t neighbours = 6;
    const auto next = std::ranges::upper_bound(m_named, offset);
    const auto first = next - std::min(neighbours, next - m_named.begin());
    const auto last = next + std::min(neighbours, m_named.end() - next);
    std::map<qint64, int> votes;
    for (auto named = first; named != last; ++named) {
        const quint64 lowest = *named > quint64(farthest) ? *named - quint64(farthest) : 0;
        for (auto found = std::ranges::lower_bound(m_found, lowest);
             found != m_found.end() && *found <= *named + quint64(farthest); ++found)
            ++votes[qint64(*found - *named)];
    }
    // Behind the place where bytes were lost others count than before it: the near ones decide.
    const auto isBetter = [](const auto &one, const auto &other) {
        return one.second != other.second ? one.second < other.second
                                          : std::abs(one.first) > std::abs(other.first);
    };
    const auto best = std::ranges::max_element(votes, isBetter);
    return best != votes.end() && best->second * 3 > last - first ? best->first : 0;
}
