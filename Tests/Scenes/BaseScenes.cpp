#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/SegmentedControl.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TableViewController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/TextView.h"

#include <QBoxLayout>

namespace {

/// The memo list as it will be: enough rows to scroll, a slider in some.
class MemoList : public TableViewController {
public:
    int count = 10000;

    void viewDidLoad() override {
        setTitle(u"Memos"_s);
        tableView()->setRowHeight(64, 35);
        tableView()->setAllowsMultipleSelectionDuringEditing(true);
        navigationItem()->setLeftItems({BarButtonItem::withIcon("gear", "Settings", [] {}),
            BarButtonItem::withIcon("info-circle", "Information", [] {})});
        add = BarButtonItem::withIcon("plus-lg", "Add", [] {});
        navigationItem()->setRightItems({editButtonItem(), add});
    }
    int numberOfRows(TableView *, int) override { return count; }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        if (path.row % 7 == 5) {
            auto *cell = table->dequeue("Slider");
            if (!cell->accessoryView()) {
                auto *slider = new Slider;
                slider->setMinimumSize(160, 44);
                slider->setAccessibleName(u"Volume"_s);
                cell->setAccessoryView(slider);
            }
            static_cast<Slider *>(cell->accessoryView())->setValue(0.1 * (path.row % 11));
            cell->setText(u"Volume"_s);
            return cell;
        }
        static const char *const titles[] = {"2026-11-14 08:32", "Planning, week 47",
            "Interview with Marta Olsen", "Choir rehearsal, alto part"};
        auto *cell = table->dequeue("Memo");
        cell->setText(QString::fromLatin1(titles[path.row % 4]));
        cell->setDetailText(u"12 Nov 2026 · 48:12 · interview, thesis"_s);
        cell->setMarked(path.row == 2 && !isEditing());
        return cell;
    }
    std::shared_ptr<BarButtonItem> add;
};

/// A form of cards.
class Form : public TableViewController {
public:
    Form()
        : TableViewController(TableView::Style::Grouped) {}
    void viewDidLoad() override {
        setTitle(u"Settings"_s);
        navigationItem()->setRightItems({make<BarButtonItem>(
            u"Done"_s, [] {}, BarButtonItem::Style::Done)});
    }
    int numberOfSections(TableView *) override { return 2; }
    int numberOfRows(TableView *, int section) override { return section == 0 ? 4 : 7; }
    QString titleForHeader(TableView *, int section) override { return section == 0 ? "Memos" : QString(); }
    QString titleForFooter(TableView *, int section) override {
        return section == 0 ? "In titles, $y, $M, $d, $H and $m stand for year, month, day, hour and minute."
                            : QString();
    }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        const bool hasSwitch = path.section == 0 && path.row > 1;
        auto *cell = table->dequeue(hasSwitch ? "Switch" : "Plain");
        cell->setTextStyle(Theme::TextStyle::Name);
        cell->setTextColor(Theme::Color::SecondaryLabel);
        static const char *const names[] = {"Sort by", "Title of new memos", "Delete without asking",
            "Keep deleted memos 30 days", "Transcripts", "Sending", "Wi-Fi access"};
        cell->setText(QString::fromLatin1(names[path.row]));
        if (!hasSwitch) {
            cell->setAccessory(TableViewCell::Accessory::Disclosure);
            return cell;
        }
        if (!cell->accessoryView())
            cell->setAccessoryView(new Switch);
        static_cast<Switch *>(cell->accessoryView())->setOn(path.row == 3);
        return cell;
    }
};

std::shared_ptr<MemoList> showList(Stage &stage) {
    auto list = make<MemoList>();
    stage.show(make<NavigationController>(list));
    stage.wait();
    return list;
}

const Scene list("base-list", [](Stage &stage) { showList(stage); });

const Scene selecting("base-list-selecting", [](Stage &stage) {
    auto list = showList(stage);
    list->setEditing(true);
    list->navigationItem()->setLeftItems(
        {make<BarButtonItem>("All", [] {}), make<BarButtonItem>("None", [] {})});
    list->navigationItem()->setRightItems({list->editButtonItem()});
    list->navigationItem()->setToolbarItems({BarButtonItem::withIcon("send", "Send", [] {}),
        BarButtonItem::withIcon("arrow-left-right", "Convert", [] {}),
        BarButtonItem::withIcon("intersect", "Merge", [] {}),
        BarButtonItem::withIcon("trash", "Delete", [] {})});
    for (int row : {1, 4})
        list->tableView()->selectRow({0, row});
    list->setTitle("2 selected");
});

const Scene sheet(
    "base-sheet", [](Stage &stage) { showList(stage)->present(make<NavigationController>(make<Form>())); });

const Scene popover("base-popover", [](Stage &stage) {
    auto list = showList(stage);
    auto shown = make<NavigationController>(make<Form>());
    shown->presentation()->setStyle(Presentation::Style::Popover);
    shown->presentation()->setAnchor(list->add);
    list->present(shown);
});

const Scene alert("base-alert", [](Stage &stage) {
    auto alert = make<AlertController>(
        "Delete this memo?", "“Interview with Marta Olsen” stays in the trash for 30 days.");
    alert->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel));
    alert->addAction(make<AlertAction>("Delete", AlertAction::Style::Destructive));
    showList(stage)->present(alert);
});

const Scene choice("base-choice", [](Stage &stage) {
    auto list = showList(stage);
    auto choice = make<AlertController>(QString(), QString(), AlertController::Style::ActionSheet);
    for (const char *title : {"Files…", "Music…"})
        choice->addAction(make<AlertAction>(QString::fromUtf8(title)));
    choice->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel));
    choice->presentation()->setAnchor(list->add);
    list->present(choice);
});

const Scene question("base-question", [](Stage &stage) {
    auto alert = make<AlertController>("Where should the recording go?", QString());
    alert->addAction(make<AlertAction>("Cancel", AlertAction::Style::Cancel));
    for (const char *title : {"Insert at 18:26", "Overwrite from 18:26", "Append at the end"})
        alert->addAction(make<AlertAction>(QString::fromLatin1(title)));
    showList(stage)->present(alert);
});

const Scene controls(
    "base-controls",
    [](Stage &stage) {
        auto *all = new QWidget;
        auto *column = new QVBoxLayout(all);
        const auto addRow = [&](std::initializer_list<QWidget *> widgets) {
            auto *row = new QHBoxLayout;
            for (auto *widget : widgets)
                row->addWidget(widget);
            row->addStretch();
            column->addLayout(row);
        };
        auto *disabled = new Button("Disabled");
        disabled->setEnabled(false);
        addRow({new Button("Quiet"), new Button("Done", Button::Look::Prominent),
            new Button("Delete", Button::Look::Red), disabled});
        auto *pressed = Button::withIcon("gear", "Settings");
        pressed->setHighlighted(true);
        auto *selected = Button::withIcon("star-fill", "Star");
        selected->setSelected(true);
        auto *focused = new Button("Focus");
        addRow({Button::withIcon("play-fill", "Play"), pressed, selected,
            Button::withIcon("rhombus.fill", "Mark"),
            Button::withIcon("arrow.left.and.line.vertical.and.arrow.right", "Split"), focused});
        auto *on = new Switch, *off = new Switch, *offDisabled = new Switch, *onDisabled = new Switch;
        on->setOn(true);
        onDisabled->setOn(true);
        offDisabled->setEnabled(false);
        onDisabled->setEnabled(false);
        auto *activity = new ActivityIndicator, *progress = new ActivityIndicator;
        activity->startAnimating();
        progress->startAnimating();
        progress->setProgress(0.6);
        addRow({on, off, onDisabled, offDisabled, activity, progress});
        for (double value : {0.0, 0.35, 1.0}) {
            auto *slider = new Slider;
            slider->setValue(value);
            slider->setEnabled(value < 1);
            column->addWidget(slider);
        }
        column->addWidget(new SegmentedControl({"At once", "By sound", "By timer"}));
        auto *field = new TextField;
        field->setGround(true);
        field->setPlaceholderText("Search");
        field->setLeftView(Button::withIcon("search", "Search"));
        field->setRightView(Button::withIcon("funnel", "Filter"));
        column->addWidget(field);
        auto *text = new TextView;
        text->setPlainText("Whiteboard sketch\nThe red line is the flood. Ask her for the original.");
        text->setFixedHeight(80);
        column->addWidget(text);
        stage.show(all);
        focused->setFocus(Qt::TabFocusReason);
    },
    Scene::Phone);

} // namespace
