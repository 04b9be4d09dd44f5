#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUIMultiSlider.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISlider.h"

/// How the track of a split slider looks: from the neutral value down to a lower value, up to a higher one,
/// and elsewhere. Invalid colours mean the usual ones.
struct KTUISplitTrack {
    double splitTrackValue = 0;
    QColor neutralTintColor, lowTintColor, highTintColor = Qt::red;
    StateImages neutralImages, lowImages, highImages;
};

/// A slider whose track is filled from a neutral value on. Colours and pictures of the usual track do
/// nothing.
class KTUISplitTrackSlider : public KTUISlider {
public:
    using KTUISlider::KTUISlider;
    const KTUISplitTrack &splitTrack() const { return m_track; }
    void setSplitTrack(const KTUISplitTrack &track);

protected:
    void paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb) override;

private:
    KTUISplitTrack m_track;
};

/// Upright split sliders side by side.
class KTUISplitTrackMultiSlider : public KTUIMultiSlider {
public:
    using KTUIMultiSlider::KTUIMultiSlider;
    const KTUISplitTrack &splitTrack() const { return m_track; }
    void setSplitTrack(const KTUISplitTrack &track);

protected:
    KTUISlider *createSlider() override;
    void updateSliderProperties(KTUISlider *slider) override;

private:
    KTUISplitTrack m_track;
};
