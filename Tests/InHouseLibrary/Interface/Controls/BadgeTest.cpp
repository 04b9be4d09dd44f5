/*
 * Checks three small things: where a badge sits and how long it lives, how colours are read from
 * hexadecimal digits, and how a keyboard key is sized and pressed. The badge is compared in the
 * coordinates of its view's parent, so it has to follow when the view moves. Key presses go to the
 * key's content view, and the popup and the typed letters are read back.
 */
#include "InHouseLibrary/Interface/Controls/ColorExtensions.h"
#include "InHouseLibrary/Interface/Controls/KTUIKeyboardKeyButton.h"
#include "InHouseLibrary/Interface/Controls/KTUIViewWithBadge.h"

#include "Tests/Support/InterfaceTest.h"

namespace {

class BadgeTest : public InterfaceTest {};

TEST_F(BadgeTest, BadgesSitOnTheirCorner) {
    auto *view = new KTUIViewWithBadge(new QWidget);
    view->setGeometry(100, 100, 60, 40);
    show(view);
    view->setBadgeText("1");
    // Its height comes from the font, and may be odd.
    const auto isCentredOn = [&](const QPoint &point) {
        return (view->badgeView()->geometry().center() - point).manhattanLength() <= 1;
    };
    // Without an alignment the badge is centred: columns 100 to 159 have their middle at 129, rows
    // 100 to 139 at 119.
    EXPECT_TRUE(isCentredOn({129, 119}));
    EXPECT_GE(view->badgeView()->width(), 24);
    view->setBadgeAlignment(Qt::AlignRight | Qt::AlignTop);
    EXPECT_TRUE(isCentredOn({159, 99}));
    view->move(200, 100);
    EXPECT_TRUE(isCentredOn({259, 99}));

    auto *own = new QWidget;
    own->resize(10, 10);
    view->setBadgeView(own);
    EXPECT_TRUE(view->hasCustomBadgeView());
    // A custom view and a text exclude each other, and whichever is set last wins.
    EXPECT_EQ(view->badgeText(), QString());
    view->setBadgeText("12");
    EXPECT_FALSE(view->hasCustomBadgeView());
    // A QPointer turns null when its object is destroyed, which shows that the badge goes with its
    // view.
    const QPointer badge(view->badgeView());
    delete view;
    EXPECT_FALSE(badge);
}

TEST_F(BadgeTest, ColoursComeFromTheirDigits) {
    // Three digits are doubled, so f80 is ff, 88, 00. Four digits or none give an invalid colour,
    // while an unreadable pair such as zz counts as 0.
    const std::pair<const char *, QColor> cases[] = {{"#fff", Qt::white}, {"ffffff", Qt::white},
        {"f80", QColor(255, 136, 0)}, {"#1c8149", QColor(28, 129, 73)}, {"#ffff", QColor()}, {"", QColor()},
        {"zz8149", QColor(0, 129, 73)}};
    for (const auto &[text, color] : cases)
        EXPECT_EQ(KT_colorWithHexString(text), color) << text;
    EXPECT_TRUE(KT_isEqualToColor(QColor(1, 2, 3, 4), QColor(1, 2, 3)));
    EXPECT_FALSE(KT_isEqualToColor(QColor(1, 2, 3), QColor(1, 2, 4)));
    // An invalid colour has black's components, so validity must be compared too.
    EXPECT_FALSE(KT_isEqualToColor(QColor(), Qt::black));
}

TEST_F(BadgeTest, KeysSuitTheScreenAndShowTheirLetter) {
    const std::tuple<QSize, QSize, QSize> sizes[] = {{{390, 844}, {35, 43}, {6, 10}},
        {{844, 390}, {64, 33}, {5, 7}}, {{820, 1180}, {57, 56}, {12, 6}}, {{812, 375}, {60, 30}, {5, 7}}};
    for (const auto &[screen, key, separator] : sizes) {
        EXPECT_EQ(KTUIKeyboardKeyButton::keySizeForScreenSize(screen), key);
        EXPECT_EQ(KTUIKeyboardKeyButton::keySeparatorSizeForScreenSize(screen), separator);
    }
    for (const DeviceIdiom idiom : {DeviceIdiom::Phone, DeviceIdiom::Pad}) {
        auto *key = new KTUIKeyboardKeyButton(QRect(100, 200, 35, 43), "a", idiom);
        QStringList typed;
        key->setAction([&](KTUIKeyboardKeyButton *pressed) { typed << pressed->text(); });
        show(key);
        QTest::mousePress(key->contentView(), Qt::LeftButton);
        settle(0.1);
        // Only the phone shows the letter above the pressed key.
        EXPECT_EQ(key->isPopupHidden(), idiom == DeviceIdiom::Pad);
        QTest::mouseRelease(key->contentView(), Qt::LeftButton);
        settle();
        EXPECT_EQ(typed, (QStringList{"a"}));
        EXPECT_TRUE(key->isPopupHidden());
        // The action refers to typed, so the key goes before that list does.
        delete key;
    }
}

} // namespace
