#pragma once

#include <vector>

/// Turns decibels into the length of a level meter's bar, from 0 at the floor to 1 at full scale.
class MeterTable {
public:
    MeterTable(float minDecibels, unsigned tableSize, float root);
    /// A floor of 0 or more is kept, but every value then is 0 or 1.
    void InitTable(float minDecibels, unsigned tableSize, float root);
    float minDecibels() const { return m_minDecibels; }
    void setMinDecibels(float minDecibels) { InitTable(minDecibels, 400, 2); }
    /// 0 for what is no number.
    float valueAt(float decibels) const;

private:
    float m_minDecibels = 0, m_scaleFactor = 0;
    std::vector<float> m_levelTable;
};

/// The scale of all meters. For the main thread.
class DBConverter {
public:
    static float convert(float decibels);
    static void setMinDBValue(float decibels);
    static float minDBValue();
};
