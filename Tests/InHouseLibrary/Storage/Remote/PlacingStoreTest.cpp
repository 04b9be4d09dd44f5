#include "InHouseLibrary/Storage/Remote/PlacingStore.h"

#include "Platform/Network/FtpTransfer.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

/// A folder of this device, served by something that knows its own rules.
class PeculiarStore : public PlacingStore {
public:
    bool renamesOntoFiles = true, looksUp = true;
    /// How many bytes arrive before the connection breaks.
    qsizetype longestFile = 100;
    /// How many renames are done, and how many are refused then.
    int renames = 100, failingRenames = 100;
    /// Does what it should, without an answer.
    bool losesAnswers = false;
    bool refusesHiddenFiles = false;
    bool isReachable = true;
    /// What happens while a file is on its way.
    std::function<void()> meanwhile;
    int sent = 0;

    QString path(const Url &url) const { return m_folder.path() + url.path(); }
    QByteArray contents(const QString &name) const { return files().contentsOfFile(m_folder.filePath(name)); }
    QStringList names() const { return files().contentsOfFolder(m_folder.path()); }

protected:
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override {
        const QByteArray sent = files().contentsOfFile(contentsFromURL.path());
        const auto send = [&](const Url &to, Error *reason) {
            if (refusesHiddenFiles && to.lastPathComponent().startsWith('.'))
                return fail(reason, Error(FtpErrorDomain, 553));
            ++this->sent;
            if (meanwhile)
                meanwhile();
            return files().writeFile(sent.left(longestFile), path(to), reason);
        };
        return placeFile(url, attributes.contains(KTNSFileVersion), sent.size(), send, error, progress);
    }
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &) override {
        if (!looksUp)
            return fail(error, Error::url(UrlError::TimedOut)), QVariantMap();
        return files().attributesOfItem(path(url), error);
    }
    bool renameItem(const Url &from, const Url &to, Error *error, const Progress &) override {
        const bool isNew = !files().fileExists(path(to));
        if (renames-- <= 0 && failingRenames-- > 0) {
            if (!losesAnswers)
                return fail(error, Error(FtpErrorDomain, 550));
            std::rename(qPrintable(path(from)), qPrintable(path(to)));
            return fail(error, Error::url(UrlError::TimedOut));
        }
        if (!isNew && !renamesOntoFiles)
            return fail(error, Error::url(UrlError::Unknown));
        return std::rename(qPrintable(path(from)), qPrintable(path(to))) == 0;
    }
    bool removeFile(const Url &url, Error *error, const Progress &) override {
        return isReachable ? files().removeItem(path(url), error)
                           : fail(error, Error::url(UrlError::TimedOut));
    }
    std::optional<AttributesList> itemsIn(const Url &, Error *, const Progress &) override { return {}; }
    bool removeEmptyFolder(const Url &, Error *, const Progress &) override { return false; }

private:
    const QTemporaryDir m_folder;
};

TEST(PlacingStoreTest, KeepsTheOldFileUntilTheNewOneIsWhole) {
    const struct {
        const char *what;
        std::function<void(PeculiarStore &)> make;
        bool replaces, makes;
    } cases[] = {
        {"nothing peculiar", [](PeculiarStore &) {}, true, true},
        {"renames onto no file", [](PeculiarStore &store) { store.renamesOntoFiles = false; }, true, true},
        {"renames onto no file, and fails once",
            [](PeculiarStore &store) {
                store.renamesOntoFiles = false;
                store.renames = 2;
                store.failingRenames = 1;
            },
            false, true},
        {"renames onto no file, and loses an answer",
            [](PeculiarStore &store) {
                store.renamesOntoFiles = false;
                store.renames = 2;
                store.failingRenames = 1;
                store.losesAnswers = true;
            },
            true, true},
        {"renames nothing", [](PeculiarStore &store) { store.renames = 0; }, false, true},
        {"loses all answers to renames",
            [](PeculiarStore &store) {
                store.renames = 0;
                store.losesAnswers = true;
            },
            true, true},
        {"takes no hidden files", [](PeculiarStore &store) { store.refusesHiddenFiles = true; }, false, true},
        {"breaks off in the file", [](PeculiarStore &store) { store.longestFile = 2; }, false, false},
        {"doesn't tell what is there", [](PeculiarStore &store) { store.looksUp = false; }, false, false},
    };
    for (int number = 0; const auto &c : cases) {
        SCOPED_TRACE(c.what);
        const auto store = make<PeculiarStore>();
        // What is learnt of one isn't true for the next.
        const QString server = "server://" + QString::number(++number);
        ASSERT_TRUE(files().writeFile("old", store->path(Url::fromString("/memo"))));
        c.make(*store);
        Error error;
        const auto create = [&](const char *name, const QVariantMap &attributes) {
            error = {};
            const bool created = store->createFileAtURL(
                Url::fromString(server + name), MappedFile("fresh"), attributes, &error);
            EXPECT_EQ(created, !error);
            return created;
        };
        EXPECT_FALSE(create("/memo", {}));
        EXPECT_EQ(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists), store->looksUp);
        EXPECT_EQ(create("/memo", {{KTNSFileVersion, 1}}), c.replaces);
        EXPECT_EQ(store->contents("memo"), c.replaces ? "fresh" : "old");
        EXPECT_EQ(create("/new", {}), c.makes);
        EXPECT_EQ(store->contents("new"), c.makes ? "fresh" : "");
        EXPECT_EQ(store->names().size(), c.makes ? 2 : 1) << store->names().join(' ').toStdString();
    }
}

TEST(PlacingStoreTest, LosesNothingWithItsConnection) {
    const auto store = make<PeculiarStore>();
    const Url memo = Url::fromString("/memo.m4a");
    ASSERT_TRUE(files().writeFile("old", store->path(memo)));
    store->renamesOntoFiles = false;
    store->renames = 2;
    EXPECT_FALSE(store->createFileAtURL(memo, MappedFile("fresh"), {{KTNSFileVersion, 1}}));
    ASSERT_EQ(store->names().size(), 1);
    const QString name = store->names().first();
    EXPECT_TRUE(name.startsWith("memo-") && name.endsWith(".m4a")) << name.toStdString();
    EXPECT_EQ(store->contents(name), "old");
}

TEST(PlacingStoreTest, KeepsWhatHasComeMeanwhile) {
    const auto store = make<PeculiarStore>();
    const Url memo = Url::fromString("server://meanwhile/memo");
    store->meanwhile = [&] { files().writeFile("another's", store->path(memo)); };
    Error error;
    EXPECT_FALSE(store->createFileAtURL(memo, MappedFile("ours"), {}, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    EXPECT_EQ(store->contents("memo"), "another's");
    EXPECT_EQ(store->names().size(), 1);
}

TEST(PlacingStoreTest, SendsOnlyTheFirstFileTwiceWhereNothingIsRenamed) {
    const auto store = make<PeculiarStore>();
    store->renames = 0;
    for (const char *name : {"server://rigid/a/1", "server://rigid/a/2", "server://rigid/a/3"}) {
        files().createFolder(store->path(Url::fromString("/a")), true);
        EXPECT_TRUE(store->createFileAtURL(Url::fromString(name), MappedFile("memo")));
    }
    EXPECT_EQ(store->sent, 4);
}

TEST(PlacingStoreTest, RemovesLaterWhatABrokenUploadHasLeft) {
    const auto store = make<PeculiarStore>();
    const auto create = [&](const char *address) {
        return store->createFileAtURL(Url::fromString(address), MappedFile("memo"));
    };
    store->longestFile = 2;
    store->isReachable = false;
    EXPECT_FALSE(create("server://ann@host/memo"));
    EXPECT_EQ(store->names().size(), 1);
    store->longestFile = 100;
    store->isReachable = true;
    EXPECT_TRUE(create("server://bob@host/bob's"));
    EXPECT_EQ(store->names().size(), 2) << "Another user's files aren't ours";
    EXPECT_TRUE(create("server://ann@host/memo"));
    EXPECT_THAT(store->names(), testing::UnorderedElementsAre("bob's", "memo"));
}

TEST(PlacingStoreTest, MovesOntoNothing) {
    const auto store = make<PeculiarStore>();
    const Url memo = Url::fromString("/memo"), other = Url::fromString("/other");
    ASSERT_TRUE(
        files().writeFile("memo", store->path(memo)) && files().writeFile("other", store->path(other)));
    Error error;
    EXPECT_FALSE(store->moveItemAtURL(memo, other, &error));
    EXPECT_TRUE(error.is(CocoaErrorDomain, CocoaError::FileWriteFileExists));
    EXPECT_EQ(store->contents("other"), "other");
    store->looksUp = false;
    EXPECT_FALSE(store->moveItemAtURL(memo, Url::fromString("/new"), &error));
    EXPECT_EQ(store->contents("memo"), "memo");
}
} // namespace
