/*
 * Registers pictures of alerts, date pickers, a stacked layout and drawn images. Alerts get their
 * texts and buttons first and are presented last, over an empty screen; a picker in a sheet gets
 * its anchor before it is presented. The last two scenes put a plain widget on a card instead, at
 * phone size only. Widgets and pixmaps are made inside the functions, never as static objects,
 * because Qt needs the application first, and main() makes that after the static objects.
 */
#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Controllers/KTUIDatePickerController.h"
#include "InHouseLibrary/Interface/Controls/ViewExtensions.h"
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "InHouseLibrary/Interface/Lists/KTUITableViewWithDatePickerViewController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"

#include <QBoxLayout>
#include <QLabel>

namespace {

using Alert = KTUIAlertControllerManager;

std::shared_ptr<ViewController> showGround(Stage &stage) {
    auto screen = make<ViewController>();
    stage.show(screen);
    return screen;
}

const Scene confirmation("alert-confirmation", [](Stage &stage) {
    auto alert = Alert::alertControllerWithTitle("Delete this memo?",
        "“Interview with Marta Olsen” stays in the trash for 30 days.", Alert::Style::Alert);
    alert->addCancelActionWithTitle();
    alert->addActionWithTitle("Delete", AlertAction::Style::Destructive);
    alert->presentFromViewController(showGround(stage));
});

const Scene longAlert("alert-long", [](Stage &stage) {
    // Only the file name is repeated, as the call binds tighter than the plus: 60 times 22
    // characters, 1320 in all, more than an alert has room for.
    auto alert = Alert::alertControllerWithTitle("The copy can't be made",
        u"These parts can't be read: "_s + u"2026-11-14 08:32.m4a, "_s.repeated(60), Alert::Style::Alert);
    // Eight actions, numbered 1 to 8; with Cancel there are nine buttons.
    for (int i = 1; i < 9; ++i)
        alert->addActionWithTitle(u"Leave out part %1"_s.arg(i));
    alert->addCancelActionWithTitle();
    alert->presentFromViewController(showGround(stage));
});

const Scene pictureAlert("alert-picture", [](Stage &stage) {
    QImage picture(500, 200, QImage::Format_RGB32);
    picture.fill(QColor(0x2a62c6));
    auto alert = Alert::infoAlertControllerWithTitle("New in this version", "Bookmarks can have pictures.");
    alert->setImage(picture);
    alert->presentFromViewController(showGround(stage));
});

const Scene titledAlert("alert-title-view", [](Stage &stage) {
    auto *label = new QLabel("A head of its own");
    label->setAlignment(Qt::AlignCenter);
    auto alert = Alert::alertControllerWithTitleView(label, Alert::Style::ActionSheet);
    alert->addActionWithTitle("Copy");
    alert->addActionWithTitle("Replace", AlertAction::Style::Destructive);
    alert->addCancelActionWithTitle();
    const auto ground = showGround(stage);
    // The sheet points at this square in the ground's view. Its right edge is at 340, within the
    // 390 of a phone window.
    alert->presentFromViewController(ground, ground->view(), QRect(300, 100, 40, 40));
});

/// Dates in rows, one with its picker open.
class Dates : public KTUITableViewWithDatePickerViewController {
public:
    Dates()
        : KTUITableViewWithDatePickerViewController(TableView::Style::Grouped) {}
    // Must agree with the names in cellForRow(), which are read by row without a check.
    int numberOfRows(TableView *, int) override { return 3; }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        static const char *const names[] = {"Date", "Reminder", "Repeat"};
        // Cells are used again for other rows, so the text is set each time.
        auto *cell = table->dequeue("Row");
        cell->setText(QString::fromLatin1(names[path.row]));
        return cell;
    }
};

const Scene dates("date-picker-table", [](Stage &stage) {
    auto screen = make<Dates>();
    screen->setTitle("Reminder");
    stage.show(make<NavigationController>(screen));
    // Section 0, row 1 is “Reminder”. The table is put on the stage first, so the picker opens in
    // a list that is already shown.
    screen->presentDatePickerForEditingDateAtIndexPath({0, 1});
});

const Scene datePicker("date-picker-sheet", [](Stage &stage) {
    auto picker = make<KTUIDatePickerController>();
    const auto ground = showGround(stage);
    // The anchor has to be known when the picker is presented, so it is set before.
    picker->presentation()->setAnchor(ground->view(), {600, 100, 40, 40});
    ground->present(picker);
});

const Scene countDown("date-picker-count-down", [](Stage &stage) {
    auto picker = make<KTUIDatePickerController>();
    // 3725 seconds are 1 hour, 2 minutes and 5 seconds: 3600 + 120 + 5.
    picker->datePicker()->setCountDownDuration(3725);
    const auto ground = showGround(stage);
    picker->presentation()->setAnchor(ground->view(), {600, 100, 40, 40});
    ground->present(picker);
});

const Scene stacked(
    "layout-stacked",
    [](Stage &stage) {
        auto *all = new QWidget;
        // The buttons are placed from the lower edge, so the widget needs a height that doesn't
        // come from its contents.
        all->setFixedHeight(500);
        auto *title = new QLabel("What is new"), *text = new QLabel("Bookmarks can have pictures. ");
        title->setFont(Theme::font(Theme::TextStyle::MessageTitle));
        // The space at the end of the text keeps the eight copies apart.
        text->setText(text->text().repeated(8));
        text->setWordWrap(true);
        // The inner call runs first and puts the title at the top; what it returns is the view
        // that the text is placed under.
        KT_addSubviewTopAnchor(all, text, KT_addSubviewTopAnchor(all, title));
        // Behind this bar the text shines through, more so at its upper edge.
        auto *bar = new QWidget(all);
        // 358 is the width of the phone window, 390, less the margins of 16 on both sides that
        // Stage::show() leaves.
        bar->setGeometry(0, 70, 358, 60);
        KT_addTranslucentBackgroundWithFadeInFromTop(bar, true);
        // Built from the bottom up: “Continue” is placed at the lower edge, and “Not now” is then
        // given it as its neighbour.
        auto *go = KT_addSubviewBottomAnchor(all, new Button("Continue", Button::Look::Prominent));
        KT_addSubviewBottomAnchor(all, new Button("Not now"), go);
        stage.show(all);
        // Siblings added later lie above earlier ones, so the bar is brought to the front when all
        // are there.
        bar->raise();
    },
    Scene::Phone);

const Scene labelledPicture(
    "picture-label",
    [](Stage &stage) {
        QImage picture(640, 360, QImage::Format_RGB32);
        picture.fill(QColor(0x6c8fae));
        // At two pixels a point the picture takes 320 by 180, which fits into the 358 of the card.
        picture.setDevicePixelRatio(2);
        auto *all = new QWidget;
        auto *column = new QVBoxLayout(all);
        // Appends to the column, so the pictures stand from top to bottom in the order of the
        // calls.
        const auto add = [&](const QImage &image) {
            auto *label = new QLabel;
            label->setPixmap(QPixmap::fromImage(image));
            column->addWidget(label);
        };
        using Utilities = KTUIImageUtilities;
        // Cyrillic, Chinese and a symbol in one line, so that a single Latin font isn't enough to
        // draw it.
        add(Utilities::imageWithText(picture, u"14:56: Доска, 白板 ☔"_s, Qt::white));
        // Works from the inside out: scaled, clipped, then glossed, with 12 given to both of the
        // last steps so that they match. 100 by 56 nearly keeps the 16:9 of the picture, whose
        // exact height would be 56.25.
        add(Utilities::imageAddingGlossOnImage(
            Utilities::imageClippingImage(Utilities::resizedImage(picture, {100, 56}), 12.0), 12));
        add(Utilities::shadowImageWithSize({120, 60}, 10));
        // Asked while the scene is played, when draw() has already set the light or dark look.
        add(Utilities::keyboardKeyImageWithSize({44, 44}).image(Theme::isDark()));
        add(Utilities::QRCodeImageForData("http://192.168.0.2:8080", 6));
        stage.show(all);
    },
    Scene::Phone);

} // namespace
