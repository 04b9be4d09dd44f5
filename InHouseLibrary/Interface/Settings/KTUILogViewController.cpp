/*
 * Shows a log file in a read-only text view, reading it in stretches on a background queue.
 * m_begin and m_end bound the part of the file on show: new messages extend it at the end,
 * scrolling up extends it at the start, and a reset or an overlong text replaces it. A follower
 * registered with the logger turns messages into requests, read fetches one stretch at a time, and
 * show puts it in and starts what was asked for meanwhile.
 */
#include "InHouseLibrary/Interface/Settings/KTUILogViewController.h"

#include "InHouseLibrary/Interface/Settings/SettingsDescriptionWords.h"
#include "Platform/Interface/TextTouch.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/MainLoop.h"

#include <QPlainTextEdit>
#include <QScrollBar>
#include <QTextBlock>

namespace {
constexpr double shortestTimeBetweenUpdates = 1.0 / 30;
// With more than that, the oldest lines go again.
constexpr quint64 maximumShownSize = 8 * maximumLogLinesSize;
} // namespace

/// Tells the screen, on the main thread and not too often, that the file has more lines.
class KTUILogViewController::Follower : public KTNSLoggerDestination {
public:
    void init(const std::weak_ptr<KTUILogViewController> &screen) { m_screen = screen; }
    // The message itself is ignored, since its text comes from the file.
    void append(const QString &, Date, const QStringList &) override { tellSoon(Part::Later); }
    void reset() override { tellSoon(Part::Last); }

    // Many calls become one read: 100 messages within a thirtieth of a second set one timer.
    // m_startsOver is set before m_isWaiting is tested, so a reset that finds a timer waiting is
    // still carried by it.
    void tellSoon(Part part) {
        if (part == Part::Last)
            m_startsOver = true;
        if (m_isWaiting.exchange(true))
            return;
        MainLoop::shared()
            .after(shortestTimeBetweenUpdates,
                [self = sharedFrom(this)] {
                    // Cleared before m_startsOver is taken, so that a reset coming in between sets
                    // a new timer and isn't lost.
                    self->m_isWaiting = false;
                    const Part part = self->m_startsOver.exchange(false) ? Part::Last : Part::Later;
                    const auto screen = self->m_screen.lock();
                    // The timer can fire after following has stopped or another follower has taken
                    // over, and then does nothing.
                    if (screen && screen->m_follower == self)
                        screen->read(part);
                })
            .release();
    }

private:
    std::weak_ptr<KTUILogViewController> m_screen;
    std::atomic<bool> m_isWaiting = false, m_startsOver = false;
};

QWidget *KTUILogViewController::loadView() {
    auto *view = new QPlainTextEdit;
    view->setReadOnly(true);
    view->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    // Otherwise the document would keep undo records of the inserted stretches.
    view->setUndoRedoEnabled(false);
    view->setFrameShape(QFrame::NoFrame);
    view->setFont(Theme::font(Theme::TextStyle::Caption));
    view->document()->setDocumentMargin(12);
    new TextTouch(view);
    QObject::connect(view->verticalScrollBar(), &QScrollBar::valueChanged, view, [this] { didScroll(); });
    return view;
}

QPlainTextEdit *KTUILogViewController::textView() {
    return static_cast<QPlainTextEdit *>(view());
}

void KTUILogViewController::editSetting(const QVariantMap &setting, const ObjectPointer &) {
    setLogIdentifier(setting.value(SettingsDescriptionWords::KeyKey).toString());
}

std::shared_ptr<KTNSLogger> KTUILogViewController::relatedLogger() const {
    return m_logIdentifier.isEmpty() ? nullptr : KTNSLogger::loggerForIdentifier(m_logIdentifier);
}

void KTUILogViewController::setLogIdentifier(const QString &identifier) {
    const bool wasFollowing = isFollowingLog();
    // Has to come before the identifier changes, because stopFollowing finds the logger through
    // it.
    stopFollowing();
    m_logIdentifier = identifier;
    if (wasFollowing)
        follow();
}

void KTUILogViewController::viewWillAppear(bool animated) {
    KTUIViewControllerOrientable::viewWillAppear(animated);
    if (!isFollowingLog())
        follow();
}

void KTUILogViewController::viewDidDisappear(Departure departure, bool animated) {
    KTUIViewControllerOrientable::viewDidDisappear(departure, animated);
    stopFollowing();
}

void KTUILogViewController::follow() {
    const auto logger = relatedLogger();
    if (!logger)
        return;
    m_follower = make<Follower>(std::weak_ptr(sharedFrom(this)));
    // Registered before the first read, so that a message arriving during it asks for another.
    logger->addDestination(m_follower);
    read(Part::Last);
    // Messages that were on their way have missed the follower.
    logger->loggingQueue()->async([follower = m_follower] { follower->tellSoon(Part::Later); });
}

void KTUILogViewController::stopFollowing() {
    if (const auto follower = std::exchange(m_follower, nullptr))
        relatedLogger()->removeDestination(follower);
}

void KTUILogViewController::read(Part part) {
    if (m_isReading) {
        // What starts over shows all that is new, and earlier lines are asked for again by scrolling.
        if (part != Part::Earlier && m_next != Part::Last)
            m_next = part;
        return;
    }
    m_isReading = true;
    const QString path = relatedLogger()->defaultURLForFileLog().path();
    const auto show = postedWhileAlive(this, &KTUILogViewController::show);
    DispatchQueue::global()->async([show, part, path, begin = m_begin, end = m_end] {
        const LogLines lines = part == Part::Last    ? lastLogLines(path)
                               : part == Part::Later ? logLinesAfter(path, end)
                                                     : logLinesBefore(path, begin);
        show(part, lines);
    });
}

void KTUILogViewController::show(Part part, const LogLines &lines) {
    m_isReading = false;
    const auto next = std::exchange(m_next, std::nullopt);
    if (!isFollowingLog())
        return;
    // The stretch is dropped, as it may come from the log shown before or from a file that has
    // since started over.
    if (next == Part::Last) {
        read(*next);
        return;
    }
    auto *view = textView();
    auto *bar = view->verticalScrollBar();
    // Taken before text goes in, because that raises the maximum.
    const bool isAtEnd = bar->value() >= bar->maximum();
    const bool hadFailed = std::exchange(m_hasFailed, bool(lines.error));
    if (lines.error) {
        view->setPlainText(lines.error.localizedDescription());
        // With both at 0, the next Later reads from the start of the file and scrolling asks for
        // nothing.
        m_begin = m_end = 0;
    } else if (part == Part::Earlier) {
        showEarlierLines(lines);
    } else if (part == Part::Later && lines.begin == m_end && !hadFailed) {
        // Only a stretch that joins on is appended: with m_end at 5000, one from 5000 to 5200
        // moves it to 5200, while one from 9000 replaces the text. After an error the text is
        // replaced too, or the lines would follow the error message.
        QTextCursor cursor(view->document());
        cursor.movePosition(QTextCursor::End);
        cursor.insertText(lines.text);
        m_end = lines.end;
        if (isAtEnd)
            bar->setValue(bar->maximum());
        // Someone who has scrolled back keeps the long text.
        if (isAtEnd && m_end - m_begin > maximumShownSize)
            read(Part::Last);
    } else {
        m_begin = lines.begin;
        m_end = lines.end;
        view->setPlainText(lines.text);
        bar->setValue(bar->maximum());
    }
    // Only Later can be left here: Last has returned above, and Earlier is never kept.
    if (next)
        read(*next);
}

void KTUILogViewController::showEarlierLines(const LogLines &lines) {
    auto *view = textView();
    // The line at the upper edge stays there.
    const QTextCursor top = view->cursorForPosition(QPoint(0, 0));
    // Set before the text and the bar change, because didScroll may run then and would ask for the
    // same lines again.
    m_begin = lines.begin;
    QTextCursor cursor(view->document());
    cursor.insertText(lines.text);
    view->verticalScrollBar()->setValue(top.block().firstLineNumber());
}

void KTUILogViewController::didScroll() {
    const auto *bar = textView()->verticalScrollBar();
    // Asks when less than a page is left above: with a page of 30 lines, at 29 but not at 30. At
    // m_begin 0 the file's start is already shown.
    if (m_begin > 0 && !m_isReading && bar->value() < bar->pageStep())
        read(Part::Earlier);
}
