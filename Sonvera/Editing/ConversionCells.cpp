/*
 * Lays out and paints the controls for converting a memo: a row of a name with several controls, a
 * row that chooses a part and plays it, and a slider with three qualities. Both rows reckon from
 * left to right and mirror each rectangle with QStyle::visualRect where the language runs the
 * other way. In the row that plays, one slider lies over the other and takes its measures from it,
 * so the lower one has to be placed first.
 */
#include "Sonvera/Editing/ConversionCells.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/Drawing.h"
#include "SonveraShared/Audio/RecordingQuality.h"

#include <QStyle>

#include <cmath>

namespace {
constexpr int NameWidth = 100, Gap = 12, ValueGap = 7, ValueRoom = 6;
// Controls need room for their focus ring.
constexpr int RingMargin = 4;
constexpr int PlayDiameter = 30;
constexpr double SquareSize = 22, SquareRadius = 6;
} // namespace

ControlsCell::ControlsCell(
    const QString &name, const QList<QWidget *> &controls, QWidget *filling, QWidget *parent)
    : TableViewCell(parent)
    , m_controls(controls)
    , m_filling(filling) {
    setText(name);
    setTextStyle(Theme::TextStyle::Name);
    setTextColor(Theme::Color::SecondaryLabel);
    for (QWidget *control : controls)
        control->setParent(this);
    if (auto *chooser = this->chooser())
        chooser->addHandler(Control::ValueChanged, [this] { nameChoice(); });
    nameChoice();
}

// The first control with an accessible range speaks for the row. The list may hold plain widgets,
// hence the cast. Without such a control the answer is null and nameChoice leaves the row's name
// alone.
Control *ControlsCell::chooser() const {
    for (QWidget *widget : m_controls)
        if (auto *control = dynamic_cast<Control *>(widget); control && control->accessibleRange())
            return control;
    return nullptr;
}

// A row "Speed" whose chooser says "2" is announced as "Speed, 2". Without a text of its own, the
// row borrows the chooser's name.
void ControlsCell::nameChoice() {
    if (const auto *chooser = this->chooser())
        setAccessibleName(
            (text().isEmpty() ? chooser->accessibleName() : text()) + u", "_s + chooser->accessibleValue());
}

void ControlsCell::setValue(const QString &value, const QString &longest) {
    m_value = value;
    m_longestValue = longest;
    // The longest value decides where the filling control begins, so a new one needs a new layout
    // and not just painting.
    layoutContent(contentRect());
    update();
}

int ControlsCell::valueLeft() const {
    return QFontMetrics(Theme::font(Theme::TextStyle::Name)).horizontalAdvance(text()) + ValueGap;
}

void ControlsCell::layoutContent(const QRect &content) {
    nameChoice();
    // With content from 0 to 300, a filling control and one of 60: room is 308 - 60 = 248, and
    // behind a name without a value, left is -4 + 112 = 108. The filling control gets 248 - 112 =
    // 136 and ends at 244, the other one at 304, which is the content's end plus RingMargin.
    int room = content.width() + 2 * RingMargin;
    for (const QWidget *control : m_controls)
        room -= control == m_filling ? 0 : control->sizeHint().width();
    int left = content.left() - RingMargin;
    // With nothing to fill it, the free room goes before the controls and pushes them to the row's
    // end.
    if (!m_filling)
        left += room;
    else if (!text().isEmpty())
        left += m_value.isEmpty() ? NameWidth + Gap
                                  : std::max(NameWidth + Gap + ValueRoom,
                                        valueLeft() + ValueRoom +
                                            QFontMetrics(Theme::font(13)).horizontalAdvance(m_longestValue));
    const int rest = room - (left - content.left() + RingMargin);
    for (QWidget *control : m_controls) {
        const int width = control == m_filling ? rest : control->sizeHint().width();
        const int height = std::min(control->sizeHint().height(), content.height());
        control->setGeometry(QStyle::visualRect(layoutDirection(), content,
            {left, content.top() + (content.height() - height) / 2, width, height}));
        left += width;
    }
}

void ControlsCell::paintContent(QPainter &painter, const QRect &content) {
    TableViewCell::paintContent(painter, content);
    if (m_value.isEmpty())
        return;
    const int left = valueLeft();
    const QRect place(content.left() + left, content.top(), content.width() - left, content.height());
    drawText(painter, QStyle::visualRect(layoutDirection(), content, place), m_value, Theme::font(13),
        Theme::color(Theme::Color::Label),
        QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter);
}

// The play slider is a child of the portion slider, which must therefore exist first; the order in
// which the members are declared sees to that.
PortionCell::PortionCell(QWidget *parent)
    : TableViewCell(parent)
    , m_playButton(Button::withIcon(u"play.circle.fill"_s, localizedText("PlayButtonTitle")))
    , m_portionSlider(new KTUITimeSelectionSlider(this))
    , m_playSlider(new PlaySlider(m_portionSlider)) {
    m_playButton->setParent(this);
    m_playButton->setIcon(u"pause.circle.fill"_s, Control::Selected);
    m_playButton->setIconSize(PlayDiameter);
    m_playButton->setContentColor(Theme::Color::SecondaryLabel);
    m_portionSlider->setScrubbingEnabled(true);
    m_playSlider->hide();
}

void PortionCell::layoutContent(const QRect &content) {
    const QSize button = m_playButton->sizeHint();
    // The button is wider than its icon. Moved out by half of the difference, the circle itself
    // begins at the content's edge: a button of 44 moves by 7.
    const int beside = (button.width() - PlayDiameter) / 2;
    const auto place = [&](int left, int width, int height) {
        return QStyle::visualRect(layoutDirection(), content,
            {left, content.top() + (content.height() - height) / 2, width, height});
    };
    m_playButton->setGeometry(place(content.left() - beside, button.width(), button.height()));
    constexpr int ring = KTUISelectionSlider::RingRoom;
    const int left = content.left() + PlayDiameter + Theme::CardMargin / 2 - ring;
    // QRect's right() is the last column inside, hence the 1. The ring's room is added at both
    // ends, so that the slider itself lines up with the content.
    m_portionSlider->setGeometry(
        place(left, content.right() + 1 + ring - left, m_portionSlider->sizeHint().height()));
    // Comes last, as it reads the geometry that the portion slider has just been given.
    m_playSlider->place(m_isInPortion);
}

void PortionCell::placePlaySlider(bool isInPortion) {
    // Kept so that the next layout places the slider the same way.
    m_isInPortion = isInPortion;
    m_playSlider->place(isInPortion);
}

QualitySlider::QualitySlider(QWidget *parent)
    : KTUISliderWithMarks(parent) {
    setAccessibleName(localizedText("Quality"));
    setRange(0, Best);
    setStep(1);
    setStops([](double value) { return std::round(value); });
    setMarkStyle(MarkStyle::Tick);
    setMarks(make<KTNSSortedArray>(QVariantList{0., 1., 2.}));
}

// The square stays within the track at both ends: on a track of 222, the values 0, 1 and 2 put its
// left edge at 0, 100 and 200.
QRectF QualitySlider::thumbRect(const QRectF &, const QRectF &track, double value) const {
    double part = value / Best;
    if (layoutDirection() == Qt::RightToLeft)
        part = 1 - part;
    return {std::round(track.left() + (track.width() - SquareSize) * part),
        track.center().y() - SquareSize / 2, SquareSize, SquareSize};
}

void QualitySlider::valueDidChange() {
    KTUISliderWithMarks::valueDidChange();
    // A change of value that arrives here forgets the rate, so setPresentRate belongs after the
    // value it goes with.
    m_presentRate = 0;
}

QString QualitySlider::accessibleValue() const {
    // A known rate is told as it is, since the quality it was sorted under may be less exact.
    return m_presentRate > 0 ? textForSampleRate(m_presentRate)
           : quality() == 0  ? localizedText("Settings-Quality8")
           : quality() == 1  ? localizedText("Settings-Quality16")
                             : localizedText("Settings-Quality44");
}

void QualitySlider::paintThumb(QPainter &painter, const QRectF &thumb) {
    fillRounded(painter, thumb, SquareRadius,
        Theme::color(isEnabled() ? Theme::Color::Accent : Theme::Color::TertiaryLabel));
    if (const QColor over = overlay(); over.alpha() > 0)
        fillRounded(painter, thumb, SquareRadius, over);
    if (state() & Focused)
        drawFocusRing(painter, thumb, SquareRadius);
}
