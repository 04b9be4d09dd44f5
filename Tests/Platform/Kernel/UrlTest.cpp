#include "Platform/Kernel/Url.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

namespace {
struct Reading {
    const char *text, *scheme, *user, *password, *host;
    int port;
    const char *path, *query;
};

QString textOf(const char *text) {
    return text ? QString::fromUtf8(text) : QString();
}
} // namespace

TEST(Url, PartsAreReadAndTheTextStays) {
    const Reading readings[] = {
        {"http://h/a%7Eb?q=%20#f", "http", nullptr, nullptr, "h", -1, "/a~b", "q= "},
        {"sftp://me%40home:p%3Aw@Host.Example:2222/x/", "sftp", "me@home", "p:w", "Host.Example", 2222, "/x",
            nullptr},
        // Accounts keep a whole credential, or a whole address, where the host stands.
        {"googledrive://me:@QWxhZGRpbjpPcGVu+U2VzYW1l%2Fx==/root", "googledrive", "me", "",
            "QWxhZGRpbjpPcGVu+U2VzYW1l/x==", -1, "/root", nullptr},
        {"zip://http%3A%2F%2Fu%3Ap%40Server%2Fa%20b.zip/in", "zip", nullptr, nullptr,
            "http://u:p@Server/a b.zip", -1, "/in", nullptr},
        {"dropbox://user:secret@/Folder", "dropbox", "user", "secret", "", -1, "/Folder", nullptr},
        {"http://[fe80::1]:8080/", "http", nullptr, nullptr, "fe80::1", 8080, "/", nullptr},
        {"http://[::1]/", "http", nullptr, nullptr, "::1", -1, "/", nullptr},
        {"http://h?a=1", "http", nullptr, nullptr, "h", -1, "", "a=1"},
        {"http://h:/x", "http", nullptr, nullptr, "h", -1, "/x", nullptr},
        {"file:///tmp/M%C3%BC.m4a", "file", nullptr, nullptr, "", -1, "/tmp/Mü.m4a", nullptr},
        {"mailto:me@h", "mailto", nullptr, nullptr, nullptr, -1, "me@h", nullptr},
        {"a/b", nullptr, nullptr, nullptr, nullptr, -1, "a/b", nullptr},
    };
    for (const Reading &reading : readings) {
        SCOPED_TRACE(reading.text);
        const Url url = Url::fromString(textOf(reading.text));
        EXPECT_EQ(url.toString(), textOf(reading.text));
        EXPECT_EQ(url.scheme(), textOf(reading.scheme));
        EXPECT_EQ(url.user(), textOf(reading.user));
        EXPECT_EQ(url.password(), textOf(reading.password));
        EXPECT_EQ(url.host(), textOf(reading.host));
        EXPECT_EQ(url.port(), reading.port);
        EXPECT_EQ(url.path(), textOf(reading.path));
        EXPECT_EQ(url.query(), textOf(reading.query));
        // Absent and empty differ.
        EXPECT_EQ(url.user().isNull(), !reading.user);
        EXPECT_EQ(url.password().isNull(), !reading.password);
        EXPECT_EQ(url.host().isNull(), !reading.host);
        EXPECT_EQ(url.query().isNull(), !reading.query);
    }
}

TEST(Url, TextsThatAreNoAddress) {
    for (const char *text : {"", "http://h/a b", "http://h/ü", "http://h/%zz", "http://h/%4",
             "http://h:port/", "http://a@b@h/", "http://h/a\nb", "http://h/<x>", "http://[::1/"})
        EXPECT_TRUE(Url::fromString(textOf(text)).isNull()) << text;
}

TEST(Url, LinksAreResolved) {
    const Url base = Url::fromString(u"http://u:p@Host/b/c/d;p?q"_s);
    const char *const links[][2] = {{"g", "http://u:p@Host/b/c/g"}, {"./g/", "http://u:p@Host/b/c/g/"},
        {"/g?y", "http://u:p@Host/g?y"}, {"//g", "http://g"}, {"?y", "http://u:p@Host/b/c/d;p?y"},
        {"#s", "http://u:p@Host/b/c/d;p?q#s"}, {"../../../g", "http://u:p@Host/g"},
        {"..", "http://u:p@Host/b/"}, {"https://x/%7e", "https://x/%7e"},
        {"g;x=1/../y", "http://u:p@Host/b/c/y"}};
    for (const auto &[link, expected] : links)
        EXPECT_EQ(Url::fromString(textOf(link), base).toString(), textOf(expected)) << link;
}

TEST(Url, PathsChangeAndTheRestStays) {
    const Url url = Url::fromString(u"dav://U%7E:p@QUJD==/a%2Fb/c.x?q=1"_s);
    EXPECT_EQ(url.deletingLastPathComponent().toString(), u"dav://U%7E:p@QUJD==/a%2Fb/?q=1");
    EXPECT_EQ(
        url.appendingPathComponent(u"/d e"_s, true).toString(), u"dav://U%7E:p@QUJD==/a%2Fb/c.x/d%20e/?q=1");
    EXPECT_EQ(url.deletingPathExtension().appendingPathExtension(u"m4a"_s).toString(),
        u"dav://U%7E:p@QUJD==/a%2Fb/c.m4a?q=1");
    EXPECT_EQ(url.pathComponents(), QStringList({u"/"_s, u"a/b"_s, u"c.x"_s}));
    EXPECT_EQ(url.pathExtension(), u"x");
    const Url root = Url::fromString(u"http://h"_s);
    EXPECT_EQ(root.appendingPathComponent(u"a"_s).toString(), u"http://h/a");
    EXPECT_EQ(root.appendingPathComponent(u"a"_s)
                  .deletingLastPathComponent()
                  .deletingLastPathComponent()
                  .toString(),
        u"http://h/");
    EXPECT_EQ(Url::fromString(u"file:///a/./b/../c/"_s).standardized().toString(), u"file:///a/c/");
    EXPECT_EQ(Url::fromString(u"file:///a/"_s).lastPathComponent(), u"a");
    EXPECT_EQ(Url::fromString(u"file:///"_s).lastPathComponent(), u"/");
}

TEST(Url, FilePathsGoThereAndBack) {
    for (const char *path : {"/", "/tmp/a b", "/tmp/100%?#;[x]", "/tmp/Mü/😀\n.m4a"}) {
        const Url url = Url::fromFilePath(textOf(path), false);
        EXPECT_TRUE(url.isFileUrl());
        EXPECT_EQ(url.path(), textOf(path));
    }
    QTemporaryDir folder;
    const QString real = QDir(folder.path()).canonicalPath();
    ASSERT_TRUE(QDir(real).mkdir(u"there"_s));
    ASSERT_TRUE(QFile::link(real + u"/there"_s, real + u"/link"_s));
    const Url link = Url::fromFilePath(real + u"/link"_s);
    EXPECT_TRUE(link.hasFolderPath());
    EXPECT_EQ(link.appendingPathComponent(u"new/x"_s).resolvingSymlinks().path(), real + u"/there/new/x"_s);
}

TEST(Url, BrokenEscapesDecodeToNothing) {
    EXPECT_TRUE(percentDecoded(u"a%"_s).isNull());
    EXPECT_TRUE(percentDecoded(u"%C3"_s).isNull());
    EXPECT_TRUE(percentDecoded(u"%FFx"_s).isNull());
    EXPECT_EQ(percentDecoded(u"%EF%BB%BFa"_s).size(), 2);
}

TEST(Url, NamesThatAreNotUtf8StillNameTheSameItem) {
    for (const char *path : {"/caf%E9/%FF%C3", "/%E9%C3%A9%F0%9F%98%80%9F/x", "/%C3%BC/%ED%B2%80"}) {
        const Url url = Url::fromString(u"ftp://h"_s + QString::fromLatin1(path));
        const Url root = Url::fromString(u"ftp://h/"_s);
        EXPECT_EQ(root.appendingPathComponent(url.path()), url);
        Url built = root;
        for (const QString &component : url.pathComponents().mid(1))
            built = built.appendingPathComponent(component);
        EXPECT_EQ(built, url);
        EXPECT_EQ(url.deletingLastPathComponent().appendingPathComponent(url.lastPathComponent()), url);
    }
}
