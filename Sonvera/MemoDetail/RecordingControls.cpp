#include "Sonvera/MemoDetail/RecordingControls.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/ObservationAdaptor.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/MemoDetail/DetailCells.h"
#include "Sonvera/MemoDetail/TextLine.h"
#include "SonveraShared/Audio/AudioSessionManager.h"
#include "SonveraShared/Audio/RecordingQuality.h"

#include <QActionGroup>
#include <QMenu>
#include <QStyle>

namespace {
constexpr int NameWidth = 100, ModeRowHeight = 52, BarHeight = 64, Gap = 24, IconSize = 20, LeastGain = 90,
              LeastName = 50, MostGain = 180;
constexpr quint64 Qualities[] = {0, 1, 2, 3};

std::shared_ptr<AudioSessionManager> session() {
    return AudioSessionManager::sharedAudioSessionManager();
}

/// Moves only from its thumb: it lies where Record was pressed, perhaps twice, before it came.
class GainSlider : public Slider {
public:
    using Slider::Slider;

protected:
    bool beginTracking(const Touch &touch) override {
        return isOnThumb(touch) && Slider::beginTracking(touch);
    }
};
} // namespace

RecordingControls::RecordingControls(const RecordingAudioManager::Pointer &coordinator,
    const std::shared_ptr<TakeStarter> &starter, QWidget *parent)
    : QWidget(parent)
    , m_coordinator(coordinator)
    , m_starter(starter)
    , m_mode(new SegmentedControl(
          {localizedText("Detail-AtOnce"), localizedText("Detail-BySound"), localizedText("Detail-ByTimer")},
          this))
    , m_microphoneName(new TextLine(Theme::TextStyle::Name, Theme::Color::SecondaryLabel, this))
    , m_microphone(new TextLine(Theme::TextStyle::Value, Theme::Color::Label, this))
    , m_formatName(new TextLine(Theme::TextStyle::Name, Theme::Color::SecondaryLabel, this))
    , m_gainName(new TextLine(Theme::TextStyle::Name, Theme::Color::SecondaryLabel, this))
    , m_format(new Button({}, Button::Look::Quiet, this))
    , m_gain(new GainSlider(this)) {
    m_mode->setAccessibleName(localizedText("Settings-Start"));
    m_mode->addHandler(
        Control::ValueChanged, [this] { m_starter->setMode(TakeStarter::Mode(m_mode->selectedIndex())); });
    m_microphoneName->setText(localizedText("Settings-Microphone"));
    m_formatName->setText(localizedText("Quality"));
    m_gainName->setText(localizedText("Detail-Gain"));
    m_gain->setAccessibleName(m_gainName->text());
    m_gain->addHandler(Control::ValueChanged, [this] { session()->setInputGain(float(m_gain->value())); });
    m_format->setMenu([this](QMenu &menu) { fillFormatMenu(menu); });
    observeFor(this, session(), u"routeDescription"_s, [this](const Change &) { showRoute(); });
    showState();
}

bool RecordingControls::canChooseFormat() const {
    const auto &memo = m_coordinator->recording();
    return memo && memo->duration() <= 0 && !memo->containsSourceFileDescriptions() &&
           m_starter->state() == TakeStarter::State::Off;
}

void RecordingControls::showState() {
    m_mode->setSelectedIndex(m_starter->mode());
    if (canChooseFormat()) {
        const auto &memo = m_coordinator->recording();
        const QString rate = textForSampleRate(memo->sampleRate());
        m_format->setTitle(
            memo->numberOfChannels() > 1 ? format("%@, %@", rate, localizedText("Detail-Stereo")) : rate);
        m_format->setAccessibleName(format("%@, %@", m_formatName->text(), m_format->currentTitle()));
    }
    if (m_format->isHidden() == canChooseFormat())
        updateGeometry();
    layOut();
}

void RecordingControls::fillFormatMenu(QMenu &menu) {
    const auto memo = m_coordinator->recording();
    if (!memo)
        return;
    auto *rates = new QActionGroup(&menu);
    for (const quint64 quality : Qualities) {
        const double rate = sampleRateFromQuality(quality);
        QAction *action = menu.addAction(textForSampleRate(rate), this, [this, memo, rate] {
            memo->setSampleRate(rate);
            showState();
        });
        action->setCheckable(true);
        action->setChecked(rate == memo->sampleRate());
        rates->addAction(action);
    }
    menu.addSeparator();
    QAction *stereo = menu.addAction(localizedText("Settings-Stereo"), this, [this, memo](bool isOn) {
        memo->setNumberOfChannels(isOn ? 2 : 1);
        showState();
    });
    stereo->setCheckable(true);
    stereo->setChecked(memo->numberOfChannels() > 1);
}

void RecordingControls::showRoute() {
    const QString uid = session()->inputRouteUID();
    m_microphone->setText(
        uid.isEmpty() ? localizedText("Settings-None") : session()->inputRouteDescription());
    m_gain->setEnabled(session()->inputGainAvailable());
    m_gain->setValue(double(session()->inputGain()));
    layOut();
}

// Layout

void RecordingControls::setCompact(bool isCompact) {
    if (std::exchange(m_isCompact, isCompact) != isCompact) {
        updateGeometry();
        layOut();
    }
}

bool RecordingControls::fitBar(int width) const {
    // The format counts even when it can't be chosen: nothing moves when a take begins.
    const int all = m_mode->sizeHint().width() - 8 + Gap + IconSize + 8 + LeastName + Gap / 2 +
                    m_format->sizeHint().width() + Gap + m_gainName->textWidth() + 12 + LeastGain;
    // The bar begins where the content above does, and may go on to the window's edge.
    const int left = std::max(Theme::OuterMargin, (width - Theme::ReadableWidth) / 2);
    return all <= width - Theme::OuterMargin - left;
}

QSize RecordingControls::sizeHint() const {
    return {Theme::ReadableWidth,
        m_isCompact ? ModeRowHeight + (canChooseFormat() ? 3 : 2) * rowHeight() : BarHeight};
}

int RecordingControls::rowHeight() {
    // Enlarged names and values stay beside each other here.
    return Theme::heightFor(deviceIdiom() == DeviceIdiom::Phone ? 44 : 40, 16);
}

int RecordingControls::fullHeight() const {
    return m_isCompact ? ModeRowHeight + 3 * rowHeight() : BarHeight;
}

void RecordingControls::resizeEvent(QResizeEvent *) {
    layOut();
}

void RecordingControls::place(QWidget *widget, int left, int top, int width, int height) {
    widget->setGeometry(QStyle::visualRect(layoutDirection(), rect(), {left, top, width, height}));
}

void RecordingControls::layOut() {
    m_microphoneName->setVisible(m_isCompact);
    m_formatName->setVisible(m_isCompact && canChooseFormat());
    if (m_isCompact)
        layOutCard();
    else
        layOutBar();
    update();
}

void RecordingControls::layOutCard() {
    const int row = rowHeight(), left = Theme::CardMargin, right = width() - Theme::CardMargin;
    // Enlarged names need more, but not at the cost of the values.
    const int longest =
        std::max({m_microphoneName->textWidth(), m_formatName->textWidth(), m_gainName->textWidth()});
    const int names = std::max(NameWidth, std::min(longest, (right - left) * 2 / 5));
    const int values = left + names + 12;
    m_format->setVisible(canChooseFormat());
    for (QWidget *widget : std::initializer_list<QWidget *>{m_microphone, m_gainName, m_gain})
        widget->show();
    // Controls have some room around what they draw.
    place(m_mode, left - 4, (ModeRowHeight - Theme::TouchSize) / 2, right - left + 8, Theme::TouchSize);
    int top = ModeRowHeight;
    place(m_microphoneName, left, top, names, row);
    place(m_microphone, values, top, right - values, row);
    top += row;
    if (canChooseFormat()) {
        place(m_formatName, left, top, names + 12, row);
        place(m_format, values - 4, top, std::min(m_format->sizeHint().width(), right - values), row);
        top += row;
    }
    place(m_gainName, left, top, names + 12, row);
    place(m_gain, values - 5, top, right - values + 10, row);
}

void RecordingControls::layOutBar() {
    const int most = width() - 2 * Theme::OuterMargin;
    const int top = (height() + 1 - Theme::TouchSize) / 2;
    const int mode = std::min(m_mode->sizeHint().width(), most + 8);
    const int gainName = m_gainName->textWidth(), format = m_format->sizeHint().width();
    // The row is as wide as the content above. A long microphone's name widens it to both sides; what can be
    // chosen only before the first take, to one: nothing before it moves when the take begins.
    const int needed =
        mode - 8 + Gap + IconSize + 8 + m_microphone->textWidth() + Gap + gainName + 12 + LeastGain;
    const int row = std::min(std::max(needed, Theme::ReadableWidth), most);
    int left = (width() - row) / 2;
    const int right = std::min(width() - Theme::OuterMargin,
        left + (canChooseFormat() ? std::max(row, needed + Gap / 2 + format) : row));
    place(m_mode, left - 4, top, mode, Theme::TouchSize);
    left += mode - 8;

    // What has no room in a narrow window is left out, the microphone's name first.
    int room = right - left;
    const auto take = [&room](int length) {
        const bool fits = length <= room;
        room -= fits ? length : 0;
        return fits;
    };
    const bool hasGain = take(Gap + gainName + 12 + LeastGain);
    const bool hasFormat = canChooseFormat() && take(Gap / 2 + format);
    const bool hasMicrophone = take(Gap + IconSize + 8 + LeastName);
    m_gain->setVisible(hasGain);
    m_gainName->setVisible(hasGain);
    m_format->setVisible(hasFormat);
    m_microphone->setVisible(hasMicrophone);
    if (hasMicrophone) {
        left += Gap + IconSize + 8;
        const int name = std::min(LeastName + room, m_microphone->textWidth());
        place(m_microphone, left, top, name, Theme::TouchSize);
        left += name;
    }
    if (hasFormat) {
        place(m_format, left + Gap / 2, top, format, Theme::TouchSize);
        left += Gap / 2 + format;
    }
    if (hasGain) {
        left += Gap;
        place(m_gainName, left, top, gainName, Theme::TouchSize);
        left += gainName + 12;
        place(m_gain, left - 5, top, std::min(right - left, MostGain) + 10, Theme::TouchSize);
    }
}

void RecordingControls::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    if (!m_isCompact) {
        painter.fillRect(rect(), Theme::color(Theme::Color::Background));
        painter.fillRect(0, 0, width(), 1, Theme::color(Theme::Color::Separator));
        if (m_microphone->isHidden())
            return;
        const QRect name = m_microphone->geometry();
        const int left = layoutDirection() == Qt::RightToLeft ? name.right() + 9 : name.left() - IconSize - 8;
        Icon::draw(painter, u"mic"_s, QRectF(left, name.center().y() - IconSize / 2, IconSize, IconSize),
            Theme::color(Theme::Color::Label));
        return;
    }
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Theme::color(Theme::Color::Separator));
    painter.setBrush(Theme::color(Theme::Color::Background));
    painter.drawRoundedRect(
        QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), Theme::CardRadius, Theme::CardRadius);
    const int left = layoutDirection() == Qt::RightToLeft ? 1 : Theme::CardMargin;
    for (int top = ModeRowHeight; top < height() - 1; top += rowHeight())
        painter.fillRect(
            left, top, width() - Theme::CardMargin - 1, 1, Theme::color(Theme::Color::Separator));
}
