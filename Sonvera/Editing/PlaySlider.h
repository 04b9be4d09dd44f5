#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUISelectionSlider.h"
#include "Platform/Interface/Slider.h"

/// Shows where playing is, on top of the slider that chooses the part to be played. Only its thumb is seen;
/// the handles beneath stay within reach. With another parent, it's a slider like others.
class PlaySlider : public Slider {
public:
    explicit PlaySlider(KTUITimeSelectionSlider *portion);
    /// Playing goes through the chosen part, or through all of the memo. To be called again when the other
    /// slider has another size or value.
    void place(bool isInPortion = true);
    QString accessibleValue() const override;

protected:
    bool beginTracking(const Touch &touch) override;
    void paintTrack(QPainter &painter, const QRectF &track, const QRectF &thumb) override;
    void paintThumb(QPainter &painter, const QRectF &thumb) override;

private:
    bool isOnPortion() const { return parentWidget() == m_portion; }
    KTUITimeSelectionSlider *const m_portion;
};
