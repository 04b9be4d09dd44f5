#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUIScrubbingSlider.h"

/// Chooses how loud it must be before a recording starts, on the scale of level meters.
class SoundLevelSlider : public KTUIScrubbingSlider {
public:
    using KTUIScrubbingSlider::KTUIScrubbingSlider;
    QString accessibleValue() const override;
};
