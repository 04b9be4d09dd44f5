// Labels: threads
#include "InHouseLibrary/Interface/Settings/KTUILogsViewController.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "InHouseLibrary/Interface/Settings/KTUILogViewController.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Optional/MailComposer.h"
#include "Platform/Settings/Defaults.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/QtPrinters.h"

#include <QPlainTextEdit>
#include <QScrollBar>
#include <QTextBlock>

#include <gmock/gmock.h>

#include <limits>

namespace {

using testing::Contains;
using testing::ElementsAre;

// Names the logger and is also the file name that the mailed attachments are searched for.
const QString logger = u"TestLog"_s;

// Gives a test a logger that writes to a file and a screen to show it. Loggers are found by their
// identifier and shared, so what is changed on one here also reaches the code under test.
class LogsTest : public InterfaceTest {
protected:
    LogsTest() {
        registerLogScreens();
        log->setLevel(KTNSLogLevel::debug);
        log->setLoggingToFile(true);
        // Waits for the work that turning on the file has put on the logging queue, so that a test
        // finds the log ready.
        log->loggingQueue()->drain();
    }
    ~LogsTest() override {
        log->setLoggingToFile(false);
        // File logging is turned off and the queue emptied before the file is removed, so no
        // message still waiting can be written to it afterwards.
        log->loggingQueue()->drain();
        FileManager::defaultManager().removeItem(log->defaultURLForFileLog().path());
    }
    /// Lets time go until the text ends, or begins, so.
    bool shows(const std::function<bool(const QString &)> &isShown) {
        for (int i = 0; i < 200; ++i) {
            log->loggingQueue()->drain();
            settle(0.05);
            DispatchQueue::global()->drain();
            settle(0);
            if (isShown(screen->textView()->toPlainText()))
                return true;
        }
        return false;
    }
    bool endsWith(const QString &end) {
        // The line break belongs to the match, so a last line counts only when it is complete.
        return shows([&](const QString &text) { return text.endsWith(end + u'\n'); });
    }

    const std::shared_ptr<KTNSLogger> log = KTNSLogger::loggerForIdentifier(logger);
    const std::shared_ptr<KTUILogViewController> screen = make<KTUILogViewController>();
};

TEST_F(LogsTest, ALongLogShowsItsEndAndTheRestOnScrolling) {
    // 3 MB, which are more than two stretches.
    const QString path = log->defaultURLForFileLog().path();
    QByteArray text;
    // A line has 52 bytes, 5 + 6 + 4 + 36 + 1, which makes 3,120,000 in all. The ä takes two bytes
    // in UTF-8, so a stretch of the file may begin in the middle of a character as well as in the
    // middle of a line.
    for (int line = 0; line < 60000; ++line)
        text +=
            "line " + QByteArray::number(line).rightJustified(6, '0') + " ä " + QByteArray(36, '-') + '\n';
    ASSERT_TRUE(FileManager::defaultManager().writeFile(text, path));
    // Comes after the file has been replaced, so that the logger goes on with the new one and
    // "last" ends up behind the 60000 lines.
    log->reset();
    log->info("last");

    screen->setLogIdentifier(logger);
    window->setRootViewController(screen);
    ASSERT_TRUE(endsWith(u"last"_s));
    auto *view = screen->textView();
    auto *bar = view->verticalScrollBar();
    EXPECT_EQ(bar->value(), bar->maximum());
    // At most about a third of the file has been loaded. The text begins with a whole line,
    // wherever the stretch was cut.
    EXPECT_LT(view->toPlainText().size(), 1 << 20);
    EXPECT_TRUE(view->toPlainText().startsWith(u"line "));

    // What is read stays under the eye.
    bar->setValue(3);
    // Remembers the line at the upper edge. Text is then put in above it, and the same line must
    // still be there, which takes a new scroll position.
    const QString first = view->cursorForPosition({0, 0}).block().text();
    ASSERT_TRUE(
        shows([before = view->toPlainText().size()](const QString &text) { return text.size() > before; }));
    EXPECT_EQ(view->cursorForPosition({0, 0}).block().text(), first);
    // Each pass fetches one more stretch until the first line is reached. The limit of 20 ends the
    // loop if nothing more arrives, and the check of the lines below then fails.
    for (int i = 0; i < 20 && !view->toPlainText().startsWith(u"line 000000"); ++i) {
        bar->setValue(0);
        shows([before = view->toPlainText().size()](const QString &text) { return text.size() > before; });
    }
    const QStringList lines = view->toPlainText().split(u'\n');
    // Line n of the text has to carry number n, so a line lost, doubled or torn where two
    // stretches meet is found. The first wrong one ends the test instead of thousands being
    // reported.
    for (int line = 0; line < 60000; ++line)
        ASSERT_TRUE(lines[line].startsWith(u"line %1 ä"_s.arg(line, 6, 10, QLatin1Char('0')))) << line;
}

TEST_F(LogsTest, ALogIsFollowedWhileItsOnScreen) {
    log->info("before");
    screen->setLogIdentifier(logger);
    window->setRootViewController(screen);
    ASSERT_TRUE(endsWith(u"before"_s));
    int redraws = 0;
    QObject::connect(
        screen->textView(), &QPlainTextEdit::textChanged, screen->textView(), [&] { ++redraws; });
    for (int message = 1; message <= 500; ++message)
        log->info("message %d", message);
    ASSERT_TRUE(endsWith(u"message 500"_s));
    // Five hundred messages may change the text at most three times, so they have to be gathered
    // and not added one by one.
    EXPECT_LE(redraws, 3);
    // With the line break, 170 to 179 don't count as 17. A single match shows that nothing was
    // read twice.
    EXPECT_EQ(screen->textView()->toPlainText().count(u"message 17\n"), 1);

    // Deleted, and begun anew.
    FileManager::defaultManager().removeItem(log->defaultURLForFileLog().path());
    // Makes the logger begin a new file, whose first line the screen must show in place of the old
    // messages.
    log->reset();
    ASSERT_TRUE(shows([](const QString &text) { return text.startsWith(u"Log created"); }));
    EXPECT_FALSE(screen->textView()->toPlainText().contains(u"message"));

    // Only takes the screen out of the window. The fixture still holds it, so it must stop
    // following because it is no longer shown and not because it is destroyed.
    window->setRootViewController(make<ViewController>());
    settle();
    EXPECT_FALSE(screen->isFollowingLog());
    log->loggingQueue()->drain();
    EXPECT_EQ(log->allDestinations().size(), 1);
}

TEST_F(LogsTest, ChoicesTakeEffect) {
    Defaults &store = Defaults::standard();
    const auto other = KTNSLogger::loggerForIdentifier(u"Other"_s);
    other->setLevel(4);
    // No choice is stored yet, so both loggers keep the level and file setting they have.
    KTUILogsViewController::updateLoggingForIdentifiers({logger, u"Other"_s});
    EXPECT_EQ(other->level(), 4);
    EXPECT_TRUE(log->loggingToFile());

    store.set(u"KTLoggingLevel"_s, qint64(3));
    store.set(u"KTLogOther"_s, true);
    // Now a level is stored, and the choices apply to both. Other has its own key, made of "KTLog"
    // and the identifier, and gets level 3 and a file. The test logger has none, so it drops to
    // level 1 and stops writing to its file.
    KTUILogsViewController::updateLoggingForIdentifiers({logger, u"Other"_s});
    EXPECT_EQ(other->level(), 3);
    EXPECT_TRUE(other->loggingToFile());
    EXPECT_EQ(log->level(), 1);
    EXPECT_FALSE(log->loggingToFile());
    // The defaults and the loggers are shared, so these choices would otherwise reach later tests.
    store.remove(u"KTLoggingLevel"_s);
    store.remove(u"KTLogOther"_s);
    other->setLoggingToFile(false);
}

class Mail : public Object, public MailComposer {
public:
    void composeMail(const MailDraft &mail, Completion completion) override {
        for (const QString &path : mail.attachedPaths)
            attached << path.section(u'/', -1);
        completion({});
    }
    // Static because the registry makes the composer when it is needed, and the test has no
    // pointer to that object.
    inline static QStringList attached;
};

TEST_F(LogsTest, FilesCanBeReadMailedAndDeleted) {
    const QVariantMap entry{{u"Identifiers"_s, QVariantList{logger, u"Empty"_s}}};
    // Makes a new controller for each call, since the rows depend on whether a mail composer is
    // registered at that moment.
    const auto rowsOf = [&] {
        const auto logs = make<KTUILogsViewController>();
        logs->editSetting(entry, nullptr);
        QStringList rows;
        for (const auto &section : logs->cellManager()->cellsDescription())
            for (const QVariantMap &row : section.rows)
                rows << row.value(u"Title"_s).toString();
        return rows;
    };
    EXPECT_THAT(
        rowsOf(), ElementsAre(logger, u"Empty"_s, u"Level of detail"_s, u"View logs"_s, u"Delete logs"_s));
    ClassRegistry::shared().add(u"MailComposer"_s, [] { return make<Mail>(); });
    EXPECT_EQ(rowsOf().last(), u"Send logs"_s);

    const auto logs = make<KTUILogsViewController>();
    logs->editSetting(entry, nullptr);
    const auto navigation = make<NavigationController>(logs);
    window->setRootViewController(navigation);
    settle();
    const auto helper = std::dynamic_pointer_cast<KTUISettingsHelper>(logs->cellManager()->helper());
    // Calls the action by its name, without a tap on the row. The files are gathered on the global
    // queue, so that is emptied before the event loop finishes the mail.
    helper->callMethod(u"sendLogs:"_s);
    DispatchQueue::global()->drain();
    settle(0);
    EXPECT_THAT(Mail::attached, Contains(logger));

    // The level that the row has shown is stored with the rest.
    EXPECT_EQ(logs->defaults()->value(u"KTLoggingLevel"_s), std::numeric_limits<qint64>::max());

    helper->callMethod(u"deleteLogs:"_s);
    DispatchQueue::global()->drain();
    // The global queue comes first, because the deletion there leads to the logger beginning its
    // new file on its own queue.
    log->loggingQueue()->drain();
    EXPECT_TRUE(FileManager::defaultManager()
                    .contentsOfFile(log->defaultURLForFileLog().path())
                    .startsWith("Log created"));
    ClassRegistry::shared().remove(u"MailComposer"_s);
}

} // namespace
