// Labels: threads
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerEvernote.h"
#include "Sonvera/ServiceClients/RegisterServiceClients.h"
#include "Tests/Support/CloudStoreFixture.h"
#include "Tests/Support/ScriptedServer.h"
#include "Tests/Support/SoundFiles.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The store and its client, with a made-up service at the other end.

namespace {
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Runs the file manager for notes, and the sending of memos built on it, against a made-up
// service. Notebooks and notes act as folders and a note's resources as files; paths may use names
// or GUIDs, but the URLs that the store returns use GUIDs, so tests carry on with those and
// compare display names. The service can be told to refuse a call, lose its answer or apply it
// late, which shows whether the store leaves duplicates or half-made notes. For the sending tests,
// an account type hands out the fixture's own store, so what was sent can be read back through it.
class EvernoteStoreTest : public CloudStoreFixture {
protected:
    EvernoteStoreTest()
        : CloudStoreFixture({"evernote", {}, {}}) {
        registerServiceClients();
    }
    // Also called in the middle of a test, where a fresh and empty service is needed.
    void SetUp() override {
        CloudStoreFixture::SetUp();
        link("ann");
    }
    // Stores a login with a token that the service accepts and points it at the service's note
    // store. The root set here is what the paths of the tests start from.
    void link(const QString &user) {
        root = accounts.add("evernote", user, {"t", {}, std::nullopt},
            {{CloudAccountNoteStoreAddress, server->address("www.evernote.com/shard/s1/notestore")}});
    }

    // Takes paths of names as well as GUIDs. A "~" in the notebook's place stands for the default
    // notebook.
    Url at(const QString &path) const { return root.appendingPathComponent(path); }
    // Use the URL it returns for what follows: it has the new item's GUID where the given one had
    // a name.
    Url makeFolder(const Url &url) {
        const Url made = store->urlForCreatingDirectoryAtURL(url, false, {}, &error);
        EXPECT_TRUE(made) << error.localizedDescription().toStdString();
        return made;
    }
    Url create(const Url &url, const QByteArray &contents, const QVariantMap &attributes = {}) {
        // Cleared first, so that what a test finds afterwards comes from this call.
        error = {};
        return store->urlForCreatingFileAtURL(url, MappedFile(contents), attributes, &error);
    }
    QByteArray read(const Url &url) { return store->contentsAtURL(url, &error).toByteArray(); }
    // Goes by display names, since the last part of an item's URL is its GUID. The order is the
    // store's own.
    QStringList names(const Url &folder) {
        KTNSFileManager::AttributesList items;
        EXPECT_TRUE(store->contentsOfDirectoryAtURL(folder, &error, &items))
            << error.localizedDescription().toStdString();
        QStringList result;
        for (const QVariantMap &item : std::as_const(items))
            result.append(item[KTNSFileDisplayName].toString());
        return result;
    }
    // Refusals are used up: after the given number of calls the service answers as usual again.
    void refuse(const char *call, const char *code, int times = 1) const {
        server->control("refuse", {{"call", call}, {"code", code}, {"times", times}});
    }

    // Has the form of a GUID, but nothing in the service goes by it.
    const QString gone = "11111111-2222-4333-8444-555555555555";
    // Passed to create where the file is there already and is to be replaced.
    const QVariantMap replacing = {{KTNSFileVersion, "1"}};
    // Some tests put a store with other options here. SendToEvernoteTest registers this first one
    // in its constructor, so a later change wouldn't reach the sending code.
    std::shared_ptr<KTNSFileManagerEvernote> store = make<KTNSFileManagerEvernote>();
    Error error;
};

TEST_F(EvernoteStoreTest, KeepsFilesInNotesAsStoresDo) {
    offMainThread([&] {
        expectFileManagerContract([&] {
            // Gives each store that the contract asks for an empty service, so leftovers of one
            // check can't disturb the next.
            SetUp();
            return StoreUnderTest{.manager = store,
                .root = makeFolder(at("~/Note")),
                .habits = StoreUnderTest::HasNoFolders | StoreUnderTest::RefusesFileSystem,
                .pageSize = 5};
        });
    });
}

TEST_F(EvernoteStoreTest, ShowsNotebooksNotesAndFiles) {
    const Url notebook = makeFolder(at("Ideas"));
    // The name has a slash in it, so it must be appended as a name; as a path it would be taken
    // for two levels.
    const Url note = makeFolder(KT_URLByAppendingName(notebook, "A/B? \"1\""));
    const Url file = create(note.appendingPathComponent("voice.m4a"), "sound");
    // "Notes" is the default notebook, which the service has from the start.
    EXPECT_THAT(names(root), ElementsAre("Notes", "Ideas"));
    EXPECT_THAT(names(note), ElementsAre("voice.m4a"));
    EXPECT_EQ(read(file), "sound");
    // A note can be read like a file, which gives its markup. Adding a file has left the text
    // empty.
    EXPECT_TRUE(read(note).contains("<en-note></en-note>"));

    for (const Url &folder : {root, notebook, note}) {
        const QVariantMap attributes = store->attributesOfItemAtURL(folder);
        EXPECT_EQ(attributes[FileAttribute::type], FileAttribute::typeDirectory);
        if (folder != root)
            EXPECT_TRUE(attributes[FileAttribute::creationDate].isValid());
    }
    const QVariantMap attributes = store->attributesOfItemAtURL(file);
    EXPECT_EQ(attributes[FileAttribute::type], FileAttribute::typeRegular);
    EXPECT_EQ(attributes[KTNSFileDisplayName], "voice.m4a");
    EXPECT_TRUE(attributes[FileAttribute::modificationDate].isValid());

    // The same file by its names, percent-encoded: "A%2FB%3F%20%221%22" is the note A/B? "1". The
    // encoded slash must not split it.
    const Url readable = Url::fromString(root.toString() + "Ideas/A%2FB%3F%20%221%22/voice.m4a");
    EXPECT_TRUE(store->fileExistsAtURL(readable));
    EXPECT_EQ(store->URLFindingGuidsInURL(readable, &error), file);
    // A file has nothing below it, so a longer path must not fall back to the file itself.
    EXPECT_FALSE(store->fileExistsAtURL(file.appendingPathComponent("more"), &error));
}
TEST_F(EvernoteStoreTest, ListsAllNotesUpToItsLimit) {
    // Eight notes then take three pages, of 3, 3 and 2.
    server->control("pages", {{"size", 3}});
    const Url notebook = makeFolder(at("Ideas"));
    for (int number = 0; number < 8; ++number)
        makeFolder(notebook.appendingPathComponent(QString::number(number)));
    EXPECT_THAT(names(notebook), UnorderedElementsAre("0", "1", "2", "3", "4", "5", "6", "7"));
    // The limit of 5 falls within the second page, so the store has to stop after 3 and 2 more,
    // not at a page's end.
    store = make<KTNSFileManagerEvernote>(KTNSFileManagerEvernoteOptions{.maxNotesPerDirectory = 5});
    EXPECT_THAT(names(notebook), ElementsAre("0", "1", "2", "3", "4"));
}

TEST_F(EvernoteStoreTest, ReplacesAFileInOneStep) {
    const QString old = QString::fromLatin1(KT_md5Data("old").toHex());
    // Creating a file directly in a notebook makes a note with the given markup. This one shows a
    // file, by hash, that is added only afterwards.
    const Url note = store->urlForCreatingFileAtURL(at("~/Note"),
        MappedFile("<en-media hash=\"" + old.toLatin1() + "\" type=\"audio/mpeg\"/>"), {}, &error);
    const Url folder = note.appendingPathComponent({});
    const Url file = create(folder.appendingPathComponent("voice.m4a"), "old");
    create(folder.appendingPathComponent("other"), "other");

    // The new file comes and the old one goes in a single update of the note. When that is
    // refused, the old file must still be there.
    refuse("updateNote", "QUOTA_REACHED");
    EXPECT_FALSE(create(folder.appendingPathComponent("voice.m4a"), "new", replacing));
    EXPECT_TRUE(error.is(KTNSFileManagerEvernoteErrorDomain, KTNSFileManagerEvernoteError::Refused));
    EXPECT_EQ(read(file), "old");

    const Url replaced = create(folder.appendingPathComponent("voice.m4a"), "new", replacing);
    // Read through the returned URL, as the replacement need not have the old file's GUID.
    EXPECT_EQ(read(replaced), "new");
    EXPECT_THAT(names(folder), UnorderedElementsAre("voice.m4a", "other"));
    // The markup names files by hash, so it has to change together with the bytes or the note
    // would no longer show the file.
    EXPECT_TRUE(read(note).contains(KT_md5Data("new").toHex())) << "the note shows it";
}

TEST_F(EvernoteStoreTest, MakesNothingAnewThatCouldNotBeLookedUp) {
    const Url notebook = makeFolder(at("Ideas"));
    // Each row has a lookup that the store needs for its place. A failed lookup must not be taken
    // for "not there", or the store would make a second notebook or note of the same name.
    const struct {
        const char *call;
        Url place;
    } cases[] = {{"getNotebook", notebook.appendingPathComponent("note")},
        {"listNotebooks", at("Ideas/note")}, {"findNotesMetadata", notebook.appendingPathComponent("note")},
        {"getNote", makeFolder(notebook.appendingPathComponent("Note")).appendingPathComponent("file")}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.call);
        // Set twice in a row's run, because creating and asking whether the file exists each use
        // up one refusal.
        refuse(c.call, "INTERNAL_ERROR");
        EXPECT_FALSE(create(c.place, "text"));
        // The caller has to be able to tell a failed lookup from a missing item.
        EXPECT_FALSE(error.isNoSuchFile());
        refuse(c.call, "INTERNAL_ERROR");
        error = {};
        EXPECT_FALSE(store->fileExistsAtURL(c.place, &error));
        EXPECT_TRUE(error);
    }
    EXPECT_THAT(names(root), ElementsAre("Notes", "Ideas"));
    // This note was made while the table was set up; the refused calls have added nothing.
    EXPECT_THAT(names(notebook), ElementsAre("Note"));
    // What is definitely not there is made, and found the next time.
    for (const char *file : {"1", "2"})
        EXPECT_TRUE(create(at("New/Note").appendingPathComponent(file), file));
    EXPECT_THAT(names(root), ElementsAre("Notes", "Ideas", "New"));
    EXPECT_THAT(names(store->URLFindingGuidsInURL(at("New/Note"), &error)), ElementsAre("1", "2"));
    // What is gone isn't made anew with its GUID for a name.
    for (const QString &place : {gone + "/note", "~/" + gone + "/file"}) {
        EXPECT_FALSE(create(at(place), "text"));
        // Here the service did answer, so this is truly a missing item, unlike the failures above.
        EXPECT_TRUE(error.isNoSuchFile());
    }
    EXPECT_THAT(names(root), ElementsAre("Notes", "Ideas", "New"));
}

TEST_F(EvernoteStoreTest, KnowsWhatIsDoneThoughTheAnswerWasLost) {
    // The service carries the call out but its answer doesn't arrive. The store has to look
    // whether the thing was done, since simply repeating the call would make it twice.
    const auto lose = [&](const char *call) { server->control("refuse", {{"call", call}, {"lost", true}}); };
    lose("createNotebook");
    const Url notebook = makeFolder(at("Ideas"));
    lose("createNote");
    const Url note = makeFolder(notebook.appendingPathComponent("Note"));
    lose("updateNote");
    const Url file = create(note.appendingPathComponent("file"), "old");
    EXPECT_EQ(read(file), "old") << error.localizedDescription().toStdString();
    lose("updateNote");
    EXPECT_EQ(read(create(note.appendingPathComponent("file"), "new", replacing)), "new");
    // Has the same bytes as the replaced file and thus the same hash, so the two can't be told
    // apart by hash alone.
    create(note.appendingPathComponent("more"), "new");
    EXPECT_THAT(names(root), ElementsAre("Notes", "Ideas"));
    EXPECT_THAT(names(notebook), ElementsAre("Note"));
    EXPECT_THAT(names(note), ElementsAre("file", "more"));
    lose("updateNote");
    // The later of the two files comes last, so this is "more".
    const QString more = store->directoryContentsAtURL(note).last();
    EXPECT_TRUE(store->removeItemAtURL(note.appendingPathComponent(more), &error));
    // Removing one of two files with equal bytes leaves the other.
    EXPECT_THAT(names(note), ElementsAre("file"));
}

TEST_F(EvernoteStoreTest, ReadsWhatIsNamedAsPeopleDo) {
    // Neither the notebook nor the note is there yet; both are made on the way.
    const Url file = create(at("Ideas/Plans/voice.m4a"), "sound");
    ASSERT_TRUE(file) << error.localizedDescription().toStdString();
    EXPECT_THAT(names(at("Ideas/")), ElementsAre("Plans"));
    // Notebooks are found whatever the case of their name.
    EXPECT_THAT(names(at("ideas/Plans/")), ElementsAre("voice.m4a"));
    EXPECT_EQ(read(at("Ideas/Plans/voice.m4a")), "sound");
    EXPECT_EQ(store->attributesOfItemAtURL(at("Ideas/Plans"))[KTNSFileDisplayName], "Plans");
    EXPECT_FALSE(store->contentsOfDirectoryAtURL(at("Other/"), &error));
    EXPECT_TRUE(error.isNoSuchFile());
}

TEST_F(EvernoteStoreTest, MovesCopiesAndRenames) {
    const Url from = makeFolder(at("From")), to = makeFolder(at("To"));
    const Url note = makeFolder(from.appendingPathComponent("Note"));
    const Url file = create(note.appendingPathComponent("file"), "text");

    const Url moved = store->urlForMovingItemAtURL(note, to.appendingPathComponent("Moved", true), &error);
    // A note keeps its GUID when it moves, so the result ends in that and not in the new name.
    EXPECT_EQ(moved, to.appendingPathComponent(note.lastPathComponent(), true));
    EXPECT_TRUE(store->copyItemAtURL(moved, from.appendingPathComponent("Copy"), &error));
    // Moving within a notebook is renaming: the URL stays the same and only the title changes.
    EXPECT_EQ(store->urlForMovingItemAtURL(moved, to.appendingPathComponent("Renamed", true), &error), moved);
    EXPECT_THAT(names(from), ElementsAre("Copy"));
    EXPECT_THAT(names(to), ElementsAre("Renamed"));

    // A second client of the same service, to set and read what the store itself doesn't offer.
    const auto service =
        EDAMNoteStore::create({Url::fromString(server->address("www.evernote.com/shard/s1/notestore")), "t"});
    const QString guid = file.lastPathComponent();
    service->updateResource(
        {{"guid", guid}, {"attributes", QVariantMap{{"sourceURL", "https://a.b"}}}}, &error);
    // This URL still leads through the old notebook, yet it works after the move, since the GUIDs
    // in it haven't changed. The new name must not wipe out the file's other attributes.
    EXPECT_TRUE(store->setAttributes({{KTNSFileDisplayName, "new name"}}, file, &error));
    EXPECT_THAT(names(moved), ElementsAre("new name"));
    const auto renamed = service->getResource(guid, {.attributes = true}, &error);
    EXPECT_EQ(attributesOf(renamed.value_or(QVariantMap()))["sourceURL"], "https://a.b");

    // A note can't lie beside the notebooks, so the place is wrong whatever its name.
    EXPECT_FALSE(store->copyItemAtURL(moved, at("Place"), &error));
    EXPECT_TRUE(error.is(KTNSFileManagerEvernoteErrorDomain, KTNSFileManagerEvernoteError::WrongLevel));
    // The file is there twice then, and that is told.
    const Url copy = store->URLFindingGuidsInURL(from.appendingPathComponent("Copy", true), &error);
    refuse("getResource", "INTERNAL_ERROR", 2);
    // A file gets into another note by being copied first and removed from the old one after that.
    // If the second step fails, it is in both notes rather than in neither.
    EXPECT_FALSE(store->moveItemAtURL(file, copy.appendingPathComponent("second"), &error));
    EXPECT_THAT(names(moved), ElementsAre("new name"));

    EXPECT_TRUE(store->removeItemAtURL(moved, &error));
    EXPECT_THAT(names(to), IsEmpty());
    EXPECT_FALSE(store->removeItemAtURL(moved, &error));
    EXPECT_TRUE(error.isNoSuchFile());
    EXPECT_FALSE(store->removeItemAtURL(to, &error)) << "only the service's own program may do that";
    // The notebook does exist, so the refusal must not look like a missing item.
    EXPECT_FALSE(error.isNoSuchFile());
}

TEST_F(EvernoteStoreTest, ForgetsALoginThatIsRefused) {
    server->control("refuse", {{"call", "listNotebooks"}, {"code", "RATE_LIMIT_REACHED"}, {"seconds", 600}});
    EXPECT_FALSE(store->contentsOfDirectoryAtURL(root, &error));
    // The 600 seconds are told as 10 minutes.
    EXPECT_TRUE(error.localizedDescription().contains("10")) << error.localizedDescription().toStdString();
    // Having to wait says nothing against the login, so it is kept.
    EXPECT_TRUE(accounts.login("ann"));

    server->control("expire");
    // The first time the service refuses the login and the store drops it. The second time there
    // is none left, and the user must be told the same.
    for (int times = 0; times < 2; ++times) {
        EXPECT_FALSE(store->contentsOfDirectoryAtURL(root, &error));
        EXPECT_TRUE(error.is(UrlErrorDomain, UrlError::UserAuthenticationRequired));
        EXPECT_FALSE(accounts.login("ann"));
    }
}

TEST_F(EvernoteStoreTest, ShowsANotesTextAsAFileIfWanted) {
    store = make<KTNSFileManagerEvernote>(KTNSFileManagerEvernoteOptions{.showResourceForNoteContent = true});
    const Url note = makeFolder(at("~/Note"));
    create(note.appendingPathComponent("file"), "text");
    const Url text = note.appendingPathComponent("Content.html");
    EXPECT_THAT(names(note), ElementsAre("file", "Content.html"));
    // A file, although the note around it is a folder.
    EXPECT_EQ(store->attributesOfItemAtURL(text)[FileAttribute::type], FileAttribute::typeRegular);
    EXPECT_TRUE(read(text).startsWith("<html><head>"));
    // Such a note has this file from the start, so writing it without asking for a replacement
    // fails.
    EXPECT_FALSE(create(text, "a < b"));
    EXPECT_EQ(create(text, "a < b", replacing), text);
    // Text that isn't markup is escaped, so the less-than sign arrives as a character.
    EXPECT_TRUE(read(text).contains("<body>a &lt; b</body>")) << read(text).toStdString();
    EXPECT_THAT(names(at("~")), ElementsAre("Note"));
}

/// As the program has one for the service.
class EvernoteType : public KTACAccountType {
public:
    // Takes the test's store, so what the sending code writes and what the test reads go through
    // the same object.
    explicit EvernoteType(const std::shared_ptr<KTNSFileManager> &store)
        : m_store(store) {}
    QString identifier() const override { return KTACAccountTypeIdentifierEvernote; }
    QString schemeForAccount(const Account &) const override { return "evernote"; }
    std::shared_ptr<KTNSFileManager> fileManagerForAccount(const Account &) const override { return m_store; }

private:
    const std::shared_ptr<KTNSFileManager> m_store;
};

/// What an earlier run may have begun to send.
class Resumed : public SendItem {
public:
    void init(const QString &folder) {
        for (const char *name : {"sound.m4a", "picture.png"}) {
            const QString path = folder + '/' + name;
            // The file's bytes are its own name, so the two differ in content and in hash. Several
            // items may share a folder, as they write the same files again.
            FileManager::defaultManager().writeFile(name, path);
            m_contents.files.append({Url::fromFilePath(path), {}});
        }
    }
    QString name() const override { return m_contents.name; }
    Contents contents(const KTNSProgress::Pointer &, Error *) override { return m_contents; }
    bool isResumed() const override { return true; }
    // Runs the test's hook at the last moment before this item is sent, when items ahead of it may
    // have changed the note already.
    void willSend(const QString &) override { beforeSending(); }

    std::function<void()> beforeSending = [] {};

private:
    Contents m_contents = {"Memo", {}, std::make_shared<int>()};
};

class SendToEvernoteTest : public EvernoteStoreTest {
protected:
    // The base class has made the store by now, so it can be registered. The user name must be the
    // one that SetUp links, or the account would find no login.
    SendToEvernoteTest() {
        KTACAccountType::registerAccountType(std::make_shared<EvernoteType>(store));
        account = KTACAccount::accountWithAccountTypeIdentifier(KTACAccountTypeIdentifierEvernote);
        account->setUsername("ann");
    }
    bool send(const QList<SendItem::Pointer> &items) const {
        // The body has a character that needs escaping, so a test can see whether it becomes
        // proper markup.
        const auto progresses = KTUISendSelectorViewController::send(
            {.account = account, .items = items, .body = "a < b"}, nullptr);
        return end(progresses);
    }
    // Waits until every item has stopped, whatever the outcome, and is true only if none has an
    // error. A cancelled item counts as failed.
    static bool end(const QList<KTNSProgress::Pointer> &progresses) {
        const auto isOver = [](const auto &progress) { return progress->isStopped(); };
        EXPECT_TRUE(MainLoop::shared().runUntil(
            [&] { return std::all_of(progresses.begin(), progresses.end(), isOver); }, 60));
        return std::none_of(
            progresses.begin(), progresses.end(), [](const auto &progress) { return progress->error(); });
    }

    // Meant for tests that send one note to the default notebook; with more notes it is the first.
    Url onlyNote() const {
        return at("~").appendingPathComponent(store->directoryContentsAtURL(at("~")).value(0), true);
    }

    KTACAccount::Pointer account;
    const QTemporaryDir folder;
};

TEST_F(SendToEvernoteTest, MakesOneNoteThatShowsTheMemos) {
    QList<Url> sounds;
    QStringList names;
    for (const char *name : {"1/2", "Second", "Third"}) {
        // Named by number, 0.m4a and so on, because the title "1/2" has a slash and can't be a
        // file name.
        sounds << Url::fromFilePath(folder.filePath(QString::number(sounds.size()) + ".m4a"));
        names << name;
        // The list has grown by now, so the lengths are 0.2, 0.4 and 0.6. Different sounds have
        // different hashes, which the check of the markup relies on.
        makeSoundFile(sounds.last().path(), 0.2 * double(sounds.size()));
    }
    // Those sent again come to the others.
    QStringList titles = {"1/2"};
    // The first round goes to the default notebook, the second makes "Memos", and the third must
    // find it again. It then holds two notes called "1/2", one for each time.
    for (const QString &path : {QString("/"), QString("/Memos/"), QString("/Memos/")}) {
        account->setDisplayedPath(path);
        account->setRealPath(path);
        EXPECT_TRUE(send(SendItem::itemsForFileURLs(sounds, names)));

        const Url notebook = path == "/" ? at("~") : store->URLFindingGuidsInURL(at("Memos"), &error);
        EXPECT_EQ(this->names(notebook), titles);
        if (path != "/")
            titles << "1/2";
        // The last note is the one that this round has made.
        const Url note = notebook.appendingPathComponent(store->directoryContentsAtURL(notebook).last());
        const QString markup = QString::fromUtf8(read(note));
        EXPECT_TRUE(markup.contains("a &lt; b"));
        EXPECT_EQ(markup.count("<en-media "), 3);
        const QStringList files = store->directoryContentsAtURL(note);
        EXPECT_EQ(files.size(), 3);
        for (const QString &file : files) {
            // Worked out from the bytes read back, so it proves both that the file arrived whole
            // and that the markup shows it.
            const QByteArray hash = KT_md5Data(read(note.appendingPathComponent(file))).toHex();
            EXPECT_TRUE(markup.contains("hash=\"" + QString::fromLatin1(hash) + "\" type=\"audio/mpeg\""));
        }
    }
}

TEST_F(SendToEvernoteTest, AddsNothingToANoteWhoseLastChangeIsUnanswered) {
    const auto first = make<Resumed>(folder.path()), second = make<Resumed>(folder.path()),
               third = make<Resumed>(folder.path());
    // The second item's change gets no answer now but is applied later. The store can't know
    // whether it will be, so nothing more may be written to that note.
    second->beforeSending = [&] { server->control("refuse", {{"call", "updateNote"}, {"late", true}}); };
    const auto progresses = KTUISendSelectorViewController::send(
        {.account = account, .items = {first, second, third}, .body = ""}, nullptr);
    EXPECT_FALSE(end(progresses));
    // Lets the delayed change happen, to see what the note looks like in the end.
    server->control("refuse", {{"overdue", true}});
    // The second item got as far as its first file, the delayed one, which was renamed because
    // "Memo.m4a" was taken. Its picture and the third item were not sent.
    EXPECT_THAT(names(onlyNote()), ElementsAre("Memo.m4a", "Memo.png", "Memo 2.m4a"));
    EXPECT_TRUE(progresses[0]->isComplete());
    EXPECT_TRUE(progresses[1]->error());
    EXPECT_TRUE(progresses[2]->error());
}

TEST_F(SendToEvernoteTest, GoesByTheNameWhereWhatWasChosenIsGone) {
    account->setDisplayedPath("/Ideas/");
    // The real path holds GUIDs and normally decides. Nothing has this one, so the displayed names
    // have to do.
    account->setRealPath('/' + gone + '/');
    EXPECT_TRUE(send({make<Resumed>(folder.path())}));
    // A path of one level is a notebook, and the memo becomes a note in it.
    EXPECT_THAT(names(at("Ideas/")), ElementsAre("Memo"));
    account->setDisplayedPath("/Ideas/Diary/");
    account->setRealPath('/' + gone + '/' + gone + '/');
    EXPECT_TRUE(send({make<Resumed>(folder.path())}));
    // A path of two levels is a note, so the files go straight into it and are named after the
    // memo.
    EXPECT_THAT(names(at("Ideas/Diary/")), ElementsAre("Memo.m4a", "Memo.png"));
    // The second sending found the notebook that the first had made.
    EXPECT_THAT(names(root), ElementsAre("Notes", "Ideas"));
}

TEST_F(SendToEvernoteTest, LeavesNoNoteWithoutMemos) {
    // The note is made before its files are added by an update. If that is refused, the empty note
    // has to be taken away again.
    refuse("updateNote", "QUOTA_REACHED");
    EXPECT_FALSE(send({make<Resumed>(folder.path())}));
    EXPECT_THAT(names(at("~/")), IsEmpty());
}

TEST_F(SendToEvernoteTest, TellsOfFilesThatAnotherProgramHasDropped) {
    const auto first = make<Resumed>(folder.path()), second = make<Resumed>(folder.path());
    second->beforeSending = [&] {
        const Url note = onlyNote();
        // The first item's file, which is already in the note when the second item is about to be
        // sent.
        const QString file = store->directoryContentsAtURL(note).first();
        EXPECT_TRUE(store->removeItemAtURL(note.appendingPathComponent(file), &error));
    };
    const auto progresses = KTUISendSelectorViewController::send(
        {.account = account, .items = {first, second}, .body = ""}, nullptr);
    EXPECT_FALSE(end(progresses));
    // The first item had been sent, but its file is gone by the end, so it may not be reported as
    // done. This needs a look at the note after the last item.
    EXPECT_TRUE(progresses[0]->error());
    EXPECT_TRUE(progresses[1]->isComplete());
}

TEST_F(SendToEvernoteTest, EndsWhenTheUserGivesUp) {
    // Set on the server's side and read by the main loop's condition, hence atomic.
    std::atomic<bool> isAsked = false;
    const ScriptedServer silent([&](ServerConnection &connection) {
        connection.readHead();
        isAsked = true;
        // Holds the connection without an answer, so the sending can't end by itself.
        connection.read(1'000'000);
    });
    // Replaces the login that SetUp made for the same user, so the account now leads to the silent
    // server.
    accounts.add(
        "evernote", "ann", {"t", {}, std::nullopt}, {{CloudAccountNoteStoreAddress, silent.address}});
    const auto progresses = KTUISendSelectorViewController::send(
        {.account = account, .items = {make<Resumed>(folder.path())}, .body = ""}, nullptr);
    // Cancelling before a request is out would not show that a waiting call is broken off.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isAsked.load(); }, 60));
    progresses.first()->cancel();
    EXPECT_FALSE(end(progresses));
    EXPECT_TRUE(progresses.first()->isCanceled());
}
} // namespace
