// Labels: threads
#include "InHouseLibrary/Server/KTNSWebDAVFileServer.h"

#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/MemorySocket.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

class KTNSWebDAVFileServerTest : public testing::Test {
protected:
    // The temporary folder becomes the root that "/" stands for. Digest authentication is off so
    // that requests without credentials get real answers; the last test turns it on again.
    void SetUp() override {
        const auto store = make<KTNSFileManagerLocal>();
        store->setBaseURL(Url::fromFilePath(m_folder.path(), true));
        server->setFileManager(store);
        server->authenticationManager()->setUsesDigestAuthentication(false);
    }

    QString path(const QString &name) const { return m_folder.filePath(name); }
    // The default contents are what the upload tests look for to see that a refused or broken
    // request left the file alone.
    void write(const QString &name, const QByteArray &contents = "old") {
        ASSERT_TRUE(files().writeFile(contents, path(name)));
    }
    QByteArray contents(const QString &name) const { return files().contentsOfFile(path(name)); }
    /// All of them, hidden ones and folders included, in one Unicode form.
    QStringList names() const {
        QStringList names = files().subpaths(m_folder.path());
        for (QString &name : names)
            name = name.normalized(QString::NormalizationForm_C);
        // Lets callers compare with a literal list, whatever order the file system gives. A folder
        // comes before what it holds, as "d" before "d/a".
        names.sort();
        return names;
    }

    // Content-Length is taken from the whole body, so a request that is cut afterwards still
    // announces its full size. Extra fields must each end with a line break, because the empty
    // line that closes the head follows them directly.
    static QByteArray request(
        const QByteArray &line, const QByteArray &body = {}, const QByteArray &fields = {}) {
        return line + " HTTP/1.1\r\nConnection: close\r\nContent-Length: " + QByteArray::number(body.size()) +
               "\r\n" + fields + "\r\n" + body;
    }
    // Hands the request over in one piece; tests that care about cuts call answersTo themselves
    // with several pieces or a shortened one.
    QByteArray ask(const QByteArray &line, const QByteArray &body = {}, const QByteArray &fields = {}) {
        return answersTo(server, {request(line, body, fields)});
    }
    // Skips the nine characters of "HTTP/1.1 " and reads the next three, so "HTTP/1.1 206 ..."
    // gives 206. An empty answer gives 0.
    static int status(const QByteArray &answer) { return answer.mid(9, 3).toInt(); }
    static QByteArray body(const QByteArray &answer) { return answer.mid(answer.indexOf("\r\n\r\n") + 4); }
    static QByteArray to(const QByteArray &destination) {
        return "Destination: http://x" + destination + "\r\n";
    }

    // Declared before the server so that it is destroyed after it: the folder is still there when
    // the fixture lets go of the server.
    const QTemporaryDir m_folder;
    const std::shared_ptr<KTNSWebDAVFileServer> server = make<KTNSWebDAVFileServer>();
};

TEST_F(KTNSWebDAVFileServerTest, SendsThePartOfAFileThatIsAskedFor) {
    QByteArray bytes;
    // Neighbouring bytes differ, so a range that is off by one shows in the body: byte 900 is 'q',
    // as 900 % 26 is 16, and byte 901 is 'r'.
    for (int i = 0; i < 1000; ++i)
        bytes += char('a' + i % 26);
    write("f.txt", bytes);
    // The last byte is number 999. A suffix counts from the end, so "-100" starts at 1000 - 100 =
    // 900, and ends beyond the file are clipped: 990-2000 leaves 10 bytes. Of several ranges the
    // first is sent. A start at 1000 or an empty suffix gives 416, while a reversed range or
    // another unit is ignored and the whole file comes with 200.
    const struct {
        const char *range;
        int status;
        QByteArray contentRange;
        QByteArray body;
    } cases[] = {
        {"bytes=0-99", 206, "bytes 0-99/1000", bytes.left(100)},
        {"bytes=-100", 206, "bytes 900-999/1000", bytes.right(100)},
        {"bytes=900-", 206, "bytes 900-999/1000", bytes.right(100)},
        {"bytes=990-2000", 206, "bytes 990-999/1000", bytes.right(10)},
        {"bytes=-2000", 206, "bytes 0-999/1000", bytes},
        {"bytes=0-0, 5-9", 206, "bytes 0-0/1000", "a"},
        {"bytes=1000-", 416, "bytes */1000", ""},
        {"bytes=-0", 416, "bytes */1000", ""},
        {"bytes=9-3", 200, "", bytes},
        {"lines=0-1", 200, "", bytes},
    };
    for (const auto &c : cases) {
        const QByteArray answer = ask("GET /f.txt", {}, QByteArray("Range: ") + c.range + "\r\n");
        EXPECT_EQ(status(answer), c.status) << c.range;
        EXPECT_EQ(body(answer), c.body) << c.range;
        EXPECT_TRUE(c.contentRange.isEmpty() || answer.contains("Content-Range: " + c.contentRange))
            << c.range;
    }
    const QByteArray answer = ask("GET /f.txt");
    // 15 is the length of "Last-Modified: ", so the date begins there and runs to the end of its
    // line. It is sent back unchanged below, as a client would do.
    const qsizetype start = answer.indexOf("Last-Modified: ") + 15;
    const QByteArray date = answer.mid(start, answer.indexOf('\r', start) - start);
    EXPECT_TRUE(date.endsWith(" GMT"));
    // Browsers would go on with the file that they have, for as long as they like.
    EXPECT_TRUE(answer.contains("Cache-Control: no-cache\r\n"));
    EXPECT_EQ(status(ask("GET /f.txt", {}, "If-Modified-Since: " + date + "\r\n")), 304);
    // If-Range guards a download that goes on: with the matching date the rest is sent, but with
    // any other value the file may have changed, so the client gets all of it.
    EXPECT_EQ(status(ask("GET /f.txt", {}, "Range: bytes=5-\r\nIf-Range: " + date + "\r\n")), 206);
    EXPECT_EQ(status(ask("GET /f.txt", {}, "Range: bytes=5-\r\nIf-Range: another\r\n")), 200);
    // An answer to HEAD has no body, but a length of 0 would tell the client that a GET brings
    // nothing.
    for (const char *target : {"HEAD /f.txt", "HEAD /", "HEAD /missing"}) {
        const QByteArray head = ask(target);
        EXPECT_TRUE(body(head).isEmpty() && !head.contains("Content-Length: 0")) << target;
    }
}

TEST_F(KTNSWebDAVFileServerTest, MovesAndCopiesWithoutLosingAnything) {
    // Each case starts with the file "a" ("one") and the folder "d" holding "d/a" ("two"), and
    // lists the whole tree that must be left. 201 means that the destination is new, 204 that
    // something was replaced. Moving "/a" to "/d" thus replaces the folder with all it holds and
    // leaves a file "d". Refused requests must leave the tree as it was. Contents are null where
    // the first name is a folder.
    const struct {
        const char *request;
        QByteArray fields;
        int status;
        QStringList names;
        /// Of the first file.
        const char *contents;
    } cases[] = {
        {"MOVE /a", to("/c"), 201, {"c", "d", "d/a"}, "one"},
        {"MOVE /a", to("/d/a"), 204, {"d", "d/a"}, "one"},
        {"MOVE /a", to("/d/a") + "Overwrite: F\r\n", 412, {"a", "d", "d/a"}, "one"},
        {"MOVE /a", to("/a"), 403, {"a", "d", "d/a"}, "one"},
        {"MOVE /a", to("/d"), 204, {"d"}, "one"},
        {"MOVE /d/a", to("/d"), 403, {"a", "d", "d/a"}, "one"},
        {"MOVE /d/a", to("/"), 403, {"a", "d", "d/a"}, "one"},
        {"MOVE /d", to("/d/e"), 409, {"a", "d", "d/a"}, "one"},
        {"MOVE /a", to("/none/a"), 409, {"a", "d", "d/a"}, "one"},
        {"MOVE /a", "", 400, {"a", "d", "d/a"}, "one"},
        {"MOVE /a", to("/d/a#x"), 400, {"a", "d", "d/a"}, "one"},
        {"MOVE /missing", to("/a"), 404, {"a", "d", "d/a"}, "one"},
        {"COPY /a", to("/d/a"), 204, {"a", "d", "d/a"}, "one"},
        {"COPY /a", to("/a"), 403, {"a", "d", "d/a"}, "one"},
        {"COPY /d/a", to("/d"), 403, {"a", "d", "d/a"}, "one"},
        {"COPY /d", to("/a"), 204, {"a", "a/a", "d", "d/a"}, nullptr},
        {"COPY /d", to("/e") + "Depth: 0\r\n", 201, {"a", "d", "d/a", "e"}, "one"},
        {"COPY /d", to("/a") + "Depth: 0\r\n", 204, {"a", "d", "d/a"}, nullptr},
        {"DELETE /d", "", 204, {"a"}, "one"},
        {"DELETE /", "", 400, {"a", "d", "d/a"}, "one"},
        {"MKCOL /d", "", 405, {"a", "d", "d/a"}, "one"},
        {"MKCOL /e/f", "", 409, {"a", "d", "d/a"}, "one"},
        {"MKCOL /e", "", 201, {"a", "d", "d/a", "e"}, "one"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE((c.request + QByteArray(" ") + c.fields).toStdString());
        // Nothing may remain from the case before. Folders come first in names(), so "d/a" is
        // already gone when its turn comes, and the result of removing it doesn't matter.
        for (const QString &name : names())
            files().removeItem(path(name));
        files().createFolder(path("d"), false);
        write("a", "one");
        write("d/a", "two");
        EXPECT_EQ(status(ask(c.request, {}, c.fields)), c.status);
        EXPECT_EQ(names(), c.names);
        if (c.contents) {
            // "d" is a folder when something stands behind it, so {"d", "d/a"} leads to "d/a".
            // Alone, it is the file that was moved there.
            const QString first =
                c.names.first() == u"d" && c.names.size() > 1 ? c.names.at(1) : c.names.first();
            EXPECT_EQ(contents(first), c.contents);
        }
    }
}

TEST_F(KTNSWebDAVFileServerTest, AnUploadIsThereOnceItIsComplete) {
    write("old");
    const QByteArray long1 = QByteArray(300'000, 'x');
    // 200 means that a file was replaced, 201 that it is new. The refused requests carry the same
    // long body, and "old" must still have its short contents after them. Without its parent
    // folder a file isn't created, and reading it gives nothing.
    const struct {
        const char *name;
        QByteArray line, fields;
        int status;
        QByteArray contents;
    } cases[] = {
        {"old", "PUT /old", "", 200, long1},
        {"new é", "PUT /new%20%C3%A9", "", 201, long1},
        {"old", "PUT /old", "Overwrite: F\r\n", 412, "old"},
        {"old", "PUT /old", "If-None-Match: *\r\n", 412, "old"},
        {"old", "PUT /old", "Content-Encoding: gzip\r\n", 415, "old"},
        {"old", "PUT /old", "Content-Range: bytes 0-2/9\r\n", 501, "old"},
        {"none/new", "PUT /none/new", "", 409, {}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE((c.line + c.fields).toStdString());
        // The first case replaces the file, so the later ones need it restored to tell whether
        // they changed it.
        write("old");
        EXPECT_EQ(status(ask(c.line, long1, c.fields)), c.status);
        EXPECT_EQ(contents(c.name), c.contents);
    }
    write("old");
    const QStringList before = names();
    // Cut requests still announce 300,000 bytes, so the server can tell that some are missing even
    // when it is just the last one. It must give no answer, keep the old file and leave no partial
    // one behind; names() would show hidden ones, too.
    const QByteArray whole = request("PUT /old", long1), fresh = request("PUT /fresh", long1);
    for (const QByteArray &cut : {whole.chopped(1), whole.left(whole.size() / 2), fresh.chopped(1)})
        EXPECT_TRUE(answersTo(server, {cut}).isEmpty());
    EXPECT_EQ(contents("old"), "old");
    EXPECT_EQ(names(), before);
}

TEST_F(KTNSWebDAVFileServerTest, TakesFormsHoweverTheyAreCut) {
    // The closing "--b--" is left to the caller, so that parts can be put in a row, or the end
    // left out on purpose.
    const auto part = [](const QByteArray &head, const QByteArray &data) {
        return "--b\r\nContent-Disposition: form-data; " + head + "\r\n\r\n" + data + "\r\n";
    };
    // Contains beginnings of the delimiter but never a line break followed by "--b". A parser has
    // to give back what it held as a possible delimiter, or the stored file would lose bytes.
    const QByteArray tricky = "\r\n--a\r\n\r\n--\r\n-b--\r\n",
                     type = "Content-Type: multipart/form-data; boundary=b\r\n";
    files().createFolder(path("d"), false);
    // The folder field comes first and decides where the file goes. Of the file's name, "C/" is
    // dropped and "%22" becomes a quotation mark, which gives "d/a \"é#&.txt".
    const QByteArray form =
        part("name=\"folder\"", "/d") + part("name=\"x\"", "y") +
        part("name=\"file\"; filename=\"C/a %22é#&.txt\"\r\nContent-Type: text/plain", tricky) + "--b--\r\n";
    const QByteArray whole = request("POST /", form, type);
    const qsizetype start = whole.indexOf("--b");
    // Moves the cut through each byte from the first delimiter to the end, so that delimiters,
    // part heads and data all get split somewhere. The file is removed in each round, as a second
    // one of that name would be stored under another.
    for (qsizetype cut = start; cut < whole.size(); ++cut) {
        EXPECT_EQ(status(answersTo(server, {whole.left(cut), whole.mid(cut)})), 303) << cut;
        ASSERT_EQ(contents("d/a \"é#&.txt"), tricky) << cut;
        files().removeItem(path("d/a \"é#&.txt"));
    }
    // Phones give all their recordings the same name.
    for (const QByteArray &sound : {"first", "second"})
        ask("POST /", part("name=\"file\"; filename=\"d/Memo.m4a\"", sound) + "--b--\r\n", type);
    EXPECT_EQ(contents("Memo.m4a"), "first");
    EXPECT_EQ(contents("Memo 2.m4a"), "second");
    files().removeItem(path("Memo.m4a"));
    files().removeItem(path("Memo 2.m4a"));
    const struct {
        QByteArray form, type;
        int status;
    } cases[] = {
        {part("name=\"file\"; filename=\"\"", "") + "--b--\r\n", type, 303},
        {part("name=\"file\"; filename=\"a\"", "x"), type, 500},
        {part("name=\"file\"; filename=\"..\"", "x") + "--b--\r\n", type, 400},
        {part("name=\"folder\"", "/d/../..") + part("name=\"file\"; filename=\"a\"", "x") + "--b--\r\n", type,
            400},
        {"a=b", "Content-Type: application/x-www-form-urlencoded\r\n", 415},
        {form, "Content-Type: multipart/form-data\r\n", 415},
        {form, "Content-Type: multipart/form-data; boundary=" + QByteArray(71, 'b') + "\r\n", 415},
        {form, type + "Origin: http://elsewhere\r\nHost: 10.0.0.1\r\n", 403},
        {form, type + "Origin: null\r\nHost: 10.0.0.1\r\n", 403},
        {form, type + "Origin: http://10.0.0.1:80\r\nHost: 10.0.0.1\r\n", 303},
    };
    for (const auto &c : cases)
        EXPECT_EQ(status(ask("POST /", c.form, c.type)), c.status)
            << c.form.toStdString() << c.type.toStdString();
    // The file comes from the last case, the only accepted one that carries a file; the refused
    // forms must not have left any.
    EXPECT_EQ(names(), (QStringList{"d", "d/a \"é#&.txt"}));
}

TEST_F(KTNSWebDAVFileServerTest, TellsClientsWhatThereIs) {
    // Has characters that are special in XML, HTML or addresses. "%41" would turn into "A" if the
    // name were decoded once too often.
    const QString name = "<b>'\"&#%41 é.txt";
    write(name, "12345");
    // XML 1.0 has no way to write the bell character, so the listing can be parsed only if the
    // character doesn't appear in it. The address carries it as %07.
    write("bell \a", "x");
    files().createFolder(path("folder"), false);
    const QByteArray all = ask("PROPFIND /", {}, "Depth: 1\r\n");
    EXPECT_EQ(status(all), 207);
    const auto root = make<KTNSXMLTreeMaker>()->parseXMLData(body(all));
    // The folder asked for counts as well: "/", the two files and "/folder/".
    ASSERT_TRUE(root && root->childArray().size() == 4);
    for (const auto &response : root->childArray()) {
        const QString displayName = response->firstDescendentNamed("displayname")->completeContent();
        const QByteArray href = response->firstChildNamed("href")->completeContent().toUtf8();
        EXPECT_EQ(status(ask("GET " + href)), 200) << href.toStdString();
        if (displayName == name)
            EXPECT_EQ(body(ask("GET " + href)), "12345");
        else
            EXPECT_TRUE(href == "/" || href == "/folder/" || href == "/bell%20%07") << href.toStdString();
    }
    const QByteArray page = body(ask("GET /"));
    EXPECT_TRUE(page.contains("&lt;b&gt;'&quot;&amp;#%41") && !page.contains("<b>"));

    // The prefix differs from the "D" of the answers, so names must be matched by their namespace.
    // The unknown property has to be reported as 404 instead of being left out.
    const QByteArray wish =
        "<x:propfind xmlns:x='DAV:'><x:prop><x:getcontentlength/><x:color/></x:prop></x:propfind>";
    const QByteArray listed = ask("PROPFIND /folder", wish, "Depth: 0\r\n");
    EXPECT_TRUE(listed.contains("<D:color/>") && listed.contains("404 Not Found"));
    // A request without Depth means infinity, so it is refused like the explicit one.
    for (const char *depth : {"", "Depth: infinity\r\n", "Depth: 2\r\n"})
        EXPECT_EQ(status(ask("PROPFIND /", {}, depth)), 403) << depth;
    for (const char *broken : {"<a/>", "<propfind><other/></propfind>", "<propfind", "text"})
        EXPECT_EQ(status(ask("PROPFIND /", broken, "Depth: 0\r\n")), 400) << broken;
    // Each name would come back with each file.
    const auto wishes = [&](const QByteArray &names) {
        return ask("PROPFIND /", "<propfind><prop>" + names + "</prop></propfind>", "Depth: 1\r\n");
    };
    // 5000 wishes for one name count once, in each of the 4 responses.
    EXPECT_EQ(wishes(QByteArray("<a/>").repeated(5000)).count("<D:a/>"), 4);
    EXPECT_EQ(status(wishes('<' + QByteArray(5000, 'a') + "/>")), 400);

    const auto patch = [&](const QByteArray &properties) {
        return ask("PROPPATCH /folder",
            "<propertyupdate><set><prop>" + properties + "</prop></set></propertyupdate>");
    };
    const QByteArray date = "<Win32LastModifiedTime>Sun, 06 Nov 1994 08:49:37 GMT</Win32LastModifiedTime>";
    // Properties are set all together or not at all: the colour is forbidden with 403, so the
    // date, fine by itself, fails with 424 and the folder keeps its own.
    const QByteArray refused = patch(date + "<color>red</color>");
    EXPECT_TRUE(refused.contains("424 Failed") && refused.contains("403 Forbidden"));
    const auto modified = [&] {
        return files().attributesOfItem(path("folder")).value(FileAttribute::modificationDate).value<Date>();
    };
    EXPECT_GT(modified(), Date(0));
    EXPECT_TRUE(patch(date).contains("200 OK"));
    // 784111777 is the date above in seconds since 1970.
    EXPECT_EQ(modified(), Date::since1970(784111777));
}

TEST_F(KTNSWebDAVFileServerTest, LocksKeepOthersOut) {
    // Locks run out by this clock, so their lifetime can be tested to the second without waiting.
    MainLoop::shared().useManualClock();
    const QByteArray info =
        "<lockinfo><lockscope><exclusive/></lockscope><owner><href>a&amp;b</href></owner></lockinfo>";
    QByteArray shared = info;
    shared.replace("exclusive", "shared");
    // Gives the status and the token with its angle brackets, ready for If and Lock-Token. After a
    // refusal the second value means nothing, so callers then use just the first.
    const auto lock = [&](const QByteArray &target, const QByteArray &body) {
        const QByteArray answer = ask("LOCK " + target, body);
        const qsizetype start = answer.indexOf("Lock-Token: ") + 12;
        return std::pair(status(answer), answer.mid(start, answer.indexOf('\r', start) - start));
    };
    // Locking a name that doesn't exist yet creates an empty file, hence 201.
    const auto [created, token] = lock("/docs", info);
    EXPECT_EQ(created, 201);
    EXPECT_EQ(contents("docs"), "");
    EXPECT_EQ(lock("/docs", info).first, 423);
    const QByteArray condition = "If: <http://x/docs> (" + token + ")\r\n";
    EXPECT_TRUE(ask("PROPFIND /docs", {}, "Depth: 0\r\n").contains("<D:href>a&amp;b</D:href>"));
    for (const char *line : {"PUT /docs", "PUT /docs2", "DELETE /docs", "PROPPATCH /docs"})
        EXPECT_EQ(status(ask(line, "x")), 423) << line;
    EXPECT_EQ(status(ask("PUT /docs", "new", condition)), 200);
    EXPECT_EQ(status(ask("LOCK /docs", {}, "If: (<other>)\r\n")), 423);

    // A lock lasts 600 seconds. The refresh at 599, a LOCK without a body, starts the time anew,
    // so at 1198 the file is still locked and at 1199 it is free.
    MainLoop::shared().advance(599);
    EXPECT_EQ(status(ask("LOCK /docs", {}, condition)), 200);
    MainLoop::shared().advance(599);
    EXPECT_EQ(status(ask("PUT /docs", "x")), 423);
    MainLoop::shared().advance(1);
    EXPECT_EQ(status(ask("PUT /docs", "x")), 200);

    // Shared locks stand side by side, each with its own token, and giving one up leaves the
    // other. A token that was given up is no longer known, hence 409 the second time.
    const QByteArray first = lock("/docs", shared).second, second = lock("/docs", shared).second;
    EXPECT_NE(first, second);
    EXPECT_EQ(lock("/docs", info).first, 400);
    EXPECT_EQ(status(ask("UNLOCK /docs", {}, "Lock-Token: " + first + "\r\n")), 204);
    EXPECT_EQ(status(ask("UNLOCK /docs", {}, "Lock-Token: " + first + "\r\n")), 409);
    // Lists of files tell of all locks and owners.
    shared.replace("a&amp;b", QByteArray(1000, 'a'));
    int count = 2;
    // Goes on until the server refuses another lock; the bound of 100 ends the loop if it never
    // does.
    while (lock("/docs", shared).first == 200 && count < 100)
        ++count;
    EXPECT_LT(count, 20);
    EXPECT_LT(ask("PROPFIND /docs", {}, "Depth: 0\r\n").size(), 10'000);
    // One holder's token is enough to delete the file, and the locks go with it: the PUT below
    // needs no token and creates a new file.
    EXPECT_EQ(status(ask("DELETE /docs", {}, "If: (" + second + ")\r\n")), 204);
    EXPECT_EQ(status(ask("PUT /docs", "x")), 201);
    MainLoop::shared().useSystemClock();
}

TEST_F(KTNSWebDAVFileServerTest, WithoutPasswordsOnlyItsOwnNamesLeadToIt) {
    const QByteArray own = QSysInfo::machineHostName().toUtf8();
    // Addresses, "localhost", the machine's name and its first label with ".local" are accepted,
    // with or without a port. Names that merely begin like one of them are not.
    const struct {
        QByteArray host;
        int status;
    } cases[] = {{"10.0.0.1:8080", 200}, {"[fe80::1]:8080", 200}, {"localhost", 200}, {own, 200},
        {own.split('.').first() + ".local:80", 200}, {own.split('.').first() + ".elsewhere.example", 403},
        {"elsewhere.example", 403}, {"localhost.example", 403}, {"", 403}};
    for (const auto &c : cases)
        EXPECT_EQ(status(ask("GET /", {}, "Host: " + c.host + "\r\n")), c.status) << c.host.toStdString();
    // With passwords the Host no longer decides: a foreign name gets 401, the request for
    // credentials, instead of 403. The discovery script is still answered without any.
    server->authenticationManager()->setUsesDigestAuthentication(true);
    EXPECT_EQ(status(ask("GET /", {}, "Host: elsewhere.example\r\n")), 401);
    EXPECT_EQ(status(ask("GET /is_iphone.js")), 200);
}
} // namespace
