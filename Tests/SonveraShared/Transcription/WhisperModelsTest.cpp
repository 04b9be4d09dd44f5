// Labels: threads
#include "SonveraShared/Transcription/WhisperModels.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Optional/ZipArchive.h"
#include "Quillar/Quillar.h"
#include "Tests/Support/ScriptedServer.h"
#include "Tests/Support/SimulatedDisks.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QDir>
#include <QTemporaryDir>

#include <gmock/gmock.h>

namespace {
/// Larger than what is fetched at a time.
QByteArray modelFile() {
    QByteArray bytes = "lmgg";
    for (int number = 0; bytes.size() < (17 << 20); ++number)
        bytes.append(QByteArray::number(number));
    return bytes;
}

class WhisperModelsTest : public testing::Test {
protected:
    WhisperModelsTest() { QDir(WhisperModels::folder()).removeRecursively(); }

    /// Answers like a server that has `file`; `change` may spoil the answer to the n-th request.
    struct Answer {
        QByteArray head, body;
    };
    using Change = std::function<void(int number, Answer &answer)>;
    static ScriptedServer::Script serving(
        const QByteArray &file, const Change &change = {}, const QByteArray &extension = ".bin") {
        return [=, count = std::make_shared<std::atomic<int>>()](ServerConnection &connection) {
            const QByteArray request = connection.readHead();
            const qsizetype range = request.indexOf("Range: bytes=");
            qint64 from = 0, to = file.size() - 1;
            if (range >= 0) {
                const QByteArray numbers = request.mid(range + 13, request.indexOf('\r', range) - range - 13);
                from = numbers.split('-').first().toLongLong();
                to = std::min(to, numbers.split('-').last().toLongLong());
            }
            Answer answer;
            if (!request.startsWith("GET /models/ggml-test" + extension + " ")) {
                answer.head = "404 Not Found";
            } else if (from >= file.size()) {
                answer.head =
                    "416 Range Not Satisfiable\r\nContent-Range: bytes */" + QByteArray::number(file.size());
            } else {
                answer.body = file.mid(from, to - from + 1);
                answer.head = "206 Partial Content\r\nContent-Range: bytes " + QByteArray::number(from) +
                              "-" + QByteArray::number(to) + "/" + QByteArray::number(file.size());
            }
            answer.head += "\r\nContent-Length: " + QByteArray::number(answer.body.size());
            if (change)
                change((*count)++, answer);
            connection.write("HTTP/1.1 " + answer.head + "\r\nConnection: close\r\n\r\n" + answer.body);
            connection.finish();
        };
    }
    static KTNSProgress::Pointer start(const ScriptedServer &server) {
        KTLibrarySettings::sharedSettings().setObject(server.address + "/models/", "WhisperModelsURL");
        return WhisperModels::download(
            {"test", model.size(), QCryptographicHash::hash(model, QCryptographicHash::Sha1).toHex()});
    }
    /// The download's error.
    static Error fetch(const ScriptedServer::Script &script) {
        const ScriptedServer server(script);
        const auto progress = start(server);
        progress->waitForFinishWithTimeout(60);
        EXPECT_TRUE(progress->isStopped());
        return progress->error();
    }
    static QByteArray fetched() {
        const QString path = WhisperModels::path("test");
        return path.isNull() ? QByteArray() : FileManager::defaultManager().contentsOfFile(path);
    }

    static inline const QByteArray model = modelFile();
};

TEST_F(WhisperModelsTest, GoesOnAfterABreak) {
    // The connection breaks in the first piece, and a later download ends at once: what came is kept.
    std::atomic<qint64> sent = 0;
    const auto counting = [&](int number, Answer &answer) {
        if (number == 0)
            answer.body.truncate(1 << 20);
        sent += answer.body.size();
    };
    EXPECT_FALSE(fetch(serving(model, counting)));
    EXPECT_TRUE(fetched() == model);
    EXPECT_EQ(sent, model.size());
    EXPECT_EQ(FileManager::defaultManager().contentsOfFolder(WhisperModels::folder()),
        QStringList("ggml-test.bin"));
}

TEST_F(WhisperModelsTest, GoesOnInALaterDownload) {
    const auto refusing = [](int number, Answer &answer) {
        if (number == 1)
            answer = {"503 Service Unavailable\r\nContent-Length: 0", {}};
    };
    EXPECT_TRUE(fetch(serving(model, refusing)));
    EXPECT_EQ(WhisperModels::names(), QStringList());
    std::atomic<qint64> sent = 0;
    EXPECT_FALSE(fetch(serving(model, [&](int, Answer &answer) { sent += answer.body.size(); })));
    EXPECT_TRUE(fetched() == model);
    EXPECT_LE(sent, model.size() - (4 << 20));
}

TEST_F(WhisperModelsTest, SaysThatTheNetworkIsAway) {
    const Error error = fetch([](ServerConnection &connection) { connection.finish(); });
    EXPECT_EQ(UserAlert::reasonOf(error), localizedText(u"Error-TranscriptionNetwork"_s));
}

TEST_F(WhisperModelsTest, KeepsWhatCameForAMonth) {
    const struct {
        QString name;
        int days;
    } files[] = {{"ggml-old.bin.part", 40}, {"ggml-new.bin.part", 20}, {"ggml-whole.bin", 400}};
    for (const auto &[name, days] : files) {
        QFile file(WhisperModels::folder() + '/' + name);
        QDir().mkpath(WhisperModels::folder());
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        ASSERT_TRUE(
            file.setFileTime(QDateTime::currentDateTime().addDays(-days), QFile::FileModificationTime));
    }
    WhisperModels::update();
    EXPECT_THAT(FileManager::defaultManager().contentsOfFolder(WhisperModels::folder()),
        testing::UnorderedElementsAre("ggml-new.bin.part", "ggml-whole.bin"));
}

TEST_F(WhisperModelsTest, TakesWholeFilesAndArchives) {
    const auto wholeOnly = [](int, Answer &answer) {
        answer = {"200 OK\r\nContent-Length: " + QByteArray::number(model.size()), model};
    };
    {
        const SmallDisk disk(WhisperModels::folder(), 100 << 20);
        EXPECT_TRUE(fetch(serving(model, wholeOnly)).is(CocoaErrorDomain, CocoaError::FileWriteOutOfSpace))
            << "recordings need the rest";
    }
    EXPECT_FALSE(fetch(serving(model, wholeOnly)));
    EXPECT_TRUE(fetched() == model);

    QDir(WhisperModels::folder()).removeRecursively();
    registerQuillar();
    const QTemporaryDir folder;
    FileManager &files = FileManager::defaultManager();
    files.writeFile(model, folder.filePath("any-name"));
    ZipArchive::archiveWithArchivePath(folder.filePath("zip"))
        ->deflateFile(folder.filePath("any-name"), "any-name", false);
    EXPECT_FALSE(fetch(serving(files.contentsOfFile(folder.filePath("zip")), {}, ".zip")));
    EXPECT_TRUE(fetched() == model);
}

TEST_F(WhisperModelsTest, TakesNothingThatIsntTheModel) {
    const QByteArray page = "<html>Sign in to this network</html>";
    const struct {
        const char *name;
        Change change;
    } cases[] = {
        {"a web page",
            [&](int, Answer &answer) {
                answer = {
                    "200 OK\r\nContent-Type: text/html\r\nContent-Length: " + QByteArray::number(page.size()),
                    page};
            }},
        {"a file that is too short by its own word",
            [](int, Answer &answer) {
                answer.head.replace("/" + QByteArray::number(model.size()), "/1048576");
                answer.head.replace(
                    "Content-Length: " + QByteArray::number(answer.body.size()), "Content-Length: 1048576");
                answer.body.truncate(1 << 20);
            }},
        {"another length each time",
            [](int number, Answer &answer) {
                if (number > 0)
                    answer.head.replace("/" + QByteArray::number(model.size()), "/99999999");
            }},
        {"other bytes", [](int, Answer &answer) { answer.body.replace("12345", "54321"); }},
    };
    for (const auto &[name, change] : cases) {
        QDir(WhisperModels::folder()).removeRecursively();
        EXPECT_TRUE(fetch(serving(model, change))) << name;
        EXPECT_EQ(WhisperModels::names(), QStringList()) << name;
    }
}

TEST_F(WhisperModelsTest, AWebPageTakesNothingAway) {
    EXPECT_TRUE(fetch(serving(model, [](int number, Answer &answer) {
        if (number == 1)
            answer = {"200 OK\r\nContent-Length: 4", "page"};
    })));
    std::atomic<qint64> sent = 0;
    EXPECT_FALSE(fetch(serving(model, [&](int, Answer &answer) { sent += answer.body.size(); })));
    EXPECT_LE(sent, model.size() - (4 << 20));
}

TEST_F(WhisperModelsTest, EndsWhenItIsCancelled) {
    Semaphore hasAsked, mayEnd;
    const ScriptedServer server([&](ServerConnection &connection) {
        connection.readHead();
        connection.write(
            "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 0-99/100\r\nContent-Length: 100\r\n\r\n?");
        hasAsked.signal();
        mayEnd.wait();
    });
    const auto progress = start(server);
    // A second request for the same model is the same download.
    EXPECT_EQ(start(server), progress);
    hasAsked.wait();
    progress->cancel();
    progress->waitForFinishWithTimeout(60);
    EXPECT_TRUE(progress->isStopped());
    EXPECT_TRUE(progress->error().is(CocoaErrorDomain, CocoaError::UserCancelled));
    EXPECT_EQ(WhisperModels::names(), QStringList());
    mayEnd.signal();
}

TEST_F(WhisperModelsTest, FindsWhatTheUserPutsThere) {
    FileManager &files = FileManager::defaultManager();
    files.createFolder(WhisperModels::folder(), true);
    for (const char *name : {"ggml-large-v3-turbo.bin", "my own.bin", "ggml-small.bin.part", "notes.txt"})
        files.writeFile("lmgg", WhisperModels::folder() + "/" + name);
    WhisperModels::update();
    EXPECT_EQ(WhisperModels::names(), QStringList({"large-v3-turbo", "my own"}));
    EXPECT_EQ(WhisperModels::path("my own"), WhisperModels::folder() + "/my own.bin");
    EXPECT_TRUE(WhisperModels::path("small").isNull());
}
} // namespace
