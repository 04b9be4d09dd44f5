#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/InterfaceImage.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/MainLoop.h"

#include <QPointer>

/// A balloon beside another view, pointing at it. Whoever shows it puts it into a parent around both.
class KTUIPopupView : public Control, public ControlContainer {
public:
    /// Where the pointer points; the balloon stands on the other side.
    enum class Direction { Automatic, Down, Up, Right, Left };
    /// A place on an edge. Derived follows the direction.
    enum class Place {
        Derived,
        Middle,
        Start, ///< The left or top end.
        End,
    };

    explicit KTUIPopupView(QWidget *parent = nullptr);
    ~KTUIPopupView() override;

    QWidget *contentView() const { return m_content; }
    /// The balloon owns it and deletes the previous one.
    void setContentView(QWidget *view);
    /// In place of the drawn ground and pointer. The pointer's picture points down.
    const InterfaceImage &popupImage() const { return m_popupImage; }
    void setPopupImage(const InterfaceImage &image);
    const InterfaceImage &pointingImage() const { return m_pointingImage; }
    void setPointingImage(const InterfaceImage &image);
    void setColors(Theme::Color ground, Theme::Color border);

    QWidget *pointingToView() const { return m_target; }
    void setPointingToView(QWidget *view);
    /// From the place on the target.
    QPointF pointingOffset() const { return m_offset; }
    void setPointingOffset(const QPointF &offset);
    Direction pointingDirection() const;
    void setPointingDirection(Direction direction);
    /// Where on the target it points.
    void setPointingTo(Place horizontal, Place vertical);
    /// Where on the balloon the pointer sits.
    void setPointingFrom(Place horizontal, Place vertical);

    /// Letting go of a control inside closes the balloon.
    void setDismissOnTouchUp(bool dismisses) { m_dismissOnTouchUp = dismisses; }
    /// So does a press elsewhere, which does nothing else.
    void setDismissOnTouchOutside(bool dismisses);

    /// Brings it to its size and place; needed after the target has moved.
    void updatePosition();
    /// Shows it, or hides it at the end of the movement.
    void animatePopupVisible(bool isVisible, double seconds = Theme::PopoverDuration);

    void controlWasReleased() override;
    QSize sizeHint() const override;

protected:
    /// Between the ground's edge and the content.
    static constexpr int ContentMargin = 5;
    /// The ground, without the pointer.
    QRectF body() const;
    bool event(QEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    struct Places {
        Place toHorizontal, toVertical, fromHorizontal, fromVertical;
    };
    Places places() const;
    Direction determinePointingDirection() const;
    QSizeF pointerSize() const;
    void layOut();
    void focusMoved(QWidget *before, QWidget *now);
    void dismiss();

    QPointer<QWidget> m_content, m_target;
    /// Which was being written when it opened, if any: that goes on.
    QPointer<QWidget> m_text;
    InterfaceImage m_popupImage, m_pointingImage;
    Theme::Color m_ground = Theme::Color::Background, m_border = Theme::Color::QuaternaryLabel;
    QPointF m_offset;
    Direction m_direction = Direction::Automatic;
    Places m_places{Place::Derived, Place::Derived, Place::Derived, Place::Derived};
    // Where the tip is, in the balloon.
    QPointF m_tip;
    bool m_dismissOnTouchUp = false, m_dismissOnTouchOutside = false;
    Animation m_animation;
};

/// A balloon with one line of text.
class KTUIPopupLabelView : public KTUIPopupView {
public:
    explicit KTUIPopupLabelView(QWidget *parent = nullptr);
    const QString &text() const { return m_text; }
    void setText(const QString &text);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QString m_text;
};
