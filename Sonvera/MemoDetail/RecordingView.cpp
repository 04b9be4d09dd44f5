#include "Sonvera/MemoDetail/RecordingView.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/TextScale.h"
#include "Sonvera/MemoDetail/RecordingControls.h"
#include "Sonvera/MemoDetail/RecordingTimeView.h"
#include "Sonvera/MemoDetail/TextLine.h"

#include <cmath>

namespace {
using State = TakeStarter::State;

/// Between the parts, and what they shrink to in a low window.
struct Measures {
    int title, aboveTime, aboveMeters, row;
};
constexpr Measures Phone{18, 28, 40, 44}, Desktop{22, 36, 51, 52};
constexpr int RowGap = 10, MeterMargin = 6, AboveReason = 10, UsualReasonHeight = 20, LeastTime = 40,
              LeastGap = 16, LeastAboveCard = 300;
/// What is over sooner needs no reason.
constexpr double ReasonDelay = 0.5;
} // namespace

RecordingView::RecordingView(const RecordingAudioManager::Pointer &coordinator,
    const std::shared_ptr<TakeStarter> &starter, QWidget *parent)
    : QWidget(parent)
    , m_coordinator(coordinator)
    , m_starter(starter)
    , m_title(new Button({}, Button::Look::Plain, this))
    , m_time(new RecordingTimeView(this))
    , m_meters(new LevelMeters(LevelMeters::Size::Large, this))
    , m_reason(new TextLine(Theme::TextStyle::MessageText, Theme::Color::SecondaryLabel, this))
    , m_controls(new RecordingControls(coordinator, starter, this)) {
    m_title->setContentColor(Theme::Color::SecondaryLabel);
    m_reason->setAlignment(Qt::AlignCenter);
    m_meters->setSource([starter] { return starter->levels(); });
    observeFor(
        this, coordinator, RecordingAudioManager::recordingKey, [this](const Change &) { followMemo(); });
    observeFor(
        this, coordinator, RecordingAudioManager::positionKey, [this](const Change &) { showTime(); }, 0);
    observeFor(this, starter, TakeStarter::stateKey, [this](const Change &) { showState(); });
    observeFor(
        this, starter, TakeStarter::secondsLeftKey, [this](const Change &) { showTime(); }, 0);
}

void RecordingView::setTitlePressed(std::function<void()> call) {
    m_title->addHandler(Control::PrimaryAction, std::move(call));
}

void RecordingView::followMemo() {
    m_titleObservation.end();
    const auto &memo = m_coordinator->recording();
    if (!memo)
        return;
    const auto show = [self = QPointer(this), weak = std::weak_ptr(memo)] {
        const auto memo = weak.lock();
        // By now, another one may have taken its place.
        if (!self || !memo || memo != self->m_coordinator->recording())
            return;
        self->m_title->setTitle(memo->title());
        self->layOut();
    };
    m_titleObservation =
        memo->observe(Recording::titleKey, [show](const Change &) { MainLoop::shared().post(show); });
    show();
    showState();
}

void RecordingView::showState() {
    const State state = m_starter->state();
    const bool waitsForSound = state == State::WaitsForSound;
    m_meters->setMark(waitsForSound ? std::optional(TakeStarter::soundLevel()) : std::nullopt);
    m_reason->setText(waitsForSound                ? localizedText("Detail-WaitsForSound")
                      : state == State::CountsDown ? localizedText("Detail-CountsDown")
                                                   : QString());
    if (state != State::Starting)
        m_delay.invalidate();
    else if (!m_delay.isValid())
        m_delay = MainLoop::shared().after(ReasonDelay, [this] {
            m_reason->setText(localizedText("Detail-MemoIsPrepared"));
            layOut();
        });
    m_controls->showState();
    showTime();
    layOut();
}

void RecordingView::showTime() {
    m_time->setSeconds(m_starter->state() == State::CountsDown ? std::ceil(m_starter->secondsLeft())
                                                               : m_coordinator->position());
}

void RecordingView::resizeEvent(QResizeEvent *) {
    layOut();
}

void RecordingView::layOut() {
    // Beside the list, there may be no more room than on a phone.
    const bool isNarrow = width() < Theme::CompactWidth;
    // The card grows with its texts.
    const bool hasRoom = height() - 3 * RecordingControls::rowHeight() >= LeastAboveCard;
    const bool isCompact = (isNarrow || !m_controls->fitBar(width())) && hasRoom;
    const Measures measures = isNarrow ? Phone : Desktop;
    m_controls->setCompact(isCompact);
    const int controls = m_controls->sizeHint().height();
    const int readable = std::min(width() - 2 * Theme::OuterMargin, Theme::ReadableWidth);
    const int left = (width() - readable) / 2;
    if (isCompact)
        m_controls->setGeometry(left, height() - controls - Theme::OuterMargin, readable, controls);
    else
        m_controls->setGeometry(0, height() - controls, width(), controls);
    // What lies above stays where it is when a take begins.
    const int room = height() - m_controls->fullHeight() - (isCompact ? Theme::OuterMargin : 0);

    const int rows = std::max(1, int(m_starter->levels().size()));
    const int reasonHeight = Theme::heightFor(UsualReasonHeight, UsualReasonHeight);
    const int reason = AboveReason + reasonHeight;
    int meters = rows * (measures.row + RowGap) - RowGap + 2 * MeterMargin;
    int time = RecordingTimeView::fullHeight(isNarrow);
    // In a low window, first the gaps get smaller, then the meters, then the time.
    int missing = measures.title + measures.aboveTime + time + measures.aboveMeters + meters + reason +
                  2 * Theme::OuterMargin - room;
    const auto shrink = [&missing](int length, int least) {
        const int less = std::clamp(missing, 0, std::max(0, length - least));
        missing -= less;
        return length - less;
    };
    const int aboveMeters = shrink(measures.aboveMeters, LeastGap - MeterMargin),
              aboveTime = shrink(measures.aboveTime, LeastGap);
    meters = shrink(meters, meters / 3);
    time = shrink(time, LeastTime);
    const int all = measures.title + aboveTime + time + aboveMeters + meters + reason;
    // In the middle of what is free during a take, when no reason is given and the card has a row less.
    const int usualRoom = room + (isCompact ? RecordingControls::rowHeight() : 0);
    int top = std::max(Theme::OuterMargin / 2, std::min((usualRoom - all + reason) / 2, room - all));

    m_title->setFont(Theme::font(measures.title, QFont::DemiBold));
    const int title = std::min(m_title->sizeHint().width(), readable);
    m_title->setGeometry(
        (width() - title) / 2, top + (measures.title - Theme::TouchSize) / 2, title, Theme::TouchSize);
    top += measures.title + aboveTime;
    // In the lowest windows, only the play bar shows it.
    m_time->setVisible(top + time <= room);
    m_time->setGeometry(left, top, readable, time);
    top += time + aboveMeters;
    // On a phone that lies on its side, only the play bar shows the level.
    const bool hasMeters = top + meters <= room;
    m_meters->setVisible(hasMeters);
    m_meters->setGeometry(left, top, readable, meters);
    top += hasMeters ? meters + AboveReason : -aboveMeters;
    m_reason->setVisible(top + reasonHeight <= room);
    m_reason->setGeometry(left, top, readable, reasonHeight);
}
