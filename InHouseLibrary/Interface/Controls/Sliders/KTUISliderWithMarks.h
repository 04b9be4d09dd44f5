#pragma once

#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"
#include "InHouseLibrary/Interface/Controls/Sliders/KTUIScrubbingSlider.h"

#include <QPixmap>

/// A slider with marks beneath its track, which follow an array of positions.
class KTUISliderWithMarks : public KTUIScrubbingSlider {
public:
    enum class MarkStyle {
        Bookmark,
        Tick, ///< A faint stroke: a value that is worth choosing.
    };

    explicit KTUISliderWithMarks(QWidget *parent = nullptr);
    ~KTUISliderWithMarks() override;

    /// Numbers, or objects that stand somewhere on a line of them. May be changed on any one thread.
    const std::shared_ptr<KTNSSortedArray> &marks() const { return m_marks; }
    void setMarks(const std::shared_ptr<KTNSSortedArray> &marks);
    MarkStyle markStyle() const { return m_markStyle; }
    void setMarkStyle(MarkStyle style);
    /// Whether marks that are inserted from now on show where they appear.
    bool animateMarks() const { return m_animateMarks; }
    void setAnimateMarks(bool animateMarks) { m_animateMarks = animateMarks; }
    /// A disabled slider hides its marks until it is enabled.
    void showAllMarks();
    void hideAllMarks();
    QRectF markRect(const QRectF &bounds, const QRectF &track, double value) const;

    /// How a position lies to a mark: 1 when the mark comes before it, -1 when after.
    static KTNSSortedArray::OrderingBlock comparatorWithPosition(double position);
    /// The nearest mark that isn't at the position itself, or the slider's end.
    double markBefore(double position) const;
    double markAfter(double position) const;
    void moveToMarkBeforeCurrentPosition() { setValue(markBefore(value())); }
    void moveToMarkAfterCurrentPosition() { setValue(markAfter(value())); }
    /// However far it is.
    void deleteMarkNear(double position);
    void deleteMarkNearCurrentPosition() { deleteMarkNear(value()); }

protected:
    void paintBeneathTrack(QPainter &painter, const QRectF &track) override;
    void changeEvent(QEvent *event) override;

private:
    struct Link;
    /// All that a picture of the marks depends on, but for their positions.
    struct Look {
        QSize size;
        double ratio;
        QRectF track;
        double minimum, maximum;
        MarkStyle style;
        std::optional<double> appearing;
        QColor color;
        bool operator==(const Look &) const = default;
    };
    void marksDidChange(const std::optional<QList<double>> &positions, const QList<double> &inserted);
    void animate(double position);
    void paintMark(QPainter &painter, const QRectF &track, double position, double scale) const;
    void drawPicture(const QRectF &track, double ratio);

    std::shared_ptr<KTNSSortedArray> m_marks;
    std::shared_ptr<Link> m_link;
    Observation m_observation;
    // What is shown; none after a change.
    std::optional<QList<double>> m_positions;
    QPixmap m_picture;
    std::optional<Look> m_look;
    MarkStyle m_markStyle = MarkStyle::Bookmark;
    bool m_animateMarks = false, m_areMarksHidden = false;
    // A new mark that is still appearing, and how far that has gone.
    std::optional<double> m_appearing;
    double m_appearance = 0;
    Animation m_animation;
};
