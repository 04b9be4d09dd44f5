/*
 * Looks up the length of a meter's bar in a table that runs from 0 dB at index 0 down to the floor
 * at the last. One shared table serves all meters and is rebuilt when their floor changes.
 */
#include "SonveraShared/Audio/MeterTable.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

MeterTable::MeterTable(float minDecibels, unsigned tableSize, float root) {
    InitTable(minDecibels, tableSize, root);
}

// Needs a `tableSize` of at least 2.
void MeterTable::InitTable(float minDecibels, unsigned tableSize, float root) {
    m_minDecibels = minDecibels;
    const float resolution = minDecibels / float(tableSize - 1);
    // Negative like the decibels, so their product is a positive index: about -4.99 for -80 dB and
    // 400 entries, which puts -20 dB at 99.
    m_scaleFactor = 1 / resolution;
    if (!(minDecibels < 0)) {
        std::printf("MeterTable inMinDecibels must be negative");
        return;
    }
    m_levelTable.resize(tableSize);
    const double floor = std::pow(10, 0.05 * double(minDecibels));
    for (unsigned i = 0; i < tableSize; ++i) {
        const double amplitude = std::pow(10, 0.05 * double(resolution * float(i)));
        // The last step may miss the floor by a rounding error.
        m_levelTable[i] = float(std::pow(std::max(0., (amplitude - floor) / (1 - floor)), 1 / double(root)));
    }
}

float MeterTable::valueAt(float decibels) const {
    // Written as a negation so that NaN ends here too.
    if (!(decibels >= m_minDecibels))
        return 0;
    if (decibels >= 0 || m_levelTable.empty())
        return 1;
    return m_levelTable[std::min(size_t(m_scaleFactor * decibels), m_levelTable.size() - 1)];
}

static MeterTable &sharedTable() {
    static MeterTable table(-80, 400, 2);
    return table;
}

float DBConverter::convert(float decibels) {
    return sharedTable().valueAt(decibels);
}

void DBConverter::setMinDBValue(float decibels) {
    if (decibels != sharedTable().minDecibels())
        sharedTable().setMinDecibels(decibels);
}

float DBConverter::minDBValue() {
    return sharedTable().minDecibels();
}
