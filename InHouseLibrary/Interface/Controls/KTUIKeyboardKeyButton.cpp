/*
 * Draws a keyboard key and, on phones, the balloon with its letter. Tables pick the sizes of keys
 * and gaps by the screen's size. The constructor builds one Key as the content and, where a popup
 * is allowed, a second one for the balloon; both call keyAction(), so the action runs whichever of
 * them is triggered.
 */
#include "InHouseLibrary/Interface/Controls/KTUIKeyboardKeyButton.h"

#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "Platform/Interface/Drawing.h"

#include <QGuiApplication>
#include <QScreen>

namespace {

struct Bound {
    int limit, value;
};

/// The value of the first bound that isn't exceeded.
int valueFor(int length, std::initializer_list<Bound> bounds, int larger) {
    // The first match wins, so the limits must ascend: 390 in {320, 26}, {375, 32}, {440, 35}
    // gives 35.
    for (const Bound &bound : bounds) {
        if (length <= bound.limit)
            return bound.value;
    }
    return larger;
}

/// A key, or the letter in its balloon.
class Key : public Control {
public:
    Key(const QString &text, int fontSize, const InterfaceImage &image = {})
        : m_text(text)
        , m_fontSize(fontSize)
        , m_image(image) {
        setAccessibleName(text);
        // A press must not take the focus from the text that is typed into.
        setFocusPolicy(Qt::NoFocus);
    }

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        drawStretched(painter, rect(), m_image);
        // The letter in the balloon has no image, so it gets no tint.
        if (const QColor over = overlay(); over.alpha() > 0 && !m_image.isNull())
            fillRounded(painter, QRectF(rect()).adjusted(0, 0, 0, -1), 5, over);
        drawText(painter, rect(), m_text, Theme::font(m_fontSize, QFont::DemiBold),
            Theme::color(Theme::Color::Label), Qt::AlignCenter);
    }

private:
    const QString m_text;
    const int m_fontSize;
    const InterfaceImage m_image;
};

} // namespace

// A square screen counts as wide. 390 x 844 gives 35 x 43; turned to 844 x 390 it gives 64 x 33.
// The values don't grow steadily with the limits: heights up to 736 get 46, those up to 874 just
// 43.
QSize KTUIKeyboardKeyButton::keySizeForScreenSize(const QSize &screen) {
    const int width = screen.width(), height = screen.height();
    if (height > width)
        return {valueFor(width, {{320, 26}, {375, 32}, {440, 35}}, 57),
            valueFor(height, {{568, 39}, {667, 43}, {736, 46}, {874, 43}, {956, 46}}, 56)};
    return {valueFor(width, {{568, 51}, {667, 47}, {736, 48}, {812, 60}, {926, 64}, {956, 67}}, 79),
        width == 812 ? 30 : valueFor(height, {{440, 33}}, 75)};
}

QSize KTUIKeyboardKeyButton::keySeparatorSizeForScreenSize(const QSize &screen) {
    const int width = screen.width(), height = screen.height();
    if (height > width)
        return {valueFor(width, {{440, 6}, {834, 12}}, 7),
            valueFor(height, {{568, 15}, {667, 11}, {956, 10}, {1112, 8}}, 6)};
    return {valueFor(width, {{568, 14}, {956, 5}, {1024, 14}, {1112, 10}}, 9),
        valueFor(height, {{440, 7}, {835, 11}}, 8)};
}

QSize KTUIKeyboardKeyButton::keySize() {
    return keySizeForScreenSize(QGuiApplication::primaryScreen()->size());
}

QSize KTUIKeyboardKeyButton::keySeparatorSize() {
    return keySeparatorSizeForScreenSize(QGuiApplication::primaryScreen()->size());
}

KTUIKeyboardKeyButton::KTUIKeyboardKeyButton(const QString &text, Action action)
    : KTUIKeyboardKeyButton(QRect(QPoint(), keySize()), text) {
    m_action = std::move(action);
}

KTUIKeyboardKeyButton::KTUIKeyboardKeyButton(const QRect &frame, const QString &text, DeviceIdiom idiom)
    : m_text(text)
    , m_size(frame.size()) {
    auto *key = new Key(text, 20, KTUIImageUtilities::keyboardKeyImageWithSize(QSizeF(m_size)));
    key->addHandler(Control::PrimaryAction, [this] { keyAction(); });
    setContentView(key);
    setGeometry(frame);
    setCanShowPopup(idiom == DeviceIdiom::Phone);
    if (!canShowPopup())
        return;
    auto *letter = new Key(text, 30);
    letter->setMinimumSize(50, 48);
    letter->addHandler(Control::PrimaryAction, [this] { keyAction(); });
    popupView()->setContentView(letter);
    popupView()->setPointingDirection(KTUIPopupView::Direction::Down);
    // Pointing down means to the target's top edge unless another place is set. For a key 43 high,
    // the tip goes 21.5 further, to its middle.
    popupView()->setPointingOffset({0, m_size.height() / 2.0});
    setDisplayDelay(0);
    setPopupAnimationDuration(0);
}

void KTUIKeyboardKeyButton::keyAction() {
    // The copy lives on if the action sets another one or deletes the key.
    if (const Action action = m_action)
        action(this);
}
