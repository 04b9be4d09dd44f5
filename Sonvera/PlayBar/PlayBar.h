#pragma once

#include "Platform/Interface/Animation.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include <QWidget>

class BookmarksBar;
class Button;
class LevelMeters;
class PlayBarSliderView;
class RoundButton;
class SkipButton;
class SpeedBar;

/// The controls of what the coordinator has loaded. Main thread only.
///
/// In a narrow window, bookmarks and speed hide until the bar is opened. Its height follows from the window's
/// size, and changes while it opens; there is none where a phone's keyboard needs the room.
class PlayBar : public QWidget {
public:
    explicit PlayBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent = nullptr);

    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;

    bool isOpen() const { return m_isOpen; }
    void setOpen(bool isOpen, bool animated);
    void focusRoundButton(Qt::FocusReason reason);

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void moveEvent(QMoveEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    enum class Form {
        Narrow, ///< The slider above the buttons; the rest below, when open.
        Medium, ///< The slider above all buttons.
        Low,    ///< One row without buttons to neighbours, which lists show.
        Wide,   ///< One row.
    };
    Form formFor(int width) const;
    /// Not while a phone's keyboard takes half of the screen: the bar is closed until it has gone.
    bool mayOpen() const;
    double openness() const { return mayOpen() ? m_openness : 0; }
    void followList();
    void followMemo();
    void showState();
    void showNeighbours();
    void showPosition();
    void showSkips();
    void skip(double seconds);
    void layOut();
    void layOutNarrow(const QRect &all);
    void layOutMedium(const QRect &all);
    void layOutInOneRow(const QRect &all, Form form);
    void place(QWidget *widget, const QRect &rect);

    const RecordingAudioManager::Pointer m_coordinator;
    PlayBarSliderView *m_slider;
    Button *m_previous, *m_next, *m_chevron;
    SkipButton *m_back, *m_forward;
    RoundButton *m_button;
    BookmarksBar *m_bookmarks;
    SpeedBar *m_speed;
    LevelMeters *m_meters;

    bool m_isOpen = false;
    /// How far it is open, from 0 to 1.
    double m_openness = 0;
    Animation m_opening;

    Timer m_holdTimer;
    Observation m_settingsObservation, m_listObservation, m_durationObservation;
};
