#include "InHouseLibrary/Usage/Prompts/KTAKExpectation.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Optional/PredictionModel.h"
#include "Quillar/Quillar.h"
#include "Tests/Support/PeerServer.h"
#include "Tests/Support/QtPrinters.h"

#include <QDir>
#include <QJsonDocument>
#include <QProcess>

#include <gtest/gtest.h>

namespace {
// The slash and the letter outside ASCII have to survive wherever the factor is used, in a path as
// in JSON.
const QString factor = u"Review/\u00dc"_s;

/// Answers what stands in its file.
struct Taught : Object, PredictionModel {
    // Compiling is just copying, so a compiled source remains a plain file, while an offered model
    // is a folder.
    bool compileModelAtURL(const Url &url, const Url &toURL, Error *error) override {
        return FileManager::defaultManager().copyItem(url.path(), toURL.path(), error);
    }
    bool loadModelAtURL(const Url &url, Error *error) override {
        // Both shapes are loaded here: a folder holds its text in "answer", a plain file is the
        // text itself.
        const QString file = QDir(url.path()).exists() ? url.path() + "/answer" : url.path();
        answer =
            QJsonDocument::fromJson(FileManager::defaultManager().contentsOfFile(file, error)).toVariant();
        // Text that isn't JSON leaves an invalid variant, and the model counts as not loaded.
        return answer.isValid();
    }
    std::optional<QVariantMap> predictionFromFeatures(const QVariantMap &features, Error *) override {
        // Proves that features arrive under their normalized keys, as models expect them.
        EXPECT_TRUE(features.contains(u"timeWeekday_Monday"_s));
        return answer.toMap();
    }
    QVariant answer;
};

class KTAKExpectationTest : public testing::Test {
protected:
    // The model class and the service's address are in place before the expectation is set up. The
    // clock starts long after the times of the offered models.
    KTAKExpectationTest() {
        MainLoop::shared().useManualClock(Date::since1970(2'000'000'000));
        registerQuillar();
        ClassRegistry::shared().add(u"MLModel"_s, [] { return make<Taught>(); });
        KTLibrarySettings::sharedSettings().setObject(services.firstLine(), u"ServicesURL"_s);
        expectation->setupWithAppIdentifier(u"Sonvera"_s, {});
        model = expectation->modelForFactor(factor);
    }
    // The registry and the model's file outlast the fixture; a file left here could answer in the
    // next test.
    ~KTAKExpectationTest() override {
        ClassRegistry::shared().remove(u"MLModel"_s);
        FileManager::defaultManager().removeItem(model->localModelURL().path());
    }

    QString place(const QString &name) const { return services.folder().filePath(name); }
    static void write(const QByteArray &text, const QString &path) {
        FileManager::defaultManager().writeFile(text, path);
    }
    QByteArrayList linesOf(const QString &name) const {
        QByteArrayList lines = FileManager::defaultManager().contentsOfFile(place(name)).split('\n');
        // Splitting an empty text gives one empty line, which would otherwise be counted as an
        // entry.
        lines.removeAll("");
        return lines;
    }
    /// How often the service was asked for this.
    qsizetype questions(const char *path) const {
        return QByteArrayList(linesOf(u"questions"_s)).join('\n').count(path);
    }
    // Packs a model that answers with this text and puts it up as the service's archive, with the
    // time the service gives for it. Another password makes an archive that can't be unpacked.
    void offer(const QByteArray &answer, double time, const QString &password = u"_pz7@kTN_XB3~f2"_s) const {
        const QString folder = place(u"New.mlmodelc"_s);
        QDir().mkpath(folder);
        write(answer, folder + "/answer");
        // The zip tool adds to an archive that exists, so one left over would bring its old
        // contents along.
        QFile::remove(place(u"archive.zip"_s));
        QProcess zip;
        zip.setWorkingDirectory(services.folder().path());
        // The y stores links as links instead of what they point to, which the test with a link
        // relies on.
        zip.start(u"zip"_s, {u"-qryP"_s, password, u"archive.zip"_s, u"New.mlmodelc"_s});
        ASSERT_TRUE(zip.waitForFinished(-1) && zip.exitCode() == 0);
        // QFile::rename() doesn't overwrite, so the previous archive has to go first.
        QFile::remove(place(u"archive"_s));
        QFile::rename(place(u"archive.zip"_s), place(u"archive"_s));
        write(QByteArray::number(time, 'f', 7), place(u"time"_s));
    }
    /// Whether the user is asked.
    bool isGoodMoment() {
        const auto observation = make<KTAKExpectationObservation>(factor);
        std::optional<bool> answer;
        // An error counts as yes, so this is true both for a good prediction and for none at all.
        model->requestPredictionForObservation(
            observation, [&](const Error &error) { answer = error || observation->result(); });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return answer.has_value(); }, 60));
        return answer == true;
    }
    Error update() {
        std::optional<Error> result;
        model->downloadModelIfNeededWithCompletion([&](const Error &error) { result = error; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return result.has_value(); }, 60));
        return result.value_or(Error());
    }
    // The service is asked about models at most once a day; the extra second makes sure that the
    // day is over.
    static void goToNextDay() { MainLoop::shared().advance(24 * 60 * 60 + 1); }

    const PeerServer services{u"maker-services"_s};
    const std::shared_ptr<KTAKExpectation> expectation = make<KTAKExpectation>();
    std::shared_ptr<KTAKExpectationModel> model;
};
} // namespace

TEST_F(KTAKExpectationTest, AModelIsFetchedOnceForAllWhoWait) {
    // A number below 0 is read as false, so -0.3 means that the moment isn't good.
    offer(R"({"result_NB": -0.3})", 1'000'000'000.7654321);
    int answers = 0;
    for (int i = 0; i < 2; ++i)
        model->downloadModelIfNeededWithCompletion([&](const Error &error) {
            EXPECT_FALSE(error) << qPrintable(error.localizedDescription());
            ++answers;
        });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return answers == 2; }, 60));
    EXPECT_EQ(questions("/archive"), 1);
    EXPECT_FALSE(isGoodMoment());
    EXPECT_EQ(questions("/models"), 1);

    // It's as old as the service says, whatever its archive does.
    goToNextDay();
    // The age must be kept with all its decimals. If 1000000000.7654321 were rounded, the same
    // model could seem new and be fetched again.
    EXPECT_FALSE(update());
    EXPECT_EQ(questions("/models"), 2);
    EXPECT_EQ(questions("/archive"), 1);

    // Newer by about a quarter of a second, which is enough to be fetched.
    offer(R"({"result": 1})", 1'000'000'001);
    goToNextDay();
    EXPECT_TRUE(isGoodMoment());
    EXPECT_EQ(questions("/archive"), 2);
}

TEST_F(KTAKExpectationTest, AnOldModelStaysUntilTheNewOneIsThere) {
    offer(R"({"result": 0})", 1);
    EXPECT_FALSE(isGoodMoment());
    // Time 2 is newer than the model in use, and it stays in place for the last two damages, which
    // only spoil or remove the archive.
    const std::function<void()> damages[] = {
        [&] { offer(R"({"result": 1})", 2, u"other"_s); },
        [&] {
            offer(R"({"result": 1})", 2);
            QFile archive(place(u"archive"_s));
            archive.resize(archive.size() / 2);
        },
        [&] {
            // Nobody unpacks that.
            const QString link = place(u"New.mlmodelc/link"_s);
            QFile::link(u"/"_s, link);
            offer(R"({"result": 1})", 2);
            // Removed again, as later offers pack the same folder.
            QFile::remove(link);
        },
        [&] { write("no archive", place(u"archive"_s)); },
        [&] { QFile::remove(place(u"archive"_s)); },
    };
    for (const auto &damage : damages) {
        damage();
        goToNextDay();
        // Without a model that's known to be right, every moment is good.
        EXPECT_TRUE(isGoodMoment());
        // The failed download isn't tried again on the same day, so the old model answers with its
        // 0.
        EXPECT_FALSE(isGoodMoment());
    }
    const QString folder = model->localModelURL().deletingLastPathComponent().path();
    // Only the model itself may be left; failed attempts must clear away what they had unpacked.
    EXPECT_EQ(QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).size(), 1);

    // A source, from a file.
    write(R"({"result": 1})", place(u"Own.mlmodel"_s));
    std::optional<Error> used;
    model->useModelFromURLIfNeeded(
        Url::fromFilePath(place(u"Own.mlmodel"_s)), [&](const Error &error) { used = error; });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return used.has_value(); }, 60));
    EXPECT_FALSE(*used) << qPrintable(used->localizedDescription());
    EXPECT_TRUE(isGoodMoment());
    // The source belongs to the caller, so it's copied and not moved.
    EXPECT_TRUE(QFile::exists(place(u"Own.mlmodel"_s)));
}

TEST_F(KTAKExpectationTest, TellsTheServiceWhatCameOfAQuestion) {
    write("page", place(u"how"_s));
    KTAKExpectationObservation::Pointer asked;
    expectation->optimizeFactor(factor, [&](const auto &observation) { asked = observation; });
    // No model: every moment is good.
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return asked != nullptr; }, 60));
    // Being asked isn't a result yet, so nothing is posted before reportResult().
    EXPECT_TRUE(linesOf(u"observations"_s).isEmpty());
    asked->reportResult(false, 0);
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !linesOf(u"observations"_s).isEmpty(); }, 60));
    const auto posted = QJsonDocument::fromJson(linesOf(u"observations"_s)[0]);
    EXPECT_EQ(posted[u"factor"].toString(), factor);
    // The default is true, so a missing result fails here as well as a wrong one.
    EXPECT_FALSE(posted[u"result"].toBool(true));
    EXPECT_GT(posted[u"foreground_count"].toInt(), 0);
}

TEST_F(KTAKExpectationTest, AnswersThoughNothingElseDoes) {
    write("hang", place(u"how"_s));
    bool isAsked = false;
    expectation->optimizeFactor(factor, [&](const auto &) { isAsked = true; });
    EXPECT_TRUE(MainLoop::shared().runUntil(
        [&] {
            // The clock moves a little whenever the condition is looked at, so time limits run out
            // although the service never answers.
            MainLoop::shared().advance(0.1);
            return isAsked;
        },
        60));
}
