/*
 * Turns the finger's distance from the track into a speed, names that speed, and works out the
 * dragged value.
 */
#include "InHouseLibrary/Interface/Controls/Sliders/ScrubbingSpeed.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"

double ScrubbingSpeed::forDistance(double distance) {
    return distance < 80 ? 1 : distance < 160 ? 0.5 : distance < 200 ? 0.25 : 0.1;
}

QString ScrubbingSpeed::description(double speed) {
    // The limit is slightly above 0.1, so that rounding can't push the slowest speed into the next
    // group.
    return KTLibraryBundle::mainBundle()->localizedStringForKey(speed <= 0.101  ? "FineScrubbing"
                                                                : speed <= 0.25 ? "QuarterSpeedScrubbing"
                                                                : speed <= 0.5  ? "HalfSpeedScrubbing"
                                                                                : "HiSpeedScrubbing");
}

double ScrubbingSpeed::draggedValue(double value, double way, double speed, double previousDistance,
    double distance, bool isOnThumb, double valueAtFinger) {
    const double dragged = value + way * speed;
    if (distance >= previousDistance || isOnThumb)
        return dragged;
    // Coming back from 100 to 75 gives 0.25, a quarter of the way to the finger's value; at
    // distance 0 the value is entirely the finger's.
    const double part = 1 - distance / previousDistance;
    return part * valueAtFinger + (1 - part) * dragged;
}
