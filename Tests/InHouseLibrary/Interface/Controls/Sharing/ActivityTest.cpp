#include "InHouseLibrary/Interface/Controls/Sharing/KTUIActivity.h"
#include "Platform/Formats/RichTextFormat.h"
#include "Platform/Interface/Printing.h"
#include "Platform/Kernel/Url.h"

#include "Tests/Support/InterfaceTest.h"

#include <QClipboard>
#include <QFileDialog>
#include <QLabel>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QTemporaryDir>
#include <QtPdf/QPdfDocument>
#include <QtPrintSupport/QPrinter>

namespace {

class ActivityTest : public InterfaceTest {
protected:
    Url file(const QString &name, const QByteArray &contents = "text") {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.write(contents) == contents.size());
        return Url::fromFilePath(file.fileName());
    }
    static QVariant item(const Url &url) { return QVariant::fromValue(url); }
    QAction *action(QMenu &menu, const QString &title) {
        for (QAction *action : menu.actions()) {
            if (action->text() == title)
                return action;
        }
        return nullptr;
    }
    QTemporaryDir folder;
};

TEST_F(ActivityTest, ActivitiesAcceptWhatTheyCanDealWith) {
    const auto remove = KTUIActivity::activityForDeleting({});
    EXPECT_EQ(remove->activityTitle(), "Delete");
    const auto print = make<KTUIPrintActivity>();
    QLabel label;
    const QVariant view = QVariant::fromValue(QPointer<QWidget>(&label));
    const auto files = [](const QStringList &names) {
        QVariantList items;
        for (const QString &name : names)
            items.append(item(Url::fromFilePath("/" + name)));
        return items;
    };
    const std::tuple<QVariantList, bool, bool> cases[] = {
        {{}, true, false},
        {files({"a.TXT"}), true, true},
        {files({"a.txt", "b.txt"}), true, false},
        {files({"a.pdf", "b.JPG", "c.png"}), true, true},
        {files({"a.pdf", "b.txt"}), true, false},
        {files({"a.m4a"}), true, false},
        {{view}, false, true},
        {{view, view}, false, false},
        {{"text"}, false, false},
    };
    for (const auto &[items, canDelete, canPrint] : cases) {
        EXPECT_EQ(remove->canPerformWithActivityItems(items), canDelete);
        EXPECT_EQ(print->canPerformWithActivityItems(items), canPrint);
    }
    EXPECT_EQ(KTUIPrintActivity::jobName(files({"a.pdf", "b c.pdf"})), "a.pdf, b c.pdf");
}

TEST_F(ActivityTest, AHandlerCanWaitUntilTheScreenHasGone) {
    auto root = make<ViewController>(), sheet = make<ViewController>();
    window->setRootViewController(root);
    QStringList told;
    const auto activity = KTUIActivity::activityForEditing([&](const auto &, const QVariantList &items) {
        told << QString("run with %1, sheet %2").arg(items.size()).arg(bool(root->presentedViewController()));
    });
    activity->setRelatedView(root->view());
    activity->prepareWithActivityItems({1, 2});
    root->present(sheet);
    settle();
    for (bool finishesBefore : {false, true}) {
        activity->setFinishActivityBeforeCallingHandler(finishesBefore);
        activity->setFinishHandler([&](bool completed) { told << QString("finished %1").arg(completed); });
        activity->performActivity();
        settle();
    }
    EXPECT_EQ(told, (QStringList{"run with 2, sheet 1", "run with 2, sheet 0", "finished 1"}));
}

TEST_F(ActivityTest, TheSharingMenuCopiesAndSaves) {
    auto root = make<ViewController>();
    window->setRootViewController(root);
    const Url memo = file("memo.m4a", "sound");
    QMenu menu;
    KTUISharingMenu::fill(
        menu, {item(memo)}, {KTUIActivity::activityForDetails({}), make<KTUIPrintActivity>()}, root->view());
    EXPECT_TRUE(action(menu, "Details"));
    EXPECT_FALSE(action(menu, "Print"));

    action(menu, "Copy")->trigger();
    EXPECT_EQ(QApplication::clipboard()->mimeData()->urls().value(0).toLocalFile(), memo.path());

    // Text is to be pasted as such.
    QMenu ofText;
    KTUISharingMenu::fill(ofText, {item(memo), u"words"_s}, {}, root->view());
    action(ofText, "Copy")->trigger();
    EXPECT_EQ(QApplication::clipboard()->text(), u"words"_s);
    EXPECT_FALSE(QApplication::clipboard()->mimeData()->hasUrls());

    const auto saveTo = [&](const QString &target) {
        action(menu, "Save as…")->trigger();
        auto *dialog = window->findChild<QFileDialog *>();
        ASSERT_TRUE(dialog);
        Q_EMIT dialog->fileSelected(target);
        delete dialog;
    };
    const QString copy = folder.filePath("copy.m4a");
    saveTo(copy);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return QFile::exists(copy); }, 60));
    saveTo(folder.filePath("missing/copy.m4a"));
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return bool(root->presentedViewController()); }, 60));
    saveTo(memo.path()); // Onto itself.
    EXPECT_TRUE(QFile::exists(memo.path()));

    // Several files go into a folder, beside what is there.
    QMenu several;
    KTUISharingMenu::fill(several, {item(memo), item(Url::fromFilePath(copy))}, {}, root->view());
    QDir(folder.path()).mkdir("all");
    file("all/memo.m4a", "other");
    action(several, "Save as…")->trigger();
    auto *dialog = window->findChild<QFileDialog *>();
    ASSERT_TRUE(dialog);
    Q_EMIT dialog->fileSelected(folder.filePath("all"));
    EXPECT_TRUE(
        MainLoop::shared().runUntil([&] { return QFile::exists(folder.filePath("all/copy.m4a")); }, 60));
    EXPECT_TRUE(QFile::exists(folder.filePath("all/memo 2.m4a")));
}

TEST_F(ActivityTest, FilesArePrinted) {
    const auto print = [&](const QStringList &names, Error *error = nullptr) {
        QPrinter printer(QPrinter::HighResolution);
        const QString path = folder.filePath("printed.pdf");
        QFile::remove(path);
        printer.setOutputFormat(QPrinter::PdfFormat);
        printer.setOutputFileName(path);
        QStringList paths;
        for (const QString &name : names)
            paths.append(folder.filePath(name));
        if (!Printing::printFiles(paths, printer, error))
            return -1;
        QPdfDocument document;
        document.load(path);
        return document.pageCount();
    };
    QImage picture(3000, 500, QImage::Format_RGB32);
    picture.fill(Qt::red);
    picture.save(folder.filePath("a.png"));
    file("short.txt");
    file("long.txt", QByteArray(200, '\n') + "end");
    file("page.html", "<p>One");
    file("letter.rtf", "{\\rtf1 Text}");
    file("broken.pdf", "%PDF-1.4 nothing");
    EXPECT_EQ(print({"short.txt"}), 1);
    EXPECT_GT(print({"long.txt"}), 2);
    EXPECT_EQ(print({"page.html"}), 1);
    EXPECT_EQ(print({"letter.rtf"}), 1);
    print({"long.txt"});
    QFile::copy(folder.filePath("printed.pdf"), folder.filePath("long.pdf"));
    EXPECT_EQ(print({"a.png", "long.pdf", "a.png"}), print({"long.pdf"}) + 2);
    for (const char *name : {"broken.pdf", "missing.txt", "missing.png"}) {
        Error error;
        EXPECT_EQ(print({name}, &error), -1);
        EXPECT_TRUE(error);
    }
}

TEST_F(ActivityTest, RichTextsGiveTheirWords) {
    const std::pair<const char *, const char *> cases[] = {
        {R"({\rtf1\ansi{\fonttbl\f0 Inter;}{\*\generator X;}\f0\b Caf\'e9\b0\par second\tab line})",
            "Café\nsecond\tline"},
        {R"({\rtf1\uc1 \u8364?5 {\uc0\u-10179\u-8704}\{x\}\\})", "€5 😀{x}\\"},
        {R"({\rtf1 cut \'e)", "cut \x0e"},
        {R"({\rtf1 }}}} after)", " after"},
        {"{\\rtf1 \\bin99999999 x", ""},
        {"plain", nullptr},
    };
    for (const auto &[source, text] : cases)
        EXPECT_EQ(textFromRichTextFormat(source), QString::fromUtf8(text)) << source;
}

} // namespace
