#pragma once

#include "InHouseLibrary/Interface/Controls/KTUIPopupView.h"
#include "InHouseLibrary/Interface/Controls/StateImages.h"
#include "Platform/Kernel/MainLoop.h"

class KTUISelectionSlider;

/// One end of a range, for the keyboard and screen readers.
class KTUIAdjustableAccessibilityElement : public Control {
public:
    KTUIAdjustableAccessibilityElement(KTUISelectionSlider *slider, bool isRight);
    QAccessible::Role accessibleRole() const override { return QAccessible::Slider; }
    QString accessibleValue() const override;
    std::optional<Range> accessibleRange() const override;
    void adjustTo(double value) override;
    void accessibilityIncrement();
    void accessibilityDecrement();
    void valueDidChange() { accessibleValueChanged(); }

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    double value() const;
    KTUISelectionSlider *m_slider;
    bool m_isRight;
};

/// Chooses a range. Its ends are dragged by their handles, the whole of it between them; far from the track
/// it moves finer.
///
/// ValueChanged comes also when code sets a value.
class KTUISelectionSlider : public Control {
public:
    /// Beside the handles, for their focus rings.
    static constexpr int RingRoom = 4;

    explicit KTUISelectionSlider(QWidget *parent = nullptr);
    ~KTUISelectionSlider() override;

    double leftValue() const { return m_left; }
    double rightValue() const { return m_right; }
    // Kept inside the limits, and in order.
    void setLeftValue(double value, bool animated = false);
    void setRightValue(double value, bool animated = false);
    double minimumValue() const { return m_minimum; }
    double maximumValue() const { return m_maximum; }
    // The range stays as it is.
    void setMinimumValue(double value);
    void setMaximumValue(double value);
    bool isContinuous() const { return m_isContinuous; }
    void setContinuous(bool isContinuous) { m_isContinuous = isContinuous; }
    bool isScrubbingEnabled() const { return m_isScrubbingEnabled; }
    void setScrubbingEnabled(bool isEnabled) { m_isScrubbingEnabled = isEnabled; }
    double scrubbingSpeed() const { return m_isScrubbingEnabled ? m_scrubbingSpeed : 1; }
    /// What an arrow key adds; 0 for a hundredth of what can be chosen.
    void setStep(double step) { m_step = step; }
    double step() const { return m_step > 0 ? m_step : (m_maximum - m_minimum) / 100; }

    /// For a range that is left out: what lies beside it is marked in its place.
    void setMarksRest(bool marksRest);

    /// For an area that is filled with the accent.
    bool isOnAccent() const { return m_isOnAccent; }
    void setOnAccent(bool isOnAccent);

    void setMinimumValueImage(const InterfaceImage &image);
    void setMaximumValueImage(const InterfaceImage &image);
    // In place of the drawn ones.
    void setThumbImage(const InterfaceImage &image, unsigned state = Normal);
    void setTrackImage(const InterfaceImage &image, unsigned state = Normal);
    void setPopupImage(const InterfaceImage &image) { m_popup->setPopupImage(image); }
    void setPointingImage(const InterfaceImage &image) { m_popup->setPointingImage(image); }

    /// Where the range is drawn, its handles included.
    QRectF currentThumbRect() const;
    QRectF trackRect(const QRectF &bounds) const;
    QRectF thumbRect(const QRectF &bounds, const QRectF &track, double leftValue, double rightValue) const;
    virtual QString descriptionForValue(double value) const;
    /// For the small steps of the keyboard.
    virtual QString exactDescriptionForValue(double value) const { return descriptionForValue(value); }
    /// For a moment, after a key or a button has moved that end.
    void showMovedEnd(bool isRight);

    KTUIAdjustableAccessibilityElement *leftElement() const { return m_leftElement; }
    KTUIAdjustableAccessibilityElement *rightElement() const { return m_rightElement; }
    QAccessible::Role accessibleRole() const override { return QAccessible::Grouping; }
    QString accessibleValue() const override;
    QSize sizeHint() const override { return {300, Theme::TouchSize}; }

protected:
    bool beginTracking(const Touch &touch) override;
    bool continueTracking(const Touch &touch) override;
    void endTracking(const Touch &touch) override;
    void trackingCancelled() override;
    bool yieldsToScrolling() const override { return false; }
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    enum class Part { None, Left, Whole, Right };
    void store(double left, double right);
    void setValues(double left, double right, bool animated);
    double pointsPerValue() const;
    double handlesWidth() const;
    void layOut();
    void showPopup();
    void updatePopup();
    void finishTracking();

    double m_left = 0, m_right = 1, m_minimum = 0, m_maximum = 1, m_step = 0;
    double m_shownLeft = 0, m_shownRight = 1;
    double m_leftBefore = 0, m_rightBefore = 1;
    // From the moved end to the finger, in points.
    double m_grip = 0;
    Part m_part = Part::None;
    bool m_isContinuous = true, m_isScrubbingEnabled = false, m_isOnAccent = false, m_marksRest = false;
    double m_scrubbingSpeed = 1;
    InterfaceImage m_minimumImage, m_maximumImage;
    StateImages m_thumbImages, m_trackImages;
    QPointer<KTUIPopupLabelView> m_popup;
    KTUIAdjustableAccessibilityElement *m_leftElement, *m_rightElement;
    Animation m_animation;
    Timer m_popupEnd;
};

/// A range of time.
class KTUITimeSelectionSlider : public KTUISelectionSlider {
public:
    explicit KTUITimeSelectionSlider(QWidget *parent = nullptr);
    QString descriptionForValue(double value) const override;
    QString exactDescriptionForValue(double value) const override;
    QString accessibleValue() const override;
};
