/*
 * Lays a view controller over a window's content and takes it away again. begin() queues it with
 * the window, or shows a lock at once; show() creates the host and animates it in, and stand()
 * completes that. end() animates it out and finish() cleans up, passes the focus back and lets the
 * window show what waits. The window's m_presentations is the shared stack, the last on top, from
 * which each presentation finds what lies beneath it. Handlers called on the way may drop the last
 * reference, which is why many methods hold one to themselves.
 */
#include "Platform/Interface/Presentation.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/PresentationHost.h"
#include "Platform/Interface/Typing.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"

#include <QApplication>

Presentation::~Presentation() = default;

void Presentation::setAnchor(QWidget *view, const QRect &part) {
    m_anchorView = view;
    m_anchorPart = part;
}

QWidget *Presentation::anchorView() const {
    const auto item = m_anchorItem.lock();
    // The bar button item wins over a view set by setAnchor() as long as it has a view.
    return item && item->view() ? item->view() : m_anchorView.data();
}

QRect Presentation::anchorRect() const {
    QWidget *view = anchorView();
    if (!view || !m_window)
        return {};
    // The part is meant for the view it was set with. For an item's view, or without a part, the
    // whole view counts.
    const QRect part = m_anchorPart.isNull() || view != m_anchorView ? view->rect() : m_anchorPart;
    return {view->mapTo(m_window.data(), part.topLeft()), part.size()};
}

int Presentation::bottomMargin() const {
    return m_bottomView && m_bottomView->isVisibleTo(m_window) ? m_bottomView->height() : 0;
}

// Worked out anew at each call, so it can change with the window's width. A choice needs both an
// anchor and a wide window to be a popover; a popover without an anchor becomes a sheet.
Presentation::Style Presentation::shownStyle() const {
    const bool isNarrow = m_window && m_window->width() < Theme::CompactWidth;
    if (m_style == Style::Choice)
        return hasAnchor() && !isNarrow ? Style::Popover : Style::Alert;
    return m_style == Style::Popover && !hasAnchor() ? Style::Sheet : m_style;
}

double Presentation::duration() const {
    const Style style = shownStyle();
    return style == Style::Alert || style == Style::Popover ? Theme::PopoverDuration : Theme::ScreenDuration;
}

bool Presentation::fillsWindow() const {
    if (leavesByCodeOnly())
        return true;
    if (shownStyle() == Style::Alert || !m_window)
        return false;
    // In a narrow window whatever isn't an alert fills it; in a wide but low one, only a sheet
    // does.
    return m_window->width() < Theme::CompactWidth ||
           (shownStyle() == Style::Sheet && m_window->height() < Theme::CompactHeight);
}

void Presentation::addEndHandler(std::function<void(End)> handler) {
    // Whoever comes after the end is told at once, since finish() won't run its handlers again.
    if (m_phase == Phase::Ended)
        handler(m_how);
    else
        m_endHandlers.push_back(std::move(handler));
}

void Presentation::begin(const std::shared_ptr<ViewController> &controller,
    const std::shared_ptr<ViewController> &presenter, bool animated, std::function<void()> completion) {
    m_controller = controller;
    m_presenter = presenter;
    m_isAnimated = animated;
    m_shown = std::move(completion);
    m_phase = Phase::Waiting;
    m_window = presenter->isViewLoaded() ? Window::around(presenter->view()) : nullptr;
    if (!m_window)
        m_window = Window::keyWindow();
    const auto self = sharedFrom(this);
    if (!m_window) {
        m_how = End::WindowClosed;
        // Posted, so that begin() has returned before the end handlers run. The completion given
        // for showing is dropped uncalled.
        MainLoop::shared().post([self] { self->finish(); });
        return;
    }
    if (m_style == Style::Lock) {
        m_window->closeLooseWindows();
        return show();
    }
    m_window->m_waiting << self;
    m_window->showWaiting();
}

// Goes up from the root and stops at this presentation. Once this is out of the list, the answer
// would be the topmost controller, so finish() asks before it removes itself.
std::shared_ptr<ViewController> Presentation::controllerBeneath() const {
    if (!m_window)
        return nullptr;
    std::shared_ptr<ViewController> beneath = m_window->m_root;
    for (const auto &other : m_window->m_presentations) {
        if (other.get() == this)
            break;
        beneath = other->m_controller;
    }
    return beneath;
}

bool Presentation::replaceAlertBeneath() {
    const auto &all = m_window->m_presentations;
    const qsizetype place = all.indexOf(sharedFrom(this));
    // Only an alert directly on another alert replaces it. The lower one is hidden, not ended, and
    // end() shows it again.
    if (place < 1 || shownStyle() != Style::Alert || all[place - 1]->shownStyle() != Style::Alert)
        return false;
    m_replacedAlert = all[place - 1]->m_host;
    if (m_replacedAlert)
        m_replacedAlert->hide();
    return true;
}

void Presentation::show() {
    const auto self = sharedFrom(this);
    m_phase = Phase::Appearing;
    m_window->m_presentations << self;
    // Whatever lies on top is what this lies on.
    const auto beneath = controllerBeneath();
    auto presenter = m_presenter.lock();
    // Climbs from the presenter through its parents. If that never meets the controller beneath,
    // the presenter lies elsewhere, and the controller beneath takes its place.
    for (auto around = presenter; around != beneath; around = around->parentViewController()) {
        if (!around) {
            m_presenter = beneath;
            break;
        }
    }
    // Remembered, because the window may change its size before the end, and the screen beneath
    // must get matching begin and end calls.
    m_covers = fillsWindow();
    // Has to be read before the host takes the focus.
    m_focusBefore = m_window->focusWidget();
    m_host = new PresentationHost(this, m_window);
    m_controller->beginAppearing(m_isAnimated);
    if (m_covers && beneath)
        beneath->beginDisappearing(Departure::Covered, m_isAnimated);
    // The appearance calls run the screens' own code, which may have ended this presentation
    // already.
    if (m_phase != Phase::Appearing || !m_host)
        return;
    // Set before show(), so that the host isn't seen at its final place first.
    m_host->setProgress(0);
    m_host->show();
    m_host->raise();
    // Who types would answer an alert with the next letter, unread.
    if (shownStyle() == Style::Alert)
        Typing::afterPause([host = m_host] {
            if (host)
                host->takeFocus();
        });
    else
        m_host->takeFocus();
    const bool isReplacing = replaceAlertBeneath();
    // An alert that takes another's place appears without a movement.
    m_animation = Animation::start(
        m_isAnimated && !isReplacing ? duration() : 0,
        [this](double way) {
            if (m_host)
                m_host->setProgress(way);
        },
        [this] { stand(); });
}

void Presentation::stand() {
    if (m_phase != Phase::Appearing)
        return;
    const auto self = sharedFrom(this);
    m_phase = Phase::Shown;
    m_hasAppeared = true;
    m_controller->endAppearanceChange();
    if (const auto beneath = controllerBeneath(); m_covers && beneath)
        beneath->endAppearanceChange();
    // Emptied before the call, so the completion runs once. It may end this presentation, hence
    // the new look at m_host after it.
    if (const auto shown = std::exchange(m_shown, nullptr))
        shown();
    if (m_host)
        m_host->sendEarlyKeys();
}

bool Presentation::endByUser() {
    if (m_phase != Phase::Shown && m_phase != Phase::Appearing)
        return false;
    const auto self = sharedFrom(this);
    // A copy is called, because the handler may lead to finish(), which clears m_shouldEnd while
    // it still runs.
    if (leavesByCodeOnly() || (m_shouldEnd && !std::function(m_shouldEnd)()))
        return false;
    end(End::SwipedAway);
    return true;
}

void Presentation::escapePressed() {
    if (!m_escape) {
        endByUser();
        return;
    }
    // The handler may end this presentation, and itself.
    const auto escape = m_escape;
    escape();
}

void Presentation::end(End how, bool animated, std::function<void()> completion) {
    // There is nothing to take away, so the completion is called right here and `how` is ignored.
    if (m_phase == Phase::Ended || m_phase == Phase::Idle) {
        if (completion)
            completion();
        return;
    }
    const auto self = sharedFrom(this);
    if (completion)
        m_completions.push_back(std::move(completion));
    // A second call keeps the first reason. Without animation it brings the running one to its end
    // at once.
    if (m_phase == Phase::Closing) {
        if (!animated)
            m_animation.finish();
        return;
    }
    m_how = how;
    // It was never on the screen, so no host has to move out.
    if (m_phase == Phase::Waiting) {
        finish();
        return;
    }
    m_animation.stop();
    const bool hadStood = m_phase == Phase::Shown;
    m_phase = Phase::Closing;
    // What lies above goes first, and at once.
    if (m_window) {
        // A copy, since each end() shortens the window's list. Going from the top down, no
        // presentation loses what it lies on before it ends itself.
        const auto all = m_window->m_presentations;
        for (qsizetype i = all.size() - 1; i > all.indexOf(self); --i) {
            // What ends beneath a lock opens nothing.
            if (all[i]->m_style != Style::Lock || how == End::WindowClosed)
                all[i]->end(how, false);
        }
    }
    // The alert beneath is back at once, so this one goes without a movement.
    if (m_replacedAlert) {
        m_replacedAlert->show();
        animated = false;
    }
    // Ended while still appearing: stand() never closed that appearance change, so it is closed
    // before the opposite one begins.
    if (!hadStood)
        m_controller->endAppearanceChange();
    m_controller->beginDisappearing(Departure::Dismissed, animated);
    if (const auto beneath = controllerBeneath(); m_covers && beneath)
        beneath->beginAppearing(animated);
    if (m_host)
        m_host->giveKeysBack();
    m_animation = Animation::start(
        animated ? duration() : 0,
        [this](double way) {
            if (m_host)
                m_host->setProgress(1 - way);
        },
        [this] { finish(); });
}

void Presentation::focusBeneath(std::shared_ptr<ViewController> screen) {
    // The widget that had the focus gets it back if it can still be used. Otherwise the search
    // goes down through seenChildren() to the innermost screen, in a navigation controller the one
    // it shows.
    QWidget *next = m_focusBefore;
    // Another screen may have come there meanwhile, or the button that was pressed rests.
    if (screen && (!next || next == m_window || !next->isVisibleTo(m_window) || !next->isEnabled())) {
        for (auto inside = screen->seenChildren(); !inside.isEmpty(); inside = screen->seenChildren())
            screen = inside.first();
        next = screen->view();
    }
    (next ? next : m_window)->setFocus(Qt::PopupFocusReason);
}

void Presentation::finish() {
    if (m_phase == Phase::Ended)
        return;
    const auto self = sharedFrom(this);
    // The local pointer keeps the controller alive to the end of this method, while the member
    // already counts as empty.
    const auto controller = std::exchange(m_controller, nullptr);
    const auto beneath = controllerBeneath();
    m_phase = Phase::Ended;
    if (m_window) {
        m_window->m_presentations.removeOne(self);
        // It is in one of the two lists at most; removing it from the other does nothing.
        m_window->m_waiting.removeOne(self);
        // A lock that stays lies on what is left.
        for (const auto &other : m_window->m_presentations) {
            // A presenter that goes away is replaced by what lay beneath it.
            if (other->m_presenter.lock() == controller)
                other->m_presenter = beneath;
        }
    }
    if (m_host) {
        // Focus goes back before anything is hidden, so that it doesn't wander.
        QWidget *focused = m_window ? m_window->focusWidget() : nullptr;
        // Focus that is already somewhere else in the window is left alone.
        if (m_window && (!focused || m_host->isAncestorOf(focused) || focused == m_host)) {
            // What was typed counts: the field isn't just interrupted.
            if (focused)
                focused->clearFocus();
            focusBeneath(beneath);
        }
        m_host->hide();
        // Taken out of the host, which would delete it along with its other children.
        if (controller->isViewLoaded())
            controller->view()->setParent(nullptr);
        m_host->deleteLater();
    }
    controller->endAppearanceChange();
    if (m_covers && beneath)
        beneath->endAppearanceChange();
    // The controller may have been given another presentation in the meantime, which must stay.
    if (controller->m_presentation == self)
        controller->m_presentation = nullptr;
    m_shown = nullptr;
    m_shouldEnd = nullptr;
    // The list is emptied before the first call. A handler added during the loop is called
    // directly, as the phase is Ended. Completions of end() come after all of these.
    for (const auto &handler : std::exchange(m_endHandlers, {}))
        handler(m_how);
    for (const auto &completion : std::exchange(m_completions, {}))
        completion();
    // The place is free only now, after the handlers, so what waited can't appear in between.
    if (m_window)
        m_window->showWaiting();
    // This also lets its widgets outlive a press inside that was the end of it.
    controller->leaveSoon();
    // Before screen readers say what has the keyboard now, they ask for what had it; on a busy computer,
    // late.
    constexpr double timeToAsk = 10;
    // The empty handler does nothing but hold the controller, and with it the widgets, for that
    // long.
    if (Accessibility::isActive() && m_how != End::WindowClosed)
        MainLoop::shared().after(timeToAsk, [controller] {}).release();
}
