// Labels: threads
#include "Sonvera/Import/MemoImport.h"

#include "Platform/Files/Containers.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/ModelAlert.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"

#include <QDir>
#include <QMimeData>
#include <QTemporaryDir>
#include <QUrl>

#include <gmock/gmock.h>

namespace {
using testing::ElementsAre;

class MemoImportTest : public testing::Test {
protected:
    MemoImportTest() {
        ModelAlert::presenter() = [this](const ModelAlert &alert) { alerts.append(alert.message); };
    }
    ~MemoImportTest() override { ModelAlert::presenter() = {}; }

    Url file(const QString &name, const QByteArray &content = {}) const {
        const QString path = folder.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        if (content.isNull())
            saveSound(path, tone({44100, 1}, 0.2, 440));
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

const QTemporaryDir folder;
const RecordingListWithDBStorage::Pointer list =
    make<RecordingListWithDBStorage>(folder.filePath(u"recordingsdb.sql"_qs));
QStringList alerts;
const QString inbox = Containers::documents() + u"/Inbox"_qs;
}; // namespace
} // namespace

TEST_F(MemoImportTest, CopiesFilesAndNamesThoseThatFail) {
    const Url walk = file(u"one/Walk.m4a"_qs), other = file(u"two/Walk.m4a"_qs), link = file(u"Link.wav"_qs);
    ASSERT_TRUE(QFile::rename(link.path(), folder.filePath(u"target.wav"_qs)));
    ASSERT_TRUE(QFile::link(u"target.wav"_qs, link.path()));
    const QList<Url> files{walk, file(u"text.mp3"_qs, "no sound"), other, file(u"notes.txt"_qs, "text"), link,
        Url::fromFilePath(folder.filePath(u"missing.m4a"_qs), false)};
    const auto import = [&](auto completion) { MemoImport::importFiles(list, files, completion); };
    EXPECT_THAT(titles(import), ElementsAre(u"Walk"_qs, u"Walk"_qs, u"Link"_qs));
    EXPECT_EQ(list->count(), 3);
    for (const Url &url : files.first(5))
        EXPECT_TRUE(QFile::exists(url.path())) << qPrintable(url.path());
    ASSERT_EQ(alerts.size(), 1);
    for (const char *name : {"text.mp3: ", "notes.txt: ", "missing.m4a: "})
        EXPECT_TRUE(alerts[0].contains(QLatin1String(name))) << qPrintable(alerts[0]);
    EXPECT_THAT(QDir(inbox).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), ElementsAre());
}

TEST_F(MemoImportTest, AnswersTheMemoThatAFileBelongsTo) {
    const auto import = [&](const Url &url) {
        return titles([&](auto completion) { MemoImport::importFiles(list, {url}, completion); });
    };
    import(file(u"Walk.m4a"_qs));
    ASSERT_EQ(list->count(), 1);
    EXPECT_THAT(import(list->recordingAtIndex(0)->currentURL()), ElementsAre(u"Walk"_qs));
    EXPECT_EQ(list->count(), 1);
}

TEST_F(MemoImportTest, TakesDroppedFilesAndPastedSound) {
    QMimeData files, sound, text;
    files.setUrls({QUrl(u"https://example.org/a.m4a"_qs), QUrl::fromLocalFile(file(u"Drop.wav"_qs).path())});
    QFile wav(folder.filePath(u"Drop.wav"_qs));
    ASSERT_TRUE(wav.open(QFile::ReadOnly));
    sound.setData(u"audio/x-wav"_qs, wav.readAll());
    text.setText(u"Drop.wav"_qs);
    EXPECT_TRUE(MemoImport::canImport(&files));
    EXPECT_TRUE(MemoImport::canImport(&sound));
    EXPECT_FALSE(MemoImport::canImport(&text));
    const auto import = [&](const QMimeData &data) {
        return titles([&](auto completion) { MemoImport::importData(list, &data, completion); });
    };
    EXPECT_THAT(import(files), ElementsAre(u"Drop"_qs));
    EXPECT_EQ(import(sound).size(), 1);
    EXPECT_EQ(list->count(), 2);
    EXPECT_THAT(alerts, ElementsAre());
}

TEST_F(MemoImportTest, TakesInWhatAnEarlierRunLeftInTheInbox) {
    QDir().mkpath(inbox + u"/one"_qs);
    ASSERT_TRUE(QFile::copy(file(u"Left.m4a"_qs).path(), inbox + u"/one/Left.m4a"_qs));
    ASSERT_TRUE(QFile::copy(file(u"notes.txt"_qs, "text").path(), inbox + u"/notes.txt"_qs));
    std::thread([&] { MemoImport::importInbox(list); }).join();
    MainLoop::shared().runPending();
    ASSERT_EQ(list->count(), 1);
    EXPECT_EQ(list->recordingAtIndex(0)->title(), u"Left"_qs);
    EXPECT_THAT(QDir(inbox).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), ElementsAre(u"notes.txt"_qs));
}
