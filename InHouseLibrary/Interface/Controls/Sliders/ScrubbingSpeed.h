#pragma once

#include <QString>

/// While a value is dragged, it changes the slower the further the finger is from the track.
namespace ScrubbingSpeed {
/// `distance` from the middle of the track, in points.
double forDistance(double distance);
/// What a screen reader says.
QString description(double speed);
/// Where a value goes that is dragged by `way` at `speed`. A finger that comes back to the track pulls the
/// value towards `valueAtFinger`.
double draggedValue(double value, double way, double speed, double previousDistance, double distance,
    bool isOnThumb, double valueAtFinger);
} // namespace ScrubbingSpeed
