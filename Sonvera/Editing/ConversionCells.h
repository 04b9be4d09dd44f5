#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUISelectionSlider.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderWithMarks.h"
#include "Platform/Interface/TableViewCell.h"
#include "Sonvera/Editing/PlaySlider.h"

/// A row of several controls.
class ControlsCell : public TableViewCell {
public:
    /// The controls stand at the row's end; or, if one of them takes the room that is left, behind the
    /// column of names. The cell owns them.
    ControlsCell(
        const QString &name, const QList<QWidget *> &controls, QWidget *filling, QWidget *parent = nullptr);
    /// Stands behind the name. The controls leave room for the longest one.
    void setValue(const QString &value, const QString &longest);
    /// The row says the choice, too: it is where the keyboard arrives. To be called when that has changed
    /// otherwise than by the user's hand.
    void nameChoice();

protected:
    void layoutContent(const QRect &content) override;
    void paintContent(QPainter &painter, const QRect &content) override;

private:
    int valueLeft() const;
    /// What the row is about; the others only help it.
    Control *chooser() const;

    const QList<QWidget *> m_controls;
    QWidget *const m_filling;
    QString m_value, m_longestValue;
};

/// Chooses a part of a memo, and plays it.
class PortionCell : public TableViewCell {
public:
    explicit PortionCell(QWidget *parent = nullptr);

    Button *playButton() const { return m_playButton; }
    KTUITimeSelectionSlider *portionSlider() const { return m_portionSlider; }
    /// Lies over the other one while something plays. Only its thumb is seen.
    PlaySlider *playSlider() const { return m_playSlider; }
    /// Where playing goes: through the part, or through all of the memo.
    void placePlaySlider(bool isInPortion);

protected:
    void layoutContent(const QRect &content) override;

private:
    Button *const m_playButton;
    KTUITimeSelectionSlider *const m_portionSlider;
    PlaySlider *const m_playSlider;
    bool m_isInPortion = true;
};

/// Chooses one of the sample rates, by Recording's numbers for them.
class QualitySlider : public KTUISliderWithMarks {
public:
    static constexpr int Best = 2;
    explicit QualitySlider(QWidget *parent = nullptr);
    int quality() const { return int(value() + 0.5); }
    /// In hertz; what it says until it's moved.
    void setPresentRate(double rate) { m_presentRate = rate; }

    QRectF thumbRect(const QRectF &bounds, const QRectF &track, double value) const override;
    QString accessibleValue() const override;

protected:
    void valueDidChange() override;
    void paintThumb(QPainter &painter, const QRectF &thumb) override;

private:
    double m_presentRate = 0;
};
