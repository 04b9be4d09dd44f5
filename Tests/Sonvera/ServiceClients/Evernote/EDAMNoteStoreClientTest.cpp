// Labels: threads
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Storage/Remote/EvernoteContent.h"
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"
#include "Sonvera/ServiceClients/Evernote/EDAMUserStoreClient.h"
#include "Sonvera/ServiceClients/RegisterServiceClients.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/CloudServer.h"
#include "Tests/Support/ScriptedServer.h"

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The client with a made-up note store at the other end.

namespace {
using Record = EDAMNoteStore::Record;

// Exercises a note store client over real HTTP against a made-up service that the whole suite
// shares. SetUp clears that service before a test, so what one test makes is not there for the
// next. Calls return an empty value on failure and give the reason in the fixture's error, which
// stays set until something resets it. Two tests put a scripted server in the service's place, to
// send broken answers or none.
class EDAMNoteStoreClientTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        registerServiceClients();
        server = std::make_unique<CloudServer>();
    }
    static void TearDownTestSuite() { server.reset(); }
    void SetUp() override { server->control("clear"); }

    static std::shared_ptr<EDAMNoteStore> open(const QString &address, const QString &token = "t") {
        return EDAMNoteStore::create({Url::fromString(address), token});
    }
    static QString address() { return server->address("www.evernote.com/shard/s1/notestore"); }
    // The resource goes out without a GUID. The service gives it one, so tests must take GUIDs
    // from the note that createNote returns, not from this record.
    static Record noteWithMemo(const QString &title, const QByteArray &sound) {
        return {{"title", title}, {"content", noteDocument("Hi")},
            {"resources", QVariantList{resourceWithGuid({}, sound, "memo.m4a", {})}}};
    }
    // A note without resources yields an empty map here, so a lookup in it gives an invalid value
    // and a failed expectation rather than a crash.
    static Record firstResource(const Record &note) { return note["resources"].toList().value(0).toMap(); }

    // Released in TearDownTestSuite instead of at program exit, when other statics may be gone
    // already.
    static inline std::unique_ptr<CloudServer> server;
    // Opened while the fixture is constructed. That is after SetUpTestSuite, so the server has an
    // address by then, but before SetUp clears it.
    const std::shared_ptr<EDAMNoteStore> store = open(address());
    Error error;
};

TEST_F(EDAMNoteStoreClientTest, KeepsNotebooksAndTags) {
    const auto own = store->getDefaultNotebook(&error);
    ASSERT_TRUE(own) << error.localizedDescription().toStdString();
    EXPECT_EQ((*own)["defaultNotebook"], true);
    const auto ideas = store->createNotebook({{"name", "Ideen für später"}}, &error);
    ASSERT_TRUE(ideas);
    const QString guid = (*ideas)["guid"].toString();
    EXPECT_TRUE(isEvernoteGuid(guid));
    EXPECT_TRUE(store->updateNotebook({{"guid", guid}, {"name", "Ideas"}}, &error));
    EXPECT_EQ(store->getNotebook(guid, &error).value_or(Record())["name"], "Ideas");
    // The default notebook, which a cleared service already has, and the one made above.
    EXPECT_EQ(store->listNotebooks(&error)->size(), 2);
    // The service refuses this to a client, so the error must name the missing permission and not
    // a missing notebook.
    EXPECT_FALSE(store->expungeNotebook(guid, &error));
    EXPECT_TRUE(error.is(EDAMErrorDomain, EDAMError::PermissionDenied));

    // An empty list is an answer. A failed call would have no value and would not compare equal to
    // it.
    EXPECT_EQ(store->listTags(&error), QList<Record>());
    // Tags that don't exist yet are made, and the GUIDs come back in the order of the names.
    const QStringList tags = tagGUIDsFromTags(*store, {"home", "work"}, &error);
    // Names match whatever their case: "Work" finds the tag made as "work", and the result follows
    // the new order, so it is tags[1] and then tags[0].
    EXPECT_EQ(tagGUIDsFromTags(*store, {"Work", "home"}, &error), QStringList({tags[1], tags[0]}));
    EXPECT_EQ(tagsFromTagGUIDs(*store, tags, &error), QStringList({"home", "work"}));
}

TEST_F(EDAMNoteStoreClientTest, KeepsNotesWithTheirFiles) {
    // Long enough to go out as it is, without a copy.
    const QByteArray sound(300000, 's');
    const auto made = store->createNote(noteWithMemo("Memo", sound), &error);
    ASSERT_TRUE(made) << error.localizedDescription().toStdString();
    const QString guid = (*made)["guid"].toString();
    const Record file = firstResource(*made);
    EXPECT_EQ(store->getNoteContent(guid, &error), noteDocument("Hi"));
    EXPECT_EQ(store->getResourceData(file["guid"].toString(), &error), sound);
    // These are the hash's raw bytes, as getResourceByHash takes them. Markup has the same hash as
    // hexadecimal text.
    const QByteArray hash = file["data"].toMap()["bodyHash"].toByteArray();
    const auto found = store->getResourceByHash(guid, hash, {.data = true}, &error);
    ASSERT_TRUE(found);
    EXPECT_EQ((*found)["data"].toMap()["body"], sound);

    // What isn't told stays: the files' bytes, too.
    EXPECT_TRUE(
        store->updateNote({{"guid", guid}, {"title", "New"}, {"resources", (*made)["resources"]}}, &error));
    // Names nothing but the attributes, so the bytes have to survive this as well as the update of
    // the note.
    EXPECT_TRUE(store->updateResource(
        {{"guid", file["guid"]}, {"attributes", Record{{"fileName", "new.m4a"}}}}, &error));
    const auto resource = store->getResource(file["guid"].toString(), {.attributes = true}, &error);
    ASSERT_TRUE(resource);
    EXPECT_EQ((*resource)["attributes"].toMap()["fileName"], "new.m4a");
    const auto note = store->getNote(guid, {.content = true, .resourcesData = true}, &error);
    ASSERT_TRUE(note);
    EXPECT_EQ((*note)["title"], "New");
    EXPECT_EQ((*note)["content"], noteDocument("Hi"));
    EXPECT_EQ(firstResource(*note)["data"].toMap()["body"], sound);

    const auto copy = store->copyNote(guid, (*note)["notebookGuid"].toString(), &error);
    ASSERT_TRUE(copy);
    EXPECT_TRUE(store->deleteNote(guid, &error));
    // Asks for titles only. The comparison below is with whole records, so a field that wasn't
    // asked for would fail it too.
    const auto rest = store->findNotesMetadata({}, {}, {{"includeTitle", true}}, &error);
    ASSERT_TRUE(rest);
    // The deleted note is no longer counted; only its copy is.
    EXPECT_EQ((*rest)["totalNotes"], 1);
    EXPECT_EQ((*rest)["notes"].toList(), (QVariantList{Record{{"guid", (*copy)["guid"]}, {"title", "New"}}}));

    // Empty isn't failed.
    const auto empty = store->createNote(noteWithMemo("Empty", ""), &error);
    ASSERT_TRUE(empty);
    // A null array means failure, so a file of zero bytes must come back empty but not null.
    EXPECT_FALSE(store->getResourceData(firstResource(*empty)["guid"].toString(), &error).isNull());
}

TEST_F(EDAMNoteStoreClientTest, TellsWhyTheServiceRefuses) {
    const QString unknown = "00000000-0000-0000-0000-000000000000";
    // A row without a refusal is turned down for what it sends; the others have the service told
    // beforehand which call to refuse. The calls are kept as functions because they must run after
    // the loop has set up the service and reset the error.
    const struct {
        const char *name;
        std::function<bool()> call;
        // A plain number rather than an enumerator, so that a code the client has no name for,
        // such as 28, can be expected too.
        qint64 code;
        QVariantMap refusal = {};
    } cases[] = {
        {"unknown note", [&] { return !!store->getNote(unknown, {}, &error); }, EDAMError::NotFound},
        {"bad markup",
            [&] {
                // The bare less-than sign goes into the document unescaped, which makes it
                // malformed XML.
                return !!store->createNote({{"title", "a"}, {"content", noteDocument("a < b")}}, &error);
            },
            EDAMError::EnmlValidation},
        {"no title",
            [&] {
                return !!store->createNote({{"content", noteDocument("")}}, &error);
            },
            EDAMError::BadDataFormat},
        {"a field that notes don't have",
            [&] {
                return !!store->createNote({{"title", "a"}, {"name", "a"}}, &error);
            },
            EDAMError::BadDataFormat},
        {"a number that is too large",
            [&] {
                // The field is a signed 16-bit number, which ends at 32767. Cutting 40000 down to
                // fit would store -25536.
                return !!store->updateResource({{"guid", unknown}, {"width", 40000}}, &error);
            },
            EDAMError::BadDataFormat},
        {"a strange token", [&] { return !!open(address(), "?")->listTags(&error); }, EDAMError::InvalidAuth},
        {"too many calls", [&] { return !!store->listTags(&error); }, EDAMError::RateLimitReached,
            {{"call", "listTags"}, {"code", "RATE_LIMIT_REACHED"}, {"seconds", 90}}},
        {"a code of later versions", [&] { return !!store->listTags(&error); }, 28,
            {{"call", "listTags"}, {"code", "SSO_AUTHENTICATION_REQUIRED"}}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        // Takes back a refusal that an earlier row asked for, which could otherwise hit this row's
        // call.
        server->control("clear");
        if (!c.refusal.isEmpty())
            server->control("refuse", c.refusal);
        // Without this, a call that fails without telling why could pass with the error of the row
        // before.
        error = {};
        EXPECT_FALSE(c.call());
        EXPECT_TRUE(error.is(EDAMErrorDomain, c.code))
            << error.code() << ' ' << error.localizedDescription().toStdString();
        // The 90 seconds of the refusal must reach the caller, who can then tell how long to wait.
        if (c.code == EDAMError::RateLimitReached)
            EXPECT_EQ(error.userInfo()["rateLimitDuration"], 90);
    }
}

TEST_F(EDAMNoteStoreClientTest, KnowsWhereNotesAre) {
    const EDAMUserStoreClient users(Url::fromString(server->address("www.evernote.com/edam/user")));
    EXPECT_EQ(users.checkVersion("Test", &error), true);
    // The address that the user store gives out is the very one that the other tests open
    // directly.
    EXPECT_EQ(users.getNoteStoreUrl("t", &error), address());
    EXPECT_TRUE(users.getNoteStoreUrl("?", &error).isNull());
    EXPECT_TRUE(error.is(EDAMErrorDomain, EDAMError::InvalidAuth));
}

TEST_F(EDAMNoteStoreClientTest, ShowsPagesWithTheirMedia) {
    const Record memo = resourceWithGuid({}, QByteArray("sound"), "memo.m4a", {});
    // Markup names a file by the hexadecimal form of its hash, while the record has raw bytes.
    const QString hash = KT_hexString(memo["data"].toMap()["bodyHash"].toByteArray());
    // As long as an MD5 hash in hexadecimal, but of no file in this note.
    const QString gone = QString(32, u'0');
    const QString content =
        noteDocument(QString("a&nbsp;<b>b</b> <i>c</i><en-media hash=\"%1\" type=\"audio/mpeg\"/>"
                             "<en-media hash=\"%2\" type=\"image/png\"/>")
                         .arg(hash, gone),
            " style=\"color: red\"");
    const auto note =
        store->createNote({{"title", "a"}, {"content", content}, {"resources", QVariantList{memo}}}, &error);
    ASSERT_TRUE(note) << error.localizedDescription().toStdString();
    const QString page = HTMLForNote(*store, (*note)["guid"].toString(), &error);
    // The file's bytes are put into the page itself: "c291bmQ=" is "sound" in Base64. The element
    // whose file is missing becomes an image without a source. Both keep their hash and type,
    // which the way back to markup needs.
    EXPECT_EQ(page,
        QString("<html><head><meta content=\"text/html; charset=UTF8\" http-equiv=\"Content-type\"/></head>"
                "<body style=\"color: red\">a\u00a0<b>b</b> <i>c</i><audio controls=\"controls\" hash=\"%1\" "
                "src=\"data:audio/mpeg;base64,c291bmQ=\" type=\"audio/mpeg\"></audio>"
                "<img hash=\"%2\" type=\"image/png\"></img></body></html>")
            .arg(hash, gone));
    // Taking the frame off restores the note's own markup, with the media elements and the body's
    // style. The one difference is that the entity has become the character U+00A0.
    EXPECT_EQ(QString::fromUtf8(contentsWithoutHTMLFrame(page.toUtf8()).toByteArray()),
        QString(content).replace("&nbsp;", "\u00a0"));

    EXPECT_TRUE(HTMLForNote(*store, "x", &error).isNull());
    EXPECT_TRUE(error.is(EDAMErrorDomain, EDAMError::NotFound));
}

TEST_F(EDAMNoteStoreClientTest, TellsWhatBecomesOfACall) {
    // The length has to be given, since the text has zero bytes in it and would end at the first.
    // 26 bytes are written out; the 27th is the literal's own closing zero.
    const QByteArray tags("\0\0\0\x8listTags\2\0\0\0\0\xf\0\0\xc\0\0\0\0\0", 27);
    // Only a complete message with status 200 counts as an answer. The two short rows differ: one
    // promises 27 bytes and ends after 20, the other states its 20 correctly but holds a message
    // that is cut off.
    const struct {
        const char *name;
        QByteArray answer;
        bool isAnswer;
    } cases[] = {
        {"an answer", "HTTP/1.1 200 OK\r\nSet-Cookie: a=b\r\nContent-Length: 27\r\n\r\n" + tags, true},
        {"another success", "HTTP/1.1 201 Created\r\nContent-Length: 27\r\n\r\n" + tags, false},
        {"no success", "HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Basic\r\nContent-Length: 0\r\n\r\n",
            false},
        {"half of it", "HTTP/1.1 200 OK\r\nContent-Length: 27\r\n\r\n" + tags.first(20), false},
        {"less than it says", "HTTP/1.1 200 OK\r\nContent-Length: 20\r\n\r\n" + tags.first(20), false},
        {"nothing", "", false},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        QByteArrayList heads;
        // Declared outside the block, like the list, so that both outlive the server whose handler
        // uses them.
        std::mutex mutex;
        {
            const ScriptedServer scripted([&](ServerConnection &connection) {
                const QByteArray head = connection.readHead();
                // The request's body is read before the answer goes out, because closing a
                // connection with unread data can reset it and lose the answer.
                connection.read(head.contains("\r\nContent-Length: 26\r\n") ? 26 : 1);
                {
                    const std::lock_guard lock(mutex);
                    heads << head;
                }
                connection.write(c.answer);
                connection.finish();
            });
            const auto other = open(scripted.address);
            // Two calls through one client, so that a cookie from the first answer would show up
            // in the second request.
            for (int i = 0; i < 2; ++i) {
                error = {};
                // Asks whether there is a list at all; the one in the good answer is empty.
                EXPECT_EQ(!!other->listTags(&error), c.isAnswer);
                EXPECT_EQ(error.is(EDAMErrorDomain, EDAMError::NoAnswer), !c.isAnswer)
                    << error.localizedDescription().toStdString();
            }
        }
        // Nothing of the first call is in the second.
        EXPECT_EQ(heads.size(), 2);
        // Equal heads mean that neither the cookie nor a reply to the demand for a password was
        // sent. The count before this also rules out silent retries.
        EXPECT_EQ(heads.first(), heads.last());
        EXPECT_TRUE(heads.last().contains("Content-Type: application/x-thrift\r\n"));
    }
}

TEST_F(EDAMNoteStoreClientTest, EndsWhenItIsCancelled) {
    const auto progress = make<PlatformProgress>(-1);
    const ScriptedServer silent([&](ServerConnection &connection) {
        connection.readHead();
        // Cancelled from within the handler, when the request is certain to be under way.
        progress->cancel();
        // Keeps the connection open without answering, so the call can't end by itself.
        connection.read(1000);
    });
    EXPECT_FALSE(open(silent.address)->getNotebook("x", &error, progress));
    // The cancellation is wrapped in the client's own error, so callers have to look at the
    // underlying one.
    EXPECT_TRUE(error.underlying().isCancelled());
}
} // namespace
