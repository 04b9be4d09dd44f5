/*
 * Plays two devices that share a folder through a program that copies files. Each Device has its
 * own database and its own copy of the folder, and Synchronizer carries whole files between the
 * two. A typical test writes on one or both sides, lets run() carry the files over, lets scan()
 * take them into the lists, and compares memos, titles and words. The environment variable, the
 * containers and the cloud container belong to the whole process, so a device has to be woken
 * before its list is used.
 */
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "SonveraShared/Model/TagList.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QStandardPaths>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>

namespace {

/// A device with a list of its own over its own copy of the folder. One of them is awake at a time.
class Device {
public:
    explicit Device(const QString &home)
        : m_home(home)
        , m_cloud(make<CloudContainer>(Url::fromFilePath(home + u"/cloud"_s, true))) {
        QDir().mkpath(folder());
        // The shared state must point to this device before its list is made, or the list would be
        // set up under the device that was awake before.
        wake();
        list = make<RecordingListWithDBStorage>(home + u"/recordingsdb.sql"_s);
        list->setUseiCloud(true);
        scan();
    }
    QString folder() const { return m_home + u"/cloud/Documents"_s; }
    void wake() const {
        // The variable is set before the reset, so that what Containers finds out afterwards
        // belongs to this home.
        qputenv("SONVERA_HOME", QFile::encodeName(m_home + u"/own"_s));
        Containers::reset();
        CloudContainer::setShared(m_cloud);
    }
    void scan() const {
        wake();
        // Each round starts an update and waits for the work it sets off. The second one sees the
        // folder as the first has left it.
        for (int round = 0; round < 2; ++round) {
            list->updateAndAddRecordingsForReferenceLocations();
            finishMemoWork();
        }
    }
    /// Of all memos, in order.
    QStringList uids() const {
        QStringList uids;
        for (const auto &memo : list->arrayCopy())
            uids.append(memo->uid());
        // Sorted, so that two devices can be compared whatever the order in their lists.
        // Duplicates stay in and can be found by the tests.
        uids.sort();
        return uids;
    }
    QStringList titles() const {
        QStringList titles;
        for (const auto &memo : list->arrayCopy())
            titles.append(memo->title());
        titles.sort();
        return titles;
    }
    QStringList texts() const {
        wake();
        QStringList texts;
        // The transcripts are read on a thread of their own, and join() waits for it, so the list
        // of texts is not used from two threads at once.
        std::thread([&] {
            for (const auto &memo : list->arrayCopy())
                texts.append(memo->transcription().formattedString());
        }).join();
        texts.sort();
        return texts;
    }
    // Changes the first memo of the list, so the list must not be empty, and with several memos
    // the caller doesn't choose which one is meant.
    void write(const QString &text) const {
        wake();
        const auto memo = list->arrayCopy().first();
        memo->setStar(1);
        // A segment that starts and ends at 0 holds plain words without times.
        memo->setTranscription(SVTranscription({{0, 0, text}}));
        EXPECT_TRUE(memo->commitSynchronously(true));
        finishMemoWork();
    }

    // Not const, because the fixture lets go of the list while the device is awake.
    RecordingListWithDBStorage::Pointer list;

private:
    const QString m_home;
    const std::shared_ptr<CloudContainer> m_cloud;
};

/// Brings whole files from one folder into the other, as people's programs for that do: what was changed in
/// both stays as it is here, and comes as a copy of another name from there.
class Synchronizer {
public:
    // In conflictName, %1 stands for the name without its extension and %2 for the extension:
    // "Memo.m4a" becomes "Memo (conflict).m4a".
    Synchronizer(const Device &here, const Device &there, const QString &conflictName = u"%1 (conflict).%2"_s)
        : m_here(here.folder())
        , m_there(there.folder())
        , m_conflictName(conflictName) {}

    // Compares both folders with what they held after the last run. If that was A and the contents
    // are now B here and A there, B goes there; with A here and C there, C comes here; with B and
    // C, B keeps the name on both sides and C goes into a copy on both.
    void run() {
        const auto ours = contentsOf(m_here), theirs = contentsOf(m_there);
        QSet<QString> names(ours.keyBegin(), ours.keyEnd());
        names.unite({theirs.keyBegin(), theirs.keyEnd()});
        for (const QString &name : std::as_const(names)) {
            // A name that is missing gives a null array, so new and deleted files need no branch
            // of their own: for a new file here, the other side equals the unknown old state and
            // gets the content; for a deleted one, put() is handed null and removes it.
            const QByteArray one = ours.value(name), other = theirs.value(name), known = m_known.value(name);
            if (one == other)
                continue;
            if (one == known) {
                put(m_here, name, other);
            } else if (other == known) {
                put(m_there, name, one);
            } else {
                const QFileInfo file(name);
                const QString copy = m_conflictName.arg(file.completeBaseName(), file.suffix());
                put(m_there, copy, other);
                put(m_there, name, one);
                put(m_here, copy, other);
            }
        }
        // Both folders hold the same files now, so it is enough to read one of them.
        m_known = contentsOf(m_here);
    }

private:
    static QHash<QString, QByteArray> contentsOf(const QString &folder) {
        QHash<QString, QByteArray> contents;
        // Hidden files are included so that the mark each device puts into its folder travels too.
        for (const QString &name : QDir(folder).entryList(QDir::Files | QDir::Hidden))
            contents.insert(name, FileManager::defaultManager().contentsOfFile(folder + u'/' + name));
        return contents;
    }
    // The content is written under a hidden name and then renamed over the old file, so the place
    // holds either the old file or the complete new one. Null content means that the file is to
    // go, and it must exist then.
    void put(const QString &folder, const QString &name, const QByteArray &content) {
        const QString place = folder + u'/' + name, hidden = folder + u"/.new"_s;
        if (content.isNull()) {
            EXPECT_TRUE(QFile::remove(place));
            return;
        }
        QFile file(hidden);
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.write(content) == content.size());
        file.close();
        // Nobody saves twice in a second.
        const timespec times[2] = {{0, UTIME_OMIT}, {time(nullptr) + 10 * ++m_count, 0}};
        EXPECT_EQ(utimensat(AT_FDCWD, qPrintable(hidden), times, 0), 0);
        EXPECT_EQ(std::rename(qPrintable(hidden), qPrintable(place)), 0);
    }

    const QString m_here, m_there, m_conflictName;
    QHash<QString, QByteArray> m_known;
    int m_count = 0;
};

class SharedFolderTest : public testing::Test {
protected:
    // This body runs before the members are destroyed, so the temporary folder still exists while
    // the databases are closed. Each device is awake while its list is closed and released, and
    // the former environment comes back after both are done.
    ~SharedFolderTest() override {
        for (Device *device : {&one, &other}) {
            device->wake();
            device->list->closeDatabase();
            device->list = nullptr;
            finishMemoWork();
        }
        CloudContainer::setShared(nullptr);
        qputenv("SONVERA_HOME", m_home);
        Containers::reset();
    }
    // Puts a file into the folder behind the list's back, as another program would, and lets the
    // scan make a memo of it. The name must be free, since QFile::copy() doesn't overwrite.
    void putMemo(const Device &device, const QString &name) const {
        const QString sound = folder.filePath(u"sound.m4a"_s);
        saveSound(sound, tone({44100, 1}, 1, 440));
        EXPECT_TRUE(QFile::copy(sound, device.folder() + u'/' + name));
        device.scan();
    }

    // Must be declared above the devices, whose constructors overwrite the variable. The folder
    // has to exist before them as well.
    const QByteArray m_home = qgetenv("SONVERA_HOME");
    const QTemporaryDir folder;
    // The second one is built last and is therefore the one awake when a test begins.
    Device one{folder.filePath(u"one"_s)}, other{folder.filePath(u"other"_s)};
};

} // namespace

TEST_F(SharedFolderTest, AConflictCopyStaysOneMemoWithItsOwnWords) {
    int number = 0;
    for (const QString &form : {u"%1 (laptop's conflicted copy 2026-01-05).%2"_s,
             u"%1.sync-conflict-20260105-103000-ABCDEFG.%2"_s}) {
        SCOPED_TRACE(qPrintable(form));
        // Clears what the previous pattern left. Without QDir::Hidden the listing passes over the
        // marks, so the folders remain the ones the devices know.
        for (const Device *device : {&one, &other})
            for (const QString &name : QDir(device->folder()).entryList(QDir::Files))
                QFile::remove(device->folder() + u'/' + name);
        // The lists have to drop the memos of the last round, because write() takes the first one
        // it finds.
        one.scan();
        other.scan();
        Synchronizer sync(one, other, form);
        // Evens out the folders and remembers their state before there is a memo, so that its file
        // later counts as new on one side.
        sync.run();
        putMemo(one, u"Memo %1.m4a"_s.arg(++number));
        one.write(u"old"_s);
        sync.run();
        other.scan();
        ASSERT_EQ(other.uids(), one.uids());
        // Both sides now change the same synchronized file, which makes the next run put one
        // version into a copy.
        one.write(u"from one"_s);
        other.write(u"from the other"_s);
        // Several rounds show that the result settles: the copy must not lead to further copies,
        // nor may the two memos merge again.
        for (int round = 0; round < 4; ++round) {
            sync.run();
            one.scan();
            other.scan();
        }
        const QStringList texts = {u"from one"_s, u"from the other"_s};
        EXPECT_EQ(one.texts(), texts);
        EXPECT_EQ(other.texts(), texts);
        EXPECT_EQ(one.uids(), other.uids());
        // removeDuplicates() returns how many it took out, so 0 means that the copy got a uid of
        // its own.
        EXPECT_EQ(one.uids().removeDuplicates(), 0);
        const QString title = u"Memo %1"_s.arg(number);
        // The copy takes its title from its file name; chopped(4) cuts off ".m4a".
        EXPECT_EQ(one.titles(), (QStringList{title, form.arg(title, u"m4a"_s).chopped(4)}));
        EXPECT_EQ(other.titles(), one.titles());
    }
}

TEST_F(SharedFolderTest, FoldersThatWereBothNewBecomeOne) {
    putMemo(one, u"One.m4a"_s);
    putMemo(other, u"Other.m4a"_s);
    // Each has marked its folder; one mark stays.
    const QString mark = u"/.Sonvera"_s;
    // Stands for a synchronizer that let the mark of the first folder win, so the second device
    // now finds a mark it didn't write.
    ASSERT_TRUE(QFile::remove(other.folder() + mark));
    ASSERT_TRUE(QFile::copy(one.folder() + mark, other.folder() + mark));
    const QByteArray name = FileManager::defaultManager().contentsOfFile(one.folder() + mark);
    Synchronizer(one, other).run();
    // Both devices must still accept the folder: each can move a new memo into it and leaves the
    // mark as it is.
    for (const Device *device : {&one, &other}) {
        device->wake();
        const auto memo = device->list->addRecording();
        memo->setFileName(MemoFolders::uniqueFileNameWithExtension(u"m4a"_s, u"New"_s), false);
        saveSound(memo->currentURL().path(), tone({44100, 1}, 1, 440));
        Error error;
        EXPECT_TRUE(memo->makeRecordingUbiquitous(&error)) << qPrintable(error.localizedDescription());
        EXPECT_EQ(FileManager::defaultManager().contentsOfFile(device->folder() + mark), name);
        finishMemoWork();
    }
    // Another folder in its place isn't it.
    other.wake();
    QDir(other.folder()).removeRecursively();
    QDir().mkpath(other.folder());
    ASSERT_TRUE(FileManager::defaultManager().writeFile("another", other.folder() + mark));
    other.scan();
    // The folder holds no memo files any more, but its mark is a different one, so this must not
    // be taken for a deletion. The two are Other.m4a and the new memo; One.m4a had arrived as a
    // file without a scan to take it up.
    EXPECT_EQ(other.list->count(), 2);
}

TEST_F(SharedFolderTest, WordsThatArriveWhileOthersAreUnsavedStay) {
    Synchronizer sync(one, other);
    putMemo(one, u"Memo.m4a"_s);
    one.write(u"old"_s);
    sync.run();
    other.scan();
    EXPECT_EQ(other.texts(), QStringList{u"old"_s});
    one.write(u"from one"_s);
    // Nobody has told this device yet.
    sync.run();
    // The file already holds "from one" while this list still knows "old". Saving has to notice
    // that and keep both texts, its own words first and the arrived ones after an empty line.
    other.write(u"from the other"_s);
    sync.run();
    one.scan();
    EXPECT_EQ(one.texts(), QStringList{u"from the other\n\nfrom one"_s});
    EXPECT_EQ(other.texts(), one.texts());
    // Once.
    one.write(u"new"_s);
    sync.run();
    other.scan();
    EXPECT_EQ(other.texts(), QStringList{u"new"_s});
}

TEST_F(SharedFolderTest, WordsAndTagsThatArriveFromAnotherDeviceAreFound) {
    Synchronizer sync(one, other);
    putMemo(one, u"Memo.m4a"_s);
    one.write(u"old"_s);
    sync.run();
    other.scan();
    one.wake();
    // The tags are only set here; the write() that follows commits them together with the words.
    one.list->arrayCopy().first()->setTags(TagList::stringFromTags({u"choir"_s}));
    one.write(u"elephant"_s);
    sync.run();
    other.wake();
    // Tells the list of the single file on its own queue, the way a folder watcher would, instead
    // of scanning. drain() waits for that call and finishMemoWork() for what it set off.
    other.list->presentedItemQueue()->async([this] {
        other.list->presentedSubitemDidChange(Url::fromFilePath(other.folder() + u"/Memo.m4a"_s, false));
    });
    other.list->presentedItemQueue()->drain();
    finishMemoWork();
    const auto found = other.list->recordingsContainingText(u"elephant"_s, KTNSProgress::progress());
    // A search without a result value counts as an empty list here, so it fails the comparison
    // too.
    EXPECT_EQ(found.value_or(QList<Recording::Pointer>()), other.list->arrayCopy());
    EXPECT_TRUE(TagList::sharedList()->tags().contains(u"choir"_s));
}

TEST_F(SharedFolderTest, BookmarksReachOtherDevicesWhileTheMemoStaysOpen) {
    Synchronizer sync(one, other);
    putMemo(one, u"Memo.m4a"_s);
    sync.run();
    other.scan();
    one.wake();
    MainLoop::shared().useManualClock(Date::now());
    const auto shared = one.list->arrayCopy().first();
    // Others would begin anew each minute to send a large one.
    shared->setFileSize(500'000'000);
    shared->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.5, u"Here"_s)}));
    // The bookmarks are still unsaved at once, after 3 seconds and after 493, and saved after 503.
    // For a memo of this size the wait is long but has an end, though the memo stays open.
    for (const double seconds : {3, 490, 10}) {
        EXPECT_TRUE(shared->areBookmarksDirty());
        MainLoop::shared().advance(seconds);
        finishMemoWork();
    }
    EXPECT_FALSE(shared->areBookmarksDirty());
    MainLoop::shared().useSystemClock();
    sync.run();
    other.scan();
    const auto memo = other.list->arrayCopy().first();
    // Called for its effect: the bookmarks are counted after the work that this first call may set
    // off has ended.
    memo->bookmarks();
    finishMemoWork();
    EXPECT_EQ(memo->bookmarks()->count(), 1);
}

TEST_F(SharedFolderTest, WordsForAMemoThatAnotherDeviceHasDeletedBecomeAText) {
    const QByteArray home = qgetenv("HOME");
    // The rescued text goes to the documents folder, so the home directory is moved into the
    // temporary folder for this test and put back at the end.
    qputenv("HOME", QFile::encodeName(folder.path()));
    QStringList alerts;
    // The presenter keeps a reference to the local list of alerts, so it has to be emptied before
    // the test returns.
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts.append(alert.message); };
    putMemo(one, u"Memo.m4a"_s);
    putMemo(one, u"Other.m4a"_s);
    const auto memo = one.list->recordingForFileName(u"Memo.m4a"_s);
    // The file vanishes while the memo is still in the list, and the words that follow exist
    // nowhere but in memory.
    ASSERT_TRUE(QFile::remove(one.folder() + u"/Memo.m4a"_s));
    memo->setTranscription(SVTranscription({{0, 0, u"precious"_s}}));
    memo->setTranscriptionType(Recording::EditedTranscription);
    one.scan();
    // Other.m4a is still there; the memo without a file is gone from the list, although its words
    // were unsaved.
    EXPECT_EQ(one.list->count(), 1);
    const QString text = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation) + u"/Memo.txt"_s;
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(text), "precious");
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].contains(u"Memo.txt"_s));
    UserAlert::presenter() = {};
    qputenv("HOME", home);
}
