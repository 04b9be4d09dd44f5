#pragma once

#include "Sonvera/Recording/TakeStarter.h"

class Button;
class LevelMeters;
class RecordingControls;
class RecordingTimeView;
class TextLine;

/// A memo that is open for recording: its title, the time, the levels, and how takes begin.
class RecordingView : public QWidget {
public:
    RecordingView(const RecordingAudioManager::Pointer &coordinator,
        const std::shared_ptr<TakeStarter> &starter, QWidget *parent = nullptr);

    /// A press on the title.
    void setTitlePressed(std::function<void()> call);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void followMemo();
    void showState();
    void showTime();
    void layOut();

    const RecordingAudioManager::Pointer m_coordinator;
    const std::shared_ptr<TakeStarter> m_starter;
    Button *const m_title;
    RecordingTimeView *const m_time;
    LevelMeters *const m_meters;
    TextLine *const m_reason;
    RecordingControls *const m_controls;
    Observation m_titleObservation;
    Timer m_delay;
};
