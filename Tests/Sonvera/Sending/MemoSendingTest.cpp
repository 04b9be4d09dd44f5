/*
 * Sends memos to a simulated WebDAV server and compares three things afterwards: the files in the
 * server's folder, the downloaded() mark of each memo, and the entries left in PendingSends. A
 * test either sends through sendToDefaultDestination or writes the entries that an earlier run
 * would have left and calls resume. Both give a memo an upload progress, and the waiting helpers
 * watch it until the memo lets go of it. A send rests for a while so that title, tags and words
 * can still come, so tests move the main loop's time forward instead of sleeping. The alert
 * presenter and the task starting handler are static hooks that capture locals of a test, so a
 * test that sets one resets it before it ends.
 */
#include "Sonvera/Sending/MemoSending.h"

#include "InHouseLibrary/Accounts/KTACAccountLinkerSecurityScopedURL.h"
#include "InHouseLibrary/Accounts/SendCopies.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/Archives/KTNSFileManagerZip.h"
#include "InHouseLibrary/Storage/Remote/WebDavMessages.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLDownload.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/Values.h"
#include "Quillar/Quillar.h"
#include "Sonvera/Coordinator/MissingWords.h"
#include "Sonvera/Editing/BookmarksViewController.h"
#include "Sonvera/Lock/PasswordEncryption.h"
#include "Sonvera/MemoDetail/TitleAndTagsSheets.h"
#include "Sonvera/Recording/FinishedRecording.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "Sonvera/Recording/UnclosedMemos.h"
#include "Sonvera/Sending/RecordingRestorationManager.h"
#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"
#include "Sonvera/Transcription/TranscriptionEditViewController.h"
#include "Sonvera/Transcription/TranscriptionTaskCoordinator.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "Tests/Sonvera/Coordinator/SimulatedRecognizer.h"
#include "Tests/Sonvera/ScreenTest.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/ScriptedServer.h"
#include "Tests/Support/Sounds.h"
#include "Tests/Support/WebDavServer.h"

#include <QDir>
#include <QTemporaryDir>

namespace {
// Gives each test its own server and a stored account that is the default destination. Entries
// refer to the account by its identifier and not by its address, so a test can switch the server
// off and on with setServer while its entries stay valid.
class MemoSendingTest : public ScreenTest {
protected:
    // Runs once server and account are initialised. Saving is asynchronous, so the constructor
    // waits for the callback; a save that reports failure leaves isStored false and shows up here
    // instead of in a later send.
    MemoSendingTest() {
        account->setTitle(u"Server"_s);
        bool isStored = false;
        KTACAccountStore::sharedStore()->saveAccount(
            account, [&](bool isDone, const Error &) { isStored = isDone; });
        EXPECT_TRUE(wait([&] { return isStored; }));
        // The same string serves as the default destination and as the destination of entries that
        // tests write themselves. Both must match exactly, since isSentByItself and resume find an
        // entry by memo and destination.
        destination = KTUISendSelectorViewController::sendURLString({.addresses = account->identifier()});
        UserDefaults::setDefaultSendServerDescription(destination);
    }
    // Records one second of a tone and adds a bookmark at 0.5 s. The bookmark matters to many
    // tests: it is what makes a .vtt file travel beside the sound, so one sent memo usually means
    // two files on the server. Memos that are compared with each other get different tones, so
    // that a mix-up shows in the bytes.
    Recording::Pointer memoWithSound(
        const QString &title, double tone = 440, const QString &format = u"wav"_s) {
        const auto memo = newMemo(title, format);
        load(memo, RecordingAudioManager::RecordingMode);
        record(tone, 1);
        // The memo has to be closed before finishWork, so that what closing it sets off is done
        // when the bookmark is added and committed.
        coordinator->setRecording(nullptr);
        finishWork();
        memo->bookmarks()->addObject(variantOf(Bookmark::bookmarkWithPosition(0.5, u"Here"_s)));
        memo->commitSynchronously(true);
        return memo;
    }
    // Sends and waits for the end, whether it succeeds or not: tests with an unreachable server
    // use it too and then look at what is still pending. The ASSERT only leaves this helper, so
    // the calling test goes on after a failure here.
    void send(const QList<Recording::Pointer> &memos) {
        Error error;
        const auto progress = MemoSending::sendToDefaultDestination(coordinator, memos, nullptr, &error);
        ASSERT_TRUE(progress) << error.localizedDescription().toStdString();
        for (const auto &memo : memos)
            EXPECT_TRUE(memo->uploadProgress());
        // The rest lasts more than 7 and at most 11 seconds after the last change: other tests
        // find a memo still waiting after 7, and here it has to go after 11.
        letNamesRest();
        waitForEnd(memos);
        // The common progress is checked by itself because the memos may let go of theirs before
        // it has stopped.
        EXPECT_TRUE(wait([&] { return progress->isStopped(); }));
    }
    /// What is sent by itself waits for its title and tags.
    static void letNamesRest() { MainLoop::shared().advance(11); }
    /// Until its server has been looked at, and its title and tags are waited for. In an archive, it has more
    /// steps.
    static void waitForNames(const Recording::Pointer &memo, qsizetype steps = 2) {
        // The progress is held here, so the wait can still see it stop after the memo has dropped
        // it. A memo without a progress, or with one that has stopped early, ends the wait at once
        // and counts as fine.
        const auto sending = memo->uploadProgress();
        ASSERT_TRUE(wait([&] {
            return !sending || sending->isStopped() || sending->recursiveSubprogresses().size() >= steps;
        }));
        finishWork();
    }
    // A memo without an upload progress counts as ended. So this may only be called once sending
    // has begun; before that, it would return at once and the test would look at the server too
    // early.
    static void waitForEnd(const QList<Recording::Pointer> &memos) {
        ASSERT_TRUE(wait([&] {
            return std::none_of(
                memos.begin(), memos.end(), [](const auto &memo) { return memo->uploadProgress(); });
        }));
        finishWork();
    }
    void setServer(const QString &address) const {
        // Changes the stored account and not the fixture's own pointer. Tests that want the old
        // address back read account->serverAddress() before they call this.
        const auto changed = KTACAccountStore::sharedStore()->accountWithIdentifier(account->identifier());
        changed->setServerAddress(address);
        bool isStored = false;
        KTACAccountStore::sharedStore()->saveAccount(changed, [&](bool, const Error &) { isStored = true; });
        EXPECT_TRUE(wait([&] { return isStored; }));
    }
    /// As if the last run had ended while it packed them.
    void queueArchive(const QList<Recording::Pointer> &memos) const {
        // Both have to be registered before an entry with an encrypted destination is resumed. The
        // entries share one destination and one copy name, which makes them one archive. No file
        // of that name is written here, so resume finds nothing packed and has to begin anew.
        registerQuillar();
        registerPasswordEncryption();
        const QString encrypted =
            KTUISendSelectorViewController::sendURLString({.addresses = account->identifier(),
                .password = u"seven"_s,
                .encryptionType = SendEncryptionAES256});
        for (const auto &memo : memos)
            PendingSends::write({.memo = memo->uid(),
                .destination = encrypted,
                .copyName = u"Memos-1.zip"_s,
                .isInArchive = true});
    }
    // Reads the store on disk and doesn't ask the server, so locks and refused downloads don't
    // matter. Tests take a null result for a file that isn't there, as opposed to one with other
    // contents.
    QByteArray arrived(const QString &name) const {
        return FileManager::defaultManager().contentsOfFile(server.storeFolder() + u'/' + name);
    }
    /// As they are sent: the mark changes them.
    static QList<QByteArray> soundsOf(const QList<Recording::Pointer> &memos) {
        QList<QByteArray> sounds;
        for (const auto &memo : memos) {
            sounds << FileManager::defaultManager().contentsOfFile(memo->currentURL().path());
            // A lower bound, because two empty arrays compare equal: without it, a sound that
            // can't be read here and a file that never arrived would pass as the same.
            EXPECT_GT(sounds.last().size(), 80000);
        }
        return sounds;
    }

    /// Answers the lock's token.
    QString lockOnServer(const QString &name) const {
        // arg() fills the lowest numbers first, so with two arguments it replaces %1 and %2 and
        // leaves the %20 of the encoded password alone. A third argument would land in the
        // password.
        const Url url = Url::fromString(u"http://ann:a%20b@%1/%2"_s.arg(server.store, name));
        const auto lock =
            make<KTNSURLDownload>(WebDavMessages::request(u"LOCK"_s, url, WebDavMessages::lockRequest));
        // Waits for the answer, so that the lock is in force when this returns. Nothing gives it
        // back here: whoever wants the name needs the token.
        lock->getSynchronousData();
        return lock->response().headers.value(u"Lock-Token"_s);
    }

    QString destination;
    // Declared before the account, whose initialiser reads the server's address. Members are
    // initialised in the order of their declaration, so swapping the two would read a server that
    // doesn't exist yet.
    const WebDavServer server;
    const KTACAccount::Pointer account =
        KTACAccount::accountForServiceURL(Url::fromString(u"http://ann:a%20b@"_s + server.store + u'/'));
};
} // namespace

// A sound and its bookmarks' file share one base name, so a name is free only if both files are.
// “Two.vtt” is taken, hence the second memo goes to “Two 2.wav” even though “Two.wav” is free. The
// third has the title of the first and becomes “One 2”.
TEST_F(MemoSendingTest, MarksOnlyWhatIsWholeOnTheServer) {
    const QList<Recording::Pointer> memos{
        memoWithSound(u"One"_s), memoWithSound(u"Two"_s), memoWithSound(u"One"_s)};
    // The name is taken there by the bookmarks' file alone.
    FileManager::defaultManager().writeFile("other", server.storeFolder() + u"/Two.vtt"_s);
    // Has to come before send, since the mark that a memo gets afterwards changes its file.
    const QList<QByteArray> sounds = soundsOf(memos);
    send(memos);
    for (const auto &memo : memos)
        EXPECT_TRUE(memo->downloaded());
    EXPECT_TRUE(arrived(u"One.wav"_s) == sounds[0]);
    EXPECT_TRUE(arrived(u"Two.wav"_s).isNull());
    EXPECT_TRUE(arrived(u"Two 2.wav"_s) == sounds[1]);
    EXPECT_TRUE(arrived(u"One 2.wav"_s) == sounds[2]);
    EXPECT_TRUE(arrived(u"One 2.vtt"_s).startsWith("WEBVTT"));
    EXPECT_EQ(arrived(u"Two.vtt"_s), "other");
    EXPECT_TRUE(PendingSends::all().isEmpty());
}

// An imported memo takes its date from the file's modification date, and the copy on the server
// has to carry it in its own metadata. Each of the three formats stores it differently, so each is
// sent and read back.
TEST_F(MemoSendingTest, ImportedMemosTakeTheirDatesAlong) {
    const QTemporaryDir folder;
    const Date date = Date::fromDateTime(QDateTime(QDate(1974, 5, 18), QTime(14, 0)));
    for (const QString &name : {u"Wedding.wav"_s, u"Wedding.m4a"_s, u"Wedding.mp3"_s}) {
        const QString path = folder.filePath(name);
        saveSound(path, tone({44100, 1}, 1, 440));
        // Only after saveSound, because writing the file sets its modification date to the
        // present.
        FileManager::defaultManager().setAttributes(
            {{FileAttribute::modificationDate, QVariant::fromValue(date)}}, path);
        const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
        ASSERT_TRUE(memo);
        finishWork();
        send({memo});
        const auto notes =
            RecordingFile::recordingFileWithURL(Url::fromFilePath(server.storeFolder() + u'/' + name, false))
                ->loadMetadataAndReturnError();
        EXPECT_EQ(notes.value(RecordingFileMetadataKeyTitle).toString(), u"Wedding") << qPrintable(name);
        const auto sent = dateOf(notes.value(RecordingFileMetadataKeyDate));
        ASSERT_TRUE(sent) << qPrintable(name);
        EXPECT_NEAR(sent->secondsSince(date), 0, 1) << qPrintable(name);
    }
}

// An imported mp3 without bookmarks has nothing that must be written before it is sent, so it has
// to arrive, be marked and raise no alert even while writing files fails.
TEST_F(MemoSendingTest, SendingAnImportedMemoNeedsNoRoom) {
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"Talk.mp3"_s);
    saveSound(path, tone({44100, 1}, 1, 440));
    const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
    finishWork();
    {
        const FailingFileWrites fullDisk(1);
        send({memo});
    }
    EXPECT_FALSE(arrived(u"Talk.mp3"_s).isNull());
    EXPECT_TRUE(memo->downloaded());
    EXPECT_FALSE(alerts.contains(u"Some of “Talk” wasn’t sent"_s));
    // The presenter refers to the local list of alerts, so it mustn't outlive the test.
    UserAlert::presenter() = {};
}

TEST_F(MemoSendingTest, SeveralAreCancelledAtOnce) {
    const QList<Recording::Pointer> memos{newMemo(u"One"_s), newMemo(u"Two"_s)};
    const QList<KTNSProgress::Pointer> sends{KTNSProgress::progress(), KTNSProgress::progress()};
    MemoSending::followMemos(memos, sends);
    // Kept in a local list, because the iterator found below points into it.
    const auto all = KTNSProgress::allProgresses();
    const auto together = std::ranges::find(all, u"Sending 2 memos"_s, &KTNSProgress::name);
    ASSERT_NE(together, all.end());
    // One finished send of two doesn't stop the common progress. Cancelling that one then reaches
    // the send that is still running, but it counts as stopped only when this send has reported
    // its own end.
    sends[0]->setProgressFinishedWithError();
    EXPECT_FALSE((*together)->isStopped());
    (*together)->cancel();
    EXPECT_TRUE(sends[1]->isCanceled());
    sends[1]->setProgressFailedWithError();
    EXPECT_TRUE((*together)->isStopped());
}

// The counterpart to sending without room: this memo has a bookmark, and its .vtt has to be
// written before it can go. When that fails, the sound still arrives, but the memo stays unmarked
// and an alert says that a part is lacking.
TEST_F(MemoSendingTest, MarksNothingThatWasSentWithoutItsWords) {
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.title; };
    const auto memo = memoWithSound(u"Speech"_s);
    const QList<QByteArray> sounds = soundsOf({memo});
    {
        const FailingFileWrites fullDisk(1);
        send({memo});
    }
    EXPECT_TRUE(arrived(u"Speech.wav"_s) == sounds[0]);
    EXPECT_TRUE(arrived(u"Speech.vtt"_s).isNull());
    EXPECT_FALSE(memo->downloaded());
    const QString notWhole = u"Some of “Speech” wasn’t sent"_s;
    EXPECT_TRUE(alerts.contains(notWhole)) << qPrintable(alerts.join(u'|'));

    // Nor may a mail lack them without a word.
    alerts.clear();
    // Copies for a mail take another path than the upload: SendCopies makes files from the same
    // items. Its result has to be the sound alone, one path, and the same alert has to appear.
    const auto items = MemoSending::itemsForMemos(coordinator, {memo});
    QStringList copies;
    {
        const FailingFileWrites fullForAMoment(1, ENOSPC, true);
        SendCopies::make(items, SendCopies::progressesForItems(items, nullptr), nullptr,
            [&](const SendCopies &made) { copies = made.paths; });
        EXPECT_TRUE(wait([&] { return !copies.isEmpty(); }));
    }
    finishWork();
    EXPECT_EQ(copies.size(), 1);
    EXPECT_TRUE(alerts.contains(notWhole)) << qPrintable(alerts.join(u'|'));
    UserAlert::presenter() = {};
}

// Changes memos at the very moment when the upload of one of their files starts, in one round with
// the sound and in one with the bookmarks. A deleted memo must leave no file, a cut one must
// arrive in its new form, and the memo behind them has to be sent as usual. “Earlier” is there to
// show that files of other memos aren't taken back.
TEST_F(MemoSendingTest, TakesBackWhatIsDeletedOrCutUnderWay) {
    const auto earlier = memoWithSound(u"Earlier"_s);
    send({earlier});
    QStringList there{u"Earlier.vtt"_s, u"Earlier.wav"_s};
    for (const QString &file : {u"wav"_s, u"vtt"_s}) {
        // The titles of “Cut” and “Last” contain the extension, so that the files of both rounds
        // can lie side by side. “Deleted” can be used twice, since nothing of it may remain.
        const auto deleted = memoWithSound(u"Deleted"_s), cut = memoWithSound(u"Cut "_s + file),
                   last = memoWithSound(u"Last "_s + file);
        const auto change = [&](const Recording::Pointer &memo) {
            if (memo == deleted)
                list->eraseAndRemoveRecording(memo);
            else
                memo->mergeRecordingDescriptions(memo->recordingDescriptionsRemovingPosition(0.1, 0.3, false),
                    {.format = u"wav"_s, .recordingOwnsFiles = true, .useTrashcan = true});
        };
        QList<Recording::Pointer> changed{deleted, cut};
        KTNSURLSessionRestorationManager::setTaskStartingHandler([&](const BackgroundTransfer &transfer) {
            const QString name = transfer.remoteURL.lastPathComponent();
            // In the first round this fires for “Deleted.wav” and then for “Cut wav.wav”.
            // takeFirst removes the memo from the list before change runs, so an upload that
            // starts because of the change doesn't change the same memo again.
            if (!changed.isEmpty() && name == changed.first()->title() + u'.' + file)
                change(changed.takeFirst());
        });
        send({deleted, cut, last});
        KTNSURLSessionRestorationManager::setTaskStartingHandler({});
        // Proves that both changes really happened under way. Without it, a renamed file would let
        // the rest pass with nothing changed.
        EXPECT_TRUE(changed.isEmpty());
        for (const auto &memo : {cut, last}) {
            there << memo->title() + u".vtt"_s << memo->title() + u".wav"_s;
            EXPECT_TRUE(memo->downloaded()) << qPrintable(memo->title());
        }
        // About 0.7 of the recorded second is left. The sound on the server has to have this
        // length to within 0.01 s, so an upload of the uncut second would be noticed.
        EXPECT_NEAR(cut->duration(), 0.7, 0.1);
        const auto sent = RecordingFile::recordingFileWithURL(
            Url::fromFilePath(server.storeFolder() + u'/' + cut->title() + u".wav"_s, false));
        EXPECT_NEAR(
            sent->loadAudioPropertiesAndReturnError().value(RecordingFileAudioPropertyKeyDuration).toDouble(),
            cut->duration(), 0.01);
    }
    there.sort();
    EXPECT_EQ(QDir(server.storeFolder()).entryList(QDir::Files, QDir::Name), there);
    EXPECT_TRUE(PendingSends::all().isEmpty());
}

// Only the noted length is one second too much for a wav file; the sound itself stays short, so no
// huge file is needed. The send starts, then fails with an error that names the way out.
TEST_F(MemoSendingTest, SaysHowAMemoCanBeSentThatNoWavFileHolds) {
    const auto memo = memoWithSound(u"Day"_s);
    memo->setSourceFileDescriptions(
        {{.file = memo->currentURL(), .length = mostSecondsOfJoinedTakes(*memo) + 1}});
    ASSERT_TRUE(MemoSending::sendToDefaultDestination(coordinator, {memo}, nullptr, nullptr));
    // Fetched before the wait, because the memo lets go of its progress at the end and the error
    // can be read only from there.
    const auto sending = memo->uploadProgress();
    waitForEnd({memo});
    EXPECT_TRUE(sending->error().localizedDescription().contains(u"Convert it to m4a"_s))
        << qPrintable(sending->error().localizedDescription());
    // What has failed stays noted for the next start, so the test removes it itself.
    for (const auto &pending : PendingSends::all())
        PendingSends::remove(pending);
}

// Goes through four ways in which a server can refuse: nothing listens, the certificate is
// foreign, there is no room, and it is out of service. Each time the entry has to stay, and no
// attempt may follow too soon after another.
TEST_F(MemoSendingTest, WaitsForAServerThatTakesNothingYet) {
    const auto memo = memoWithSound(u"Speech"_s);
    // Declared before the two servers, whose handlers count in it, so that it outlives them.
    std::atomic<int> requests = 0;
    const auto refuseWith = [&requests](const QByteArray &status) {
        return [status, &requests](ServerConnection &client) {
            // Answers each request on a connection until the client closes it, so that a client
            // which keeps its connection is counted in full.
            for (; !client.readHead().isEmpty(); ++requests)
                client.write("HTTP/1.1 " + status + "\r\nContent-Length: 0\r\n\r\n");
        };
    };
    const ScriptedServer full(refuseWith("507 Insufficient Storage")),
        updating(refuseWith("503 Unavailable"));
    // That server's certificate is its own, as that of a hotel whose guests have to sign in first.
    const QString foreign = u"https://"_s + server.https;
    for (const QString &address : {u"http://127.0.0.1:1"_s, foreign, full.address, updating.address}) {
        const auto away = KTACAccount::accountForServiceURL(
            Url::fromString(QString(address).replace("//", "//ann:b@") + '/'));
        away->setTitle(u"Away"_s);
        // Without validation, the server with its own certificate would be accepted and the second
        // case would test nothing.
        away->setValidateCertificate(true);
        bool isStored = false;
        KTACAccountStore::sharedStore()->saveAccount(away, [&](bool, const Error &) { isStored = true; });
        ASSERT_TRUE(wait([&] { return isStored; }));
        PendingSends::write(
            {memo->uid(), KTUISendSelectorViewController::sendURLString({.addresses = away->identifier()})});
        // Each round makes two attempts. The first one reaches the two servers that answer, so
        // their count has to rise; with the other two, no request gets through. The second attempt
        // follows at once and must not send a request. Half an hour later, the next round has to
        // try again, which the rising count proves once more.
        for (const bool isLastAttempt : {false, true}) {
            const int before = requests;
            MemoSending::resume(coordinator, nullptr, isLastAttempt);
            waitForNames(memo);
            letNamesRest();
            waitForEnd({memo});
            ASSERT_EQ(PendingSends::all().size(), 1) << "the next start tries again: " << qPrintable(address);
            const int sent = requests;
            EXPECT_EQ(sent > before, address == full.address || address == updating.address);
            MemoSending::resume(coordinator, nullptr);
            waitForEnd({memo});
            EXPECT_EQ(requests, sent) << "whole memos would go there every two minutes, in vain";
            MainLoop::shared().advance(1800);
        }
        // Four attempts have been made with this address by now. Once its entry is gone, none of
        // them may have left a file in the folder for copies.
        PendingSends::remove(PendingSends::all().first());
        const QDir copies(KTNSURLSessionRestorationManager::temporaryFolderURL().path());
        EXPECT_EQ(copies.entryList(QDir::Files), QStringList()) << "each attempt would leave one";
    }
}

// Three memos miss their server. One is then dropped from the entries, as if it had been dealt
// with by hand, and must not be sent later. The other two have to survive a second vain attempt
// and arrive when the server is back.
TEST_F(MemoSendingTest, SendsLaterWhatItsServerHasMissed) {
    const QString there = account->serverAddress();
    const QList<Recording::Pointer> memos{
        memoWithSound(u"Evening"_s), memoWithSound(u"Evening"_s, 600), memoWithSound(u"By hand"_s)};
    setServer(u"127.0.0.1:1"_s);
    send(memos);
    const auto pending = PendingSends::all();
    ASSERT_EQ(pending.size(), 3);
    // A reason that has been told is kept with the entry, so that it is known at the next attempt.
    for (const auto &entry : pending)
        EXPECT_FALSE(entry.toldReason.isEmpty());
    PendingSends::removeMemo(memos[2]->uid());

    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    EXPECT_EQ(PendingSends::all().size(), 2);
    setServer(there);
    // The new title has to be used, although sending began under the old one. The second memo
    // still arrives as “Evening 2”, even though no “Evening” lies on the server by then.
    memos[0]->setTitle(u"Named meanwhile"_s);
    memos[0]->commitSynchronously(true);
    // Only after the commit: what the file holds with its new title is what has to arrive.
    const QList<QByteArray> sounds = soundsOf(memos);
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    EXPECT_TRUE(PendingSends::all().isEmpty());
    EXPECT_TRUE(memos[0]->downloaded() && memos[1]->downloaded() && !memos[2]->downloaded());
    EXPECT_TRUE(arrived(u"Named meanwhile.wav"_s) == sounds[0]);
    EXPECT_TRUE(arrived(u"Evening 2.wav"_s) == sounds[1]);
}

TEST_F(MemoSendingTest, NamesWhatCouldNotBeSentAsTheListDoes) {
    const auto page = make<ViewController>();
    hands.window->setRootViewController(page);
    const auto memo = memoWithSound(u"Just recorded"_s);
    setServer(u"127.0.0.1:1"_s);
    // Doesn't use send(), since the title has to change while the memo waits. The page is passed
    // on so that the failure can be shown on it.
    ASSERT_TRUE(MemoSending::sendToDefaultDestination(coordinator, {memo}, page, nullptr));
    memo->setTitle(u"Named since"_s);
    waitForNames(memo);
    // The change itself ends the rest.
    letNamesRest();
    // The change of title may begin the rest anew, so one rest might not be enough.
    letNamesRest();
    waitForEnd({memo});
    settle();
    const auto told = std::dynamic_pointer_cast<AlertController>(page->presentedViewController());
    ASSERT_TRUE(told);
    EXPECT_TRUE(told->message().startsWith(u"Named since could not be sent."_s))
        << qPrintable(told->message());
    PendingSends::removeMemo(memo->uid());
}

// A failed send leaves a copy of the memo for the next attempt. It has to go when nobody needs it:
// at once if the entry is removed, and with the next resume if the memo has been deleted.
TEST_F(MemoSendingTest, KeepsNoCopyOfWhatIsDeletedOrMarkedWhileItsServerIsOff) {
    const QList<Recording::Pointer> memos{memoWithSound(u"Deleted"_s), memoWithSound(u"Marked"_s)};
    setServer(u"127.0.0.1:1"_s);
    for (const auto &memo : memos)
        send({memo});
    // The paths are noted now, because copyOf needs the entries, and one of them is removed below.
    QStringList copies;
    for (const auto &entry : PendingSends::all())
        copies << PendingSends::copyOf(entry).path();
    const auto areThere = [&] {
        return std::ranges::count_if(
            copies, [](const QString &copy) { return FileManager::defaultManager().fileExists(copy); });
    };
    ASSERT_EQ(areThere(), 2);
    PendingSends::removeMemo(memos[1]->uid());
    EXPECT_EQ(areThere(), 1);
    list->eraseAndRemoveRecording(memos[0]);
    finishWork();
    MemoSending::resume(coordinator, nullptr);
    RecordingList::listOperationQueue()->drain();
    finishWork();
    EXPECT_EQ(areThere(), 0);
    // The entry of a memo that the list doesn't know can outlast resume, so it is removed here.
    PendingSends::removeMemo(memos[0]->uid());
}

// The destination is a folder instead of a server. Renaming it plays the part of pulling out the
// stick, and renaming it back that of plugging it in. In between, the entry must stay and nothing
// may be taken for sent.
TEST_F(MemoSendingTest, WaitsForTheStickThatItSendsTo) {
    const QTemporaryDir disks;
    const QString stick = disks.filePath(u"Stick"_s), drawer = disks.filePath(u"Drawer"_s);
    ASSERT_TRUE(QDir().mkpath(stick));
    const auto there = KTACAccount::accountWithAccountTypeIdentifier(u"Files"_s);
    // The folder has to exist when it is linked, and the link has to be made before the account is
    // saved, or the stored account would lead nowhere.
    ASSERT_TRUE(
        make<KTACAccountLinkerSecurityScopedURL>(there)->linkToFolder(Url::fromFilePath(stick, true)));
    bool isStored = false;
    KTACAccountStore::sharedStore()->saveAccount(there, [&](bool, const Error &) { isStored = true; });
    ASSERT_TRUE(wait([&] { return isStored; }));
    UserDefaults::setDefaultSendServerDescription(
        KTUISendSelectorViewController::sendURLString({.addresses = there->identifier()}));
    const auto memo = memoWithSound(u"Dictation"_s);
    ASSERT_TRUE(QFile::rename(stick, drawer));
    send({memo});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({memo});
    ASSERT_EQ(PendingSends::all().size(), 1);
    ASSERT_TRUE(QFile::rename(drawer, stick));
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({memo});
    EXPECT_TRUE(memo->downloaded());
    EXPECT_TRUE(QFile::exists(stick + u"/Dictation.wav"_s));
}

// Sending an unchanged memo twice leaves one file. After two more seconds are recorded into it,
// the mark is gone and the next send takes a second name, “Talk as wav 2.wav”, leaving the first
// file as it was. Sending that state twice adds nothing either.
TEST_F(MemoSendingTest, SendsAMemoAgainOnlyIfItHasChanged) {
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        const auto memo = memoWithSound(u"Talk as "_s + format, 440, format);
        const auto filesThere = [&] {
            // Counts the sounds by their extension only, so that bookmarks' files beside them
            // don't matter.
            return QDir(server.storeFolder()).entryList({u"*."_s + format}, QDir::Files).size();
        };
        for (int time = 0; time < 2; ++time) {
            send({memo});
            EXPECT_TRUE(memo->downloaded());
            EXPECT_EQ(filesThere(), 1);
        }
        const QByteArray first = arrived(memo->title() + u'.' + format);
        load(memo, RecordingAudioManager::RecordingMode);
        record(600, 2);
        coordinator->setRecording(nullptr);
        completeRecording(coordinator, memo);
        finishWork();
        EXPECT_FALSE(memo->downloaded());
        for (int time = 0; time < 2; ++time) {
            send({memo});
            EXPECT_TRUE(memo->downloaded());
            EXPECT_EQ(filesThere(), 2);
        }
        EXPECT_TRUE(arrived(memo->title() + u'.' + format) == first);
        EXPECT_GT(arrived(memo->title() + u" 2."_s + format).size(), first.size());

        // Whoever gets it next hasn't sent it.
        const QString file = server.storeFolder() + u'/' + memo->title() + u'.' + format;
        // With its file gone, the name is free again, and the memo is sent once more although it
        // hasn't changed. At this point it carries the mark itself, which the file on the server
        // must not show.
        ASSERT_TRUE(QFile::remove(file));
        send({memo});
        const auto sent = RecordingFile::recordingFileWithURL(Url::fromFilePath(file, false));
        EXPECT_FALSE(sent->loadMetadataAndReturnError().value(Recording::downloadedKey).toBool());
    }
}

TEST_F(MemoSendingTest, NeedsNoTextsBesideWhatTheSoundsFileHolds) {
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        const auto memo = memoWithSound(u"Sound only "_s + format, 440, format);
        memo->setTranscription(SVTranscription({{0, 0.4, u"one"_s}, {0.5, 0.4, u"two"_s}}));
        memo->commitSynchronously(true);
        send({memo});
        EXPECT_TRUE(memo->downloaded());
        // The title ends in the format, so the pattern “*wav*” would also find “Sound only
        // wav.vtt” or a .txt of that name. The list therefore proves that the sound is there
        // alone.
        EXPECT_EQ(QDir(server.storeFolder()).entryList({u"*"_s + format + u'*'}, QDir::Files),
            QStringList{memo->title() + u'.' + format});
    }
}

// Tells two things apart: downloaded() stays true after a change of title, while isAsSent()
// compares the memo's present state with what was sent. A transcript made automatically doesn't
// count as a change; an edited one, tags and a title do.
TEST_F(MemoSendingTest, CountsAsSentUntilItsUserChangesIt) {
    const SVTranscription heard({{0, 0.4, u"one"_s}, {0.5, 0.4, u"two"_s}}), typed({{0, 0, u"Typed text"_s}});
    for (const QString &format : {u"wav"_s, u"m4a"_s}) {
        const auto isAsSent = [](const Recording::Pointer &memo) {
            bool isSame = false;
            // Asked on a background queue. The block writes to a local variable, so the queue has
            // to be drained before it is returned.
            DispatchQueue::global()->async([&] { isSame = memo->isAsSent(); });
            DispatchQueue::global()->drain();
            return isSame;
        };
        const auto memo = memoWithSound(u"Heard later "_s + format, 440, format);
        send({memo});
        memo->setTranscription(heard);
        memo->setTranscriptionType(Recording::AutomaticTranscription);
        memo->commitSynchronously(true);
        EXPECT_TRUE(isAsSent(memo));
        memo->setTranscription(typed);
        memo->setTranscriptionType(Recording::EditedTranscription);
        EXPECT_FALSE(isAsSent(memo));

        send({memo});
        EXPECT_TRUE(isAsSent(memo));
        // As the file gives it back.
        memo->setTranscription(memo->transcriptionFromURLCoordinately(memo->currentURL()));
        EXPECT_TRUE(isAsSent(memo));
        memo->setTags(u"\"speech\""_s);
        EXPECT_FALSE(isAsSent(memo));
        send({memo});
        EXPECT_TRUE(isAsSent(memo));
        memo->setTitle(u"Named later "_s + format);
        EXPECT_FALSE(isAsSent(memo));
        EXPECT_TRUE(memo->downloaded());
        // As former versions noted it.
        DispatchQueue::global()->async(
            [&] { memo->setSent(memo->stateOfNotes() + Recording::stateOfSound(memo->currentURL())); });
        DispatchQueue::global()->drain();
        EXPECT_TRUE(isAsSent(memo));
    }
}

// The name isn't plain ASCII, so it has to survive the way through URLs and back to be recognised
// on the server. The first memo's sound already lies there, byte for byte, and only the rest may
// follow.
TEST_F(MemoSendingTest, GoesOnWithWhatTheProgramsEndHasCutOff) {
    const QList<Recording::Pointer> memos{memoWithSound(u"Übung"_s), memoWithSound(u"Übung"_s, 600)};
    const QList<QByteArray> sounds = soundsOf(memos);
    const QString folder = server.storeFolder() + u'/';
    // The first one's sound has come, and something else has the second one's name.
    FileManager::defaultManager().writeFile(sounds[0], folder + u"Übung.wav"_s);
    // The third value is the name under which sending had begun. With it, “Übung.wav” is
    // recognised as this memo's own; the second entry has none, so for it the name is simply taken
    // and it becomes “Übung 2”.
    PendingSends::write({memos[0]->uid(), destination, u"Übung"_s});
    PendingSends::write({memos[1]->uid(), destination});
    PendingSends::write({u"gone"_s, destination});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    for (const auto &memo : memos)
        EXPECT_TRUE(memo->downloaded());
    EXPECT_TRUE(arrived(u"Übung.wav"_s) == sounds[0]);
    EXPECT_TRUE(arrived(u"Übung 2.wav"_s) == sounds[1]);
    // Two sounds and two bookmarks' files. A fifth file would mean that the first sound was sent a
    // second time.
    EXPECT_EQ(QDir(folder).entryList(QDir::Files).size(), 4);
    // An entry whose memo doesn't exist isn't sent by resume, and it is this call that has to
    // remove it.
    MemoSending::dropUnknown(list);
    EXPECT_TRUE(wait([] { return PendingSends::all().isEmpty(); }));
}

// An entry is noted under the memo and its destination with a line break between them. Earlier
// notes hold a boolean where a reason is read now: false must give no reason, not even as the text
// “false”, which isn't empty. Only true has to give one.
TEST(PendingSends, TakesNoNoteOfAnEarlierVersionForTold) {
    for (const QVariant &told : {QVariant(false), QVariant(u"false"_s), QVariant(true)}) {
        WorkNotes(u"Sends"_s)
            .write(u"memo\nserver"_s,
                {{u"Memo"_s, u"memo"_s}, {u"Destination"_s, u"server"_s}, {u"IsToldOf"_s, told}},
                WorkNotes::Outlives::Program);
        const auto entries = PendingSends::all();
        ASSERT_EQ(entries.size(), 1);
        EXPECT_EQ(entries.first().toldReason.isEmpty(), told != true);
        PendingSends::remove(entries.first());
    }
}

// An empty list makes every memo look deleted. Starting with one must not throw away notes about
// unfinished work, since the memos can still be found again from their files. Only after that may
// the entries of unknown memos go.
TEST_F(MemoSendingTest, UnfinishedWorkOutlastsADamagedDatabase) {
    const auto memo = memoWithSound(u"Talk"_s);
    const WorkNotes unclosed(u"Unclosed Memos"_s);
    // Each uid gets one pending send, two notes of words and one unclosed memo. Two uids give the
    // counts 2, 4 and 2; when only the real memo is left, they are 1, 2 and 1.
    for (const QString &uid : {memo->uid(), u"gone"_s}) {
        PendingSends::write({uid, destination});
        MissingWords::write({uid + u"-memo"_s, uid, u"en"_s, true, {}});
        MissingWords::write({uid + u"-take"_s, uid, u"en"_s, false, {{0, 0, 1}}});
        unclosed.write(uid, {}, WorkNotes::Outlives::Program);
    }
    const auto counts = [&] {
        return QList{PendingSends::all().size(), MissingWords::all().size(), unclosed.keys().size()};
    };
    // An empty one has taken its place.
    const QTemporaryDir folder;
    const auto next = make<RecordingListWithDBStorage>(folder.filePath(u"new.sql"_s));
    coordinator->setRecordingList(next);
    TranscriptionTaskCoordinator::beginUnfinishedTasks(next);
    MemoSending::resume(coordinator, nullptr);
    UnclosedMemos::find(next, [](const auto &) {});
    finishWork();
    EXPECT_EQ(counts(), (QList<qsizetype>{2, 4, 2}));
    // The files bring the memos back.
    next->updateAndAddRecordingsForReferenceLocations();
    MemoSending::dropUnknown(next);
    MissingWords::dropUnknown(next);
    UnclosedMemos::dropUnknown(next);
    RecordingList::listOperationQueue()->drain();
    finishWork();
    EXPECT_TRUE(next->recordingForUid(memo->uid()));
    EXPECT_EQ(counts(), (QList<qsizetype>{1, 2, 1}));
    PendingSends::remove(PendingSends::all().first());
    // The coordinator was given this list, so it may live longer than the temporary folder that
    // holds its database.
    next->closeDatabase();
}

// An upload that broke off has left its lock on the server and the token in the notes. With the
// token, the name can be used again instead of evading to “Talk 2”, and the note has to be gone
// afterwards.
TEST_F(MemoSendingTest, TakesTheNameThatItsBrokenUploadHasLocked) {
    const auto memo = memoWithSound(u"Talk"_s);
    const QString token = lockOnServer(u"Talk.wav"_s);
    const WorkNotes locks(u"Locks"_s);
    // Noted under the address without user and password; the user stands beside the token.
    locks.write(u"http://%1/Talk.wav"_s.arg(server.store), {{u"Token"_s, token}, {u"User"_s, u"ann"_s}},
        WorkNotes::Outlives::Program);
    PendingSends::write({memo->uid(), destination, u"Talk"_s});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({memo});
    EXPECT_TRUE(memo->downloaded());
    EXPECT_EQ(QDir(server.storeFolder()).entryList(QDir::Files), (QStringList{u"Talk.vtt"_s, u"Talk.wav"_s}));
    EXPECT_TRUE(locks.keys().isEmpty());
}

// The same lock, but without a note of its token: the name can't be had, so both the sound and its
// bookmarks move on to “Talk 2”.
TEST_F(MemoSendingTest, TakesAnotherNameWhereItsLockWasNeverNoted) {
    const auto memo = memoWithSound(u"Talk"_s);
    lockOnServer(u"Talk.wav"_s);
    PendingSends::write({memo->uid(), destination, u"Talk"_s});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({memo});
    EXPECT_TRUE(memo->downloaded());
    EXPECT_EQ(
        QDir(server.storeFolder()).entryList(QDir::Files), (QStringList{u"Talk 2.vtt"_s, u"Talk 2.wav"_s}));
}

// The entry says that sending under this name had begun, but the server doesn't hand out the file
// there, so it can't be compared. It could be a part of this memo or somebody else's, so it is
// neither replaced nor is the memo marked.
TEST_F(MemoSendingTest, KeepsFilesThatTheServerListsAndDoesNotGive) {
    const auto memo = memoWithSound(u"Unfetchable"_s);
    FileManager::defaultManager().writeFile("other", server.storeFolder() + u"/Unfetchable.wav"_s);
    PendingSends::write({memo->uid(), destination, u"Unfetchable"_s});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({memo});
    EXPECT_TRUE(arrived(u"Unfetchable.wav"_s) == "other");
    EXPECT_FALSE(memo->downloaded());

    // What is much older is another one, unless it may be a part of the memo, from a server whose clock is
    // wrong.
    FileManager::defaultManager().setAttributes(
        {{FileAttribute::modificationDate, QVariant::fromValue(memo->date()->addingSeconds(-7 * 86400.0))}},
        server.storeFolder() + u"/Unfetchable.wav"_s);
    for (const QString &sentAs : {u"Unfetchable"_s, QString()}) {
        // Has the same memo and destination as the entry left by the attempt before, so it takes
        // that one's place. With the name noted, the old file may still be a part of the memo and
        // nothing is marked. With no name noted, it belongs to something else, and the memo goes
        // to “Unfetchable 2”.
        PendingSends::write({memo->uid(), destination, sentAs});
        MemoSending::resume(coordinator, nullptr);
        waitForEnd({memo});
        EXPECT_EQ(memo->downloaded(), sentAs.isEmpty());
    }
    EXPECT_TRUE(arrived(u"Unfetchable.wav"_s) == "other");
    EXPECT_FALSE(arrived(u"Unfetchable 2.wav"_s).isNull());
}

// Here no name was noted before, and the file on the server is newer than the memo. It can't be
// the memo's own, so the memo takes the next name and leaves the file alone.
TEST_F(MemoSendingTest, TakesAnotherNameWhereItsOwnIsStillBeingRecorded) {
    const auto memo = memoWithSound(u"Unfetchable"_s);
    FileManager::defaultManager().writeFile("other", server.storeFolder() + u"/Unfetchable.wav"_s);
    const QList<QByteArray> sounds = soundsOf({memo});
    send({memo});
    EXPECT_TRUE(memo->downloaded());
    EXPECT_TRUE(arrived(u"Unfetchable.wav"_s) == "other");
    EXPECT_TRUE(arrived(u"Unfetchable 2.wav"_s) == sounds[0]);
}

// The fourth value of the entry names the local copy that was being sent. The server holds “as
// it”, the beginning of that copy's “as it was”, so the file there is recognised as the memo's own
// broken upload and may be replaced. The memo itself has changed since, so its present sound has
// to arrive and not the old copy, which is removed.
TEST_F(MemoSendingTest, ReplacesWhatItHasSentOfAMemoThatHasChangedSince) {
    const auto memo = memoWithSound(u"Talk"_s);
    const QString copy = KTNSURLSessionRestorationManager::temporaryFolderURL().path() + u"/copy.wav"_s;
    FileManager &files = FileManager::defaultManager();
    files.writeFile("as it was", copy);
    files.writeFile("as it", server.storeFolder() + u"/Talk.wav"_s);
    PendingSends::write({memo->uid(), destination, u"Talk"_s, u"copy.wav"_s});
    const QList<QByteArray> sounds = soundsOf({memo});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({memo});
    EXPECT_TRUE(memo->downloaded());
    EXPECT_TRUE(arrived(u"Talk.wav"_s) == sounds[0]);
    EXPECT_EQ(QDir(server.storeFolder()).entryList(QDir::Files).size(), 2);
    EXPECT_FALSE(files.fileExists(copy));
}

// An upload that the system carried on is taken up again by its session identifier. That only
// holds the path of the copy, so the memo is found through the entry with the same copy name. From
// then on, deleting the memo has to cancel the transfer.
TEST_F(MemoSendingTest, EndsWhatTheProgramsEndHasCutOffWhenItsMemoIsDeleted) {
    const auto memo = memoWithSound(u"Thrown away"_s);
    PendingSends::write({memo->uid(), destination, u"Thrown away"_s, u"copy.wav"_s});
    const auto sending = make<RecordingRestorationManager>(list);
    ASSERT_TRUE(sending->init(
        KTNSURLSessionRestorationManager::sessionIdentifierForTransfer(
            {.className = KTNSURLSessionRestorationManagerRelatedClassWebDAV,
                .operationType = BackgroundTransfer::Upload,
                .localURL = KTNSURLSessionRestorationManager::temporaryFolderURL().appendingPathComponent(
                    u"copy.wav"_s)}),
        {}));
    EXPECT_EQ(memo->uploadProgress(), sending->progress());
    list->eraseAndRemoveRecording(memo);
    finishWork();
    EXPECT_TRUE(sending->progress()->isCanceled());
    PendingSends::removeMemo(memo->uid());
}

// Covers the moment between the arrival of the files and the mark. An entry with hasArrived must
// only lead to the mark, without a new upload.
TEST_F(MemoSendingTest, OnlyMarksWhatHadArrivedBeforeTheProgramsEnd) {
    const auto memo = memoWithSound(u"Talk"_s);
    PendingSends::Entry entry;
    // The entry is caught while the upload starts, because it is gone once the memo is sent. It
    // holds what is needed to tell later whether the memo has changed.
    KTNSURLSessionRestorationManager::setTaskStartingHandler(
        [&](const BackgroundTransfer &) { entry = PendingSends::all().first(); });
    send({memo});
    KTNSURLSessionRestorationManager::setTaskStartingHandler({});
    // With an empty folder, any file that is sent again would be seen.
    EXPECT_TRUE(QDir(server.storeFolder()).removeRecursively() && QDir().mkdir(server.storeFolder()));
    entry.hasArrived = true;
    const auto isMarkedAnew = [&] {
        memo->setDownloaded(false);
        PendingSends::write(entry);
        MemoSending::resume(coordinator, nullptr);
        // Nothing is uploaded here, so the queue on which sends are worked off is drained instead
        // of waiting for a progress.
        KTUISendSelectorViewController::sendQueue()->drain();
        finishWork();
        EXPECT_TRUE(PendingSends::all().isEmpty());
        EXPECT_TRUE(QDir(server.storeFolder()).isEmpty());
        return memo->downloaded();
    };
    EXPECT_TRUE(isMarkedAnew());
    // The memo now differs from what had arrived, so the mark would be wrong. The entry goes all
    // the same, and nothing is sent.
    memo->bookmarks()->addBookmarkAtPosition(0.7);
    EXPECT_FALSE(isMarkedAnew());
}

// Goes on with an archive in two states: cut off while it was being packed, and complete on the
// server without an answer having come back. The archive is named after its first memo.
TEST_F(MemoSendingTest, GoesOnWithAnArchive) {
    const QList<Recording::Pointer> memos{memoWithSound(u"Talk"_s), memoWithSound(u"Talk"_s, 600)};
    const auto archives = [&] { return QDir(server.storeFolder()).entryList({u"*.zip"_s}, QDir::Files); };
    // What was cut off while it was packed begins anew.
    queueArchive(memos);
    QList<PendingSends::Entry> sent;
    QByteArray packed;
    const QString folder = KTNSURLSessionRestorationManager::temporaryFolderURL().path() + u'/';
    // Entries and packed file are both removed after a successful send, so they are caught at its
    // start to restore them below.
    KTNSURLSessionRestorationManager::setTaskStartingHandler([&](const BackgroundTransfer &) {
        sent = PendingSends::all();
        packed = FileManager::defaultManager().contentsOfFile(folder + sent[0].copyName);
    });
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    KTNSURLSessionRestorationManager::setTaskStartingHandler({});
    EXPECT_EQ(archives(), QStringList{u"Talk.zip"_s});
    EXPECT_TRUE(memos[0]->downloaded() && memos[1]->downloaded());
    EXPECT_TRUE(PendingSends::all().isEmpty());

    // One that has arrived without an answer isn't sent again.
    ASSERT_EQ(sent.size(), 2);
    // Restores the state just before the answer: the local copy, the entries and unmarked memos,
    // with the archive on the server. Resume has to see that both files are the same and only set
    // the marks.
    FileManager::defaultManager().writeFile(packed, folder + sent[0].copyName);
    for (qsizetype i = 0; i < 2; ++i) {
        memos[i]->setDownloaded(false);
        PendingSends::write(sent[i]);
    }
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    EXPECT_EQ(archives(), QStringList{u"Talk.zip"_s});
    EXPECT_TRUE(arrived(u"Talk.zip"_s) == packed);
    EXPECT_TRUE(memos[0]->downloaded() && memos[1]->downloaded());
}

// A kept archive may be sent again only as long as its memos still have the sound that was packed.
// One memo stays as it was, one gets another title, and one gets other sound; because of the last,
// the archive has to be packed anew and replace the one that is already on the server.
TEST_F(MemoSendingTest, PacksAnArchiveAnewWhenAMemoInItHasOtherSound) {
    const QList<Recording::Pointer> memos{
        memoWithSound(u"Same"_s), memoWithSound(u"Renamed"_s), memoWithSound(u"Other"_s)};
    queueArchive(memos);
    QList<PendingSends::Entry> sent;
    const QString folder = KTNSURLSessionRestorationManager::temporaryFolderURL().path() + u'/';
    KTNSURLSessionRestorationManager::setTaskStartingHandler([&](const BackgroundTransfer &) {
        sent = PendingSends::all();
        // Copied under another name, since the original is removed once it has arrived.
        FileManager::defaultManager().copyItem(folder + sent[0].copyName, folder + u"packed.zip"_s);
    });
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    KTNSURLSessionRestorationManager::setTaskStartingHandler({});
    ASSERT_EQ(sent.size(), 3);

    for (const auto &memo : memos)
        memo->setDownloaded(false);
    memos[1]->setTitle(u"New"_s);
    memos[1]->commitSynchronously(true);
    // As long as before.
    load(memos[2], RecordingAudioManager::RecordingMode);
    // Records one second over the existing second instead of inserting it. The length stays the
    // same, so a comparison of lengths alone wouldn't notice the new sound.
    coordinator->setPosition(0);
    coordinator->setInserting(false);
    record(700, 1);
    coordinator->setRecording(nullptr);
    completeRecording(coordinator, memos[2]);
    finishWork();
    for (PendingSends::Entry entry : std::as_const(sent)) {
        entry.copyName = u"packed.zip"_s;
        PendingSends::write(entry);
    }
    const QString there = account->serverAddress();
    // A vain attempt in between: it must keep all three entries and still let the next one replace
    // the old archive.
    setServer(u"127.0.0.1:1"_s);
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    EXPECT_EQ(PendingSends::all().size(), 3);
    setServer(there);
    const QList<QByteArray> sounds = soundsOf(memos);
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    for (const auto &memo : memos)
        EXPECT_TRUE(memo->downloaded());
    EXPECT_TRUE(PendingSends::all().isEmpty());
    // In place of the former one.
    const QStringList archives = QDir(server.storeFolder()).entryList(QDir::Files);
    ASSERT_EQ(archives.size(), 1) << qPrintable(archives.join(u'|'));
    const auto archive = KTNSFileManagerZip::managerForArchiveAtURL(
        Url::fromFilePath(server.storeFolder() + u'/' + archives[0], false));
    // The password of the archive stands in the address. Comparing the memo's present sound shows
    // that the packing was really done again.
    const MappedFile sound = archive->contentsAtURL(Url::fromString(u"zip://:seven@/Other.wav"_s));
    EXPECT_TRUE(sound.view() == sounds[2]);
}

// Packing can take long and needs room, so vain attempts have to reuse the archive that the first
// one packed. From the second attempt on, the kept file has to equal the former one, and there may
// be just one.
TEST_F(MemoSendingTest, KeepsOneCopyOfAnArchiveUntilItHasArrived) {
    const QList<Recording::Pointer> memos{memoWithSound(u"Waiting"_s), memoWithSound(u"Other"_s)};
    const QString folder = KTNSURLSessionRestorationManager::temporaryFolderURL().path();
    // What was sent goes a moment after its progress has ended.
    const auto areKept = [&](qsizetype copies) {
        return wait([&] { return QDir(folder).entryList({u"*Waiting*.zip"_s}).size() == copies; });
    };
    const QString there = account->serverAddress();
    setServer(u"127.0.0.1:1"_s);
    queueArchive(memos);
    QByteArray packed;
    for (int attempt = 0; attempt < 4; ++attempt) {
        MemoSending::resume(coordinator, nullptr);
        waitForEnd(memos);
        ASSERT_TRUE(areKept(1)) << attempt;
        const Url copy = PendingSends::copyOf(PendingSends::all().first());
        const QByteArray kept = FileManager::defaultManager().contentsOfFile(copy.path());
        EXPECT_FALSE(kept.isEmpty());
        EXPECT_TRUE(attempt == 0 || kept == packed) << "packed anew";
        packed = kept;
    }
    setServer(there);
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    EXPECT_TRUE(arrived(u"Waiting.zip"_s) == packed);
    EXPECT_TRUE(areKept(0));
}

// A memo that is deleted after packing must not reach the server in the archive. First the
// deletion happens while a packed copy waits, then while packing is still going on.
TEST_F(MemoSendingTest, LeavesDeletedMemosOutOfAnArchive) {
    const QList<Recording::Pointer> memos{
        memoWithSound(u"First"_s), memoWithSound(u"Second"_s), memoWithSound(u"Third"_s)};
    const auto remove = [&](const Recording::Pointer &memo) {
        list->eraseAndRemoveRecording(memo);
        finishWork();
    };
    const auto sounds = [&](const QString &name) {
        const Url file = Url::fromFilePath(server.storeFolder() + u'/' + name, false);
        QStringList names = KTNSFileManagerZip::managerForArchiveAtURL(file)
                                ->contentsOfDirectoryAtURL(Url::fromString(u"zip://:seven@/"_s))
                                .value_or(QStringList())
                                .filter(u".wav"_s);
        names.sort();
        return names;
    };
    const QString there = account->serverAddress();
    setServer(u"127.0.0.1:1"_s);
    queueArchive(memos);
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    // All of it had come, and only the answer hadn't.
    const Url packed = PendingSends::copyOf(PendingSends::all().first());
    // Puts the packed archive on the server as if its upload had ended there. It still contains
    // the deleted memo, so it has to disappear in the end, and the new one is named after the
    // first memo that is left.
    FileManager::defaultManager().copyItem(packed.path(), server.storeFolder() + u"/First.zip"_s);
    remove(memos[0]);
    // It's still away, and so is the next start.
    for (int start = 0; start < 2; ++start) {
        MemoSending::dropUnknown(list);
        finishWork();
        MemoSending::resume(coordinator, nullptr);
        waitForEnd(memos);
    }
    setServer(there);
    MemoSending::resume(coordinator, nullptr);
    waitForEnd(memos);
    EXPECT_EQ(sounds(u"Second.zip"_s), (QStringList{u"Second.wav"_s, u"Third.wav"_s}));
    EXPECT_EQ(QDir(server.storeFolder()).entryList(QDir::Files), QStringList{u"Second.zip"_s});
    EXPECT_TRUE(memos[1]->downloaded() && memos[2]->downloaded());
    MemoSending::dropUnknown(list);
    EXPECT_TRUE(wait([] { return PendingSends::all().isEmpty(); }));

    // While it's being packed.
    const auto words = KTNSProgress::progress();
    memos[1]->setTranscriptionProgress(words);
    queueArchive({memos[1], memos[2]});
    MemoSending::resume(coordinator, nullptr);
    finishWork();
    remove(memos[1]);
    waitForEnd({memos[2]});
    EXPECT_EQ(sounds(u"Third.zip"_s), QStringList{u"Third.wav"_s});
    // Nobody else would end this progress, as the memo that it belonged to is deleted.
    words->setProgressFinishedWithError();
    MemoSending::dropUnknown(list);
    EXPECT_TRUE(wait([] { return PendingSends::all().isEmpty(); }));
}

// An entry for another destination doesn't count, one for the default does. A memo that is already
// marked counts as well, even without an entry.
TEST_F(MemoSendingTest, KnowsWhatGoesToTheDefaultDestinationByItself) {
    const auto memo = newMemo();
    const PendingSends::Entry elsewhere{memo->uid(), u"uploadto:Other"_s}, there{memo->uid(), destination};
    PendingSends::write(elsewhere);
    EXPECT_FALSE(MemoSending::isSentByItself(memo));
    PendingSends::write(there);
    EXPECT_TRUE(MemoSending::isSentByItself(memo));
    PendingSends::remove(elsewhere);
    PendingSends::remove(there);
    EXPECT_FALSE(MemoSending::isSentByItself(memo));
    memo->setDownloaded(true);
    EXPECT_TRUE(MemoSending::isSentByItself(memo));
}

// Several takes into one memo are one recording: the handler may be called only when the session
// leaves the memo, here by beginning the next. Two takes followed by a new memo have to give one
// call and not two.
TEST_F(MemoSendingTest, SendsEachRecordingOnceWhenItEnds) {
    const auto session = make<RecordingSession>(coordinator);
    QList<Recording::Pointer> sent;
    session->setRecordedHandler([&](const Recording::Pointer &memo) {
        sent << memo;
        return MemoSending::sendToDefaultDestination(coordinator, {memo}, nullptr, nullptr);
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
    // The next one, of the same minute and title, runs while the first is joined and sent.
    const auto second = session->beginNew();
    // Equal titles make sure that the two memos can't be mixed up by name while one is being sent
    // and the other recorded.
    EXPECT_EQ(second->title(), first->title());
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(2);
    EXPECT_EQ(sent, QList{first});
    letNamesRest();
    waitForEnd({first});
    EXPECT_TRUE(first->downloaded());
    session->starter()->stop();
    session->finish();
    EXPECT_EQ(sent, (QList{first, second}));
    letNamesRest();
    waitForEnd({second});
    EXPECT_TRUE(second->downloaded());
    // Sending the first memo must not have disturbed the second one's recording, which ran at the
    // same time.
    expectSound(*second, {{440, 0}});
    // Opened, and closed again without a take.
    coordinator->setRecording(first, RecordingAudioManager::RecordingMode);
    coordinator->setRecording(nullptr);
    EXPECT_EQ(sent.size(), 2);
}

// Goes through all that can keep a recording from being sent: another take, the sheets for title,
// tags and reminder, the transcript's editor and a bookmark's details. While one is open, even 60
// seconds change nothing; after it closes, the rest begins anew, so 7 seconds are still too short.
TEST_F(MemoSendingTest, SendsARecordingWithTheTitleTagsAndTextThatItGetsAfterItsEnd) {
    const auto page = make<ViewController>();
    hands.window->setRootViewController(page);
    const auto session = make<RecordingSession>(coordinator);
    session->setRecordedHandler([&](const Recording::Pointer &memo) {
        return MemoSending::sendToDefaultDestination(coordinator, {memo}, nullptr, nullptr);
    });
    const auto memo = session->beginNew();
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(2);
    session->finish();
    // Still waiting means both: no file on the server, and a progress that the memo still has.
    // Either one alone could also be true after a failure or before the start.
    const auto isStillHere = [&](double seconds) {
        MainLoop::shared().advance(seconds);
        finishWork();
        return QDir(server.storeFolder()).isEmpty() && memo->uploadProgress();
    };
    const auto type = [&](const QString &text) {
        settle();
        ASSERT_TRUE(dynamic_cast<TextField *>(QApplication::focusWidget()));
        // Somebody thinks about it.
        EXPECT_TRUE(isStillHere(60));
        QTest::keyClicks(QApplication::focusWidget(), text);
        // Return closes one sheet and may lead to another, so it is pressed until none is left.
        while (page->presentedViewController()) {
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
            settle();
        }
    };
    EXPECT_TRUE(isStillHere(7));
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    // 7 seconds before and 12 of recording make 19, more than the rest lasts. So it has to be the
    // recording that holds the memo back.
    advance(12);
    session->finish();
    EXPECT_TRUE(isStillHere(7));
    presentTitleSheet(page, memo);
    type(u"Toast"_s);
    EXPECT_TRUE(isStillHere(7));
    presentTagsSheet(page, memo);
    type(u"thesis"_s);
    EXPECT_TRUE(isStillHere(7));
    registerTranscriptionEditor();
    const auto transcript = make<TranscriptionEditCoordinator>(page, memo);
    transcript->startCoordinator();
    EXPECT_TRUE(isStillHere(60));
    const auto editor = std::dynamic_pointer_cast<TranscriptionEditViewController>(transcript->controller());
    QTest::keyClicks(editor->textView(), u"Dear guests"_s);
    EXPECT_TRUE(isStillHere(60));
    editor->navigationItem()->rightItems().first()->perform();
    EXPECT_TRUE(isStillHere(7));
    presentReminderSheet(page, memo);
    EXPECT_TRUE(isStillHere(60));
    page->presentedViewController()->presentation()->endByUser();
    settle();
    EXPECT_TRUE(isStillHere(7));
    memo->bookmarks()->addBookmarkAtPosition(1);
    page->present(make<NavigationController>(make<BookmarksViewController>(coordinator)));
    settle();
    press(u"Details"_s);
    EXPECT_TRUE(isStillHere(60));
    QTest::keyClicks(QApplication::focusWidget(), u"The bride laughs"_s);
    press(u"Done"_s);
    EXPECT_TRUE(isStillHere(7));
    // The list of bookmarks may stay open.
    letNamesRest();
    waitForEnd({memo});
    EXPECT_TRUE(memo->downloaded());
    // The bookmarks are expected under “Toast_”, beside the typed text in “Toast.txt”.
    EXPECT_TRUE(arrived(u"Toast_.vtt"_s).contains("The bride laughs"));
    const QStringList sounds = QDir(server.storeFolder()).entryList({u"*.m4a"_s, u"*.wav"_s}, QDir::Files);
    // One sound only: ending the second take must not have sent the memo a second time.
    ASSERT_EQ(sounds, QStringList{u"Toast."_s + memo->format()});
    const auto notes =
        RecordingFile::recordingFileWithURL(Url::fromFilePath(server.storeFolder() + u'/' + sounds[0], false))
            ->loadMetadataAndReturnError();
    EXPECT_EQ(notes.value(RecordingFileMetadataKeyTitle).toString(), u"Toast");
    EXPECT_EQ(notes.value(Recording::tagsKey).toString(), u"\"thesis\"");
    QFile words(server.storeFolder() + u"/Toast.txt"_s);
    ASSERT_TRUE(words.open(QFile::ReadOnly));
    EXPECT_EQ(words.readAll(), "Dear guests");
}

// The memo waits from an earlier run while somebody records into it. Resume begins one send, and
// the end of the recording asks for another. The earlier one has to stop, and one file with one
// name may arrive.
TEST_F(MemoSendingTest, SendsOnceWhatIsRecordedIntoWhileItWaitsForItsServer) {
    const auto memo = memoWithSound(u"Gone on with"_s);
    PendingSends::write({memo->uid(), destination});
    const auto session = make<RecordingSession>(coordinator);
    session->setRecordedHandler([&](const Recording::Pointer &recorded) {
        return MemoSending::sendToDefaultDestination(coordinator, {recorded}, nullptr, nullptr);
    });
    coordinator->setRecording(memo);
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    MemoSending::resume(coordinator, nullptr);
    // Held here, because the memo gets another progress when the recording ends.
    const auto earlier = memo->uploadProgress();
    advance(2);
    session->finish();
    waitForNames(memo);
    letNamesRest();
    waitForEnd({memo});
    EXPECT_TRUE(wait([&] { return earlier->isStopped(); }));
    EXPECT_TRUE(memo->downloaded());
    EXPECT_EQ(
        QDir(server.storeFolder()).entryList({u"*.wav"_s}, QDir::Files), QStringList{u"Gone on with.wav"_s});
    EXPECT_TRUE(PendingSends::all().isEmpty());
}

// Going to the background and quitting are told apart. In the background the memo keeps waiting
// for its name, but when the program ends, it has to be sent at once, within the time for
// background tasks. The second round does this with an encrypted archive.
TEST_F(MemoSendingTest, SendsAShortMemoWhileTheProgramEnds) {
    registerQuillar();
    registerPasswordEncryption();
    const QList<Recording::Pointer> memos{memoWithSound(u"Note"_s), memoWithSound(u"Note"_s)};
    const auto lifecycle = AppLifecycle::shared();
    for (const auto &memo : memos) {
        const bool isEncrypted = memo != memos[0];
        if (isEncrypted)
            UserDefaults::setDefaultSendServerDescription(
                KTUISendSelectorViewController::sendURLString({.addresses = account->identifier(),
                    .password = u"seven"_s,
                    .encryptionType = SendEncryptionAES256}));
        ASSERT_TRUE(MemoSending::sendToDefaultDestination(coordinator, {memo}, nullptr, nullptr));
        // An archive has more steps before it waits for names, so 4 are awaited instead of 2. With
        // fewer, the title below could be set before the waiting has begun.
        waitForNames(memo, isEncrypted ? 4 : 2);
        lifecycle->setState(AppLifecycle::State::Background);
        MainLoop::shared().advance(3);
        finishWork();
        EXPECT_TRUE(memo->uploadProgress()) << "it may be named after the machine has slept";
        lifecycle->setState(AppLifecycle::State::Inactive);

        // A sheet has just given it that.
        memo->setTitle(u"Named last"_s);
        // Has to be posted before the change to the background, since that alone would leave the
        // memo waiting, as just seen.
        NotificationCenter::defaultCenter().post(AppLifecycle::willQuit, lifecycle);
        lifecycle->setState(AppLifecycle::State::Background);
        lifecycle->finishBackgroundTasks(60);
        EXPECT_TRUE(memo->downloaded());
        EXPECT_FALSE(arrived(isEncrypted ? u"Named last.zip"_s : u"Named last.wav"_s).isNull());
        lifecycle->setState(AppLifecycle::State::Inactive);
    }
}

// The new title comes after 7 seconds and the check 7 seconds later. That makes 14, longer than
// one rest, so the memo is still here only if the title has begun the rest anew.
TEST_F(MemoSendingTest, LetsWhatTheProgramsEndHasLeftBeNamedFirst) {
    const auto memo = memoWithSound(u"Just recorded"_s);
    PendingSends::write({memo->uid(), destination});
    MemoSending::resume(coordinator, nullptr, false);
    waitForNames(memo);
    MainLoop::shared().advance(7);
    memo->setTitle(u"Named at last"_s);
    MainLoop::shared().advance(7);
    finishWork();
    EXPECT_TRUE(memo->uploadProgress());
    letNamesRest();
    waitForEnd({memo});
    EXPECT_FALSE(arrived(u"Named at last.wav"_s).isNull());
}

// With automatic transcription, a send waits for the words, so that they arrive with the sound. A
// mail that somebody is writing takes what there is, and memos without a transcription under way
// mustn't be held up.
TEST_F(MemoSendingTest, SendsARecordingByItselfOnceItHasItsWords) {
    // Recorded before automatic transcription is switched on, so it has no words to wait for.
    const auto other = memoWithSound(u"Other"_s);
    const auto service = make<SimulatedService>();
    SVSpeechRecognizer::setCatalogue(std::make_shared<SimulatedCatalogue>(service));
    UserDefaults::setTranscriptionDefaultServiceIdentifier(service->identifier());
    UserDefaults::setAutomaticallyTranscribeMemos(true);
    MainLoop::shared().runPending();
    const auto session = make<RecordingSession>(coordinator);
    session->setRecordedHandler([&](const Recording::Pointer &memo) {
        return MemoSending::sendToDefaultDestination(coordinator, {memo}, nullptr, nullptr);
    });
    const auto memo = session->beginNew();
    session->record();
    ASSERT_TRUE(wait([&] { return coordinator->isTaking(); }));
    advance(2);
    session->starter()->stop();
    session->finish();
    // A mail that somebody writes doesn't wait.
    QStringList copies;
    const auto items = MemoSending::itemsForMemos(coordinator, {memo});
    SendCopies::make(items, SendCopies::progressesForItems(items, nullptr), nullptr,
        [&](const SendCopies &made) { copies = made.paths; });
    EXPECT_TRUE(wait([&] { return !copies.isEmpty(); }));
    finishWork();
    EXPECT_TRUE(memo->uploadProgress());
    EXPECT_TRUE(QDir(server.storeFolder()).isEmpty());

    service->own->finish(0);
    letNamesRest();
    waitForEnd({memo});
    EXPECT_TRUE(memo->downloaded());
    // Drops only the last extension: “a.b.m4a” gives “a.b”.
    const QString name = memo->fileName().section(u'.', 0, -2);
    EXPECT_TRUE(arrived(name + u".vtt"_s).contains("a1")) << arrived(name + u".vtt"_s).constData();

    // What the next start goes on with waits for them, too, and lets the others pass.
    const auto next = memoWithSound(u"Next"_s);
    for (const auto &one : {next, other})
        PendingSends::write({one->uid(), destination});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({other});
    EXPECT_TRUE(other->downloaded());
    EXPECT_TRUE(next->uploadProgress());
    service->own->finish(1);
    letNamesRest();
    waitForEnd({next});
    EXPECT_TRUE(next->downloaded());
    UserDefaults::setAutomaticallyTranscribeMemos(false);
    SVSpeechRecognizer::setCatalogue(nullptr);
}

// While the transcript of one memo is open, somebody may still be changing it, so the memo waits.
// The other one has to be sent meanwhile, and the first only after the editor has closed.
TEST_F(MemoSendingTest, LetsOtherMemosPassOneWhoseTranscriptIsOpen) {
    registerTranscriptionEditor();
    const auto open = memoWithSound(u"Open"_s), other = memoWithSound(u"Other"_s);
    const auto page = make<ViewController>();
    hands.window->setRootViewController(page);
    const auto transcript = make<TranscriptionEditCoordinator>(page, open);
    transcript->startCoordinator();
    finishWork();
    for (const auto &memo : {open, other})
        PendingSends::write({memo->uid(), destination});
    MemoSending::resume(coordinator, nullptr);
    waitForEnd({other});
    EXPECT_TRUE(other->downloaded());
    EXPECT_TRUE(open->uploadProgress());
    transcript->stopCoordinator();
    letNamesRest();
    waitForEnd({open});
    EXPECT_TRUE(open->downloaded());
}

// The transcript is started by hand on the memo's page, not automatically, and the send has to
// wait for it all the same.
TEST_F(MemoSendingTest, SendsAMemoOnceItHasTheTranscriptThatItsPageMakes) {
    registerTranscriptionScreens();
    registerTranscriptionEditor();
    const auto service = make<SimulatedService>();
    SVSpeechRecognizer::setCatalogue(std::make_shared<SimulatedCatalogue>(service));
    const auto memo = memoWithSound(u"Speech"_s);
    const auto page = make<ViewController>();
    hands.window->setRootViewController(page);
    make<TranscriptionEditCoordinator>(page, memo)->startCoordinator();
    // The button becomes usable only once the recognizer's catalogue has answered, so a press
    // right away might fail.
    ASSERT_TRUE(wait([&] {
        const auto *button = control(u"Transcribe"_s);
        return button && button->isEnabled();
    }));
    for (const QString &button : {u"Transcribe"_s, u"Start"_s, u"Done"_s})
        press(button);
    std::atomic<bool> hasWords = false;
    // Each report of the progress overwrites the value, so the last one counts. By then the memo
    // must already have its words, because a send waiting for the same progress goes on at that
    // moment.
    memo->transcriptionProgress()->addProgressListeningBlock(
        [&](const auto &) { hasWords = !memo->transcription().isEmpty(); });
    PendingSends::write({memo->uid(), destination});
    MemoSending::resume(coordinator, nullptr);
    finishWork();
    EXPECT_TRUE(memo->uploadProgress());
    EXPECT_TRUE(QDir(server.storeFolder()).isEmpty());

    service->own->finish(0);
    waitForEnd({memo});
    EXPECT_TRUE(hasWords) << "it may be sent too early";
    EXPECT_TRUE(memo->downloaded());
    const QByteArray words = arrived(memo->fileName().section(u'.', 0, -2) + u".vtt"_s);
    EXPECT_TRUE(words.contains("a0")) << words.constData();
    SVSpeechRecognizer::setCatalogue(nullptr);
}
