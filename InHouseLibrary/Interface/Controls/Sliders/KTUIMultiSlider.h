#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUISlider.h"

class KTUIMultiSlider;

/// Hears of each value that the user changes.
class KTUIMultiSliderDelegate {
public:
    virtual ~KTUIMultiSliderDelegate() = default;
    virtual void multiSliderDidChangeValue(KTUIMultiSlider *, double value, int index) = 0;
};

/// A value that is marked across all sliders.
struct KTUIMultiSliderValueDescription {
    double value = 0;
    QString text;
    QColor color;
};

/// Upright sliders of one range side by side, like the bands of an equaliser. Where they have no room for
/// thumbs, values are painted by dragging over them.
class KTUIMultiSlider : public Control {
public:
    explicit KTUIMultiSlider(QWidget *parent = nullptr);
    void setDelegate(KTUIMultiSliderDelegate *delegate) { m_delegate = delegate; }

    int sliderCount() const { return int(m_sliders.size()); }
    void setSliderCount(int count);
    KTUISlider *sliderAtIndex(int index) const { return m_sliders[index]; }
    int indexOfSlider(const KTUISlider *slider) const;
    QList<double> values() const;
    void setValues(const QList<double> &values, bool animated = false);

    const QStringList &sliderLabelTexts() const { return m_labelTexts; }
    void setSliderLabelTexts(const QStringList &texts);
    /// Where the labels don't fit, only each so-manieth slider has one.
    void setCanSkipSliderLabels(bool canSkip);
    /// The last slider is one of them.
    void setEnsureLastSliderLabel(bool ensures);
    /// How many sliders there are for each label.
    int sliderLabelStep() const;
    /// Empty for a label that is left out.
    QRectF sliderLabelRect(int index) const;

    const QList<KTUIMultiSliderValueDescription> &valueDescriptions() const { return m_descriptions; }
    void setValueDescriptions(const QList<KTUIMultiSliderValueDescription> &descriptions);
    struct ValueScale {
        double step = 1;
        /// From text to text; none without a format ("%.0f").
        double textStep = 1;
        QString textFormat;
        QColor color, highlightColor;
        double highlightValue = 0;
    };
    /// Marks a value at each step, centred in the range.
    void setValueDescriptions(const ValueScale &scale);

    double minimumValue() const { return m_minimum; }
    double maximumValue() const { return m_maximum; }
    void setRange(double minimum, double maximum);
    void setContinuous(bool isContinuous);
    void setImage(KTUISlider::Part part, const InterfaceImage &image, unsigned state = Normal);
    void setTintColor(KTUISlider::Part part, const QColor &color);
    void setLabelsFont(const QFont &font);
    bool areThumbsHidden() const { return m_areThumbsHidden; }

    QAccessible::Role accessibleRole() const override { return QAccessible::Grouping; }
    QSize sizeHint() const override;

protected:
    virtual KTUISlider *createSlider();
    virtual void updateSliderProperties(KTUISlider *slider);
    void updateAllSliderProperties();
    bool beginTracking(const Touch &touch) override;
    bool continueTracking(const Touch &touch) override;
    void endTracking(const Touch &touch) override;
    void trackingCancelled() override;
    bool yieldsToScrolling() const override { return false; }
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    QRectF slidersRect() const;
    void layOut();
    void sliderValueChanged(KTUISlider *slider);
    void tellPainted();

    KTUIMultiSliderDelegate *m_delegate = nullptr;
    QList<KTUISlider *> m_sliders, m_painted;
    QList<double> m_valuesBefore;
    QStringList m_labelTexts;
    QList<KTUIMultiSliderValueDescription> m_descriptions;
    QFont m_font;
    double m_minimum = 0, m_maximum = 0;
    std::map<std::pair<KTUISlider::Part, unsigned>, InterfaceImage> m_images;
    std::map<KTUISlider::Part, QColor> m_tints;
    bool m_isContinuous = false, m_areThumbsHidden = false, m_canSkipLabels = false,
         m_ensuresLastLabel = false;
};
