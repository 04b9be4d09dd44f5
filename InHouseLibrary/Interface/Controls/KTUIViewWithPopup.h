#pragma once

#include "InHouseLibrary/Interface/Controls/KTUIPopupView.h"

/// A view, a button mostly, that opens a balloon when it is held. The finger goes on into the balloon, and
/// what it is lifted on there is pressed. A right click or the menu key opens it to stay.
class KTUIViewWithPopup : public QWidget {
public:
    explicit KTUIViewWithPopup(QWidget *contentView = nullptr, QWidget *parent = nullptr);
    ~KTUIViewWithPopup() override;

    QWidget *contentView() const { return m_content; }
    /// The view owns it and deletes the previous one.
    void setContentView(QWidget *view);
    /// Made at its first use.
    KTUIPopupView *popupView();
    void setPopupView(KTUIPopupView *popup);
    /// Where the balloon is put; the window by default.
    void setPopupSuperview(QWidget *superview) { m_superview = superview; }

    bool canShowPopup() const { return m_canShowPopup; }
    void setCanShowPopup(bool canShowPopup) { m_canShowPopup = canShowPopup; }
    /// How long a touch must be held.
    void setDisplayDelay(double seconds) { m_displayDelay = seconds; }
    /// Else it stays open, and the finger does nothing in it.
    void setHidePopupWhenTouchUp(bool hides) { m_hidesWhenTouchUp = hides; }
    /// Else a finger that moves opens nothing.
    void setTouchCanMoveBeforePopupDisplay(bool canMove) { m_canMove = canMove; }
    void setPopupAnimationDuration(double seconds) { m_duration = seconds; }

    bool isPopupHidden() const { return !m_popup || m_popup->isHidden(); }
    void setPopupHidden(bool isHidden, bool animated = false);

    QSize sizeHint() const override;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    void openByHolding();
    void openToStay();
    Control *controlAt(const QPointF &globalPosition) const;
    void forward(QEvent::Type type, const QPointF &globalPosition);

    QPointer<QWidget> m_content, m_superview;
    QPointer<KTUIPopupView> m_popup;
    QPointer<Control> m_target;
    Timer m_timer;
    QPointF m_start, m_position;
    double m_displayDelay = 0.5, m_duration = 0.2;
    bool m_canShowPopup = true, m_hidesWhenTouchUp = true, m_canMove = true, m_isHeldOpen = false;
};
