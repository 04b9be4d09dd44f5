// Labels: threads
#include "Sonvera/Import/MemoImport.h"

#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"
#include "InHouseLibrary/Foundation/Files/SQLite.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileCoordinator.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Sonvera/QuietScreens.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/SimulatedDisks.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QMimeData>
#include <QTemporaryDir>
#include <QUrl>
#include <QUuid>

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <thread>

#include <unistd.h>

namespace {
using testing::ElementsAre;

class MemoImportTest : public testing::Test {
protected:
    MemoImportTest() {
        UserAlert::presenter() = [this](const UserAlert &alert) { alerts.append(alert.message); };
    }
    ~MemoImportTest() override { UserAlert::presenter() = {}; }

    Url file(const QString &name, const QByteArray &content = {}) const {
        const QString path = folder.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        // A sound that no other has.
        static double pitch = 400;
        if (content.isNull())
            saveSound(path, tone({44100, 1}, 0.2, pitch += 10));
        else
            FileManager::defaultManager().writeFile(content, path);
        return Url::fromFilePath(path, false);
    }
    QStringList titles(const std::function<void(MemoImport::Completion)> &import) {
        QStringList titles;
        bool isDone = false;
        import([&](const QList<Recording::Pointer> &memos) {
            for (const auto &memo : memos)
                titles.append(memo->title());
        isDone = true;
    });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isDone; }, 60));
    MainLoop::shared().runPending();
    return titles;
}

/// With the hidden ones.
QStringList
namesInInbox() const {
    return QDir(inbox).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
}

const QTemporaryDir folder;
const RecordingListWithDBStorage::Pointer list =
    make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_s));
QStringList alerts;
const QString inbox = Containers::documents() + u"/Inbox"_s;
}; // namespace

/// While it lives, a link leads to the program's files.
class LinkedHome {
public:
    LinkedHome() { EXPECT_TRUE(QDir().rename(m_home, m_moved) && QFile::link(m_moved, m_home)); }
    ~LinkedHome() { EXPECT_TRUE(QFile::remove(m_home) && QDir().rename(m_moved, m_home)); }

private:
    const QString m_home = Containers::home(), m_moved = m_home + u" moved"_s;
};

/// Copies in small steps, and keeps what the inbox has after the first.
class InterruptedCopy : public FileWrites {
public:
    InterruptedCopy(const QString &inbox, const QString &kept)
        : m_inbox(inbox)
        , m_kept(kept) {
        replace(this);
    }
    ~InterruptedCopy() override { withdraw(); }

    ssize_t copy(int from, int to, size_t) override {
        char step[10'000];
        const ssize_t size = ::read(from, step, sizeof step);
        if (size > 0 && writeAll(to, step, size_t(size)) && QDir(m_kept).isEmpty())
            for (const QString &name : QDir(m_inbox).entryList(QDir::Files | QDir::Hidden))
                QFile::copy(m_inbox + u'/' + name, m_kept + u'/' + name);
        return size;
    }

private:
    const QString m_inbox, m_kept;
};
} // namespace

TEST_F(MemoImportTest, CopiesFilesAndNamesThoseThatFail) {
    const Url walk = file(u"one/Walk.m4a"_s), other = file(u"two/Walk.m4a"_s), link = file(u"Link.wav"_s);
    ASSERT_TRUE(QFile::rename(link.path(), folder.filePath(u"target.wav"_s)));
    ASSERT_TRUE(QFile::link(u"target.wav"_s, link.path()));
    ASSERT_TRUE(QFile::setPermissions(walk.path(), QFile::ReadOwner));
    const QList<Url> files{walk, file(u"text.mp3"_s, "no sound"), file(u"empty.m4a"_s, ""),
        file(u"text.m4a"_s, QByteArray("no sound\n").repeated(1000)), file(u"text.wav"_s, "no sound"), other,
        file(u"notes.txt"_s, "text"), link, Url::fromFilePath(folder.filePath(u"missing.m4a"_s), false)};
    const auto import = [&](auto completion) { MemoImport::importFiles(list, files, completion); };
    EXPECT_THAT(titles(import), ElementsAre(u"Walk"_s, u"Walk"_s, u"Link"_s));
    EXPECT_EQ(list->count(), 3);
    for (const auto &memo : list->arrayCopy())
        EXPECT_TRUE(QFile::permissions(memo->currentURL().path()) & QFile::WriteOwner);
    for (const Url &url : files.first(8))
        EXPECT_TRUE(QFile::exists(url.path())) << qPrintable(url.path());
    ASSERT_EQ(alerts.size(), 1);
    for (const char *name :
        {"text.mp3", "empty.m4a", "text.m4a", "text.wav", "notes.txt", "missing.m4a: Not there"})
        EXPECT_TRUE(alerts[0].contains(QLatin1String(name))) << qPrintable(alerts[0]);
    EXPECT_EQ(alerts[0].count(u": Sonvera finds no sound"_s), 1) << "What hit several is told once";
    EXPECT_THAT(namesInInbox(), ElementsAre());
}

TEST_F(MemoImportTest, BringsCopiesToTheDiskAndTellsWhereThatFails) {
    struct LosingDisk : FileWrites {
        LosingDisk() { replace(this); }
        ~LosingDisk() override { withdraw(); }
        int sync(int file) override {
            const QString path = QFile::symLinkTarget(u"/proc/self/fd/%1"_s.arg(file));
            if (!path.endsWith(u"/Talk.wav"))
                return FileWrites::sync(file);
            errno = EIO;
            return -1;
        }
    } const disk;
    const QList<Url> files{file(u"Walk.m4a"_s), file(u"Talk.wav"_s)};
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, files, completion); }),
        ElementsAre(u"Walk"_s, u"Talk"_s));
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return !alerts.isEmpty(); }, 60));
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].startsWith(u"Talk.wav: ")) << qPrintable(alerts[0]);
}

TEST_F(MemoImportTest, TellsThatTheDiskWithTheMemosIsFull) {
    const Url walk = file(u"Walk.m4a"_s);
    const RefusingDisk disk(MemoFolders::documentsReferencePath(), ENOSPC);
    Error error;
    EXPECT_FALSE(MemoImport::takeFetchedFile(list, walk.path(), u"Walk.m4a"_s, &error));
    EXPECT_EQ(error.code(), CocoaError::FileWriteOutOfSpace);
}

TEST_F(MemoImportTest, KeepsWhatComesWhileTheDiskWithTheMemosIsAway) {
    ASSERT_TRUE(MemoFolders::claimLocalFolder());
    const QString documents = MemoFolders::documentsReferencePath(), disk = documents + u".disk"_s,
                  place = documents + u".place"_s;
    ASSERT_TRUE(QDir().mkpath(place));
    const auto disconnect = [&] { return QFile::rename(documents, disk) && QFile::rename(place, documents); };
    const auto connect = [&] {
        const bool isBack = QFile::rename(documents, place) && QFile::rename(disk, documents);
        list->updateAndAddRecordingsForReferenceLocations();
        finishMemoWork();
        return isBack;
    };
    const auto addBookmark = [](const Recording::Pointer &memo, const QString &text) {
        memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.1, text)}));
        return memo->commitSynchronously(true);
    };
    ASSERT_TRUE(disconnect());
    const auto take = [&](const QString &name) {
        return MemoImport::takeFetchedFile(list, file(name).path(), name, nullptr);
    };
    const auto memo = take(u"Trip.m4a"_s), deleted = take(u"Deleted.m4a"_s);
    finishMemoWork();
    ASSERT_TRUE(memo && deleted && addBookmark(memo, u"bridge"_s));
    {
        const RefusingDisk full(documents, ENOSPC);
        ASSERT_TRUE(connect());
        EXPECT_TRUE(list->arrayCopy().contains(memo)) << "It waits for room";
        list->eraseAndRemoveRecording(deleted);
        finishMemoWork();
    }
    const auto trash = KTNSFileManagerTrash::defaultManager();
    EXPECT_TRUE(QFile::exists(trash->baseURL().appendingPathComponent(u"Deleted.m4a"_s).path()));
    EXPECT_TRUE(trash->emptyTrashAndReturnError());
    list->updateAndAddRecordingsForReferenceLocations();
    finishMemoWork();
    EXPECT_EQ(list->recordingForFileName(u"Deleted.m4a"_s), nullptr);
    EXPECT_TRUE(list->arrayCopy().contains(memo));
    EXPECT_TRUE(QFile::exists(memo->currentURL().path()));
    EXPECT_EQ(memo->bookmarks()->count(), 1);

    // Its former file is still where the disk is mounted.
    ASSERT_TRUE(disconnect() && addBookmark(memo, u"mill"_s) && connect());
    const auto bookmarks =
        RecordingFile::recordingFileWithURL(memo->currentURL())->loadBookmarksAndReturnError();
    ASSERT_TRUE(bookmarks && bookmarks->count() == 1);
    EXPECT_EQ(bookmarks->bookmarkAtIndex(0)->text(), u"mill");
}

TEST_F(MemoImportTest, ShowsNothingInPlaceOfAMemoThatPlays) {
    struct Screens : QuietScreens {
        void presentRecordingAndStartPlaying(const Recording::Pointer &memo, bool) override { shown = memo; }
        Recording::Pointer shown;
    } screens;
    simulatedDevices();
    const auto coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    coordinator->setRecordingList(list);
    const auto playing = list->addRecordingFromURL(file(u"a.m4a"_s)),
               imported = list->addRecordingFromURL(file(u"b.m4a"_s));
    coordinator->setRecording(playing);
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return coordinator->isReadyToStart(); }, 60));
    ASSERT_TRUE(coordinator->start());
    MemoImport::showFirst({imported});
    EXPECT_FALSE(screens.shown);
    coordinator->stop();
    MemoImport::showFirst({imported});
    EXPECT_EQ(screens.shown, imported);
    coordinator->setRecording(nullptr);
    coordinator->setRecordingList(nullptr);
}

TEST_F(MemoImportTest, RepairsAnInterruptedRecording) {
    QByteArray content = FileManager::defaultManager().contentsOfFile(file(u"Whole.m4a"_s).path());
    content.replace("moov", "lost");
    const Url url = file(u"Walk.m4a"_s, content);
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, {url}, completion); }),
        ElementsAre(u"Walk"_s));
    ASSERT_EQ(list->count(), 1);
    EXPECT_NEAR(list->recordingAtIndex(0)->duration(), 0.2, 0.1);
    EXPECT_EQ(FileManager::defaultManager().contentsOfFile(url.path()), content);
    EXPECT_THAT(alerts, ElementsAre());
}

TEST_F(MemoImportTest, AFolderDroppedAgainDoublesNothing) {
    QList<Url> files{file(u"one/Tide.m4a"_s), file(u"two/Tide.m4a"_s), file(u"two/Tide.wav"_s),
        file(u"Gull.mp3"_s), file(u"Wave.aif"_s)};
    for (const QString &name : {u"Surf.caf"_s, u"Foam.aac"_s}) {
        files << Url::fromFilePath(folder.filePath(name), false);
        makeSoundFile(files.last().path(), 1);
    }
    const auto import = [&] {
        titles([&](auto completion) { MemoImport::importFiles(list, files, completion); });
        finishMemoWork();
        return list->count();
    };
    ASSERT_EQ(import(), 7);
    EXPECT_EQ(import(), 7);
    for (const auto &memo : list->arrayCopy()) {
        memo->setTitle(u"My "_s + memo->title());
        memo->setStar(1);
        EXPECT_TRUE(memo->commitSynchronously(true));
    }
    EXPECT_EQ(import(), 7);
    const auto memo = [&](const QString &name) { return list->recordingForFileName(u"My "_s + name); };
    list->eraseAndRemoveRecording(memo(u"Wave.aiff"_s));
    finishMemoWork();
    EXPECT_EQ(import(), 7) << "what was thrown away comes back";
    // A memo that plays a part of it keeps the rest in its file for a while.
    ASSERT_TRUE(memo(u"Tide.wav"_s));
    memo(u"Tide.wav"_s)->setSourceFileDescriptions({{.from = 0.1}});
    EXPECT_EQ(import(), 8);
    // What the file of a memo says may be news.
    const Url sent = file(u"Sent.mp3"_s,
        FileManager::defaultManager().contentsOfFile(memo(u"Gull.mp3"_s)->currentURL().path()));
    ASSERT_TRUE(RecordingFile::recordingFileWithURL(sent)->saveMetadata({{u"title"_s, u"Corrected"_s}}));
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, {sent}, completion); }),
        ElementsAre(u"Corrected"_s));
    // The first one is shown.
    files << file(u"News.mp3"_s);
    EXPECT_EQ(titles([&](auto completion) { MemoImport::importFiles(list, files, completion); }).value(0),
        u"News"_s);
    EXPECT_TRUE(KTNSFileManagerTrash::defaultManager()->emptyTrashAndReturnError());
}

TEST_F(MemoImportTest, NoFileWaitsForTheRepairOfAnother) {
    QByteArray content = FileManager::defaultManager().contentsOfFile(file(u"Whole.m4a"_s).path());
    content.replace("moov", "lost");
    const QList<Url> files{file(u"Damaged.m4a"_s, content), file(u"One.m4a"_s), file(u"Two.wav"_s)};
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, files, completion); }),
        ElementsAre(u"One"_s, u"Two"_s, u"Damaged"_s));
}

TEST_F(MemoImportTest, TheDesktopsTrashHoldsAnything) {
    const QList<Url> files{file(u"Trash/files/text.m4a"_s, QByteArray("no sound\n").repeated(1000)),
        file(u"Trash/files/Walk.m4a"_s)};
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, files, completion); }),
        ElementsAre(u"Walk"_s));
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_EQ(list->count(), 1);
}

TEST_F(MemoImportTest, MakesNoMemoOfHalfAFile) {
    const Url url = file(u"Walk.wav"_s);
    const auto import = [&](auto completion) { MemoImport::importFiles(list, {url}, completion); };
    QFile writer(url.path());
    ASSERT_TRUE(writer.open(QIODevice::Append) && writer.write("more") && writer.flush());
    EXPECT_THAT(titles(import), ElementsAre());
    EXPECT_EQ(alerts.size(), 1);
    writer.close();
    EXPECT_THAT(titles(import), ElementsAre(u"Walk"_s));
}

TEST_F(MemoImportTest, AnswersTheMemoThatAFileBelongsTo) {
    const auto import = [&](const Url &url) {
        return titles([&](auto completion) { MemoImport::importFiles(list, {url}, completion); });
    };
    import(file(u"Walk.m4a"_s));
    ASSERT_EQ(list->count(), 1);
    const LinkedHome link;
    const Url own = list->recordingAtIndex(0)->currentURL();
    for (const Url &url : {own, own.resolvingSymlinks()})
        EXPECT_THAT(import(url), ElementsAre(u"Walk"_s));
    EXPECT_EQ(list->count(), 1);
}

TEST_F(MemoImportTest, TakesDroppedFilesAndPastedSound) {
    QMimeData files, sound, text, others;
    files.setUrls({QUrl(u"https://example.org/a.m4a"_s), QUrl::fromLocalFile(file(u"Drop.wav"_s).path())});
    QFile wav(folder.filePath(u"Drop.wav"_s));
    ASSERT_TRUE(wav.open(QFile::ReadOnly));
    sound.setData(u"audio/x-wav"_s, wav.readAll());
    text.setText(u"Drop.wav"_s);
    others.setUrls({QUrl::fromLocalFile(file(u"Song.ogg"_s, "x").path()),
        QUrl::fromLocalFile(file(u"Short.aif"_s).path())});
    EXPECT_TRUE(MemoImport::canImport(&files));
    EXPECT_TRUE(MemoImport::canImport(&sound));
    EXPECT_FALSE(MemoImport::canImport(&text));
    const auto import = [&](const QMimeData &data) {
        return titles([&](auto completion) { MemoImport::importData(list, &data, completion); });
    };
    EXPECT_THAT(import(files), ElementsAre(u"Drop"_s));
    EXPECT_EQ(import(sound).size(), 1);
    EXPECT_EQ(list->count(), 2);
    EXPECT_THAT(alerts, ElementsAre());
    EXPECT_TRUE(MemoImport::canImport(&others));
    EXPECT_THAT(import(others), ElementsAre(u"Short"_s));
    EXPECT_TRUE(list->recordingForFileName(u"Short.aiff"_s));
    ASSERT_EQ(alerts.size(), 1);
    EXPECT_TRUE(alerts[0].contains(u"Song.ogg: Sonvera takes M4A")) << qPrintable(alerts[0]);
}

TEST_F(MemoImportTest, TakesTheSoundsOfDroppedFolders) {
    file(u"Tapes/1974/Wedding.wav"_s);
    file(u"Tapes/1974/._Wedding.wav"_s, "left by a Mac");
    file(u"Tapes/Picture.jpg"_s, "x");
    const QStringList others{u"Song.ogg"_s, u"Memo.3GP"_s, u"Voice.3ga"_s, u"Call.awb"_s, u"Letter.ds2"_s};
    for (const QString &name : others)
        file(u"Tapes/"_s + name, "x");
    const QByteArray walk = file(u"Tapes/Walk.m4a"_s).path().toUtf8();
    ASSERT_EQ(std::rename(walk.constData(), (folder.path().toUtf8() + "/Tapes/caf\xe9.m4a").constData()), 0);
    ASSERT_TRUE(QDir(folder.path()).mkdir(u"Empty"_s));
    QMimeData dropped;
    dropped.setUrls({QUrl::fromLocalFile(folder.filePath(u"Tapes"_s)),
        QUrl::fromLocalFile(folder.filePath(u"Empty"_s)), QUrl::fromLocalFile(file(u"Last.m4a"_s).path())});
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importData(list, &dropped, completion); }),
        ElementsAre(u"Wedding"_s, u"café"_s, u"Last"_s));
    ASSERT_EQ(alerts.size(), 1);
    for (const QString &name : others + QStringList{u"Empty: "_s})
        EXPECT_TRUE(alerts[0].contains(name)) << qPrintable(name + u" in "_s + alerts[0]);
    WorkNotes::queue()->sync([] {});
    EXPECT_THAT(WorkNotes(u"File Imports"_s).keys(), ElementsAre()) << "Nothing is left for the next start";
}

TEST_F(MemoImportTest, TakesFilesWhoseNamesAreNoText) {
    const QByteArray name = folder.path().toUtf8() + "/caf\xe9.m4a";
    ASSERT_EQ(std::rename(qPrintable(file(u"Walk.m4a"_s).path()), name.constData()), 0);
    QMimeData dropped;
    dropped.setUrls({QUrl::fromEncoded("file://" + name.toPercentEncoding("/"))});
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importData(list, &dropped, completion); }),
        ElementsAre(u"café"_s));
    EXPECT_THAT(alerts, ElementsAre());
    const Url opened = Url::fromFilePath(QFile::decodeName(name), false);
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, {opened}, completion); }),
        ElementsAre(u"café"_s));
    // The folder's own class can't.
    EXPECT_EQ(std::remove(name.constData()), 0);
}

TEST_F(MemoImportTest, TakesInWhatAnEarlierRunLeftInTheInbox) {
    QDir().mkpath(inbox + u"/one"_s);
    ASSERT_TRUE(QFile::copy(file(u"Left.m4a"_s).path(), inbox + u"/one/Left.m4a"_s));
    ASSERT_TRUE(QFile::copy(file(u"notes.txt"_s, "text").path(), inbox + u"/notes.txt"_s));
    ASSERT_TRUE(QFile::copy(file(u"Left.m4a"_s).path(), inbox + u"/.others.m4a"_s));
    const auto copy = [&](const Url &file, const QString &identifier) {
        return QFile::copy(file.path(), inbox + u"/."_s + identifier + u' ' + file.lastPathComponent());
    };
    const auto newIdentifier = [] { return QUuid::createUuid().toString(QUuid::WithoutBraces); };
    // Imports were cut off after they had made their copies, and before they had looked at them.
    ASSERT_TRUE(copy(file(u"Run.m4a"_s), newIdentifier()));
    ASSERT_TRUE(copy(file(u"text.m4a"_s, "no sound"), newIdentifier()));
    // Another one while it was copying.
    const QString identifier = newIdentifier();
    const Url walk = file(u"Walk.m4a"_s);
    const WorkNotes notes(u"File Imports"_s);
    ASSERT_TRUE(notes.write(identifier, {{u"File"_s, walk.toString()}}, WorkNotes::Outlives::Program));
    ASSERT_TRUE(copy(walk, identifier));
    std::thread([&] { MemoImport::importInbox(list); }).join();
    EXPECT_TRUE(
        MainLoop::shared().runUntil([&] { return list->count() == 3 && namesInInbox().size() == 2; }, 60));
    EXPECT_TRUE(notes.keys().isEmpty());
    QStringList titles;
    for (const auto &memo : list->arrayCopy())
        titles << memo->title();
    finishMemoWork();
    EXPECT_EQ(list->count(), 3);
    EXPECT_THAT(titles, testing::UnorderedElementsAre(u"Left"_s, u"Run"_s, u"Walk"_s));
    EXPECT_THAT(namesInInbox(), testing::UnorderedElementsAre(u"notes.txt"_s, u".others.m4a"_s));
}

TEST_F(MemoImportTest, LeavesForLaterWhatWasBeingReadWhenTheProgramEnded) {
    const Url chosen = file(u"Chosen.m4a"_s);
    const QString brought = inbox + u"/Brought.m4a"_s,
                  found = MemoFolders::absoluteFilePathFor(u"Found.m4a"_s);
    QDir().mkpath(inbox);
    ASSERT_TRUE(QFile::rename(file(u"Brought.m4a"_s).path(), brought) &&
                QFile::rename(file(u"Found.m4a"_s).path(), found));
    const WorkNotes notes(u"File Imports"_s);
    ASSERT_TRUE(notes.write(QUuid::createUuid().toString(QUuid::WithoutBraces),
        {{u"File"_s, chosen.toString()}}, WorkNotes::Outlives::Program));
    FileReading::keepRecord();
    std::vector<std::unique_ptr<FileReading>> readings;
    for (const QString &path : {chosen.path(), brought, found})
        readings.push_back(std::make_unique<FileReading>(path, FileReading::Library::Sound));
    FileReading::keepRecord();
    const auto look = [&] {
        std::thread([&] { MemoImport::importInbox(list); }).join();
        list->updateAndAddRecordingsForReferenceLocations();
        finishMemoWork();
    };
    // Other tests have left files there.
    const auto memos = [&] {
        return std::ranges::count_if(std::array{u"Chosen.m4a"_s, u"Brought.m4a"_s, u"Found.m4a"_s},
            [&](const QString &name) { return list->recordingForFileName(name) != nullptr; });
    };
    look();
    EXPECT_EQ(memos(), 0);
    const QStringList waiting = FileReading::waiting();
    EXPECT_EQ(waiting.size(), 3);
    for (const QString &path : waiting)
        FileReading::stopWaiting(path);
    look();
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return memos() == 3 && notes.keys().isEmpty(); }, 60));
    finishMemoWork();
    FileReading::closeRecord();
}

TEST_F(MemoImportTest, MakesNoMemoOfACopyThatWasCutOff) {
    QDir(inbox).removeRecursively();
    const QTemporaryDir kept;
    const Url walk = file(u"Walk.wav"_s);
    {
        const InterruptedCopy interruption(inbox, kept.path());
        titles([&](auto completion) { MemoImport::importFiles(list, {walk}, completion); });
    }
    const QStringList names = QDir(kept.path()).entryList(QDir::Files | QDir::Hidden);
    ASSERT_EQ(names.size(), 1);
    // As the next start finds it, without the disk that the file is on.
    const QString identifier = QUuid::createUuid().toString(QUuid::WithoutBraces);
    ASSERT_TRUE(QFile::rename(
        kept.filePath(names[0]), inbox + u"/."_s + identifier + names[0].sliced(identifier.size() + 1)));
    const WorkNotes notes(u"File Imports"_s);
    ASSERT_TRUE(notes.write(identifier, {{u"File"_s, walk.toString()}}, WorkNotes::Outlives::Program));
    ASSERT_TRUE(QFile::remove(walk.path()));
    std::thread([&] { MemoImport::importInbox(list); }).join();
    // The alert is the last that comes of it.
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return !alerts.isEmpty(); }, 60));
    EXPECT_TRUE(notes.keys().isEmpty());
    finishMemoWork();
    EXPECT_EQ(list->count(), 1);
    EXPECT_THAT(namesInInbox(), ElementsAre());
    EXPECT_EQ(alerts.size(), 1);
}

TEST_F(MemoImportTest, TheTrashGivesBackWhatAMemoHad) {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    QImage picture(8, 8, QImage::Format_RGB32);
    picture.fill(Qt::red);
    const Date later(std::round(Date::now().secondsSince2001()) + 1000);
    // Formats with room for everything, for some of it, and for nothing.
    for (const char *extension : {"m4a", "wav", "mp3", "aac", "aiff", "caf", "mp4"}) {
        SCOPED_TRACE(extension);
        const QString path = MemoFolders::absoluteFilePathFor(u"Walk."_s + QLatin1String(extension));
        makeSoundFile(path, 1);
        const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
        ASSERT_TRUE(memo);
        finishMemoWork();
        memo->setTitle(u"Title"_s);
        memo->setDate(Date(700000000));
        memo->setStar(2);
        memo->setTags(u"\"t\""_s);
        memo->setReminderDate(later);
        memo->setLastPosition(0.5);
        memo->setBookmarks(BookmarkList::listWithBookmarks(
            {Bookmark::bookmarkWithPosition(0.25, u"Here"_s)->bookmarkByChangingImage(picture)}));
        memo->setTranscription(SVTranscription({{0, 0.5, u"Word"_s}}));
        memo->setTranscriptionType(2);
        const QString uid = memo->uid();
        // The last changes aren't in the file yet.
        list->eraseAndRemoveRecording(memo);
        finishMemoWork();
        ASSERT_TRUE(list->isEmpty());
        ASSERT_EQ(trash->recentList()->count(), 1);
        const Url trashed =
            trash->baseURL().appendingPathComponent(trash->recentList()->itemAtIndex(0).toString());
        titles([&](auto completion) { MemoImport::importFiles(list, {trashed}, completion); });
        finishMemoWork();
        const auto back = list->recordingForUid(uid);
        ASSERT_TRUE(back);
        EXPECT_EQ(back->title(), u"Title"_s);
        EXPECT_EQ(back->date(), Date(700000000));
        EXPECT_EQ(back->star(), 2);
        EXPECT_EQ(back->tags(), u"\"t\""_s);
        EXPECT_EQ(back->reminderDate(), later);
        EXPECT_EQ(back->lastPosition(), 0.5);
        EXPECT_EQ(back->transcriptionType(), 2);
        EXPECT_FALSE(back->isFileDirty());
        back->bookmarks();
        back->transcription();
        finishMemoWork();
        ASSERT_EQ(back->bookmarks()->count(), 1);
        EXPECT_EQ(back->bookmarks()->bookmarkAtIndex(0)->text(), u"Here"_s);
        EXPECT_FALSE(back->bookmarks()->bookmarkAtIndex(0)->image().isNull());
        EXPECT_EQ(back->transcription().formattedString(), u"Word"_s);
        list->eraseAndRemoveRecording(back);
        finishMemoWork();
        EXPECT_TRUE(trash->emptyTrashAndReturnError());
    }
}

TEST_F(MemoImportTest, TheTrashGivesBackWhatAFileCouldNotGet) {
    const QString path = MemoFolders::absoluteFilePathFor(u"Walk.m4a"_s);
    makeSoundFile(path, 1);
    const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
    ASSERT_TRUE(memo);
    finishMemoWork();
    // Another program is still at it.
    QFile writer(path);
    ASSERT_TRUE(writer.open(QFile::ReadWrite));
    memo->setTags(u"\"t\""_s);
    memo->setBookmarks(BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.25, u"Here"_s)}));
    memo->setTranscription(SVTranscription({{0, 0.5, u"Word"_s}}));
    list->eraseAndRemoveRecording(memo);
    finishMemoWork();
    writer.close();
    const Url trashed =
        KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(u"Walk.m4a"_s);
    ASSERT_TRUE(QFile::exists(trashed.path()) && !QFile::exists(path));
    FileManager::defaultManager().setAttributes(
        {{FileAttribute::modificationDate, QVariant::fromValue(Date::now().addingSeconds(-60))}},
        trashed.path());
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, {trashed}, completion); }),
        ElementsAre(u"Walk"_s));
    finishMemoWork();
    EXPECT_FALSE(QFile::exists(trashed.path()));
    const auto back = list->recordingAtIndex(0);
    back->bookmarks();
    back->transcription();
    finishMemoWork();
    EXPECT_EQ(back->tags(), u"\"t\""_s);
    EXPECT_EQ(back->bookmarks()->count(), 1);
    EXPECT_EQ(back->transcription().formattedString(), u"Word"_s);
}

TEST_F(MemoImportTest, TheTrashGivesBackAllOfAMemoWhileOthersAreStillBeingDeleted) {
    QList<Recording::Pointer> memos;
    for (const QString &name : {u"Walk.aac"_s, u"Talk.aac"_s}) {
        const QString path = MemoFolders::absoluteFilePathFor(name);
        makeSoundFile(path, 1);
        memos << list->addRecordingFromURL(Url::fromFilePath(path, false));
    }
    finishMemoWork();
    // Only a store has room for them.
    memos[0]->setTags(u"\"t\""_s);
    ASSERT_TRUE(memos[0]->commitSynchronously(true));
    Semaphore isReading, isInTrash;
    std::thread reader([&] {
        FileCoordinator().read(memos[1]->currentURL(), 0, [&](const Url &) {
            isReading.signal();
            isInTrash.wait();
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
        });
    });
    isReading.wait();
    list->eraseAndRemoveRecordings(memos);
    const Url trashed =
        KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(u"Walk.aac"_s);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return QFile::exists(trashed.path()); }, 60));
    isInTrash.signal();
    EXPECT_THAT(titles([&](auto completion) { MemoImport::importFiles(list, {trashed}, completion); }),
        ElementsAre(u"Walk"_s));
    reader.join();
    finishMemoWork();
    ASSERT_EQ(list->count(), 1);
    EXPECT_EQ(list->recordingAtIndex(0)->tags(), u"\"t\""_s);
}

TEST_F(MemoImportTest, MemosStayInTheTrashWhileTheDiskIsFull) {
    const QString path = MemoFolders::absoluteFilePathFor(u"Walk.aac"_s);
    makeSoundFile(path, 1);
    const auto memo = list->addRecordingFromURL(Url::fromFilePath(path, false));
    finishMemoWork();
    // Only a store has room for them.
    memo->setTags(u"\"t\""_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    list->eraseAndRemoveRecording(memo);
    finishMemoWork();
    const QList<std::pair<QString, QByteArray>> tables{{list->databasePath(), "recordings"},
        {KTNSPropertiesManager::pathInLibraryIfRelativePath(u"Bookmarks.archive"_s), "properties"},
        {KTNSPropertiesManager::pathInLibraryIfRelativePath(u"LostFiles.archive"_s), "properties"}};
    const auto changeAll = [&](const QByteArray &command) {
        for (const auto &[database, table] : tables)
            EXPECT_TRUE(SQLite::execute(SQLite::open(database, std::chrono::seconds(60)).get(),
                QByteArray(command).replace("TABLE", table).constData()));
    };
    const Url trashed =
        KTNSFileManagerTrash::defaultManager()->baseURL().appendingPathComponent(u"Walk.aac"_s);
    const auto import = [&](auto completion) { MemoImport::importFiles(list, {trashed}, completion); };
    changeAll("CREATE TRIGGER full BEFORE INSERT ON TABLE BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    EXPECT_THAT(titles(import), ElementsAre());
    finishMemoWork();
    EXPECT_EQ(alerts.size(), 1);
    EXPECT_TRUE(list->isEmpty());
    changeAll("DROP TRIGGER full");
    EXPECT_THAT(titles(import), ElementsAre(u"Walk"_s));
    finishMemoWork();
    ASSERT_EQ(list->count(), 1);
    EXPECT_EQ(list->recordingAtIndex(0)->tags(), u"\"t\""_s);
}

TEST_F(MemoImportTest, TheTrashGivesBackAllPartsOfAMemo) {
    const LinkedHome link;
    const auto put = [](const QString &name, double seconds) {
        const QString path = MemoFolders::absoluteFilePathFor(name);
        saveSound(path, tone({44100, 1}, seconds, 440));
        return Url::fromFilePath(path, false);
    };
    const auto part = [](const Url &url, double length) { return SoundPart{.file = url, .length = length}; };
    const Url own = put(u"a.m4a"_s, 1), segment = put(u"a 2.m4a"_s, 2);
    const auto memo = list->addRecordingFromURL(own);
    finishMemoWork();
    memo->setDate(Date(700000000));
    memo->setTags(u"\"t\""_s);
    memo->setSourceFileDescriptions({part(own, 0.5), part(segment, 2), part(own, 0.25)});
    ASSERT_TRUE(memo->commitSynchronously(true));
    list->eraseAndRemoveRecording(memo);
    finishMemoWork();
    ASSERT_FALSE(QFile::exists(own.path()) || QFile::exists(segment.path()));
    // Others have the names now.
    put(u"a.m4a"_s, 3);
    put(u"a 2.m4a"_s, 3);
    const auto trash = KTNSFileManagerTrash::defaultManager();
    const Url trashed = trash->baseURL().appendingPathComponent(u"a.m4a"_s);
    ASSERT_TRUE(QFile::exists(trashed.path()));
    titles([&](auto completion) { MemoImport::importFiles(list, {trashed}, completion); });
    finishMemoWork();
    ASSERT_EQ(list->count(), 1);
    const auto back = list->recordingAtIndex(0);
    ASSERT_EQ(back->sourceFileDescriptions().size(), 3);
    const double lengths[] = {1, 2, 1};
    for (int i = 0; i < 3; ++i) {
        const Url url = back->soundParts()[i].file;
        EXPECT_NEAR(RecordingFile::recordingFileWithURL(url)
                        ->loadAudioPropertiesAndReturnError()[u"duration"_s]
                        .toDouble(),
            lengths[i], 0.1);
    }
    EXPECT_NEAR(back->duration(), 2.75, 0.001);
    EXPECT_EQ(back->uid(), memo->uid());
    EXPECT_EQ(back->date(), Date(700000000));
    EXPECT_EQ(back->tags(), u"\"t\""_s);

    // A memo that nothing else is known about says it itself, unless it's out of reach.
    ASSERT_TRUE(back->commitSynchronously(true));
    ASSERT_TRUE(QFile::copy(back->currentURL().path(), trashed.path()));
    EXPECT_EQ(MemoExtras::editListOfTrashed(trashed)->size(), 3);
    const FailingFileReads failure(1);
    EXPECT_FALSE(MemoExtras::editListOfTrashed(trashed));
}
