#include "Tests/Scenes/Scene.h"

#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"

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
    auto alert = Alert::alertControllerWithTitle("The copy can't be made",
        QStringLiteral("These parts can't be read: ") + QStringLiteral("2026-11-14 08:32.m4a, ").repeated(60),
        Alert::Style::Alert);
    for (int i = 1; i < 9; ++i)
        alert->addActionWithTitle(QStringLiteral("Leave out part %1").arg(i));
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
    alert->presentFromViewController(ground, ground->view(), QRect(300, 100, 40, 40));
});

} // namespace
