/*
 * Drives a help screen through links, toolbar buttons, keys and direct loads, and checks what its
 * text browser shows afterwards. Before each test body the fixture writes a small folder of pages,
 * installs an opener that records addresses, and loads help/index.html. The outcome of a link is
 * then read from two places: the text on the screen and the list of opened addresses.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIWebViewController.h"

#include "Platform/Interface/NavigationController.h"
#include "Tests/Support/Announcements.h"
#include "Tests/Support/InterfaceTest.h"

#include <QFile>
#include <QTemporaryDir>
#include <QTextBlock>
#include <QTextBrowser>

namespace {

class WebViewTest : public InterfaceTest {
protected:
    WebViewTest() {
        write("secret.html", "secret");
        write("help/index.html", "<title>Help</title><p>start <a href='more/two.html'>two</a>");
        write("help/more/two.html", "<p>second");
        // The link lies inside the help folder but leads out of it, so comparing the path's text
        // alone would let it through.
        QFile::link(folder.filePath("secret.html"), folder.filePath("help/link.html"));
        // Set before anything loads, so that addresses handed to the opener land in the list.
        KTUIWebViewController::setOpener([this](const Url &url) {
            opened << url.toString();
            return true;
        });
        window->setRootViewController(screen);
        screen->setShowsDone(true);
        screen->setShowsToolbar(true);
        screen->loadURL(Url::fromFilePath(folder.filePath("help/index.html")));
        settle();
    }
    void write(const QString &name, const QByteArray &text) {
        QDir(folder.path()).mkpath(QFileInfo(folder.filePath(name)).path());
        QFile file(folder.filePath(name));
        // A failed assertion returns from this helper only, and the constructor goes on.
        // ASSERT_TRUE would not compile in the constructor itself, because it returns.
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(text);
    }
    QTextBrowser *browser() { return static_cast<QTextBrowser *>(screen->view()); }
    QString text() { return browser()->toPlainText().trimmed(); }
    // Emits the signal directly, so that no test has to find the link's place in the laid out
    // text.
    void follow(const QString &link) { Q_EMIT browser()->anchorClicked(QUrl(link)); }

    QTemporaryDir folder;
    QStringList opened;
    std::shared_ptr<KTUIWebViewController> screen = make<KTUIWebViewController>();
};

TEST_F(WebViewTest, PagesLinkToEachOther) {
    EXPECT_EQ(text(), "start two");
    EXPECT_EQ(screen->title(), "Help");
    const auto buttons = screen->navigationItem()->toolbarItems();
    ASSERT_EQ(buttons.size(), 4);
    EXPECT_FALSE(buttons[1]->isEnabled());
    follow("more/two.html");
    EXPECT_EQ(text(), "second");
    buttons[1]->perform();
    EXPECT_EQ(text(), "start two");
    EXPECT_TRUE(buttons[2]->isEnabled());
    buttons[2]->perform();
    EXPECT_EQ(text(), "second");
    // The dots are read from help/more, which gives help/index.html and so stays inside the
    // folder.
    follow("../index.html");
    EXPECT_EQ(text(), "start two");
}

TEST_F(WebViewTest, AScreenReaderGoesThroughTheLines) {
    const Announcements reader;
    screen->loadHTMLString("<p>first</p><p>second</p>");
    browser()->setFocus(Qt::TabFocusReason);
    QTest::keyClick(browser(), Qt::Key_Down);
    EXPECT_EQ(browser()->textCursor().block().text(), "second");
}

TEST_F(WebViewTest, TheKeyForBackLeavesTheFirstPage) {
    const auto stack = make<NavigationController>(make<ViewController>());
    window->setRootViewController(stack);
    stack->push(screen, false);
    settle();
    follow("more/two.html");
    // The first press has a page to go back to and stays in the screen. The second finds none and
    // takes the screen off the stack.
    QTest::keyClick(browser(), Qt::Key_Left, Qt::AltModifier);
    settle();
    EXPECT_EQ(text(), "start two");
    EXPECT_EQ(stack->topViewController(), screen);
    QTest::keyClick(browser(), Qt::Key_Left, Qt::AltModifier);
    settle();
    EXPECT_NE(stack->topViewController(), screen);
}

TEST_F(WebViewTest, PagesSeeTheirOwnFolderOnly) {
    for (const QString &link : {QString("../secret.html"), QString("link.html"),
             QString("file:///etc/passwd"), QString("ffile:///etc/passwd"), QString("javascript:alert(1)")}) {
        follow(link);
        EXPECT_EQ(text(), "start two") << link.toStdString();
    }
    // A refused link isn't handed to the opener either.
    EXPECT_EQ(opened, QStringList());
    // Images are fetched without a click, so the same limits are checked on that way in.
    for (const char *name : {"../secret.html", "link.html", "/etc/passwd"})
        EXPECT_FALSE(browser()->loadResource(QTextDocument::ImageResource, QUrl(name)).isValid()) << name;
    // A file inside the folder does load, so the failures above come from the limits.
    EXPECT_TRUE(browser()->loadResource(QTextDocument::ImageResource, QUrl("more/two.html")).isValid());
}

TEST_F(WebViewTest, OtherAddressesGoToTheDesktop) {
    // The escaped space must arrive as %20, neither decoded nor escaped twice.
    follow("https://example.com/a%20b?c=d");
    follow("mailto:someone@example.com");
    screen->loadURL(Url::fromString("https://example.com/tutorial"));
    EXPECT_EQ(opened, (QStringList{"https://example.com/a%20b?c=d", "mailto:someone@example.com",
                          "https://example.com/tutorial"}));
    EXPECT_EQ(text(), "start two");
}

TEST_F(WebViewTest, AMissingPageSaysSo) {
    screen->loadURL(Url::fromFilePath(folder.filePath("help/none.html"), false));
    EXPECT_EQ(text(), "This page can’t be found.");
    screen->loadHTMLString("<p>Plain <b>text</b>");
    EXPECT_EQ(text(), "Plain text");
}

} // namespace
