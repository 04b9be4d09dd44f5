/*
 * Times a piece of work by the wall clock in milliseconds, once or as the median of several
 * rounds.
 */
#pragma once

#include <QElapsedTimer>

#include <algorithm>
#include <array>

inline double milliseconds(const auto &work) {
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.nsecsElapsed()) / 1e6;
}

/// Of nine rounds.
inline double medianMilliseconds(const auto &work) {
    std::array<double, 9> times{};
    for (double &time : times)
        time = milliseconds(work);
    // Index 4 has four times on either side.
    std::ranges::nth_element(times, times.begin() + 4);
    return times[4];
}
