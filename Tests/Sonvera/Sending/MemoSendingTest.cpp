#include "Sonvera/Sending/MemoSending.h"

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "Platform/Files/FileManager.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Support/WebDavServer.h"

#include <QDir>

namespace {
class MemoSendingTest : public CoordinatorTest {
protected:
    MemoSendingTest() {
        account->setTitle(u"Server"_qs);
        bool isStored = false;
        KTACAccountStore::sharedStore()->saveAccount(
            account, [&](bool isDone, const Error &) { isStored = isDone; });
        EXPECT_TRUE(wait([&] { return isStored; }));
        UserDefaults::setDefaultSendServerDescription(
            KTUISendSelectorViewController::sendURLString({.addresses = account->identifier()}));
    }
    Recording::Pointer memoWithSound(const QString &title, double tone = 440) {
        const auto memo = newMemo(title);
        load(memo, RecordingAudioManager::RecordingMode);
        record(tone, 1);
        coordinator->setRecording(nullptr);
        finishWork();
        memo->bookmarks()->addBookmarkAtPosition(0.5);
        memo->commitSynchronously(true);
        return memo;
    }
    void send(const QList<Recording::Pointer> &memos) {
        Error error;
        const auto progress = MemoSending::sendToDefaultDestination(coordinator, memos, nullptr, &error);
        ASSERT_TRUE(progress) << error.localizedDescription().toStdString();
        for (const auto &memo : memos)
            EXPECT_TRUE(memo->uploadProgress());
        waitForEnd(memos);
        EXPECT_TRUE(progress->isStopped());
    }
    static void waitForEnd(const QList<Recording::Pointer> &memos) {
        ASSERT_TRUE(wait([&] {
            return std::none_of(
                memos.begin(), memos.end(), [](const auto &memo) { return memo->uploadProgress(); });
        }));
        finishWork();
    }
    QByteArray arrived(const QString &name) const {
        return FileManager::defaultManager().contentsOfFile(server.storeFolder() + u'/' + name);
    }
    /// As they are sent: the mark changes them.
    static QList<QByteArray> soundsOf(const QList<Recording::Pointer> &memos) {
        QList<QByteArray> sounds;
        for (const auto &memo : memos) {
            sounds << FileManager::defaultManager().contentsOfFile(memo->currentURL().path());
            EXPECT_GT(sounds.last().size(), 80000);
        }
        return sounds;
    }

    const WebDavServer server;
    const KTACAccount::Pointer account =
        KTACAccount::accountForServiceURL(Url::fromString(u"http://ann:a%20b@"_qs + server.store + u'/'));
};
} // namespace

TEST_F(MemoSendingTest, MarksOnlyWhatIsWholeOnTheServer) {
    const QList<Recording::Pointer> memos{
        memoWithSound(u"One"_qs), memoWithSound(u"Two"_qs), memoWithSound(u"One"_qs)};
    // The name is taken there by the bookmarks' file alone.
    FileManager::defaultManager().writeFile("other", server.storeFolder() + u"/Two.vtt"_qs);
    const QList<QByteArray> sounds = soundsOf(memos);
    send(memos);
    EXPECT_TRUE(memos[0]->downloaded());
    EXPECT_FALSE(memos[1]->downloaded());
    EXPECT_TRUE(memos[2]->downloaded());
    EXPECT_TRUE(arrived(u"One.wav"_qs) == sounds[0]);
    EXPECT_TRUE(arrived(u"One 2.wav"_qs) == sounds[2]);
    EXPECT_TRUE(arrived(u"One 2.vtt"_qs).startsWith("WEBVTT"));
    EXPECT_EQ(arrived(u"Two.vtt"_qs), "other");
    EXPECT_TRUE(PendingSends::all().isEmpty());
}

TEST_F(MemoSendingTest, GoesOnWithWhatTheProgramsEndHasCutOff) {
    const QList<Recording::Pointer> memos{memoWithSound(u"Talk"_qs), memoWithSound(u"Talk"_qs, 600)};
    const QList<QByteArray> sounds = soundsOf(memos);
    const QString folder = server.storeFolder() + u'/';
    // The first one's sound has come, and something else has the second one's name.
    FileManager::defaultManager().writeFile(sounds[0], folder + u"Talk.wav"_qs);
    PendingSends::write({memos[0]->uid(), account->identifier(), u"Talk"_qs});
    PendingSends::write({memos[1]->uid(), account->identifier()});
    PendingSends::write({u"gone"_qs, account->identifier()});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    for (const auto &memo : memos)
        EXPECT_TRUE(memo->downloaded());
    EXPECT_TRUE(arrived(u"Talk.wav"_qs) == sounds[0]);
    EXPECT_TRUE(arrived(u"Talk 2.wav"_qs) == sounds[1]);
    EXPECT_EQ(QDir(folder).entryList(QDir::Files).size(), 4);
    EXPECT_TRUE(PendingSends::all().isEmpty());
}

TEST_F(MemoSendingTest, SendsEachRecordingOnceWhenItEnds) {
    const auto session = make<RecordingSession>(coordinator);
    QList<Recording::Pointer> sent;
    session->setRecordedHandler([&](const Recording::Pointer &memo) {
        sent << memo;
        MemoSending::sendToDefaultDestination(coordinator, {memo}, nullptr, nullptr);
    });
    const auto take = [&] {
        session->record();
        ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
        advance(1);
        session->starter()->stop();
    };
    const auto first = session->beginNew();
    take();
    take();
    // The next one runs while the first is joined and sent.
    const auto second = session->beginNew();
    second->setTitle(u"Second"_qs);
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(2);
    EXPECT_EQ(sent, QList{first});
    waitForEnd({first});
    EXPECT_TRUE(first->downloaded());
    session->starter()->stop();
    session->finish();
    EXPECT_EQ(sent, (QList{first, second}));
    waitForEnd({second});
    EXPECT_TRUE(second->downloaded());
    expectSound(*second, {{440, 0}});
    // Opened, and closed again without a take.
    coordinator->setRecording(first, RecordingAudioManager::RecordingMode);
    coordinator->setRecording(nullptr);
    EXPECT_EQ(sent.size(), 2);
}
