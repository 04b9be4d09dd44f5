#pragma once

#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include <QWidget>

class Button;
class KTUIViewWithPopup;

/// The loaded memo's bookmarks: their list, the one before and after, and a new one. Held, the button for new
/// ones offers moments that have just passed.
class BookmarksBar : public QWidget {
public:
    explicit BookmarksBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent = nullptr);
    void showState();
    /// Without the buttons for the one before and after, it's half as wide.
    void setShowsNeighbours(bool shows);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void layOut();
    void addBookmark(double secondsBack);
    /// To a screen reader: where a skip has led.
    void sayPosition() const;
    static void say(const Bookmark &bookmark);

    const RecordingAudioManager::Pointer m_coordinator;
    Button *m_list, *m_previous, *m_add, *m_next;
    KTUIViewWithPopup *m_addWithPopup;
};
