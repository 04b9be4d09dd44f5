#include "Sonvera/Editing/RecordingSelectionTableViewCell.h"

#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/TextScale.h"
#include "Sonvera/Editing/PlaySlider.h"

#include <QStyle>

namespace {
constexpr int TitleTop = 5, SliderHeight = 30, LengthGap = 12;
constexpr double PlaySliderDelay = 0.5;

int titleHeight() {
    return Theme::heightFor(24, 17);
}

int sliderTop() {
    return TitleTop + titleHeight() + 1;
}
} // namespace

void RecordingPortion::init(const Recording::Pointer &memo) {
    recording = memo;
    end = memo->duration();
}

RecordingSelectionTableViewCell::RecordingSelectionTableViewCell()
    : m_selectionSlider(new KTUITimeSelectionSlider(this))
    , m_playSlider(new PlaySlider(m_selectionSlider)) {
    setTextStyle(Theme::TextStyle::Name);
    m_selectionSlider->setScrubbingEnabled(true);
    m_playSlider->hide();
    m_selectionSlider->addHandler(Control::TouchDown, [this] { choose(); });
    m_selectionSlider->addHandler(Control::ValueChanged, [this] {
        if (m_isShowing || !m_portion)
            return;
        m_portion->start = m_selectionSlider->leftValue();
        m_portion->end = m_selectionSlider->rightValue();
        m_portion->position = std::clamp(m_portion->position, m_portion->start, m_portion->end);
        // The keyboard changes it without a touch.
        choose();
        showPortion();
        if (m_changed)
            m_changed(Change::Ends);
    });
    m_playSlider->addHandler(Control::ValueChanged, [this] {
        m_portion->position = m_playSlider->value();
        if (m_changed)
            m_changed(Change::Position);
    });
}

void RecordingSelectionTableViewCell::choose() {
    auto *table = tableView();
    const auto delegate = table ? table->delegate() : nullptr;
    if (!delegate || m_hasPlayControls)
        return;
    if (const IndexPath path = delegate->willSelectRow(table, indexPath()); path.isValid())
        delegate->didSelectRow(table, path);
}

void RecordingSelectionTableViewCell::setPortion(const RecordingPortion::Pointer &portion) {
    m_portion = portion;
    setText(portion->recording->title());
    showPortion();
}

void RecordingSelectionTableViewCell::showPortion() {
    m_isShowing = true;
    const double duration = m_portion->recording->duration();
    if (m_selectionSlider->maximumValue() != duration)
        m_selectionSlider->setMaximumValue(duration);
    // In this order neither end stops the other one.
    if (m_selectionSlider->rightValue() < m_portion->end)
        m_selectionSlider->setRightValue(m_portion->end);
    if (m_selectionSlider->leftValue() != m_portion->start)
        m_selectionSlider->setLeftValue(m_portion->start);
    if (m_selectionSlider->rightValue() != m_portion->end)
        m_selectionSlider->setRightValue(m_portion->end);
    m_playSlider->setRange(m_portion->start, m_portion->end);
    m_playSlider->setValue(m_portion->position);
    m_isShowing = false;
    setAccessibleName(text() + u", "_s +
                      (m_isPortionSelectionEnabled ? m_selectionSlider->accessibleValue()
                                                   : KTNSNumberFormatter::stringFromTimeInterval(duration)));
    placePlaySlider();
    update();
}

void RecordingSelectionTableViewCell::setPlayControls(bool hasControls) {
    if (std::exchange(m_hasPlayControls, hasControls) == hasControls)
        return;
    m_playSliderDisplay.invalidate();
    if (hasControls)
        m_playSliderDisplay = MainLoop::shared().after(PlaySliderDelay, [this] { m_playSlider->show(); });
    else
        m_playSlider->hide();
    m_playSlider->setColor(hasControls ? Theme::Color::OnAccent : Theme::Color::Label);
    m_selectionSlider->setOnAccent(hasControls);
    setFilled(hasControls);
}

void RecordingSelectionTableViewCell::setPortionSelectionEnabled(bool isEnabled) {
    if (std::exchange(m_isPortionSelectionEnabled, isEnabled) == isEnabled)
        return;
    m_selectionSlider->setVisible(isEnabled);
    m_playSlider->setParent(isEnabled ? static_cast<QWidget *>(m_selectionSlider) : this);
    m_playSlider->setVisible(m_hasPlayControls && !m_playSliderDisplay.isValid());
    layoutContent(contentRect());
}

void RecordingSelectionTableViewCell::prepareForReuse() {
    TableViewCell::prepareForReuse();
    setPlayControls(false);
}

void RecordingSelectionTableViewCell::layoutContent(const QRect &content) {
    constexpr int beside = KTUISelectionSlider::RingRoom;
    m_selectionSlider->setGeometry(
        content.left() - beside, sliderTop(), content.width() + 2 * beside, SliderHeight);
    placePlaySlider();
}

void RecordingSelectionTableViewCell::placePlaySlider() {
    if (m_isPortionSelectionEnabled)
        m_playSlider->place();
    else
        m_playSlider->setGeometry(m_selectionSlider->geometry());
}

void RecordingSelectionTableViewCell::paintContent(QPainter &painter, const QRect &content) {
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    const QRectF line(content.left(), TitleTop, content.width(), titleHeight());
    const QFont lengthFont = Theme::font(Theme::TextStyle::Footnote);
    const QString length =
        m_portion ? KTNSNumberFormatter::stringFromTimeInterval(m_portion->end - m_portion->start)
                  : QString();
    const double lengthWidth = QFontMetricsF(lengthFont).horizontalAdvance(length) + 1;
    const double taken = lengthWidth + LengthGap;
    drawText(painter, line.adjusted(isMirrored ? taken : 0, 0, isMirrored ? 0 : -taken, 0), text(),
        Theme::font(Theme::TextStyle::Name), textColor(),
        QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter);
    drawText(painter, line, length, lengthFont,
        isFilled() ? textColor() : Theme::color(Theme::Color::SecondaryLabel),
        QStyle::visualAlignment(layoutDirection(), Qt::AlignRight) | Qt::AlignVCenter);
}
