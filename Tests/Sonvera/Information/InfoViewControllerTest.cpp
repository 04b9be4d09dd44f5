#include "Sonvera/Information/InfoViewController.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Services/KTCheckIn.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Optional/MailComposer.h"
#include "Sonvera/Information/HelpTOCController.h"
#include "Sonvera/Information/RunningOperationsViewController.h"
#include "SonveraShared/Model/Recording.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/PeerServer.h"
#include "Tests/Support/QtPrinters.h"

#include <QTextBlock>
#include <QTextBrowser>

namespace {

class InformationTest : public InterfaceTest {
protected:
    InformationTest() {
        window->setRootViewController(stack);
        settle();
    }
    template <typename T>
    std::shared_ptr<T> top() {
        return std::dynamic_pointer_cast<T>(stack->topViewController());
    }
    void choose(const IndexPath &row) {
        auto *table = top<TableViewController>()->tableView();
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->rectForRow(row).center());
        settle();
    }
    std::shared_ptr<NavigationController> stack =
        make<NavigationController>(std::shared_ptr<ViewController>(make<InfoViewController>()));
};

TEST_F(InformationTest, EveryPageOfTheHelpCanBeRead) {
    choose({1, 0});
    const auto contents = top<HelpTOCController>();
    ASSERT_TRUE(contents);
    const int count = contents->tableView()->numberOfRows(0);
    EXPECT_GT(count, 0);
    const QPoint place = contents->tableView()->rectForRow({0, 0}).center();
    QContextMenuEvent menu(QContextMenuEvent::Mouse, place, place);
    QApplication::sendEvent(contents->tableView()->viewport(), &menu);
    EXPECT_FALSE(QApplication::activePopupWidget()) << "nobody deletes a page";
    for (int row = 0; row < count; ++row) {
        choose({0, row});
        auto *page = dynamic_cast<QTextBrowser *>(stack->topViewController()->view());
        ASSERT_TRUE(page) << row;
        EXPECT_GT(page->toPlainText().size(), 100) << row;
        EXPECT_EQ(stack->topViewController()->title(),
            contents->tableView()->dataSource()->cellForRow(contents->tableView(), {0, row})->text());
        QStringList links;
        for (auto block = page->document()->begin(); block.isValid(); block = block.next()) {
            for (auto part = block.begin(); !part.atEnd(); ++part)
                links << part.fragment().charFormat().anchorHref();
        }
        links.removeAll(QString());
        for (const QString &link : std::as_const(links)) {
            const QUrl source = page->source();
            Q_EMIT page->anchorClicked(QUrl(link));
            EXPECT_NE(page->source(), source) << link.toStdString();
            page->backward();
        }
        stack->pop();
        settle();
    }
}

TEST_F(InformationTest, OperationsThatBeginAndEndStayInSight) {
    auto running = KTNSProgress::progress();
    running->setName("First");
    choose({1, 1});
    const auto screen = top<RunningOperationsViewController>();
    ASSERT_TRUE(screen);
    EXPECT_EQ(screen->rows().size(), 1);
    auto parent = KTNSProgress::progress();
    KTNSProgress::progressWithParent(parent);
    settle();
    EXPECT_EQ(screen->rows().size(), 2);
    // What is done with a memo is seen itself, to be cancelled.
    const auto total = KTNSProgress::progress();
    total->setTag(Recording::totalProgressTag);
    const auto conversion = KTNSProgress::progressWithParent(total);
    settle();
    EXPECT_EQ(screen->rows().size(), 3);
    conversion->setProgressFinishedWithError();
    running->setProgressFinishedWithError();
    running.reset();
    settle();
    EXPECT_EQ(screen->rows().size(), 3);
}

struct Composer : Object, MailComposer {
    void composeMail(const MailDraft &draft, Completion) override { recipients = draft.recipients; }
    static inline QStringList recipients;
};

TEST_F(InformationTest, TheMakerMayOfferATutorialAndSupport) {
    EXPECT_EQ(top<InfoViewController>()->tableView()->numberOfRows(1), 2);
    const PeerServer services(u"maker-services"_s);
    auto &settings = KTLibrarySettings::sharedSettings();
    settings.setObject(services.firstLine(), u"ServicesURL"_s);
    settings.setObject(services.firstLine() + "/tutorial", u"TutorialURL"_s);
    settings.setObject(u"help@example.com"_s, u"SupportAddress"_s);
    ClassRegistry::shared().add(u"MailComposer"_s, [] { return make<Composer>(); });
    FileManager::defaultManager().writeFile(R"({"support": true})", services.folder().filePath(u"answer"_s));
    bool isAnswered = false;
    KTCheckIn::shared()->applicationDidStartWithCompletion([&](const QVariantMap &) { isAnswered = true; });
    settle();
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isAnswered; }, 60));

    stack->setViewControllers({make<InfoViewController>()});
    settle();
    // The service has no address for it.
    choose({1, 2});
    const auto alert = [&] { return dynamic_cast<AlertController *>(window->topViewController().get()); };
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return alert(); }, 60));
    settle();
    EXPECT_EQ(alert()->title(), u"No internet connection"_s);
    alert()->choose(alert()->actions()[0]);
    settle();
    choose({1, 0});
    choose({0, top<HelpTOCController>()->tableView()->numberOfRows(0) - 1});
    EXPECT_EQ(Composer::recipients, QStringList{u"help@example.com"_s});
}

} // namespace
