/*
 * Keeps one table of colours for the whole program, worked out from an Appearance, and answers
 * questions for colours, fonts and heights from it. setAppearance builds the table anew and then
 * hands font and palette to Qt; followDesktop calls it when the desktop's settings differ from
 * what is in force. The scale of texts and the high contrast are kept beside the table. Fonts and
 * heights read the scale at each call, but contrast enters the colours only while the table is
 * built, so a change of either has to be followed by setAppearance to reach widgets that exist.
 */
#include "Platform/Interface/Theme.h"

#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/HighContrast.h"
#include "Platform/Interface/InterfaceStyle.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Linux/DesktopSettings.h"

#include <QApplication>
#include <QPalette>
#include <QToolTip>
#include <QWidget>

#include <array>
#include <cmath>

namespace Theme {
namespace {

// Rows and bars have room for texts of these scales. More than twice the usual size leaves too few of them.
constexpr double LeastTextScale = 0.8, MostTextScale = 2;
// Texts of this size needn't be larger for anybody.
constexpr double LargeText = 30;

// Counts on LoudLevel being the last Color. One added after it would be looked up beyond the end
// of the array.
constexpr int ColorCount = int(Color::LoudLevel) + 1;

struct State {
    Appearance appearance;
    std::array<QColor, ColorCount> colors;
    QColor &operator[](Color color) { return colors[size_t(color)]; }
};

bool &isContrastHigh() {
    static bool isHigh = false;
    return isHigh;
}

// Relative luminance, from 0 for black to 1 for white. The parts are made linear before they are
// weighted, and opacity is ignored, so translucent colours must be blended with their ground
// first.
double luminance(const QColor &color) {
    const auto linear = [](double part) {
        return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
}

QColor withOpacity(QColor color, double opacity) {
    color.setAlphaF(float(opacity));
    return color;
}

// Red means recording, whatever the desktop likes.
bool isRed(const QColor &color) {
    // Greys have the hue -1 and are never red. Hues run in a circle, so red is both 0 to 15 and
    // 345 to 359.
    const int hue = color.hsvHue();
    return color.hsvSaturation() > 90 && hue >= 0 && (hue < 16 || hue > 344);
}

/// The color, as much darker or lighter as it takes to read so well on its ground.
QColor readable(const QColor &color, double least, bool isDark, const auto &groundFor) {
    const QColor end = isDark ? Qt::white : Qt::black;
    QColor result = color;
    // Each step mixes 2 % more of white or black into the first color, not into the last result,
    // so step 50 is the pure end. That is also the result when nothing reads well enough. The
    // ground is asked for again each time because it may depend on the color itself.
    for (int step = 1; contrast(result, groundFor(result)) < least && step <= 50; ++step)
        result = blended(withOpacity(end, step / 50.0), color);
    return result;
}

/// For who needs it: all texts and signs stand out as much as they can without looking alike.
void raiseContrast(State &state) {
    const bool isDark = state.appearance.isDark;
    // The harder ground of the two: in the dark, Background is the lighter one, and in the light,
    // SecondaryBackground is the darker one. What reads here reads on the other as well.
    const auto ground = [&](const QColor &) {
        return state[isDark ? Color::Background : Color::SecondaryBackground];
    };
    const auto raise = [&](Color color, double least) {
        state[color] = readable(state[color], least, isDark, ground);
    };
    state[Color::Label] = isDark ? Qt::white : Qt::black;
    for (auto color : {Color::SecondaryLabel, Color::RedText, Color::Bookmark, Color::Star, Color::LoudLevel})
        raise(color, 7);
    // Lower goals than the 7 above keep the ranks of labels apart.
    raise(Color::TertiaryLabel, 4.5);
    for (auto color : {Color::QuaternaryLabel, Color::Separator})
        raise(color, 3);
}

// Needs Label and Background in the table already: a red accent is replaced by the first, and the
// tint is mixed with the second.
void setAccent(State &state, QColor accent) {
    const bool isDark = state.appearance.isDark;
    if (!accent.isValid())
        accent = isDark ? QColor(0x86aef8) : QColor(0x2a62c6);
    else if (isRed(accent))
        accent = state[Color::Label];
    const QColor ground = state[Color::Background];
    const auto tintOf = [&](const QColor &color) {
        return blended(withOpacity(color, isDark ? 0.16 : 0.12), ground);
    };
    // The tint gets darker or lighter along with the accent, so the function is passed instead of
    // one fixed ground. As the tint is closer to the accent than Background is, it is the harder
    // one to read on.
    accent = readable(accent, hasHighContrast() ? 7 : 4.5, isDark, tintOf);
    state[Color::Accent] = accent;
    state[Color::Tint] = tintOf(accent);
    const QColor dark(0x10141c);
    // Whichever reads better. On the dark default 0x86aef8, white reaches about 2.2 and the dark
    // color about 8.3, so the dark one is taken.
    state[Color::OnAccent] = contrast(accent, Qt::white) >= contrast(accent, dark) ? QColor(Qt::white) : dark;
}

State makeState(const Appearance &appearance) {
    State state{appearance, {}};
    const auto pick = [&](QRgb light, QRgb dark) { return QColor(appearance.isDark ? dark : light); };
    state[Color::Label] = pick(0x1b1d21, 0xeef0f3);
    state[Color::SecondaryLabel] = pick(0x575d67, 0xa9b0bb);
    state[Color::TertiaryLabel] = pick(0x8b919b, 0x717884);
    state[Color::QuaternaryLabel] = pick(0xc3c7ce, 0x474c55);
    state[Color::Separator] = pick(0xdcdfe3, 0x33373d);
    state[Color::Fill] = withOpacity(pick(0x707886, 0x96a0b0), appearance.isDark ? 0.18 : 0.15);
    state[Color::Background] = pick(0xffffff, 0x1e2024);
    state[Color::SecondaryBackground] = pick(0xf1f2f4, 0x15171a);
    state[Color::DisablingOverlay] = withOpacity(Qt::black, 0.5);
    state[Color::Record] = pick(0xc2272e, 0xcf3138);
    state[Color::OnRecord] = Qt::white;
    state[Color::RedText] = pick(0xc2272e, 0xff8f8a);
    // Mixed here so that rows can be painted opaque. Record and Background must have been set
    // before.
    state[Color::RecordTint] =
        blended(withOpacity(state[Color::Record], appearance.isDark ? 0.24 : 0.12), state[Color::Background]);
    state[Color::Bookmark] = pick(0x1c8149, 0x52c68a);
    state[Color::Star] = pick(0xb87a00, 0xefc04c);
    state[Color::LoudLevel] = pick(0xb56a00, 0xf0a63a);
    // Comes before the accent, which may take over Label and sees to its own contrast.
    if (hasHighContrast())
        raiseContrast(state);
    setAccent(state, appearance.accent);
    return state;
}

// Built at the first question, with the default Appearance, so colours can be had before
// setAppearance was ever called.
State &state() {
    static State state = makeState({});
    return state;
}

double &scaleOfTexts() {
    static double scale = 1;
    return scale;
}

// The scale that given fonts were last made with. It lags behind textScale() until setAppearance,
// which needs the old one to find the usual sizes again.
double &scaleOfGivenFonts() {
    static double scale = 1;
    return scale;
}

// Name of the widget property that holds a QPointF: x is the size before scaling, y the pixels
// that came of it.
constexpr const char *usualAndGivenSize = "usualAndGivenSize";

/// Widgets that were given a font of the interface keep it, whatever the application has now.
void renewGivenFonts(const QString &formerFamily, double formerScale) {
    for (QWidget *widget : QApplication::allWidgets()) {
        // Widgets without a font of their own follow the application's. A pixel size of -1 means
        // that the font was given in points, so it isn't one from here.
        const QFont given = widget->font();
        if (!widget->testAttribute(Qt::WA_SetFont) || given.family() != formerFamily ||
            given.pixelSize() <= 0)
            continue;
        // Large texts don't grow without end, so that the size can't tell what it was before.
        const QPointF last = widget->property(usualAndGivenSize).toPointF();
        // Undoes what font() did. With a former scale of 1.5, 30 pixels give 20 again, while 40
        // were never enlarged and stay 40. But 24 ends at 30 pixels, too, so the noted pair goes
        // first as long as its pixels are still those of the widget.
        const bool isScaled = formerScale < 1 || given.pixelSize() <= LargeText;
        const double usual =
            last.y() == given.pixelSize() ? last.x() : given.pixelSize() / (isScaled ? formerScale : 1);
        widget->setFont(font(usual, given.weight()));
        widget->setProperty(usualAndGivenSize, QPointF(usual, widget->font().pixelSize()));
    }
}

QPalette palette(State &state) {
    QPalette palette;
    const auto set = [&](QPalette::ColorRole role, Color color) { palette.setColor(role, state[color]); };
    set(QPalette::Window, Color::SecondaryBackground);
    set(QPalette::Base, Color::Background);
    set(QPalette::AlternateBase, Color::SecondaryBackground);
    set(QPalette::Button, Color::Background);
    set(QPalette::ToolTipBase, Color::Label);
    set(QPalette::ToolTipText, Color::Background);
    for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        set(role, Color::Label);
    set(QPalette::PlaceholderText, Color::SecondaryLabel);
    set(QPalette::Highlight, Color::Accent);
    set(QPalette::HighlightedText, Color::OnAccent);
    set(QPalette::Link, Color::Accent);
    set(QPalette::LinkVisited, Color::Accent);
    // Setting a role without a group sets it for all groups, so the disabled colours have to come
    // after the others.
    for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, state[Color::TertiaryLabel]);
    return palette;
}

} // namespace

QColor color(Color color) {
    return state()[color];
}

double textScale() {
    return scaleOfTexts();
}

void setTextScale(double scale) {
    scaleOfTexts() = std::clamp(scale, LeastTextScale, MostTextScale);
}

bool hasHighContrast() {
    return isContrastHigh();
}

void setHighContrast(bool isHigh) {
    isContrastHigh() = isHigh;
}

// `texts` is how many of the pixels grow with the scale. At 1.5, a height of 44 with 56 for texts
// becomes 72; below a scale of 1 it stays 44.
int heightFor(int height, int texts) {
    return height + int(std::lround(texts * std::max(0.0, textScale() - 1)));
}

QFont font(double size, QFont::Weight weight) {
    QFont font = QApplication::font();
    if (const QString &family = appearance().fontFamily; !family.isEmpty())
        font.setFamily(family);
    // Enlarging stops at LargeText, and what is larger anyway keeps its size: at a scale of 2, 12
    // becomes 24, 16 becomes 30 and 40 stays 40. Scales below 1 shrink all sizes.
    font.setPixelSize(int(std::lround(std::min(size * textScale(), std::max(size, LargeText)))));
    font.setWeight(weight);
    return font;
}

QFont font(TextStyle style) {
    switch (style) {
    case TextStyle::MessageTitle:
        return font(24, QFont::DemiBold);
    case TextStyle::MessageText:
        return font(16);
    case TextStyle::MemoTitle:
        return font(20, QFont::Bold);
    case TextStyle::BarTitle:
        return font(17, QFont::DemiBold);
    case TextStyle::PlayBarTime:
        return font(17);
    case TextStyle::Value:
        return font(16, QFont::DemiBold);
    case TextStyle::Name:
        return font(14, QFont::DemiBold);
    case TextStyle::Button:
        return font(15, QFont::Medium);
    case TextStyle::Footnote:
        return font(13);
    case TextStyle::Caption:
        return font(12);
    }
    return font(16);
}

int rowHeight() {
    // Enlarged names and values that don't fit beside each other stand in two lines.
    constexpr int twoLines = 56;
    return heightFor(deviceIdiom() == DeviceIdiom::Phone ? 44 : 40, twoLines);
}

int toolbarHeight() {
    return deviceIdiom() == DeviceIdiom::Phone ? heightFor(56, 12) : 64;
}

// Refers to the table itself, so the next setAppearance changes what a caller holds. Copy it to
// compare later.
const Appearance &appearance() {
    return state().appearance;
}

// The table comes first, since font() and palette() read from it. Without an application, nothing
// else is done.
void setAppearance(const Appearance &appearance) {
    state() = makeState(appearance);
    if (!qApp)
        return;
    // Both former values must be taken before the new font is set; they tell which widgets have a
    // font from here and how it was scaled.
    const QString formerFamily = QApplication::font().family();
    const double formerScale = std::exchange(scaleOfGivenFonts(), textScale());
    QApplication::setFont(font(14));
    if (QApplication::font().family() != formerFamily || formerScale != textScale())
        renewGivenFonts(formerFamily, formerScale);
    QApplication::setPalette(palette(state()));
    QToolTip::setFont(font(TextStyle::Footnote));
    QToolTip::setPalette(QApplication::palette());
}

void followDesktop() {
    // Has to be read before the style and palette from here replace those that Qt came with.
    const bool isDark = QApplication::palette().color(QPalette::Window).lightness() < 128;
    // Styles that follow the desktop by themselves would mix its colours with these.
    QApplication::setStyle(new InterfaceStyle);
    // Shared with the callback, which outlives this function and remembers there whether the
    // desktop ever had a preference.
    const auto usual = std::make_shared<Appearance>();
    usual->isDark = isDark;
    setAppearance(*usual);
    const auto following = followDesktopSettings([usual](const DesktopSettings &settings) {
        // Where the desktop has a preference, Qt's first colours came from there, too.
        if (settings.prefersDark)
            usual->isDark = false;
        // Starts from the usual values each time, so a setting that the desktop no longer has
        // falls back instead of keeping its last value.
        Appearance chosen = *usual;
        chosen.isDark = settings.prefersDark.value_or(usual->isDark);
        chosen.accent = settings.accent;
        chosen.fontFamily = settings.fontFamily;
        chosen.animates = settings.animates.value_or(true);
        // With X11, Qt enlarges the whole interface by the scale of texts.
        const bool isEnlarged = QGuiApplication::platformName() == u"xcb";
        const double scaleBefore = textScale();
        // Contrast and scale aren't part of Appearance, so they are compared by themselves. Both
        // must be in place before setAppearance, which works with them.
        const bool hadHighContrast = std::exchange(isContrastHigh(), settings.hasHighContrast);
        setTextScale(settings.fontScale * (isEnlarged ? 1 : settings.textScale));
        if (chosen != appearance() || textScale() != scaleBefore || hasHighContrast() != hadHighContrast)
            setAppearance(chosen);
    });
    // The slot does nothing but hold `following` until the application object is destroyed.
    QObject::connect(qApp, &QObject::destroyed, [following] {});
}

// The result is opaque, and the ground's own opacity isn't looked at. Black at 0.5 on white gives
// a middle grey.
QColor blended(const QColor &over, const QColor &ground) {
    const float part = over.alphaF();
    const auto mix = [part](float first, float second) { return first * part + second * (1 - part); };
    return QColor::fromRgbF(mix(over.redF(), ground.redF()), mix(over.greenF(), ground.greenF()),
        mix(over.blueF(), ground.blueF()));
}

// The order of the two doesn't matter. Equal colours give 1, black and white 1.05 / 0.05 = 21.
double contrast(const QColor &first, const QColor &second) {
    const double a = luminance(first), b = luminance(second);
    return (std::max(a, b) + 0.05) / (std::min(a, b) + 0.05);
}

} // namespace Theme
