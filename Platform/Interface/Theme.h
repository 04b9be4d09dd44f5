#pragma once

#include <QColor>
#include <QFont>
#include <QString>

/// Colours, type and measures of the whole interface. Main thread only.
///
/// Ask while painting and keep nothing: when the appearance changes, every widget is painted anew. Qt's own
/// widgets get their palette from here.
namespace Theme {

enum class Color {
    Label,
    SecondaryLabel,
    /// Disabled things, chevrons, a switch that is off.
    TertiaryLabel,
    /// Empty tracks.
    QuaternaryLabel,
    Separator,
    /// Quiet buttons and search fields; hovering lays it over, pressing twice as strong.
    Fill,
    /// Lists, bars and cards.
    Background,
    /// What lies behind cards.
    SecondaryBackground,
    DisablingOverlay,
    /// What is chosen, playing or finishes.
    Accent,
    OnAccent,
    /// The accent as a faint ground, opaque on Background.
    Tint,
    /// Areas that mean recording or deleting, with OnRecord on them.
    Record,
    OnRecord,
    RedText,
    /// A recording memo's row, opaque on Background.
    RecordTint,
    /// Bookmarks, and what went well.
    Bookmark,
    Star,
    /// A level close to its limit.
    LoudLevel,
};
QColor color(Color color);

enum class TextStyle {
    MessageTitle, ///< 24, bold
    MessageText,  ///< 16
    MemoTitle,    ///< 20, bolder than the rest
    BarTitle,     ///< 17, bold
    PlayBarTime,  ///< 17
    Value,        ///< 16, bold: titles in lists, values in rows
    Name,         ///< 14, bold: names in rows
    Button,       ///< 15, medium
    Footnote,     ///< 13: second lines, headers, footers
    Caption,      ///< 12
};
QFont font(TextStyle style);
/// The interface's font in a size of pixels. Bold means QFont::DemiBold.
QFont font(double size, QFont::Weight weight = QFont::Normal);

// Pixels.
inline constexpr int OuterMargin = 16, CardMargin = 14;
inline constexpr int ButtonRadius = 9, CardRadius = 12, SheetRadius = 14;
inline constexpr int NavigationBarHeight = 52, SearchFieldHeight = 36, TouchSize = 44, ButtonHeight = 34;
/// Below this width there is one column, and sheets fill the window.
inline constexpr int CompactWidth = 600;
/// A window below this height is a phone's that lies on its side: lists come before bars, and sheets fill it.
inline constexpr int CompactHeight = 400;
/// Below this one, it has a keyboard on its screen, too: what isn't needed to type goes.
inline constexpr int TypingHeight = 250;
/// Forms and recording controls are at most so wide, centred.
inline constexpr int ReadableWidth = 640;
/// Rows of forms and toolbars are a little higher or lower on phones.
int rowHeight();
int toolbarHeight();

// Seconds.
inline constexpr double ScreenDuration = 0.25, RowDuration = 0.2, PopoverDuration = 0.15,
                        SwitchDuration = 0.1;

/// What the desktop decides.
struct Appearance {
    bool isDark = false;
    /// Invalid when the desktop has none.
    QColor accent;
    /// Empty for Qt's own.
    QString fontFamily;
    bool animates = true;
    bool operator==(const Appearance &) const = default;
};
const Appearance &appearance();
void setAppearance(const Appearance &appearance);
/// Takes over what the desktop decides, now and whenever that changes. Without a settings portal, the palette
/// that Qt came with tells light from dark.
void followDesktop();
inline bool isDark() {
    return appearance().isDark;
}

/// `over` with its opacity on `ground`.
QColor blended(const QColor &over, const QColor &ground);
/// How well one reads on the other, from 1 to 21.
double contrast(const QColor &first, const QColor &second);

} // namespace Theme
