#include "Platform/Interface/Theme.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Interface/HighContrast.h"
#include "Platform/Interface/Icon.h"

#include <QGuiApplication>

namespace {

using Theme::Color;

TEST(Theme, AnyAccentCanBeRead) {
    for (bool isDark : {false, true}) {
        for (int hue = 0; hue < 360; hue += 20) {
            for (int value : {40, 160, 255}) {
                Theme::setAppearance({isDark, QColor::fromHsv(hue, 220, value)});
                SCOPED_TRACE(Theme::appearance().accent.name().toStdString());
                const QColor accent = Theme::color(Color::Accent);
                EXPECT_GE(Theme::contrast(accent, Theme::color(Color::Tint)), 4.5);
                EXPECT_GE(Theme::contrast(accent, Theme::color(Color::OnAccent)), 4.5);
            }
        }
    }
}

TEST(Theme, TakesNoEnlargedNotebookForAPhone) {
    for (const QSize &phone : {QSize(360, 720), {720, 360}, {432, 960}})
        EXPECT_EQ(idiomForScreen(phone), DeviceIdiom::Phone) << phone.width();
    // 1366 × 768 at 150 %, and 1920 × 1080 at 200 % and at the most that GNOME offers.
    for (const QSize &notebook : {QSize(911, 512), {960, 540}, {832, 468}})
        EXPECT_EQ(idiomForScreen(notebook), DeviceIdiom::Pad) << notebook.width();
}

TEST(Theme, HighContrastMakesAllTextsStandOut) {
    for (bool isDark : {false, true}) {
        SCOPED_TRACE(isDark);
        Theme::setHighContrast(true);
        Theme::setAppearance({.isDark = isDark});
        const QColor ground = Theme::color(Color::Background);
        for (auto text :
            {Color::Label, Color::SecondaryLabel, Color::Accent, Color::RedText, Color::Bookmark})
            EXPECT_GE(Theme::contrast(Theme::color(text), ground), 7) << int(text);
        EXPECT_GE(Theme::contrast(Theme::color(Color::TertiaryLabel), ground), 4.5);
        EXPECT_GE(Theme::contrast(Theme::color(Color::Separator), ground), 3);
    }
    Theme::setHighContrast(false);
    Theme::setAppearance({});
}

TEST(Theme, RedIsKeptForRecording) {
    Theme::setAppearance({false, Qt::red});
    EXPECT_EQ(Theme::color(Color::Accent), Theme::color(Color::Label));
    Theme::setAppearance({});
    EXPECT_EQ(Theme::color(Color::Accent), QColor(0x2a62c6));
}

TEST(Icon, EveryIconOfTheDesignExists) {
    int argc = 1;
    char name[] = "test", *argv[] = {name, nullptr};
    QGuiApplication application(argc, argv);
    for (const char *icon :
        {"gear", "info-circle", "plus-lg", "funnel", "mic-fill", "play-fill", "pause-fill", "skip-start-fill",
            "skip-end-fill", "arrow-counterclockwise", "arrow-clockwise", "bookmarks", "bookmark-plus-fill",
            "backward.fill", "forward.fill", "play.circle.fill", "pause.circle.fill", "minus", "plus",
            "arrow.left.and.line.vertical.and.arrow.right", "plus.square.on.square", "rhombus.fill",
            "chevron-left", "chevron-right", "chevron-up", "chevron-down", "lightbulb", "send",
            "arrow-left-right", "intersect", "trash", "share", "star-fill", "bell-fill", "send-check",
            "x-circle-fill", "check-lg", "info-circle-fill", "check-circle-fill", "x-octagon-fill",
            "dash-circle", "plus-circle-fill", "grip-vertical", "search"}) {
        SCOPED_TRACE(icon);
        const QImage picture = Icon::pixmap(QString::fromLatin1(icon), 16, Qt::red, 2).toImage();
        bool isDrawn = false;
        for (int y = 0; y < picture.height(); ++y) {
            for (int x = 0; x < picture.width(); ++x) {
                const QColor pixel = picture.pixelColor(x, y);
                isDrawn |= pixel.alpha() > 200 && pixel.red() > 200 && pixel.green() < 50;
            }
        }
        EXPECT_TRUE(isDrawn);
    }
}

} // namespace
