#include "Sonvera/Information/MessagesViewController.h"

#include "InHouseLibrary/Interface/Controllers/KTUIMessageView.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/InterfaceTest.h"

#include <QDir>
#include <QLabel>
#include <QTemporaryDir>

namespace {

class FirstStartTest : public InterfaceTest {
protected:
    void TearDown() override {
        CloudContainer::setShared(nullptr);
        UserDefaults::setUseiCloud(false);
        UserDefaults::setAskedForActivatingiCloud(false);
        MemoFolders::setUseiCloud(false);
        InterfaceTest::TearDown();
    }
    static void work() {
        for (int i = 0; i < 3; ++i) {
            DispatchQueue::global()->drain();
            MemoWork::fileOperationQueue()->drain();
            RecordingList::listOperationQueue()->drain();
            settle();
        }
    }
    void begin(bool hasCloud) {
        if (hasCloud)
            CloudContainer::setShared(make<CloudContainer>(Url::fromFilePath(folder.path(), true)));
        messages = make<MessagesViewController>(list);
        window->setRootViewController(root);
        root->present(messages);
        work();
        EXPECT_EQ(title(), "Welcome to Sonvera");
        press(view()->cancelButton());
    }
    KTUIMessageView *view() { return messages->currentMessageView(); }
    QString title() { return view()->titleLabel()->text(); }
    void press(Button *button) {
        QTest::mouseClick(button, Qt::LeftButton);
        work();
    }
    QTemporaryDir folder;
    std::shared_ptr<RecordingList> list = make<RecordingListWithDBStorage>();
    std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<MessagesViewController> messages;
};

// Nothing here shows notifications, which is the last thing that is told.
const QString last = u"Reminders can’t pop up"_s;

TEST_F(FirstStartTest, WithoutACloudFolderNobodyAsksForIt) {
    begin(false);
    EXPECT_EQ(title(), last);
    EXPECT_FALSE(UserDefaults::isAskedForActivatingiCloud());
    press(view()->cancelButton());
    EXPECT_FALSE(root->presentedViewController());
}

TEST_F(FirstStartTest, TheAnswerAboutTheCloudFolderIsKept) {
    begin(true);
    EXPECT_EQ(title(), "Keep your memos in the cloud folder?");
    press(view()->acceptButton());
    EXPECT_EQ(title(), last);
    EXPECT_TRUE(UserDefaults::isUseiCloud());
    EXPECT_TRUE(UserDefaults::isAskedForActivatingiCloud());
    EXPECT_TRUE(list->useiCloud());
}

TEST_F(FirstStartTest, DecliningLeavesTheMemosHere) {
    begin(true);
    press(view()->declineButton());
    EXPECT_EQ(title(), last);
    EXPECT_FALSE(UserDefaults::isUseiCloud());
    EXPECT_TRUE(UserDefaults::isAskedForActivatingiCloud());
}

TEST_F(FirstStartTest, ACloudFolderThatIsOutOfReachIsNotChosen) {
    begin(true);
    QDir(folder.path()).removeRecursively();
    press(view()->acceptButton());
    const auto alert = std::dynamic_pointer_cast<AlertController>(messages->presentedViewController());
    ASSERT_TRUE(alert);
    alert->choose(alert->actions().front());
    work();
    EXPECT_EQ(title(), last);
    EXPECT_FALSE(UserDefaults::isUseiCloud());
}

} // namespace
