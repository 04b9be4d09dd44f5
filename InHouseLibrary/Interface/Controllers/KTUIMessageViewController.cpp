/*
 * Runs a chain of messages on one screen, with one view for the message that stands and a second
 * one that only slides in. Presses, page turns, swipes and finished progress all become events,
 * and didReceiveEventType() either moves to the message that follows or ends the screen. After a
 * slide the standing view is filled with the new message and put back in place, so the button
 * handlers need attaching only once. A wait follows its progress and leads on when that stops. The
 * current identifier changes before the slide begins, so whatever belongs to the old message has
 * to be let go first.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIMessageViewController.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controllers/KTUIMessageView.h"
#include "InHouseLibrary/Interface/Controls/KTUIPageControl.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/ProgressBar.h"

#include <QApplication>
#include <QBoxLayout>
#include <QLabel>
#include <QMouseEvent>

#include <cmath>

namespace {
// A page that has been pulled so far goes on by itself.
constexpr double TurningPoint = 0.4;

// An empty text isn't looked up and stays empty, which lets callers test for a missing one.
QString textFor(const KTUIMessageViewController::Description &description, const QString &key) {
    const QString text = description.value(key).toString();
    return text.isEmpty() ? text : localizedText(text);
}
} // namespace

/// Two messages side by side, of which the second only serves the way to it.
class KTUIMessageViewController::Pages : public QWidget {
public:
    Pages()
        : current(new KTUIMessageView(this))
        , next(new KTUIMessageView(this)) {
        setBackgroundRole(QPalette::Base);
        setAutoFillBackground(true);
        // Its buttons aren't to be reached before it comes.
        next->hide();
        place(0);
    }

    bool isSliding() const { return m_animation.isRunning(); }
    void slideTo(double end, std::function<void()> completion) {
        // The start is kept because place() changes m_offset at each step. The time shrinks with
        // the way left: from 0.5 to 1 takes half of ScreenDuration.
        const double start = m_offset;
        m_animation = Animation::start(
            Theme::ScreenDuration * std::abs(end - start),
            [this, start, end](double way) { place(start + (end - start) * way); }, std::move(completion));
    }
    // Offset 0 shows the current message, 1 the next. With a width of 400 and an offset of 0.25,
    // the current one stands at -100 and the next at 300; from right to left they stand at 100 and
    // -300.
    void place(double offset) {
        m_offset = offset;
        const int shift =
            int(std::lround((layoutDirection() == Qt::RightToLeft ? -1 : 1) * offset * width()));
        const int side = layoutDirection() == Qt::RightToLeft ? -width() : width();
        current->setGeometry(-shift, 0, width(), height());
        next->setGeometry(side - shift, 0, width(), height());
    }

    KTUIMessageView *const current, *const next;
    /// Asked when the user begins to turn the page; fills the next one.
    std::function<bool()> willTurn;
    std::function<void()> didTurn;

protected:
    // The offset is a share of the width, so a slide or pull keeps its place at the new size.
    void resizeEvent(QResizeEvent *) override { place(m_offset); }
    void mousePressEvent(QMouseEvent *event) override {
        m_isTurning = false;
        m_press = event->pos();
        event->accept();
    }
    void mouseMoveEvent(QMouseEvent *event) override {
        // Positive towards the next page in either direction of reading. A pull the other way
        // stays below the slop and never starts a turn.
        const int way = (m_press.x() - event->pos().x()) * (layoutDirection() == Qt::RightToLeft ? -1 : 1);
        // The order matters: willTurn() fills the next view, so it may be asked only when nothing
        // slides and the pull is long enough. Once it has agreed, it isn't asked again during this
        // pull.
        if (!m_isTurning && (isSliding() || way < Touch::Slop || !willTurn()))
            return;
        m_isTurning = true;
        place(std::clamp(double(way) / std::max(1, width()), 0.0, 1.0));
    }
    void mouseReleaseEvent(QMouseEvent *) override {
        // Ends the pull, and ignores a release that had no turn before it.
        if (!std::exchange(m_isTurning, false))
            return;
        // With a width of 400, a pull of more than 160 goes on to the next page. A shorter one
        // slides back and hides the next view again, so that its buttons can't be reached.
        if (m_offset > TurningPoint)
            slideTo(1, didTurn);
        else
            slideTo(0, [this] { next->hide(); });
    }

private:
    Animation m_animation;
    QPoint m_press;
    double m_offset = 0;
    bool m_isTurning = false;
};

QWidget *KTUIMessageViewController::loadView() {
    auto *pages = new Pages;
    m_pages = pages;
    pages->willTurn = [this] {
        // A turn counts as declining, so the page that comes into sight has to be the one that
        // Declined leads to.
        const qint64 identifier = messageIdentifierAfterIdentifier(m_current, Event::Declined);
        if (!m_isScrollEnabled || identifier == NoMessage)
            return false;
        showMessage(identifier, m_pages->next);
        return true;
    };
    // The offset is already 1 here, so the slide that this event starts has no way left and takes
    // no time.
    pages->didTurn = [this] { didReceiveEventType(Event::Declined); };
    // Only the standing view gets handlers; the other one is just a picture of what comes. The
    // cancel button also means Declined.
    for (const auto &[button, event] : {std::pair(pages->current->acceptButton(), Event::Accepted),
             {pages->current->declineButton(), Event::Declined},
             {pages->current->cancelButton(), Event::Declined}})
        button->addHandler(Control::PrimaryAction, [this, event = event] { answer(event); });

    m_pageControl = new KTUIPageControl(pages);
    m_pageControl->addHandler(Control::ValueChanged, [this] {
        // The control has already moved its dot by itself. The direction is read first, then the
        // dot is put back, as it may only move along with the message. A step forward declines; a
        // step back does nothing.
        const int page = pageIndexForMessageIdentifier(m_current);
        const bool isForward = m_pageControl->currentPage() >= page;
        m_pageControl->setCurrentPage(page);
        if (isForward)
            answer(Event::Declined);
    });
    // The dots stand between the text and the answers.
    static_cast<QBoxLayout *>(pages->current->layout())
        ->insertWidget(pages->current->layout()->indexOf(pages->current->acceptButton()), m_pageControl, 0,
            Qt::AlignHCenter);
    return pages;
}

void KTUIMessageViewController::viewDidLoad() {
    KTUIViewControllerOrientable::viewDidLoad();
    // What was set before the view existed has only been stored, and is applied to the controls
    // now.
    setNumberOfPages(m_numberOfPages);
    setCurrentMessageIdentifier(m_current);
}

void KTUIMessageViewController::viewDidAppear(bool animated) {
    KTUIViewControllerOrientable::viewDidAppear(animated);
    // Focus that is already somewhere inside the screen is left alone.
    if (const QWidget *focused = QApplication::focusWidget(); !focused || !view()->isAncestorOf(focused))
        focusFirstAnswer(Qt::MouseFocusReason);
}

void KTUIMessageViewController::preparePresentation(Presentation &presentation) {
    if (preferredContentSize().isEmpty())
        setPreferredContentSize({540, 560});
    setTitle(titleForMessageIdentifier(m_current));
    presentation.setShouldEnd([this] { return shouldEnd(); });
    // A swipe has already removed the screen, but the event must still be handled so that the
    // progress is let go and later events are ignored.
    presentation.addEndHandler([this](Presentation::End end) {
        if (end == Presentation::End::SwipedAway)
            didReceiveEventType(Event::Declined);
    });
}

// A message whose answer leads on can't be sent away: that is taken for the answer.
bool KTUIMessageViewController::shouldEnd() {
    const qint64 type = messageTypeForMessageIdentifier(m_current);
    // Waits and bare messages can't be sent away by the user at all.
    if (type != Information && type != Question)
        return false;
    if (messageIdentifierAfterIdentifier(m_current, Event::Declined) == NoMessage)
        return true;
    // The screen stays, and the answer moves it on to the next message.
    answer(Event::Declined);
    return false;
}

KTUIMessageView *KTUIMessageViewController::currentMessageView() {
    // Loads the view if need be, since m_pages is set only then.
    view();
    return m_pages->current;
}

// The place in the list is kept, so the current identifier now means the new description at that
// place.
void KTUIMessageViewController::setMessageDescriptions(const QList<Description> &descriptions) {
    m_descriptions = descriptions;
    if (isViewLoaded())
        setCurrentMessageIdentifier(m_current);
}

// Also sets scrolling and the dots' visibility from the count. A different choice has to come
// after this call and after loading, as viewDidLoad() calls it again.
void KTUIMessageViewController::setNumberOfPages(int count) {
    m_numberOfPages = count;
    if (m_pageControl)
        m_pageControl->setNumberOfPages(count);
    setScrollEnabled(count > 1);
    setPageControlHidden(count < 2);
}

void KTUIMessageViewController::setScrollEnabled(bool isEnabled) {
    m_isScrollEnabled = isEnabled;
    if (m_pageControl)
        m_pageControl->setEnabled(isEnabled);
}

void KTUIMessageViewController::setPageControlHidden(bool isHidden) {
    m_isPageControlHidden = isHidden;
    if (m_pageControl)
        m_pageControl->setVisible(!isHidden);
}

void KTUIMessageViewController::startAnimatingAcceptButtonActivity() {
    currentMessageView()->acceptButtonActivity()->startAnimating();
}

void KTUIMessageViewController::stopAnimatingAcceptButtonActivity() {
    currentMessageView()->acceptButtonActivity()->stopAnimating();
}

// An identifier outside the list, NoMessage included, gives an empty description. The other
// lookups build on this one, so an override here reaches them too.
KTUIMessageViewController::Description KTUIMessageViewController::messageDescriptionForMessageIdentifier(
    qint64 identifier) const {
    return m_descriptions.value(identifier);
}

// A description without a type counts as Information.
qint64 KTUIMessageViewController::messageTypeForMessageIdentifier(qint64 identifier) const {
    return messageDescriptionForMessageIdentifier(identifier)
        .value(KTUIMessageViewControllerDictionaryKeyType, Information)
        .toLongLong();
}

QString KTUIMessageViewController::titleForMessageIdentifier(qint64 identifier) const {
    return textFor(
        messageDescriptionForMessageIdentifier(identifier), KTUIMessageViewControllerDictionaryKeyTitle);
}

QString KTUIMessageViewController::messageForMessageIdentifier(qint64 identifier) const {
    return textFor(
        messageDescriptionForMessageIdentifier(identifier), KTUIMessageViewControllerDictionaryKeyMessage);
}

QString KTUIMessageViewController::acceptButtonTitleForMessageIdentifier(qint64 identifier) const {
    return textFor(messageDescriptionForMessageIdentifier(identifier),
        KTUIMessageViewControllerDictionaryKeyAcceptButtonTitle);
}

QString KTUIMessageViewController::declineButtonTitleForMessageIdentifier(qint64 identifier) const {
    return textFor(messageDescriptionForMessageIdentifier(identifier),
        KTUIMessageViewControllerDictionaryKeyDeclineButtonTitle);
}

// Text is taken for the name of a bundled image; anything else that holds no QImage gives a null
// one, which hides the picture.
QImage KTUIMessageViewController::imageForMessageIdentifier(qint64 identifier) const {
    const QVariant image =
        messageDescriptionForMessageIdentifier(identifier).value(KTUIMessageViewControllerDictionaryKeyImage);
    return image.metaType() == QMetaType::fromType<QString>()
               ? KTLibraryBundle::KT_imageNamed(image.toString())
               : image.value<QImage>();
}

// Null if there is none or the object is of another class; a wait is then taken to be over.
KTNSProgress::Pointer KTUIMessageViewController::progressForMessageIdentifier(qint64 identifier) const {
    return std::dynamic_pointer_cast<KTNSProgress>(messageDescriptionForMessageIdentifier(identifier)
                                                       .value(KTUIMessageViewControllerDictionaryKeyProgress)
                                                       .value<ObjectPointer>());
}

QString KTUIMessageViewController::actionKeyForEventType(Event event) const {
    switch (event) {
    case Event::Declined:
        return KTUIMessageViewControllerDictionaryKeyNextIdentifierDeclineButtonPressed;
    case Event::Accepted:
        return KTUIMessageViewControllerDictionaryKeyNextIdentifierAcceptButtonPressed;
    case Event::ProgressFinished:
        return KTUIMessageViewControllerDictionaryKeyNextIdentifierProgressFinished;
    }
    return {};
}

// An entry in the description wins, even NoMessage. Without one, every event leads to the next
// place in the list: of three messages, 1 leads to 2, and 2 ends the screen.
qint64 KTUIMessageViewController::messageIdentifierAfterIdentifier(qint64 identifier, Event event) const {
    const auto next = messageDescriptionForMessageIdentifier(identifier).value(actionKeyForEventType(event));
    if (next.isValid())
        return next.toLongLong();
    return identifier + 1 < m_descriptions.size() ? identifier + 1 : NoMessage;
}

// Without this check, a quick second press during the slide would answer a message the user hasn't
// read yet.
void KTUIMessageViewController::answer(Event event) {
    if (!m_pages->isSliding() && !m_isDone)
        didReceiveEventType(event);
}

void KTUIMessageViewController::didReceiveEventType(Event event) {
    const qint64 next = messageIdentifierAfterIdentifier(m_current, event);
    if (next != NoMessage) {
        setCurrentMessageIdentifier(next, true);
        return;
    }
    // Set before the screen goes, so that a late press or progress can't start another message
    // while it disappears.
    m_isDone = true;
    follow(nullptr);
    disappear();
}

void KTUIMessageViewController::setCurrentMessageIdentifier(qint64 identifier, bool animated) {
    // Changed even before the slide, so lookups by m_current already mean the new message. Without
    // a view that is all; viewDidLoad() shows it later.
    m_current = identifier;
    if (!m_pages)
        return;
    // Fills the standing view with the message that has just slid in, then swaps the two places
    // back. Nothing appears to move, as both show the same.
    const auto settle = [this, identifier] {
        willShowMessageWithIdentifier(identifier);
        showMessage(identifier, m_pages->current);
        m_pages->next->hide();
        m_pages->place(0);
    };
    if (!animated || !isViewInWindow())
        return settle();
    // The old progress would otherwise report while m_current already names the new message, and
    // could finish a wait that has only begun.
    follow(nullptr);
    showMessage(identifier, m_pages->next);
    m_pages->slideTo(1, [this, settle] {
        // Read before settling, which may hide the focused button. It keeps a visible keyboard
        // focus visible, and doesn't show one after a press by pointer.
        const auto *focused = dynamic_cast<Control *>(QApplication::focusWidget());
        const auto reason =
            focused && focused->state() & Control::Focused ? Qt::OtherFocusReason : Qt::MouseFocusReason;
        settle();
        // The button that was pressed may have gone.
        focusFirstAnswer(reason);
        // The message is taken from the description, as its label holds markup that shouldn't be
        // read out.
        auto *view = m_pages->current;
        Accessibility::announce(
            view->titleLabel()->text() + u". "_s + messageForMessageIdentifier(m_current));
    });
}

void KTUIMessageViewController::focusFirstAnswer(Qt::FocusReason reason) {
    auto *view = m_pages->current;
    // Before the window is there, none is visible yet.
    (view->cancelButton()->isHidden() ? view->acceptButton() : view->cancelButton())->setFocus(reason);
}

void KTUIMessageViewController::willShowMessageWithIdentifier(qint64 identifier) {
    const auto progress = progressForMessageIdentifier(identifier);
    // Also called with null, which drops the progress of the message before.
    follow(progress);
    m_pages->current->progressView()->setProgress(progress ? progress->currentProgressPercentage() : 0);
    // By default message 1 is page 0, and message 0 comes before the dots. With three pages,
    // message 3 is page 2, the last one, and turning ends there.
    const int page = pageIndexForMessageIdentifier(identifier);
    m_pageControl->setCurrentPage(page);
    if (page >= m_numberOfPages - 1)
        setScrollEnabled(false);
    if (progress)
        return;
    // Once it stands: a wait for nothing is over.
    onMainWhileAlive(this, [identifier](KTUIMessageViewController &self) {
        // Finishing right away would change the message in the middle of settling, whose remaining
        // steps would then show the old one again. By the time this runs, the message may have
        // changed or the screen ended, hence the checks.
        if (self.m_current == identifier && !self.m_isDone && !self.m_progress)
            self.progressDidFinish();
    });
}

void KTUIMessageViewController::follow(const KTNSProgress::Pointer &progress) {
    m_progress = progress;
    m_follower.follow(progress, [this] { progressDidChange(); });
}

void KTUIMessageViewController::progressDidChange() {
    // A copy, because follow(nullptr) clears the member while the error is still to be read.
    const auto progress = m_progress;
    auto *bar = m_pages->current->progressView();
    bar->setProgress(progress->currentProgressPercentage());
    if (!progress->isStopped())
        return;
    // Let go first, so that the end is handled only once.
    follow(nullptr);
    const Error error = progress->error();
    // A cancelled progress leads on like a finished one, without an alert.
    if (!error || progress->isCanceled()) {
        bar->setProgress(1);
        progressDidFinish();
        return;
    }
    auto alert = KTUIAlertControllerManager::infoAlertControllerWithTitle(
        localizedText(u"MessageOperationFailed"_s), UserAlert::reasonOf(error));
    // A failure leads on too, but only after the alert is closed. The handler's shared pointer
    // keeps this controller alive until then.
    alert->setCompletionHandler([self = sharedFrom(this)](bool) { self->progressDidFinish(); });
    alert->presentFromViewController(sharedFrom(this));
}

void KTUIMessageViewController::progressDidFinish() {
    // Only waits are moved on by progress; for other types its end changes nothing.
    const qint64 type = messageTypeForMessageIdentifier(m_current);
    if ((type == CancelableWait || type == Wait) && !m_isDone)
        didReceiveEventType(Event::ProgressFinished);
}

// Fills either view, so the one sliding in looks just like the standing one afterwards. A place
// without a description leaves the view hidden.
void KTUIMessageViewController::showMessage(qint64 identifier, KTUIMessageView *view) {
    const bool exists = !messageDescriptionForMessageIdentifier(identifier).isEmpty();
    view->setVisible(exists);
    if (!exists)
        return;
    const qint64 type = messageTypeForMessageIdentifier(identifier);
    QString single = localizedText(u"CancelButtonTitle"_s);
    const QString decline = declineButtonTitleForMessageIdentifier(identifier);
    // The single button closes an Information with its own title or OK; on a wait that can be
    // cancelled it keeps the Cancel title.
    if (type == Information)
        single = decline.isEmpty() ? localizedText(u"OkButtonTitle"_s) : decline;
    // A Question shows two buttons, an Information one prominent button, a CancelableWait a quiet
    // one under the bar, a Wait only the bar, and Bare none of these.
    view->acceptButton()->setVisible(type == Question);
    view->declineButton()->setVisible(type == Question);
    view->cancelButton()->setVisible(type == Information || type == CancelableWait);
    view->cancelButton()->setLook(type == Information ? Button::Look::Prominent : Button::Look::Quiet);
    view->progressView()->setVisible(type == CancelableWait || type == Wait);

    view->setTitle(titleForMessageIdentifier(identifier));
    view->setMessage(messageForMessageIdentifier(identifier));
    view->setImage(imageForMessageIdentifier(identifier));
    view->acceptButton()->setTitle(acceptButtonTitleForMessageIdentifier(identifier));
    view->declineButton()->setTitle(decline);
    view->cancelButton()->setTitle(single);
    // The activity belonged to the answer to the message before.
    view->acceptButtonActivity()->stopAnimating();
    // Comes after the texts and buttons are set, as an override may work with them. An animated
    // change asks for one custom view per message view, so an override can't hand out the same
    // widget twice.
    view->setCustomView(customViewForMessageIdentifier(identifier, view));
    // Done now rather than with the next layout request, so that the slide starts with everything
    // in place.
    view->layout()->activate();
}
