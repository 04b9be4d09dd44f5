/*
 * Puts a content view and the play bar into one frame, which gives the bar the height it asks for
 * at the frame's width and leaves the content the rest above. The frame lays out again when it is
 * resized and when the bar's updateGeometry() brings a layout request. init() has to run before
 * the view is loaded, as loadView() takes both the content and the coordinator from it.
 */
#include "Sonvera/PlayBar/OverlayViewController.h"

#include "Sonvera/PlayBar/PlayBar.h"

#include <QEvent>

class OverlayViewController::Frame : public QWidget {
public:
    Frame(QWidget *content, PlayBar *bar)
        : m_content(content)
        , m_bar(bar) {
        content->setParent(this);
        bar->setParent(this);
    }

protected:
    void resizeEvent(QResizeEvent *) override { layOut(); }
    bool event(QEvent *event) override {
        // The bar has another height.
        if (event->type() == QEvent::LayoutRequest)
            layOut();
        return QWidget::event(event);
    }

private:
    void layOut() {
        const int barHeight = m_bar->heightForWidth(width());
        // A bar without height is hidden, and the content fills the frame.
        m_bar->setVisible(barHeight > 0);
        m_bar->setGeometry(0, height() - barHeight, width(), barHeight);
        m_content->setGeometry(0, 0, width(), std::max(height() - barHeight, 0));
    }

    QWidget *m_content;
    PlayBar *m_bar;
};

void OverlayViewController::init(
    const std::shared_ptr<ViewController> &content, const RecordingAudioManager::Pointer &coordinator) {
    m_content = content;
    m_coordinator = coordinator;
    addChildViewController(content);
}

QWidget *OverlayViewController::loadView() {
    m_bar = new PlayBar(m_coordinator);
    return new Frame(m_content->view(), m_bar);
}

void OverlayViewController::focusRoundButton(Qt::FocusReason reason) {
    if (m_bar)
        m_bar->focusRoundButton(reason);
}

QWidget *OverlayViewController::bottomBar() const {
    return m_bar;
}

// The height of the bar, not of the content; 0 until the view is loaded.
int OverlayViewController::contentHeight() {
    return m_bar ? m_bar->heightForWidth(view()->width()) : 0;
}
