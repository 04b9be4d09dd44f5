#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include <QWidget>

class KTUISliderWithMarks;
class RoundButton;

/// The controls of what the coordinator has loaded. Main thread only.
class PlayBar : public QWidget {
public:
    explicit PlayBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent = nullptr);

    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void showState();
    void updatePosition();

    const RecordingAudioManager::Pointer m_coordinator;
    RoundButton *m_button;
    KTUISliderWithMarks *m_slider;
};
