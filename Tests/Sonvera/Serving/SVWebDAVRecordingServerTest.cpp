// Labels: threads
#include "Sonvera/Serving/SVWebDAVRecordingServer.h"

#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "Platform/Files/Containers.h"
#include "Platform/Formats/HttpDate.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Bookmarks/Bookmark.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Sonvera/QuietScreens.h"
#include "Tests/Support/MemoWork.h"
#include "Tests/Support/MemorySocket.h"
#include "Tests/Support/SimulatedDisks.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

namespace {
using testing::UnorderedElementsAre;

class SVWebDAVRecordingServerTest : public testing::Test {
protected:
    void SetUp() override {
        QDir(Containers::documents()).removeRecursively();
        Containers::reset();
        QDir().mkpath(Containers::documents());
        start(list);
        ASSERT_EQ(ask("PUT /Walk.m4a", sound("m4a")), 201);
    }
    void TearDown() override {
        RecordingAudioManager::sharedRecordingAudioManager()->setRecording(nullptr);
        finishMemoWork();
    }

    void start(const RecordingList::Pointer &memos) {
        server = make<SVWebDAVRecordingServer>(0, memos);
        server->authenticationManager()->setUsesDigestAuthentication(false);
    }
    QByteArray sound(const QString &extension, double frequency = 440, double seconds = 0.2) const {
        const QString path = folder.filePath("sound." + extension);
        saveSound(path, tone({44100, 1}, seconds, frequency));
        return FileManager::defaultManager().contentsOfFile(path);
    }
    int ask(const QByteArray &line, const QByteArray &body = {}, const QByteArray &fields = {}) {
        answer = answersTo(server, {line + " HTTP/1.1\r\nContent-Length: " + QByteArray::number(body.size()) +
                                       "\r\n" + fields + "\r\n" + body});
        return answer.mid(9, 3).toInt();
    }
    QByteArray body() const { return answer.mid(answer.indexOf("\r\n\r\n") + 4); }
    QStringList titles() const {
        QStringList titles;
        for (const auto &memo : list->arrayCopy())
            titles.append(memo->title().normalized(QString::NormalizationForm_C));
        return titles;
    }
    QStringList served() {
        EXPECT_EQ(ask("PROPFIND /", {}, "Depth: 1\r\n"), 207);
        QStringList names;
        const auto root = make<KTNSXMLTreeMaker>()->parseXMLData(body());
        for (const auto &response : root->childArray())
            names.append(response->firstDescendentNamed("displayname")->completeContent());
        names.removeAll(u"/"_s);
        names.removeAll(u"Images"_s);
        return names;
    }

    const QTemporaryDir folder;
    const RecordingListWithDBStorage::Pointer list =
        make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_s));
    std::shared_ptr<SVWebDAVRecordingServer> server;
    QByteArray answer;
};

TEST_F(SVWebDAVRecordingServerTest, UploadsBecomeMemos) {
    const QByteArray walk = sound("wav");
    const struct {
        QByteArray line, body;
        int status;
    } cases[] = {
        {"PUT /R%26B%20%C3%A9%23%25.wav", walk, 201},
        {"PUT /notes.txt", "text", 415},
        {"PUT /text.m4a", "no sound", 415},
        {"PUT /Images/a.m4a", walk, 403},
        {"PUT /new/a.m4a", walk, 403},
        {"MKCOL /new", "", 409},
    };
    for (const auto &c : cases)
        EXPECT_EQ(ask(c.line, c.body), c.status) << c.line.toStdString();
    EXPECT_THAT(titles(), UnorderedElementsAre(u"Walk"_s, u"R&B é#%"_s));
    EXPECT_EQ(served().size(), 2);
    EXPECT_EQ(ask("GET /R%26B%20%C3%A9%23%25.wav"), 200);
    EXPECT_TRUE(answer.contains("Content-Type: audio/wav\r\n"));
    EXPECT_GE(body().size(), walk.size());
    EXPECT_TRUE(QDir(Containers::documents() + "/Inbox").isEmpty());
    // A name that files can't have mustn't lead to another memo that has one like it.
    EXPECT_EQ(ask("DELETE /R_B%20%C3%A9%23%25.wav"), 204);
    EXPECT_EQ(ask("PUT /a_b.wav", walk), 201);
    EXPECT_EQ(ask("DELETE /a%3Ab.wav"), 404);
    EXPECT_EQ(ask("PUT /a%3Ab.wav", walk), 201);
    EXPECT_EQ(list->arrayCopy().size(), 3);
    EXPECT_EQ(ask("DELETE /a%3Ab.wav"), 204);
    EXPECT_EQ(ask("GET /a_b.wav"), 200);

    // So some clients take a name before they send the file.
    EXPECT_EQ(ask("PUT /Soon.m4a"), 201);
    EXPECT_EQ(ask("MOVE /Soon.m4a", {}, "Destination: /Later.m4a\r\n"), 201);
    EXPECT_FALSE(served().contains(u"Soon.m4a"_s));
    EXPECT_EQ(list->arrayCopy().size(), 2);
    EXPECT_TRUE(served().contains(u"Later.m4a"_s));
    EXPECT_EQ(ask("PUT /Later.m4a", sound("m4a")), 200);
    EXPECT_EQ(list->arrayCopy().size(), 3);
    EXPECT_EQ(served().count(u"Later.m4a"_s), 1);
    // Macs do so for files that they never send.
    EXPECT_EQ(ask("PUT /._Later.m4a"), 201);
    EXPECT_EQ(ask("PROPFIND /._Later.m4a", {}, "Depth: 0\r\n"), 207);
    EXPECT_FALSE(served().contains(u"._Later.m4a"_s));
}

// Who mirrors the memos would delete what an incomplete list leaves out.
TEST_F(SVWebDAVRecordingServerTest, GivesNoListWhileMemosAreOutOfReach) {
    const QString documents = Containers::documents();
    const auto list = [&] { return std::pair(ask("PROPFIND /", {}, "Depth: 1\r\n"), ask("GET /")); };
    ASSERT_TRUE(QDir().rename(documents, documents + u" away"_s));
    ASSERT_TRUE(QFile::link(u"/nowhere"_s, documents));
    EXPECT_EQ(list(), std::pair(503, 503));
    ASSERT_TRUE(QFile::remove(documents));
    ASSERT_TRUE(QFile::link(documents + u" away"_s, documents));
    EXPECT_EQ(list(), std::pair(207, 200));
    ASSERT_TRUE(QFile::remove(documents) && QDir().rename(documents + u" away"_s, documents));
    // One that was deleted elsewhere is left out.
    ASSERT_TRUE(QFile::remove(documents + u"/Walk.m4a"_s));
    EXPECT_TRUE(served().isEmpty());

    start(make<RecordingListWithDBStorage>(folder.path()));
    EXPECT_EQ(list(), std::pair(503, 503));
    for (const char *line : {"GET /Walk.m4a", "DELETE /Walk.m4a", "PUT /Walk.m4a"})
        EXPECT_EQ(ask(line), 503) << line;
}

// Who mirrors the memos would delete it, or send it once more.
TEST_F(SVWebDAVRecordingServerTest, AMemoThatIsGoneOnWithStaysInTheListButCannotBeUsed) {
    const auto memo = list->arrayCopy().first();
    const qint64 index = memo->insertFileDescriptionAtPosition(99);
    ASSERT_TRUE(FileManager::defaultManager().writeFile(
        sound("m4a"), memo->sourceFileDescriptions()[index].file.path()));
    memo->updateFileDescriptionAtIndex(index, 0.2);
    EXPECT_EQ(served(), QStringList{u"Walk.m4a"_s});
    for (const char *line : {"GET /Walk.m4a", "DELETE /Walk.m4a"})
        EXPECT_EQ(ask(line), 423) << line;
    EXPECT_EQ(ask("PUT /Walk.m4a", sound("m4a")), 423);
    for (const char *line : {"COPY /Walk.m4a", "MOVE /Walk.m4a"})
        EXPECT_EQ(ask(line, {}, "Destination: /Run.m4a\r\n"), 423) << line;
    EXPECT_EQ(titles(), QStringList{u"Walk"_s});
}

TEST_F(SVWebDAVRecordingServerTest, NobodyWaitsForWhoRecordsOrConvertsAMemo) {
    const auto memo = list->arrayCopy().first();
    const auto coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    coordinator->setRecordingList(list);
    const auto expectRefusal = [&] {
        for (const char *line : {"COPY /Walk.m4a", "MOVE /Walk.m4a"})
            EXPECT_EQ(ask(line, {}, "Destination: /Run.m4a\r\n"), 423) << line;
    };
    MemoFileLock::Hold hold = memo->fileLock()->take();
    coordinator->setRecording(memo, RecordingAudioManager::RecordingMode);
    expectRefusal();
    EXPECT_EQ(ask("GET /Walk.m4a"), 423);
    EXPECT_TRUE(body().contains("open on the device"));
    EXPECT_EQ(ask("GET /"), 200);
    EXPECT_FALSE(body().contains("Walk"));
    EXPECT_EQ(served(), QStringList{u"Walk.m4a"_s});
    coordinator->setRecording(nullptr);

    const auto conversion = memo->convertToAAC(8000);
    ASSERT_TRUE(conversion);
    expectRefusal();
    EXPECT_EQ(ask("GET /Walk.m4a"), 200);
    EXPECT_GT(body().size(), 1000);
    conversion->cancel();
    hold = nullptr;
    finishMemoWork();
    EXPECT_EQ(ask("MOVE /Walk.m4a", {}, "Destination: /Run.m4a\r\n"), 201);
}

TEST_F(SVWebDAVRecordingServerTest, DownloadsEndBeforeAMemoIsSavedInTheBackground) {
    const auto memo = list->arrayCopy().first();
    const auto memos = make<SVFileManager>(list);
    const auto title = [&] {
        return RecordingFile::recordingFileWithURL(memo->currentURL())
            ->loadMetadataAndReturnError()
            .value(RecordingFileMetadataKeyTitle)
            .toString();
    };
    const Url url = Url::fromString(u"/Walk.m4a"_s);
    KTNSData64 download = memos->dataWithContentsOfURL(url);
    memo->setTitle(u"Run"_s);
    memo->commit();
    finishMemoWork();
    EXPECT_FALSE(download.hasChanged());
    EXPECT_NE(title(), u"Run"_s);
    download = {};
    finishMemoWork();
    EXPECT_EQ(title(), u"Run"_s);
    // Who sends or copies it needs it now.
    download = memos->dataWithContentsOfURL(Url::fromString(u"/Run.m4a"_s));
    memo->setTitle(u"Swim"_s);
    EXPECT_TRUE(memo->commitSynchronously(true));
    EXPECT_EQ(title(), u"Swim"_s);
}

TEST_F(SVWebDAVRecordingServerTest, OthersGetWhatTheUserHasJustChanged) {
    const auto memo = list->arrayCopy().first();
    const auto addBookmark = [&](const QString &text) {
        memo->bookmarks()->addObject(variantOf(Bookmark::bookmarkWithPosition(0.1, text)));
    };
    addBookmark(u"Bridge"_s);
    EXPECT_EQ(ask("PROPFIND /", {}, "Depth: 1\r\n"), 207);
    const QByteArray listing = body();
    EXPECT_EQ(ask("GET /Walk.m4a"), 200);
    EXPECT_TRUE(body().contains("Bridge"));
    EXPECT_TRUE(listing.contains('>' + QByteArray::number(body().size()) + '<'));

    const KTNSData64 download =
        make<SVFileManager>(list)->dataWithContentsOfURL(Url::fromString(u"/Walk.m4a"_s));
    addBookmark(u"Mill"_s);
    EXPECT_EQ(ask("GET /Walk.m4a"), 200);
    EXPECT_FALSE(body().contains("Mill"));
    EXPECT_FALSE(download.hasChanged());
}

TEST_F(SVWebDAVRecordingServerTest, CopiesLeaveRoomForRecordings) {
    const SmallDisk disk(Containers::documents(), 400'000'000);
    EXPECT_EQ(ask("COPY /Walk.m4a", {}, "Destination: /Run.m4a\r\n"), 507);
    EXPECT_EQ(titles(), QStringList{u"Walk"_s});
}

// Who mirrors a folder here deletes each memo whose name the folder doesn't have.
TEST_F(SVWebDAVRecordingServerTest, ListsMemosUnderTheNamesThatClientsGaveThem) {
    ASSERT_EQ(ask("PUT /Why%3F.m4a", sound("m4a")), 201);
    EXPECT_THAT(served(), UnorderedElementsAre(u"Walk.m4a"_s, u"Why?.m4a"_s));
    ASSERT_EQ(ask("MOVE /Walk.m4a", {}, "Destination: /Caf%C3%A9.m4a\r\n"), 201);
    EXPECT_THAT(served(), UnorderedElementsAre(u"Café.m4a"_s, u"Why?.m4a"_s));
    finishMemoWork();
    start(make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_s)));
    EXPECT_THAT(served(), UnorderedElementsAre(u"Café.m4a"_s, u"Why?.m4a"_s));
    EXPECT_EQ(ask("GET /Why%3F.m4a"), 200);
    // An empty database has taken the place of a damaged one, and the files bring the memos back.
    const auto anew = make<RecordingListWithDBStorage>(folder.filePath(u"new.sql"_s));
    start(anew);
    EXPECT_THAT(served(), testing::IsEmpty());
    anew->updateAndAddRecordingsForReferenceLocations();
    SVFileManager::dropUnknownNames(anew);
    finishMemoWork();
    EXPECT_THAT(served(), UnorderedElementsAre(u"Café.m4a"_s, u"Why?.m4a"_s));
    start(list);

    // The name was that of another memo, as far as anybody can tell.
    const auto memo = list->recordingForFileName(u"Why_.m4a"_s);
    ASSERT_TRUE(memo);
    memo->setTitle(u"Because"_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    EXPECT_THAT(served(), UnorderedElementsAre(u"Café.m4a"_s, u"Because.m4a"_s));
    EXPECT_EQ(ask("PUT /Why%3F.m4a", sound("m4a")), 201);
    EXPECT_EQ(served().size(), 3);
}

TEST_F(SVWebDAVRecordingServerTest, MemosGetTheDatesThatTheirFilesHadUnlessTheseNameOthers) {
    const Date own(700000000), files(600000000);
    const QString path = folder.filePath(u"dated.m4a"_s);
    saveSound(path, tone({44100, 1}, 0.2, 440));
    ASSERT_TRUE(RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false))
                    ->saveMetadata({{Recording::dateKey, QVariant::fromValue(own)}}));
    const struct {
        QByteArray name, sound;
        Date date;
    } cases[] = {{"Plain.wav", sound("wav"), files},
        {"Dated.m4a", FileManager::defaultManager().contentsOfFile(path), own}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name.toStdString());
        ASSERT_EQ(ask("PUT /" + c.name, c.sound), 201);
        EXPECT_EQ(
            ask("PROPPATCH /" + c.name,
                "<?xml version=\"1.0\"?><D:propertyupdate xmlns:D=\"DAV:\" "
                "xmlns:Z=\"urn:schemas-microsoft-com:\"><D:set><D:prop><Z:Win32CreationTime>Sat, 01 Jan "
                "2011 00:00:00 GMT</Z:Win32CreationTime><Z:Win32LastModifiedTime>" +
                    httpDateText(files).toLatin1() +
                    "</Z:Win32LastModifiedTime></D:prop></D:set></D:propertyupdate>"),
            207);
        EXPECT_EQ(list->recordingForFileName(QString::fromLatin1(c.name))->date(), c.date);
    }
}

TEST_F(SVWebDAVRecordingServerTest, TakesUploadsWithLongNames) {
    const struct {
        QString name, title;
    } cases[] = {
        // It fits only as long as its accents aren't characters of their own.
        {QString(125, u'é'), QString(125, u'é')},
        {QString(300, u'a'), QString(251, u'a')},
    };
    for (const auto &c : cases) {
        const QByteArray path = '/' + c.name.toUtf8().toPercentEncoding() + ".m4a";
        EXPECT_EQ(ask("PUT " + path, sound("m4a")), 201);
        EXPECT_THAT(titles(), UnorderedElementsAre(u"Walk"_s, c.title));
        EXPECT_EQ(ask("PUT " + path, sound("m4a")), 200);
        EXPECT_EQ(ask("GET " + path), 200);
        EXPECT_EQ(ask("DELETE " + path), 204);
    }
}

TEST_F(SVWebDAVRecordingServerTest, ChangesMemosAsTheUserWould) {
    const auto first = list->arrayCopy().first();
    EXPECT_EQ(ask("PUT /Walk.m4a", sound("m4a", 880)), 200);
    EXPECT_TRUE(first->isDeleted());
    EXPECT_EQ(served(), QStringList{"Walk.m4a"});

    EXPECT_EQ(ask("MOVE /Walk.m4a", {}, "Destination: /Run%20%C3%A9.m4a\r\n"), 201);
    EXPECT_EQ(titles(), QStringList{"Run é"});
    EXPECT_EQ(ask("GET /Walk.m4a"), 404);
    EXPECT_EQ(ask("GET /Run%20%C3%A9.m4a"), 200);
    // File names have no colons.
    list->arrayCopy().first()->setTitle(u"Memo 9:05:30"_s);
    ASSERT_TRUE(list->arrayCopy().first()->commitSynchronously(true));
    EXPECT_EQ(ask("MOVE /Memo%209_05_30.m4a", {}, "Destination: /New_plan%209_05_30.m4a\r\n"), 201);
    EXPECT_EQ(titles(), QStringList{"New_plan 9:05:30"});
    EXPECT_EQ(ask("MOVE /New_plan%209_05_30.m4a", {}, "Destination: /Run%20%C3%A9.m4a\r\n"), 201);
    EXPECT_EQ(ask("MOVE /Run%20%C3%A9.m4a", {}, "Destination: /Run.wav\r\n"), 403);
    EXPECT_EQ(ask("COPY /Run%20%C3%A9.m4a", {}, "Destination: /Copy.m4a\r\n"), 201);
    EXPECT_EQ(ask("COPY /Run%20%C3%A9.m4a", {}, "Destination: /Old.m4a\r\n"), 201);
    EXPECT_EQ(ask("MOVE /Old.m4a", {}, "Destination: /Copy.m4a\r\n"), 204);
    EXPECT_THAT(served(), UnorderedElementsAre(testing::_, u"Copy.m4a"_s));

    const auto coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    coordinator->setRecordingList(list);
    const auto loaded = list->recordingForFileName(u"Copy.m4a"_s);
    ASSERT_TRUE(loaded);
    coordinator->setRecording(loaded);
    EXPECT_EQ(ask("DELETE /Copy.m4a"), 423);
    EXPECT_EQ(ask("PUT /Copy.m4a", sound("m4a")), 423);
    EXPECT_EQ(ask("MOVE /Run%20%C3%A9.m4a", {}, "Destination: /Copy.m4a\r\n"), 423);
    // One that is merely shown beside the list steps aside.
    struct Screens : QuietScreens {
        bool isPresentedRecordingUnasked() const override { return true; }
        void dismissPresentedRecording() override {
            RecordingAudioManager::sharedRecordingAudioManager()->setRecording(nullptr);
        }
    } screens;
    EXPECT_EQ(ask("DELETE /Copy.m4a"), 204);
    EXPECT_FALSE(coordinator->recording());
    EXPECT_EQ(titles(), QStringList{"Run é"});
}

TEST_F(SVWebDAVRecordingServerTest, AnotherSoundOfTheSameNameGetsNothingOfTheFormerMemo) {
    const auto former = list->recordingForFileName(u"Walk.m4a"_s);
    former->setDate(Date(700000000));
    former->setTags(u"\"Choir\""_s);
    former->setTranscription(SVTranscription::transcriptionWithSegments({{0, 0, u"Typed"_s}}));
    ASSERT_TRUE(former->commitSynchronously(true));
    EXPECT_EQ(ask("HEAD /Walk.m4a"), 200);
    EXPECT_EQ(ask("PUT /Walk.m4a", sound("m4a", 880)), 200);
    const auto memo = list->recordingForFileName(u"Walk.m4a"_s);
    ASSERT_TRUE(memo);
    EXPECT_NE(memo->date(), Date(700000000));
    EXPECT_EQ(memo->tags(), QString());
    EXPECT_TRUE(memo->transcription().isNull());
}

// Most sound editors save nothing else.
TEST_F(SVWebDAVRecordingServerTest, AMemoWhoseSoundIsEditedKeepsWhatItHasBeside) {
    for (const QString type : {"m4a", "wav", "mp3"}) {
        SCOPED_TRACE(type.toStdString());
        const QByteArray upload = "PUT /Talk." + type.toUtf8();
        ASSERT_EQ(ask(upload, sound(type)), 201);
        const auto former = list->recordingForFileName("Talk." + type);
        ASSERT_TRUE(former);
        former->setDate(Date(700000000));
        former->setStar(1);
        former->setTags(u"\"Choir\""_s);
        former->setReminderDate(Date::now().addingSeconds(86400));
        former->setDownloaded(true);
        former->setVolume(0.02);
        former->setBookmarks(
            BookmarkList::listWithBookmarks({Bookmark::bookmarkWithPosition(0.1, u"Here"_s)}));
        former->setTranscription(SVTranscription::transcriptionWithSegments({{0, 0, u"Typed"_s}}));
        ASSERT_TRUE(former->commitSynchronously(true));
        const auto reminder = former->reminderDate();
        PendingSends::write({former->uid(), u"Its server is off"_s});

        EXPECT_EQ(ask("GET /Talk." + type.toUtf8()), 200);
        // Some editors keep all that the file says, and some save again and again.
        const QByteArray whole = body();
        for (const QByteArray &edited : {whole, whole, sound(type, 660), sound(type, 880)}) {
            EXPECT_EQ(ask(upload, edited), 200);
            EXPECT_FALSE(list->recordingForFileName("Talk." + type)->downloaded());
        }
        EXPECT_TRUE(former->isDeleted());
        const auto memo = list->recordingForFileName("Talk." + type);
        ASSERT_TRUE(memo);
        EXPECT_EQ(memo->date(), Date(700000000));
        EXPECT_EQ(memo->star(), 1);
        EXPECT_EQ(memo->tags(), u"\"Choir\"");
        EXPECT_EQ(memo->reminderDate(), reminder);
        EXPECT_EQ(memo->volume(), 0) << "it would be boosted once more";
        ASSERT_EQ(memo->bookmarks()->count(), 1);
        EXPECT_EQ(memo->bookmarks()->bookmarks().first()->text(), u"Here");
        EXPECT_EQ(memo->transcription().formattedString(), u"Typed");
        EXPECT_TRUE(PendingSends::awaitedMemos().contains(memo->uid()));
        // With a name that was cut out, recognised words go.
        memo->setTranscriptionType(Recording::AutomaticTranscription);
        EXPECT_EQ(ask("GET /Talk." + type.toUtf8()), 200);
        EXPECT_EQ(ask(upload, sound(type, 880, 0.5)), 200);
        const auto cut = list->recordingForFileName("Talk." + type);
        EXPECT_EQ(cut->bookmarks()->count(), 1);
        EXPECT_TRUE(cut->transcription().isNull());
        EXPECT_EQ(cut->transcriptionType(), 0);
    }
}

TEST_F(SVWebDAVRecordingServerTest, KeepsWhatAFailedMoveWouldReplace) {
    ASSERT_EQ(ask("PUT /Kept.m4a", sound("m4a")), 201);
    const auto moved = list->recordingForFileName(u"Walk.m4a"_s);
    ASSERT_TRUE(QFile::remove(moved->currentURL().path()));
    EXPECT_EQ(make<SVFileManager>(list)->renameRecording(
                  Url::fromString(u"/Walk.m4a"_s), Url::fromString(u"/Kept.m4a"_s), ExistingItem::IsReplaced),
        SVFileManager::Result::Failed);
    EXPECT_EQ(moved->title(), u"Walk");
    EXPECT_EQ(ask("GET /Kept.m4a"), 200);
}

TEST_F(SVWebDAVRecordingServerTest, PicturesOfBookmarksCanOnlyBeRead) {
    ASSERT_TRUE(Bookmark::createAbsoluteImagesFilePathIfNeeded());
    const QString picture = Bookmark::absoluteImageFilePathFromFileName(u"a.jpg"_s);
    ASSERT_TRUE(FileManager::defaultManager().writeFile("picture", picture));
    EXPECT_EQ(ask("GET /Images/"), 200);
    EXPECT_TRUE(body().contains("/Images/a.jpg"));
    EXPECT_EQ(ask("GET /Images/a.jpg"), 200);
    EXPECT_EQ(body(), "picture");
    for (const char *line : {"DELETE /Images", "DELETE /Images/a.jpg", "PUT /Images/a.jpg"})
        EXPECT_EQ(ask(line), 403) << line;
    EXPECT_EQ(ask("MOVE /Images/a.jpg", {}, "Destination: /a.jpg\r\n"), 403);
    EXPECT_TRUE(QFile::exists(picture));
}

TEST_F(SVWebDAVRecordingServerTest, ThePageShowsMemosAsTheyAre) {
    const auto memo = list->arrayCopy().first();
    memo->setTitle(u"<b>'\"&$(details)"_s);
    ASSERT_TRUE(memo->commitSynchronously(true));
    ASSERT_EQ(ask("GET /"), 200);
    EXPECT_TRUE(body().contains("<b dir=\"auto\">&lt;b&gt;'&quot;&amp;$(details)</b>"));
    EXPECT_FALSE(body().contains("No memos"));
    const qsizetype start = body().indexOf("<a href=\"") + 9;
    const QByteArray address = body().mid(start, body().indexOf('"', start) - start).replace("&amp;", "&");
    EXPECT_EQ(ask("GET " + address), 200);
    EXPECT_FALSE(answer.contains("Content-Disposition"));
    EXPECT_EQ(ask("GET " + address + "?download"), 200);
    EXPECT_TRUE(answer.contains("Content-Disposition: attachment"));
    EXPECT_FALSE(body().contains("role=\"alert\""));
    EXPECT_EQ(
        ask("POST /",
            "--b\r\nContent-Disposition: form-data; name=\"file\"; filename=\"a.txt\"\r\n\r\nx\r\n--b--",
            "Content-Type: multipart/form-data; boundary=b\r\n"),
        415);
    EXPECT_TRUE(body().contains("role=\"alert\"") && body().contains("<ul>"));
    EXPECT_EQ(ask("DELETE " + address), 204);
    ASSERT_EQ(ask("GET /"), 200);
    EXPECT_TRUE(body().contains("No memos yet") && !body().contains("<ul>"));
}
} // namespace
