#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include <QPointer>
#include <QWidget>

class Button;
class KTUIPopupView;
class QMenu;
class SpeedSlider;

/// How fast the loaded memo plays. With room beside its button, the slider stands there, and the button has a
/// menu; else the button opens the slider in a balloon, and a right click the menu.
class SpeedBar : public QWidget {
public:
    /// Around what is drawn, for the focus ring.
    static constexpr int Margin = 4;
    static constexpr int ButtonWidth = 60;

    explicit SpeedBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent = nullptr);
    ~SpeedBar() override;

    void setShowsSlider(bool shows);
    void showState();
    /// Others change the speed, too.
    void showSpeed();
    QSize sizeHint() const override;

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    SpeedSlider *makeSlider(QWidget *parent);
    void fillMenu(QMenu &menu);
    void chooseSpeed(double speed);
    void openBalloon();
    void layOut();

    const RecordingAudioManager::Pointer m_coordinator;
    Button *m_button;
    SpeedSlider *m_slider;
    QPointer<SpeedSlider> m_balloonSlider;
    QPointer<KTUIPopupView> m_balloon;
    double m_shownSpeed = 0;
    bool m_showsSlider = false;
};
