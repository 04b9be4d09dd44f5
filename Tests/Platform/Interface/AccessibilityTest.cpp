#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Slider.h"
#include "Platform/Interface/Switch.h"
#include "Platform/Interface/TableViewController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Interface/Window.h"

#include "Platform/Kernel/MainLoop.h"

#include <QApplication>
#include <QDBusConnectionInterface>
#include <QProcess>

#include <fcntl.h>
#include <unistd.h>

namespace {

/// What another program reads on the accessibility bus: one line for each thing, indented by depth. Then it
/// presses "Record" and waits for what is announced.
const char reader[] = R"(
import sys, pyatspi
from gi.repository import GLib

def states(item):
    wanted = {pyatspi.STATE_CHECKED: "checked", pyatspi.STATE_SELECTED: "selected", pyatspi.STATE_FOCUSED: "focused"}
    names = [name for state, name in wanted.items() if item.getState().contains(state)]
    return "".join(" " + name for name in names + ["off"] * (not item.getState().contains(pyatspi.STATE_ENABLED)))

def value(item):
    try:
        return " %g" % item.queryValue().currentValue
    except NotImplementedError:
        return ""

record = None
def walk(item, depth):
    global record
    print("%s%s '%s'%s%s" % (" " * depth, item.getRoleName(), item.name, value(item), states(item)))
    if item.name == "Record":
        record = item
    for index in range(min(item.childCount, 12)):
        walk(item.getChildAtIndex(index), depth + 1)

application = next(a for a in pyatspi.Registry.getDesktop(0) if a and a.name == "Sonvera test")
walk(application, 0)

def focused(event):
    if event.detail1:
        print("at '%s'" % event.source.name)

def heard(event):
    if event.source.getRole() == pyatspi.ROLE_NOTIFICATION:
        print("announced '%s'" % event.source.name)
        pyatspi.Registry.stop()

def moved(event):
    print("caret '%s'" % event.source.name)

def typed(event):
    print("typed %s" % ascii(event.any_data))

pyatspi.Registry.registerEventListener(moved, "object:text-caret-moved")
pyatspi.Registry.registerEventListener(typed, "object:text-changed:insert")
pyatspi.Registry.registerEventListener(focused, "object:state-changed:focused")
pyatspi.Registry.registerEventListener(heard, "object:state-changed:showing")
GLib.idle_add(lambda: record.queryAction().doAction(0) and False)
GLib.timeout_add_seconds(20, pyatspi.Registry.stop)
pyatspi.Registry.start()
)";

class Memos : public TableViewController {
public:
    void viewDidLoad() override {
        setTitle("Memos");
        navigationItem()->setRightItems({BarButtonItem::withIcon("mic-fill", "Record", [this] {
            tableView()->setFocus(Qt::TabFocusReason);
            MainLoop::shared().post([this] {
                auto *password = new TextField(tableView());
                password->setEchoMode(QLineEdit::Password);
                password->setAccessibleName("Password");
                password->show();
                // Nobody is there yet.
                password->insert("c");
                password->setFocus(Qt::TabFocusReason);
                password->insert("ab");
                Accessibility::announce("Recording has started");
            });
        })});
    }
    int numberOfRows(TableView *, int) override { return 1000; }
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override {
        // It has no name but its field's, and looks as if it were off.
        if (path.row == 4) {
            auto *cell = table->dequeue("Place");
            auto *field = new TextField;
            field->setAccessibleName("Place");
            cell->setAccessoryView(field);
            cell->setTextColor(Theme::Color::TertiaryLabel);
            return cell;
        }
        auto *cell = table->dequeue(QString::number(std::min(path.row, 2)));
        cell->setText(u"Memo %1"_s.arg(path.row));
        cell->setMarked(path.row == 5);
        cell->setAccessory(
            path.row == 3 ? TableViewCell::Accessory::Checkmark : TableViewCell::Accessory::None);
        if (path.row == 0 && !cell->accessoryView()) {
            auto *slider = new Slider;
            slider->setAccessibleName("Volume");
            slider->setValue(0.25);
            cell->setAccessoryView(slider);
        } else if (path.row == 1 && !cell->accessoryView()) {
            auto *star = new Switch;
            star->setAccessibleName("Star");
            star->setOn(true);
            cell->setAccessoryView(star);
        }
        return cell;
    }
};

TEST(Accessibility, AnotherProgramReadsAndPressesEverything) {
    QProcess display, bus;
    display.setStandardOutputFile(QProcess::nullDevice());
    int numbers[2];
    ASSERT_EQ(pipe2(numbers, 0), 0);
    display.start("Xvfb",
        {"-displayfd", QString::number(numbers[1]), "-screen", "0", "1280x900x24", "-nolisten", "tcp"});
    char number[16] = {};
    ASSERT_TRUE(display.waitForStarted(-1));
    close(numbers[1]);
    ASSERT_GT(read(numbers[0], number, sizeof number - 1), 0) << "Xvfb doesn't start";
    close(numbers[0]);
    qputenv("DISPLAY", ":" + QByteArray(number).trimmed());
    qputenv("QT_QPA_PLATFORM", "xcb");
    qputenv("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1");
    bus.start("dbus-daemon", {"--session", "--nofork", "--print-address"});
    ASSERT_TRUE(bus.waitForReadyRead(-1)) << "dbus-daemon is missing";
    qputenv("DBUS_SESSION_BUS_ADDRESS", bus.readLine().trimmed());

    int argc = 1;
    char name[] = "test", *argv[] = {name, nullptr};
    QApplication application(argc, argv);
    QApplication::setApplicationName("Sonvera test");
    {
        Window window;
        window.resize(390, 844);
        auto memos = make<Memos>();
        window.setRootViewController(make<NavigationController>(memos));
        window.show();
        window.activateWindow();
        memos->tableView()->selectRow({0, 2});
        auto &loop = MainLoop::shared();
        QDBusConnection::sessionBus().interface()->startService("org.a11y.Bus");
        ASSERT_TRUE(loop.runUntil([&] { return window.isActiveWindow() && QAccessible::isActive(); }, 60));

        QProcess python;
        python.start("/usr/bin/python3", {"-c", QString::fromUtf8(reader)});
        EXPECT_TRUE(loop.runUntil([&] { return python.state() == QProcess::NotRunning; }, 60));
        const QString read = python.readAllStandardOutput();
        SCOPED_TRACE(python.readAllStandardError().toStdString());
        SCOPED_TRACE(read.toStdString());
        for (const char *line :
            {"tool bar 'Memos'", "push button 'Record'", "list item 'Memo 0'", "slider 'Volume' 0.25",
                "check box 'Star' checked", "list item 'Memo 2' selected", "list item 'Memo 3' checked",
                "list item 'Memo 5' selected", "list item 'Place' off", "list item 'Memo 11'", "at 'Memo 0'",
                "announced 'Recording has started'", "typed '\\u2022\\u2022'"})
            EXPECT_TRUE(read.contains(QString::fromLatin1(line))) << line;
        // A reader that hears of the caret first names no field.
        EXPECT_LT(read.indexOf(u"at 'Password'"), read.indexOf(u"caret 'Password'"));
        EXPECT_FALSE(read.contains(u"typed '\\u2022'\n"));
    }
    display.terminate();
    bus.terminate();
    display.waitForFinished();
    bus.waitForFinished();
}

} // namespace
