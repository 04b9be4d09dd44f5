#pragma once

#include "InHouseLibrary/Interface/Controls/Sliders/KTUISliderWithMarks.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

/// Where the loaded memo stands, with its bookmarks, between the time gone and the time left. A press on the
/// latter shows the memo's length in its place, and back.
class PlayBarSliderView : public KTUISliderWithMarks {
public:
    explicit PlayBarSliderView(const RecordingAudioManager::Pointer &coordinator, QWidget *parent);

    /// After the memo, the mode or whether it runs has changed.
    void showState();
    void showPosition();

protected:
    void moveEvent(QMoveEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    unsigned trailingLabel() const;
    void showLabels();
    void placeSwitch();

    const RecordingAudioManager::Pointer m_coordinator;
    /// Lies over the label at the end.
    Control *m_switch;
    bool m_showsLength = false;
};
