/*
 * Shows the coordinator's position on a slider and sends back where the user moves it. The state,
 * the position and a press on the switch all end in showLabels(), which picks the labels, while
 * placeSwitch() keeps an otherwise unseen button over the trailing one. That button is the
 * slider's sibling, so it has to be placed again whenever the slider moves, is resized or changes
 * its labels or length.
 */
#include "Sonvera/PlayBar/PlayBarSliderView.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/Drawing.h"

#include <QApplication>

#include <cmath>

namespace {
constexpr unsigned ElapsedLabel = SliderLabelValue | SliderLabelLeading | SliderLabelBeside;
constexpr double KeyboardStep = 5;

/// What the slider paints beneath it becomes a button.
class LabelSwitch : public Control {
public:
    using Control::Control;

protected:
    // Paints only the shade and the focus ring; the text beneath is the slider's and must stay
    // readable.
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        const QRectF ground = QRectF(rect()).adjusted(4, 10, -4, -10);
        if (const QColor over = overlay(); over.alpha() > 0)
            fillRounded(painter, ground, 7, over);
        if (state() & Focused)
            drawFocusRing(painter, ground, 7);
    }
};
} // namespace

PlayBarSliderView::PlayBarSliderView(const RecordingAudioManager::Pointer &coordinator, QWidget *parent)
    : KTUISliderWithMarks(parent)
    , m_coordinator(coordinator)
    , m_switch(new LabelSwitch(parent)) {
    setAccessibleName(localizedText("PlayBar-Position"));
    setScrubbingEnabled(true);
    setValueFormatterType(Duration);
    setStep(KeyboardStep);
    setAnimateMarks(true);
    addHandler(ValueChanged, [this] { m_coordinator->setPosition(value()); });
    // Whoever has just moved it goes on with the arrow keys, unless they are writing down what is said.
    addHandler(TouchDown, [this] {
        const QWidget *focused = QApplication::focusWidget();
        if (!focused || !focused->testAttribute(Qt::WA_InputMethodEnabled))
            setFocus(Qt::MouseFocusReason);
    });
    m_switch->addHandler(Control::PrimaryAction, [this] {
        m_showsLength = !m_showsLength;
        showLabels();
    });
    showState();
}

unsigned PlayBarSliderView::trailingLabel() const {
    return (m_showsLength ? SliderLabelMaximum : SliderLabelRemaining) | SliderLabelTrailing |
           SliderLabelBeside;
}

void PlayBarSliderView::showState() {
    const auto &recording = m_coordinator->recording();
    setEnabled(recording != nullptr);
    const BookmarkList::Pointer bookmarks = recording ? recording->bookmarks() : nullptr;
    // The same list isn't set again, as this runs at each change of state, too.
    if (!bookmarks || marks() != bookmarks)
        setMarks(bookmarks);
    showPosition();
}

// The length is never less than the position, even if the duration lags behind. During a take,
// 12.7 after 12.3 changes nothing and returns early, while 13.0 goes through.
void PlayBarSliderView::showPosition() {
    const double position = m_coordinator->position(), length = std::max(m_coordinator->duration(), position);
    const bool isTaking = m_coordinator->isTaking();
    // Where a recording grows at its end, only the seconds are seen to change.
    if (isTaking && !isMovable() && position == length && value() > 0 && value() == maximumValue() &&
        std::floor(position) == std::floor(value()))
        return;
    // The range comes before the value, which may lie beyond the old end.
    if (length != maximumValue()) {
        setRange(0, length);
        placeSwitch();
    }
    setValue(position);
    // Movable has to be the opposite of taking; if the two are equal, the mode has changed.
    if (isMovable() == isTaking) {
        setMovable(!isTaking);
        setColor(isTaking ? Theme::Color::Record : Theme::Color::Accent);
    }
    setThumbHidden(length == 0);
    showLabels();
}

void PlayBarSliderView::showLabels() {
    QList<unsigned> labels;
    if (isEnabled())
        labels << ElapsedLabel;
    // While it is recorded, a memo has no end yet.
    if (isEnabled() && isMovable() && maximumValue() > 0)
        labels << trailingLabel();
    // Positions come often, and mostly the labels stay the same.
    if (labels == labelConfigurations())
        return;
    setLabelConfigurations(labels);
    placeSwitch();
}

void PlayBarSliderView::placeSwitch() {
    m_switch->setVisible(labelConfigurations().size() > 1);
    // The label ends where the slider does, and its ground beyond.
    const QRectF label = labelRect(trailingLabel()).translated(pos());
    m_switch->setGeometry(QRectF(label.left() - 8, y(), label.width() + 16, height()).toRect());
    m_switch->setAccessibleName(localizedText(m_showsLength ? "PlayBar-Length" : "PlayBar-Remaining"));
}

void PlayBarSliderView::moveEvent(QMoveEvent *event) {
    KTUISliderWithMarks::moveEvent(event);
    placeSwitch();
}

void PlayBarSliderView::resizeEvent(QResizeEvent *event) {
    KTUISliderWithMarks::resizeEvent(event);
    placeSwitch();
}
