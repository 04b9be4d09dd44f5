/*
 * Gathers slider, buttons, bookmarks, speed and meters in one widget, turns the buttons' presses
 * into calls to the coordinator, and follows its keys to show how it stands. A change of memo goes
 * through followMemo() to showState(), which shows the position and lays out anew; a change of
 * position goes to showPosition() alone, which moves no widget of the bar. The window's size
 * chooses a form, from which both heightForWidth() and layOut() work, so a change to one form's
 * rows has to be made in both. During a preview, state and position stay as they were shown
 * before.
 */
#include "Sonvera/PlayBar/PlayBar.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Settings/KTUISettingsViewController.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/SecondPress.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "Sonvera/PlayBar/BookmarksBar.h"
#include "Sonvera/PlayBar/ControlRow.h"
#include "Sonvera/PlayBar/PlayBarSliderView.h"
#include "Sonvera/PlayBar/RoundButton.h"
#include "Sonvera/PlayBar/SkipButton.h"
#include "Sonvera/PlayBar/SpeedBar.h"
#include "Sonvera/Recording/LevelMeters.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QStyle>

#include <cmath>

namespace {
// From this width on, the slider and all the buttons share one row.
constexpr int WideWidth = 860;
// Below it, one row would leave the slider too short to find a place.
constexpr int LowWidth = 640;
// The narrow form grows from TwoRowsHeight to OpenHeight as it opens; the other forms have a fixed
// height.
constexpr int OneRowHeight = 72, TwoRowsHeight = 111, OpenHeight = 226;
constexpr int RedLineHeight = 3;
// A press on the bar's ground that is held so long brings up the settings of logs.
constexpr double HoldDelay = 1;
} // namespace

// The children belong to the bar as their parent, so they are deleted with it, and their handlers
// may hold `this`.
PlayBar::PlayBar(const RecordingAudioManager::Pointer &coordinator, QWidget *parent)
    : QWidget(parent)
    , m_coordinator(coordinator)
    , m_slider(new PlayBarSliderView(coordinator, this))
    , m_previous(Button::withIcon("skip-start-fill", localizedText("PlayBar-PreviousMemo"), this))
    , m_next(Button::withIcon("skip-end-fill", localizedText("PlayBar-NextMemo"), this))
    , m_chevron(Button::withIcon({}, {}, this))
    , m_back(new SkipButton(SkipButton::Direction::Back, this))
    , m_forward(new SkipButton(SkipButton::Direction::Forward, this))
    , m_button(new RoundButton(this))
    , m_bookmarks(new BookmarksBar(coordinator, this))
    , m_speed(new SpeedBar(coordinator, this))
    , m_meters(new LevelMeters(LevelMeters::Size::Small, this)) {
    m_meters->hide();
    m_meters->setSource(LevelMeters::sourceOf(coordinator));
    for (auto *button : {m_previous, m_next})
        button->setIconSize(26);
    m_previous->addHandler(Control::PrimaryAction, [this] { m_coordinator->skipToPreviousRecording(); });
    m_next->addHandler(Control::PrimaryAction, [this] { m_coordinator->skipToNextRecording(); });
    m_back->addHandler(Control::PrimaryAction, [this] { skip(-m_back->seconds()); });
    m_forward->addHandler(Control::PrimaryAction, [this] { skip(m_forward->seconds()); });
    m_chevron->addHandler(Control::PrimaryAction, [this] { setOpen(!m_isOpen, true); });
    // The slider tells of its keys alone.
    for (Control *control : std::initializer_list<Control *>{m_button, m_slider})
        control->addHandler(Control::PrimaryAction, [this] {
            // A double click would take back at once what its first press does: its user would hear nothing,
            // or speak unrecorded.
            SecondPress::ignore();
            // Outside recording, a press plays or pauses through the coordinator. In it, the root
            // screens decide, and if there are none, nothing happens.
            if (!m_coordinator->isOpenForRecording())
                return m_coordinator->toggleStartPause();
            if (auto *screens = RootScreens::shared())
                screens->toggleRecording();
        });

    m_chevron->setContentColor(Theme::Color::SecondaryLabel);
    m_chevron->setIconSize(18);
    // This also gives the chevron its icon and name, which it was made without.
    setOpen(false, false);
    showSkips();
    m_settingsObservation = UserDefaults::follow(
        {UserDefaults::skipBackwardTime, UserDefaults::skipForwardTime}, [this] { showSkips(); });
    observeFor(
        this, m_coordinator, RecordingAudioManager::recordingKey, [this](const Change &) { followMemo(); });
    for (const QString &key : {RecordingAudioManager::runningKey, RecordingAudioManager::modeKey})
        observeFor(this, m_coordinator, key, [this](const Change &) { showState(); });
    observeFor(
        this, m_coordinator, RecordingAudioManager::positionKey, [this](const Change &) { showPosition(); });
    observeFor(this, m_coordinator, RecordingAudioManager::recordingListKey,
        [this](const Change &) { followList(); });
}

// What it shows.

void PlayBar::followList() {
    // Ended by hand, because without a new list nothing takes its place, and the old list would
    // still be followed.
    m_listObservation.end();
    if (const auto &memos = m_coordinator->recordingList())
        m_listObservation =
            memos->observe(KTNSSortedArrayArrayKey, [this](const Change &) { showNeighbours(); });
    showNeighbours();
}

void PlayBar::showNeighbours() {
    // Another memo would end the recording.
    const auto &memos = m_coordinator->recordingList();
    // Neither button looks at the memo's place in the list: both are on as long as the list has
    // any memo, even at its ends.
    m_previous->setEnabled(!m_coordinator->isOpenForRecording() && memos && !memos->isEmpty());
    m_next->setEnabled(m_previous->isEnabled());
}

void PlayBar::followMemo() {
    if (m_coordinator->isPreviewing())
        return;
    // As with the list, the last memo must not be followed when no other comes after it.
    m_durationObservation.end();
    // The duration may be found out only after the memo is here, on any thread.
    if (const auto &memo = m_coordinator->recording())
        m_durationObservation =
            memo->observe(Recording::durationKey, [self = QPointer(this)](const Change &) {
                // Widgets may be touched on the main thread only, so the work is posted there. The
                // bar can be gone by the time it runs, hence the guarded pointer, which is checked
                // again inside.
                MainLoop::shared().post([self] {
                    // A take tells its position each time, too.
                    if (self && !self->m_coordinator->isTaking())
                        self->showPosition();
                });
            });
    showState();
}

void PlayBar::showState() {
    if (m_coordinator->isPreviewing())
        return;
    // Noted before anything is switched off or hidden below, since Qt takes the focus from such a
    // widget, and it could no longer be told that the bar had it.
    const QWidget *focused = QApplication::focusWidget();
    const bool hadFocus = focused && isAncestorOf(focused), wasFocusShown = showsFocus(focused);
    const bool hasMemo = m_coordinator->recording() != nullptr;
    const bool isRunning = m_coordinator->isRunning();
    if (m_coordinator->isOpenForRecording())
        m_button->show(isRunning ? "pause-fill" : "mic-fill",
            localizedText(isRunning ? "PlayBar-PauseRecording" : "RecordButtonTitle"), true);
    else
        m_button->show(isRunning ? "pause-fill" : "play-fill",
            localizedText(isRunning ? "PauseButtonTitle" : "PlayButtonTitle"), false);
    m_button->setEnabled(hasMemo);
    showNeighbours();
    m_slider->showState();
    m_bookmarks->showState();
    m_speed->showState();
    showPosition();
    // The mode decides whether the meters show and, in the low form, whether the speed does. The
    // line that paintEvent() draws at the top depends on it too, hence the update after this.
    layOut();
    update();
    // What had the keyboard may be off now, or gone.
    if (hadFocus && !(focused->isEnabled() && focused->isVisible()))
        focusRoundButton(wasFocusShown ? Qt::OtherFocusReason : Qt::MouseFocusReason);
}

void PlayBar::showPosition() {
    if (m_coordinator->isPreviewing())
        return;
    m_slider->showPosition();
    m_speed->showSpeed();
    // This asks whether a take is running, not whether the coordinator is open for recording, so
    // skips come back as soon as the take stops, if there is any length to skip in.
    const bool canSkip =
        m_coordinator->recording() && !m_coordinator->isTaking() && m_coordinator->duration() > 0;
    m_back->setEnabled(canSkip);
    m_forward->setEnabled(canSkip);
}

void PlayBar::showSkips() {
    m_back->setSeconds(UserDefaults::skipBackwardTime());
    m_forward->setSeconds(UserDefaults::skipForwardTime());
}

// Stops at both ends: in a memo of 60 seconds, 15 back from 8 leads to 0, and 15 on from 55 leads
// to 60. The duration is raised to at least 0 because std::clamp needs its bounds in order.
void PlayBar::skip(double seconds) {
    m_coordinator->setPosition(
        std::clamp(m_coordinator->position() + seconds, 0.0, std::max(m_coordinator->duration(), 0.0)));
    // While it plays, that would be talked over.
    if (!m_coordinator->isRunning())
        Accessibility::announce(KTNSNumberFormatter::stringFromTimeInterval(m_coordinator->position()));
}

void PlayBar::focusRoundButton(Qt::FocusReason reason) {
    m_button->setFocus(reason);
}

// Its size.

PlayBar::Form PlayBar::formFor(int width) const {
    if (width < Theme::CompactWidth)
        return Form::Narrow;
    if (width >= WideWidth)
        return Form::Wide;
    // Height counts only between the two widths: 700 gives Low in a window under CompactHeight and
    // Medium in a higher one, while 900 is Wide in both.
    return width >= LowWidth && window()->height() < Theme::CompactHeight ? Form::Low : Form::Medium;
}

// Half open, the narrow form is 111 + round(0.5 * 115) = 169 high. While it opens, each step has
// to be followed by updateGeometry(), or the parent keeps the height it got before.
int PlayBar::heightForWidth(int width) const {
    // On a desktop, no keyboard takes the room, and so low a window is there for the bar.
    if (deviceIdiom() == DeviceIdiom::Phone && window()->height() < Theme::TypingHeight)
        return 0;
    switch (formFor(width)) {
    case Form::Narrow:
        return TwoRowsHeight + int(std::lround(openness() * (OpenHeight - TwoRowsHeight)));
    case Form::Medium:
        return TwoRowsHeight;
    case Form::Low:
    case Form::Wide:
        break;
    }
    return OneRowHeight;
}

// On a phone, the window must be at least 2 * 226 = 452 high. Only openness() is held at 0 below
// that: m_isOpen and m_openness keep their values, so the bar is open again once there is room.
bool PlayBar::mayOpen() const {
    return deviceIdiom() != DeviceIdiom::Phone || window()->height() >= 2 * OpenHeight;
}

void PlayBar::setOpen(bool isOpen, bool animated) {
    m_isOpen = isOpen;
    m_chevron->setIcon(isOpen ? "chevron-down" : "chevron-up");
    const QString name = localizedText(isOpen ? "PlayBar-Close" : "PlayBar-Open");
    m_chevron->setAccessibleName(name);
    m_chevron->setToolTip(name);
    // The way starts from where the bar stands, so turning round midway doesn't jump: closed at
    // 0.6, it is at 0.3 halfway through.
    const double start = m_openness;
    m_opening = Animation::start(animated ? Theme::ScreenDuration : 0, [this, start](double way) {
        m_openness = start + ((m_isOpen ? 1 : 0) - start) * way;
        // Both are needed: layOut() shows or hides the rows that depend on the openness, and
        // updateGeometry() has the parent ask for the new height.
        layOut();
        updateGeometry();
    });
}

void PlayBar::resizeEvent(QResizeEvent *) {
    layOut();
}

/// The window has another height, as when a phone's keyboard comes or goes.
void PlayBar::moveEvent(QMoveEvent *) {
    layOut();
}

// Layouts reckon from the left; here the place is mirrored within the bar for languages that run
// from right to left. Children placed without this would stay on the wrong side.
void PlayBar::place(QWidget *widget, const QRect &rect) {
    widget->setGeometry(QStyle::visualRect(layoutDirection(), this->rect(), rect));
}

// First settles what is visible and in which variant, then places it. The order matters, as the
// layouts below ask for visibility and size hints that are set here.
void PlayBar::layOut() {
    const QRect all = rect();
    const Form form = formFor(width());
    // In the narrow form, the lower rows appear with the first bit of openness and go only when it
    // is back at 0.
    const bool showsAll = form != Form::Narrow || openness() > 0;
    // Where a pause moves nothing, they would leave a gap.
    const bool showsMeters =
        form == Form::Narrow ? m_coordinator->isTaking() && showsAll : m_coordinator->isOpenForRecording();
    m_chevron->setVisible(form == Form::Narrow && mayOpen());
    m_previous->setVisible(form != Form::Low);
    m_next->setVisible(form != Form::Low);
    m_bookmarks->setShowsNeighbours(form != Form::Low);
    m_bookmarks->setVisible(showsAll);
    // It rests while the meters need its place.
    m_speed->setVisible(showsAll && !(form == Form::Low && m_coordinator->isOpenForRecording()));
    // The narrow row has room beside the speed for its slider or for the meters, not for both.
    m_speed->setShowsSlider(form == Form::Narrow && !showsMeters);
    m_meters->setVisible(showsMeters);
    if (form == Form::Narrow)
        layOutNarrow(all);
    else if (form == Form::Medium)
        layOutMedium(all);
    else
        layOutInOneRow(all, form);
}

// The places don't depend on the openness. The rows at 107 and 159 stay where they are, and the
// bar, which clips its children, uncovers them as it grows.
void PlayBar::layOutNarrow(const QRect &all) {
    const int width = all.width(), top = all.top();
    const int margin = Theme::OuterMargin;
    place(m_slider, {margin, top + 3, width - margin - 54, Theme::TouchSize});
    place(m_chevron, {width - 52, top + 3, Theme::TouchSize, Theme::TouchSize});
    layOutEvenly({m_previous, m_back, m_button, m_forward, m_next}, {8, top + 43, width - 16, 60});
    place(m_bookmarks, {margin, top + 107, width - 2 * margin, Theme::TouchSize});
    // The speed bar has a margin of its own, so it is placed that much further out on each side,
    // and its content lines up with the other rows.
    const QRect speed(margin - SpeedBar::Margin, top + 159 - SpeedBar::Margin,
        width - 2 * (margin - SpeedBar::Margin), m_speed->sizeHint().height());
    place(m_speed, speed);
    const int left = speed.left() + m_speed->sizeHint().width() + margin - SpeedBar::Margin;
    // With meters, the speed bar shrinks from the full row to its own size, and they fill what is
    // left up to the margin. Asked relative to the bar, the answer holds even while the bar itself
    // is hidden.
    if (m_meters->isVisibleTo(this)) {
        place(m_speed, {speed.topLeft(), m_speed->sizeHint()});
        place(m_meters, {left, top + 170, width - margin - left, m_meters->sizeHint().height()});
    }
}

void PlayBar::layOutMedium(const QRect &all) {
    const int width = all.width(), top = all.top(), margin = Theme::OuterMargin;
    int right = width - margin;
    // A pause moves nothing.
    if (m_coordinator->isOpenForRecording()) {
        const QSize size = m_meters->sizeHint();
        place(m_meters, {QPoint(right - size.width(), top + 25 - size.height() / 2), size});
        // The slider gives way to the meters and ends a margin before them.
        right -= size.width() + margin;
    }
    place(m_slider, {margin, top + 3, right - margin, Theme::TouchSize});
    layOutEvenly({m_previous, m_back, m_button, m_forward, m_next}, {8, top + 43, 240, 60});
    // Both are centred on 73, the middle of the buttons' row: 43 + 60 / 2.
    const QSize speed = m_speed->sizeHint(), bookmarks = m_bookmarks->sizeHint();
    const int speedLeft = width - margin + SpeedBar::Margin - speed.width();
    place(m_speed, {QPoint(speedLeft, top + 73 - speed.height() / 2), speed});
    place(m_bookmarks,
        {QPoint(speedLeft + SpeedBar::Margin - margin - bookmarks.width(), top + 73 - bookmarks.height() / 2),
            bookmarks});
}

// Buttons take a fixed width at the left, the rest is lined up from the right edge inwards, and
// the slider gets what remains between. In the low form it starts at 8 + 156 + 8 = 172.
void PlayBar::layOutInOneRow(const QRect &all, Form form) {
    const bool isLow = form == Form::Low;
    const int middle = all.top() + OneRowHeight / 2, margin = Theme::OuterMargin, gap = isLow ? 8 : margin;
    const int buttons = isLow ? 156 : 240;
    if (isLow)
        layOutEvenly({m_back, m_button, m_forward}, {gap, middle - 30, buttons, 60});
    else
        layOutEvenly({m_previous, m_back, m_button, m_forward, m_next}, {gap, middle - 30, buttons, 60});
    int right = all.width() - margin;
    // Places a widget against `right` and moves that on to the next one's edge. The overhang is
    // the widget's own empty margin, which may reach over its neighbours' gaps: with `right` at
    // 800, a width of 100, an overhang of 10 and a gap of 8, it lies from 710 to 810, and `right`
    // becomes 712.
    const auto fromRight = [&](QWidget *widget, int overhang) {
        const QSize size = widget->sizeHint();
        place(widget, {QPoint(right + overhang - size.width(), middle - size.height() / 2), size});
        right -= size.width() - 2 * overhang + gap;
    };
    if (m_coordinator->isOpenForRecording())
        fromRight(m_meters, 0);
    // A speed bar that rests takes no room, which goes to the slider.
    if (m_speed->isVisibleTo(this))
        fromRight(m_speed, SpeedBar::Margin);
    fromRight(m_bookmarks, 0);
    const int left = gap + buttons + gap;
    place(m_slider, {left, middle - Theme::TouchSize / 2, right - left, Theme::TouchSize});
}

void PlayBar::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.fillRect(rect(), Theme::color(Theme::Color::Background));
    // The line is painted over the ground within the bar's height, so it moves no control.
    if (m_coordinator->isTaking())
        painter.fillRect(0, 0, width(), RedLineHeight, Theme::color(Theme::Color::Record));
    else
        painter.fillRect(0, 0, width(), 1, Theme::color(Theme::Color::Separator));
}

// Settings of logs.

void PlayBar::mousePressEvent(QMouseEvent *event) {
    if (event->button() != Qt::LeftButton)
        return;
    // Held by the member, so that a release within the delay can drop it.
    m_holdTimer = MainLoop::shared().after(HoldDelay, [] {
        UserDefaults::setShowLogSettings(true);
        if (const auto settings = KTUISettingsViewController::sharedController())
            settings->updateSettingsDescription();
    });
}

// An empty timer replaces the one that waits; after the delay has passed, there is nothing left to
// stop.
void PlayBar::mouseReleaseEvent(QMouseEvent *) {
    m_holdTimer = Timer();
}
