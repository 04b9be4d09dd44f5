#pragma once

#include "Sonvera/Recording/TakeStarter.h"

class Button;
class QMenu;
class SegmentedControl;
class Slider;
class TextLine;

/// How recordings begin, and how they sound: a card with rows, or one row below a wide window's content.
class RecordingControls : public QWidget {
public:
    RecordingControls(const RecordingAudioManager::Pointer &coordinator,
        const std::shared_ptr<TakeStarter> &starter, QWidget *parent = nullptr);

    /// A card, or else a bar.
    void setCompact(bool isCompact);
    /// Whether a bar of that width has room for all of them.
    bool fitBar(int width) const;
    QSize sizeHint() const override;
    /// With everything that there can be to choose.
    int fullHeight() const;
    static int rowHeight();
    /// The memo has changed, or what may still be chosen for it.
    void showState();

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void showRoute();
    void fillFormatMenu(QMenu &menu);
    void layOut();
    void layOutCard();
    void layOutBar();
    void place(QWidget *widget, int left, int top, int width, int height);
    /// Only a memo without sound can still get another format.
    bool canChooseFormat() const;

    const RecordingAudioManager::Pointer m_coordinator;
    const std::shared_ptr<TakeStarter> m_starter;
    SegmentedControl *const m_mode;
    TextLine *const m_microphoneName, *const m_microphone, *const m_formatName, *const m_gainName;
    Button *const m_format;
    Slider *const m_gain;
    bool m_isCompact = true;
};
