#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Addresses/KTNSURI.h"
#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "Platform/Files/Containers.h"

#include <gtest/gtest.h>

#include <QFile>

namespace {
QString q(const char *text) {
    return QString::fromUtf8(text);
}
Url url(const char *text) {
    return Url::fromString(q(text));
}
} // namespace

TEST(KTNSURI, IsBuiltFromReadableParts) {
    const auto uri = KTNSURI::URIWithScheme(q("ftp"), q("a@b"), q("p:w"), q("h"), 21, q("a b/"), {});
    EXPECT_EQ(uri->absoluteString(), u"ftp://a%40b:p%3Aw@h:21/a%20b");
    EXPECT_EQ(uri->user(), u"a@b");
    EXPECT_EQ(uri->password(), u"p:w");
    EXPECT_EQ(uri->port(), 21);
    EXPECT_EQ(uri->path(), u"/a b");
    EXPECT_EQ(uri->absoluteStringWithoutCredentials(), u"ftp://h:21/a%20b");
    EXPECT_EQ(KTNSURI::URIWithScheme(q("http:"), q("h"), {})->absoluteString(), u"http://h/");
    EXPECT_EQ(KTNSURI::URIWithScheme(q("http"), q("u"), {}, q("h"), 0, {}, q("a=1&b=%20"))->absoluteString(),
        u"http://u:@h/?a=1&b=%20");
    EXPECT_EQ(KTNSURI::URIWithString(q("/a%20b/c.txt"))->path(), u"/a b/c.txt");
    EXPECT_EQ(KTNSURI::URIWithURL(Url()), nullptr);
}

TEST(KTNSURI, HostsSurvive) {
    // IPv6, with and without an interface, Base64, a whole address, a name with its port.
    for (const char *host : {"fe80::1", "fe80::1%en0", "::ffff:10.0.0.1",
             "QWxhZGRpbjpv+/==", "http://u:p@Server:80/a b", "a:b"}) {
        const auto uri = KTNSURI::URIWithScheme(q("x"), q("u"), q("p"), q(host), 443, q("/y"), {});
        EXPECT_EQ(uri->host(), q(host)) << uri->absoluteString().toStdString();
        EXPECT_EQ(uri->port(), 443);
        ASSERT_TRUE(uri->URL()) << uri->absoluteString().toStdString();
        EXPECT_EQ(uri->URL().host(), q(host));
        EXPECT_EQ(KTNSURI::URIWithURL(uri->URL())->absoluteString(), uri->absoluteString());
    }
    EXPECT_EQ(KTNSURI::URIWithScheme(q("http"), q("::1"), {})->absoluteString(), u"http://[::1]/");
    EXPECT_EQ(KTNSURI::URIWithScheme(q("http"), q("server:8080"), {})->port(), 8080);
}

TEST(KTNSURI, PathsChange) {
    const auto uri = KTNSURI::URIWithExactString(q("x://u:p@h/a/b?q"));
    EXPECT_EQ(uri->URIByDeletingLastPathComponent()->absoluteString(), u"x://u:p@h/a?q");
    EXPECT_EQ(uri->URIByDeletingLastPathComponent()->URIByDeletingLastPathComponent()->path(), u"/");
    EXPECT_EQ(uri->URIByReplacingLastPathComponent(q("/c d"))->absoluteString(), u"x://u:p@h/a/c%20d?q");
    EXPECT_EQ(uri->URIChangingScheme(q("y"))->absoluteString(), u"y://u:p@h/a/b?q");
    EXPECT_EQ(uri->URIChangingPath(q("/z"))->absoluteString(), u"x://u:p@h/z?q");
    EXPECT_TRUE(
        KTNSURI::URIWithExactString(q("x://h/a/"))->isEqualToURI(*KTNSURI::URIWithExactString(q("x://h/a"))));
    // A slash inside a name is not one between names.
    EXPECT_EQ(KTNSURI::URIWithURL(url("x://h/a%2fb/%7Ec/%E9"))->absoluteString(), u"x://h/a%2Fb/~c/%E9");
}

TEST(KTNSURI, ArchivesHoldNoPassword) {
    registerURIClass();
    const QStringList classes{q("KTNSURI")};
    for (const char *text : {"https://me%40x:secret@h:8/a%20b?q", "https://h/a", "any text"}) {
        const QByteArray archive = KeyedArchive::archive(variantOf(KTNSURI::URIWithExactString(q(text))));
        EXPECT_FALSE(archive.contains("secret"));
        const auto uri = objectOf<KTNSURI>(KeyedArchive::unarchive(archive, classes));
        ASSERT_TRUE(uri);
        EXPECT_EQ(uri->absoluteString(), q(text));
    }
}

TEST(KTNSURI, AMissingPasswordDoesNotReplaceTheStoredOne) {
    registerURIClass();
    QByteArray archive;
    for (const char *text : {"https://me:secret@other/", "https://me:@other/"})
        archive = KeyedArchive::archive(variantOf(KTNSURI::URIWithExactString(q(text))));
    const auto uri = objectOf<KTNSURI>(KeyedArchive::unarchive(archive, {q("KTNSURI")}));
    ASSERT_TRUE(uri);
    EXPECT_EQ(uri->password(), u"secret");
}

TEST(KTNSURI, AnArchiveFailsWhosePasswordCannotBeStored) {
    const auto uri = KTNSURI::URIWithExactString(q("https://me:new@unreachable/"));
    ASSERT_FALSE(KeyedArchive::archive(variantOf(uri)).isEmpty());
    const QString key = Containers::library() + q("/Secrets/key");
    ASSERT_TRUE(QFile::rename(key, key + u'x'));
    Error error;
    EXPECT_TRUE(KeyedArchive::archive(variantOf(uri), KeyedArchive::defaultRootKey, &error).isEmpty());
    EXPECT_TRUE(error);
    ASSERT_TRUE(QFile::rename(key + u'x', key));
}

TEST(NSURL, PortablePathIdentifiers) {
    const Url memo = Url::fromFilePath(Containers::documents() + q("/Memo.m4a"), false);
    EXPECT_EQ(KT_relativePathAndIdentifier(memo), u"d~/Memo.m4a");
    EXPECT_EQ(KT_relativePathAndIdentifier(Url::fromFilePath(Containers::documents())), u"d~");
    EXPECT_EQ(KT_relativePathAndIdentifier(Url::fromFilePath(Containers::caches() + q("/x"), false)),
        u"l~/Caches/x");
    EXPECT_EQ(
        KT_relativePathAndIdentifier(Url::fromFilePath(Containers::temporary() + q("/x"), false)), u"t~/x");
    EXPECT_EQ(KT_relativePathAndIdentifier(url("https://h/%7Ex?q")), u"a~https://h/%7Ex?q");
    // Neither a longer name nor the same path elsewhere is the folder.
    for (const QString &path :
        {Containers::documents() + q("2/x"), q("/mnt") + Containers::documents() + q("/x")})
        EXPECT_EQ(KT_relativePathAndIdentifier(Url::fromFilePath(path, false)), path);

    const QString home = qEnvironmentVariable("SONVERA_HOME");
    qputenv("SONVERA_HOME", (home + q("2")).toUtf8());
    Containers::reset();
    EXPECT_EQ(KT_URLWithRelativePathAndIdentifier(q("d~/Memo.m4a")).path(),
        Containers::documents() + q("/Memo.m4a"));
    EXPECT_NE(KT_URLWithRelativePathAndIdentifier(q("d~/Memo.m4a")), memo);
    EXPECT_EQ(KT_URLWithRelativePathAndIdentifier(q("d~")), Url::fromFilePath(Containers::documents(), true));
    EXPECT_EQ(KT_URLWithRelativePathAndIdentifier(q("a~https://h/%7Ex?q")), url("https://h/%7Ex?q"));
    qputenv("SONVERA_HOME", home.toUtf8());
    Containers::reset();
}

TEST(NSURL, PartsAreReplaced) {
    const Url address = url("http://u:p@H:8/a/b/c?q=1#f");
    EXPECT_EQ(KT_URLReplacingPath(address, q("/x/y z")).toString(), u"http://u:p@H:8/x/y%20z");
    EXPECT_EQ(KT_URLReplacingPath(address, q("/")).toString(), u"http://u:p@H:8/");
    EXPECT_EQ(KT_URLReplacingPath(url("file:///a//b"), {}).toString(), u"file:///");
    EXPECT_EQ(KT_URLByReplacingLastPathComponent(url("http://h/old.m4a"), q("/new.m4a")).toString(),
        u"http://h/new.m4a");
    EXPECT_EQ(KT_URLReplacingScheme(address, q("https")).toString(), u"https://u:p@H:8/a/b/c?q=1#f");
    EXPECT_EQ(KT_URLReplacingQuery(address, q("r")).toString(), u"http://u:p@H:8/a/b/c?r");
    EXPECT_EQ(KT_URLReplacingQuery(address, {}).toString(), u"http://u:p@H:8/a/b/c");
    EXPECT_EQ(KT_URLSettingUser(address, q("n@"), q("s/")).toString(), u"http://n%40:s%2F@H:8/a/b/c?q=1");
    EXPECT_EQ(KT_URLSettingUser(address, {}, {}).toString(), u"http://H:8/a/b/c?q=1");
    EXPECT_EQ(KT_absoluteStringWithoutCredentials(address), u"http://H:8/a/b/c?q=1");
}

TEST(NSURL, PathsInOtherEncodings) {
    const Url folder = url("ftp://h/%C3%BC%3F/");
    EXPECT_EQ(KT_URLChangingPathEncoding(folder, 5, 2).toString(), u"ftp://h/%FC%3F/");
    EXPECT_EQ(KT_URLChangingPathEncoding(folder, 4, 1).toString(), u"ftp://h/u%CC%88%3F/");
    // A name that is in the server's encoding already stays.
    EXPECT_EQ(
        KT_URLChangingPathEncoding(url("ftp://h/%FC/%C3%BC%2F"), 5, 2).toString(), u"ftp://h/%FC/%FC%2F");
    EXPECT_TRUE(KT_URLChangingPathEncoding(folder, 1, 2).isNull());
    EXPECT_TRUE(KT_URLChangingPathEncoding(folder, 999, 2).isNull());
}

TEST(NSURL, RelativePathsGoByWholeNames) {
    EXPECT_EQ(KT_relativePathInBaseURL(url("file:///a/b/c%20d"), url("file:///a/b/")), u"c d");
    EXPECT_FALSE(KT_relativePathInBaseURL(url("file:///a/b/"), url("file:///a/b")).isNull());
    EXPECT_TRUE(KT_relativePathInBaseURL(url("file:///a/bc"), url("file:///a/b")).isNull());
    EXPECT_TRUE(KT_relativePathInBaseURL(url("file:///a/b/../c"), url("file:///a/b")).isNull());
}

TEST(NSURL, KnownAttributesAnswerFirst) {
    Url file = url("https://h/x");
    const QVariantMap attributes{{KTNSFileDisplayName, q("Name")},
        {FileAttribute::type, FileAttribute::typeDirectory}, {FileAttribute::size, 5}};
    KT_setTemporaryResourceValuesFromAttributes(file, attributes);
    QVariant value;
    EXPECT_TRUE(KT_getResourceValue(file, &value, NSURLIsDirectoryKey) && value.toBool());
    EXPECT_TRUE(KT_getResourceValue(file, &value, NSURLIsRegularFileKey) && !value.toBool());
    EXPECT_EQ(KT_attributesFromResourceValuesAndReturnError(file), attributes);
    KT_setTemporaryResourceValuesFromAttributes(file, {});
    Error error;
    EXPECT_FALSE(KT_getResourceValue(file, &value, NSURLFileSizeKey, &error));
    EXPECT_TRUE(KT_attributesFromResourceValuesAndReturnError(url("file:///nowhere"), &error).isEmpty());
    EXPECT_TRUE(error.isNoSuchFile());

    const QString path = Containers::temporary() + q("/size");
    ASSERT_TRUE(FileManager::defaultManager().writeFile("abc", path));
    const QVariantMap found = KT_attributesFromResourceValuesAndReturnError(Url::fromFilePath(path), &error);
    EXPECT_EQ(found.value(FileAttribute::size).toInt(), 3);
    EXPECT_EQ(found.value(FileAttribute::type), FileAttribute::typeRegular);
    EXPECT_EQ(found.value(KTNSFileName), q("size"));
}
