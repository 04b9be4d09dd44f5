#include "Sonvera/Settings/SoundLevelSlider.h"

#include <QLocale>

#include <cmath>

QString SoundLevelSlider::accessibleValue() const {
    const double range = maximumValue() - minimumValue();
    const int percentage = range > 0 ? int(std::lround((value() - minimumValue()) / range * 100)) : 0;
    return QLocale().toString(percentage) + QLocale().percent();
}
