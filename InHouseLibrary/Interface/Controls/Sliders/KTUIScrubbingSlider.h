#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderValueLine.h"
#include "Platform/Interface/Slider.h"

#include <QHash>
#include <QImage>
#include <QPointer>

/// What a slider's label shows and where it stands: one of each group, joined by "|".
enum KTUISliderLabelOption : unsigned {
    SliderLabelValue = 1,
    SliderLabelMaximum = 2,
    SliderLabelRemaining = 3, ///< What is left to the maximum, with a minus sign.
    SliderLabelLeading = 1 << 3,
    SliderLabelOnThumb = 2 << 3,
    SliderLabelTrailing = 3 << 3,
    SliderLabelAbove = 1 << 5,
    SliderLabelBeside = 2 << 5,
    SliderLabelBelow = 3 << 5,
};

/// A slider for positions and settings: the further the finger is from the track, the finer it moves. Labels
/// around the track show its values.
class KTUIScrubbingSlider : public Slider {
public:
    enum FormatterType {
        Custom = -1,
        NoFormatter,
        Decimal,        ///< "1.5"
        Duration,       ///< "18:26", as wide as the maximum needs
        PaddedDuration, ///< "00:18:26"
        ClockTime,      ///< The time of day at which playing reaches the value.
    };
    using ValueFormatter = std::function<QString(double)>;

    explicit KTUIScrubbingSlider(QWidget *parent = nullptr);
    ~KTUIScrubbingSlider() override;

    bool isScrubbingEnabled() const { return m_isScrubbingEnabled; }
    void setScrubbingEnabled(bool isEnabled) { m_isScrubbingEnabled = isEnabled; }
    /// 1, 0.5, 0.25 or 0.1.
    double scrubbingSpeed() const { return m_isScrubbingEnabled ? m_scrubbingSpeed : 1; }

    using Slider::setValue;
    /// The thumb moves as fast as one that takes `fullRangeDuration` from end to end.
    void setValue(double value, bool animated, double fullRangeDuration);
    void setRange(double minimum, double maximum) override;
    void setMaximalValue(double maximum) { setMaximumValue(maximum); }

    FormatterType valueFormatterType() const { return m_formatterType; }
    void setValueFormatterType(FormatterType type);
    const ValueFormatter &valueFormatter() const { return m_formatter; }
    void setValueFormatter(ValueFormatter formatter);
    QFont labelFont() const;
    void setLabelFont(const QFont &font);
    QColor labelTextColor() const;
    void setLabelTextColor(const QColor &color);
    /// From the thumb to a label above or below it; -1 for the larger of the margins, -2 to place the labels
    /// by their baselines.
    double labelOffsetFromTrack() const { return m_labelOffset; }
    void setLabelOffsetFromTrack(double offset);
    const QList<unsigned> &labelConfigurations() const { return m_labelConfigurations; }
    void setLabelConfigurations(const QList<unsigned> &configurations);
    /// The first that agrees with all that `option` names, or 0.
    static unsigned firstLabelConfiguration(const QList<unsigned> &configurations, unsigned option);
    /// Empty without a formatter.
    QString labelText(unsigned configuration) const;
    QRectF labelRect(unsigned configuration) const;
    /// Where the track and the thumb are, without the labels.
    QRectF sliderRect(const QRectF &bounds) const;
    /// Hides the track and the thumb; the labels stay.
    bool isSliderHidden() const { return m_isSliderHidden; }
    void setSliderHidden(bool isHidden);
    /// Whether the user may move the thumb. One that may not looks as usual.
    bool isMovable() const { return m_isMovable; }
    void setMovable(bool isMovable);

    // A box above the thumb, with the data source's view for the value.
    std::shared_ptr<KTUISliderDataSource> dataSource() const { return m_valueLine->dataSource(); }
    void setDataSource(std::weak_ptr<KTUISliderDataSource> dataSource);
    void reloadValueLine();
    bool isValueViewHidden() const { return m_isValueViewHidden; }
    void setValueViewHidden(bool isHidden, bool animated = false);
    /// Between the thumb and the box. A state without one shows that of the normal state.
    void setThumbToValueViewImage(const QImage &image, unsigned state = Normal);
    QImage thumbToValueViewImage(unsigned state = Normal) const;
    QImage currentThumbToValueViewImage() const { return thumbToValueViewImage(state()); }

    QRectF trackRect(const QRectF &bounds) const override;
    QString accessibleValue() const override;
    std::optional<Range> accessibleRange() const override;
    void adjustTo(double value) override;

protected:
    void valueDidChange() override;
    bool beginTracking(const Touch &touch) override;
    void trackingBegan(const Touch &touch) override;
    bool continueTracking(const Touch &touch) override;
    void endTracking(const Touch &touch) override;
    void trackingCancelled() override;
    void stateChanged() override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void changeEvent(QEvent *event) override;

private:
    class ValueBox;
    double labelValue(unsigned kind) const;
    QSizeF labelSize(unsigned configuration) const;
    double resolvedLabelOffset() const;
    void labelsChanged();
    void setScrubbingSpeed(double speed);
    void updateValueView(bool loads);
    void layOutValueView();

    FormatterType m_formatterType = NoFormatter;
    ValueFormatter m_formatter;
    std::optional<QFont> m_labelFont;
    QColor m_labelTextColor;
    double m_labelOffset = -1;
    QList<unsigned> m_labelConfigurations;
    mutable QHash<unsigned, QSizeF> m_labelSizes;
    bool m_isScrubbingEnabled = false, m_isSliderHidden = false, m_isMovable = true, m_isBeginning = false;
    double m_scrubbingSpeed = 1, m_lastAnnouncementTime = 0;

    std::shared_ptr<KTUISliderValueLine> m_valueLine;
    QPointer<ValueBox> m_valueBox;
    std::map<unsigned, QImage> m_connectorImages;
    bool m_isValueViewHidden = true;
    double m_lastValue = 0, m_lastValueTime = 0, m_valueChangingSpeed = 0;
};
