// Labels: threads whisper
#include "SonveraShared/Transcription/WhisperRecognizer.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Transcription/WhisperModels.h"
#include "Tests/Support/Sounds.h"
#include "Tests/Support/Speech.h"
#include "Tests/Support/WakefulDesktop.h"

#include <QTemporaryDir>

#include <sys/wait.h>

#include <gmock/gmock.h>

namespace {
SVSpeechRecognitionRequest::Pointer noise(double seconds) {
    return make<SVSpeechSourceRecognitionRequest>([=](Error *) { return std::make_unique<Noise>(seconds); });
}

class WhisperRecognizerTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        model = folder().filePath("model.bin");
        writeSpeechModel(model);
    }
    static QTemporaryDir &folder() {
        static QTemporaryDir folder;
        return folder;
    }

    /// What a task tells, and waits for its end.
    struct Listener {
        SVSpeechRecognizer::ResultHandler handler() {
            return [this](const SVSpeechRecognitionResult &result, const Error &error) {
                EXPECT_FALSE(hasEnded);
                last = result;
                problem = error;
                hasEnded = result.isFinal || error;
                if (!hasEnded)
                    ++parts;
                (hasEnded ? ended : heard).signal();
            };
        }
        SVSpeechRecognitionResult last;
        Error problem;
        std::atomic<bool> hasEnded = false;
        std::atomic<int> parts = 0;
        Semaphore heard, ended;
    };

    static inline QString model;
};

TEST_F(WhisperRecognizerTest, TranscribesAFileStretchByStretch) {
    Listener listener;
    const auto task =
        whisperRecognizer(model, "en")->recognitionTaskWithRequest(noise(65), listener.handler());
    listener.ended.wait();
    ASSERT_FALSE(listener.problem) << listener.problem.localizedDescription().toStdString();
    EXPECT_GE(listener.parts, 3);
    QSet<int> stretches;
    double last = 0;
    for (const auto &segment : listener.last.bestTranscription.segments()) {
        EXPECT_GE(segment.timestamp, last);
        EXPECT_FALSE(segment.substring.isEmpty());
        last = segment.timestamp;
        stretches.insert(int(segment.timestamp / 30));
    }
    EXPECT_LE(listener.last.bestTranscription.duration(), 65);
    EXPECT_GE(stretches.size(), 2);
    task->progress()->waitForFinishWithTimeout();
    EXPECT_TRUE(task->progress()->isComplete());
}

TEST_F(WhisperRecognizerTest, TranscribesWhatIsBeingRecorded) {
    const auto recognizer = whisperRecognizer(model, "en");
    const auto request = recognizer->audioBufferRequest();
    Listener listener;
    const auto task = recognizer->recognitionTaskWithRequest(request, listener.handler());
    for (int second = 0; second < 32; ++second) {
        request->appendAudioPCMBuffer(tone({48000, 2}, 1, 300 + 10 * second, 0.2F));
        if (second == 31)
            listener.heard.wait();
    }
    request->endAudio();
    listener.ended.wait();
    EXPECT_FALSE(listener.problem);
    EXPECT_TRUE(listener.last.isFinal);
    EXPECT_GT(listener.last.bestTranscription.duration(), 20);
}

TEST_F(WhisperRecognizerTest, KeepsTheMachineAwakeWhileThereIsSomethingToRecognise) {
    MainLoop::shared().useManualClock();
    const Bus bus;
    Portal portal;
    const auto isAwake = [&](bool expected) {
        return MainLoop::shared().runUntil(
            [&] {
                MainLoop::shared().advance(1);
                return (portal.held > 0) == expected;
            },
            60);
    };
    const auto recognizer = whisperRecognizer(model, "en");
    const auto request = recognizer->audioBufferRequest();
    Listener listener;
    const auto task = recognizer->recognitionTaskWithRequest(request, listener.handler());
    request->appendAudioPCMBuffer(tone({16000, 1}, 35, 300, 0.2F));
    EXPECT_TRUE(isAwake(true));
    // The recording is paused, perhaps for the night.
    EXPECT_TRUE(isAwake(false));
    EXPECT_EQ(listener.parts, 1);
    request->endAudio();
    EXPECT_TRUE(isAwake(true));
    listener.ended.wait();
    EXPECT_TRUE(isAwake(false));
}

TEST_F(WhisperRecognizerTest, GivesAnEmptyResultForNoSound) {
    // There is nothing to start a program for.
    const auto recognizer = whisperRecognizer("/no/such/model", "en");
    Listener listener;
    SVSpeechRecognitionTask::Pointer task;
    {
        const auto request = recognizer->audioBufferRequest();
        task = recognizer->recognitionTaskWithRequest(request, listener.handler());
    }
    listener.ended.wait();
    EXPECT_FALSE(listener.problem);
    EXPECT_TRUE(listener.last.isFinal);
    EXPECT_TRUE(listener.last.bestTranscription.isEmpty());
}

TEST_F(WhisperRecognizerTest, EndsWhenItIsCancelled) {
    Listener cancelled, other;
    const auto recognizer = whisperRecognizer(model, "en");
    const auto task = recognizer->recognitionTaskWithRequest(noise(1e6), cancelled.handler());
    const auto otherTask = recognizer->recognitionTaskWithRequest(noise(5), other.handler());
    cancelled.heard.wait();
    task->progress()->cancel();
    cancelled.ended.wait();
    EXPECT_TRUE(cancelled.problem.is(CocoaErrorDomain, CocoaError::UserCancelled));
    // It took its turns, and goes on.
    other.ended.wait();
    EXPECT_FALSE(other.problem);
    for (const auto &each : {task, otherTask})
        each->progress()->waitForFinishWithTimeout();
    EXPECT_TRUE(MainLoop::shared().runUntil([] { return waitpid(-1, nullptr, WNOHANG) == -1; }, 60))
        << "a program is left";
}

TEST_F(WhisperRecognizerTest, TranscribesOneMemoAfterTheOtherAndPassesOneWhoseFileHangs) {
    const auto recognizer = whisperRecognizer(model, "en");
    Semaphore canGoOn;
    const auto hangs = make<SVSpeechSourceRecognitionRequest>([&](Error *) {
        canGoOn.wait();
        return std::make_unique<Noise>(35);
    });
    Listener hanging, first, second;
    QList<SVSpeechRecognitionTask::Pointer> tasks = {
        recognizer->recognitionTaskWithRequest(hangs, hanging.handler()),
        recognizer->recognitionTaskWithRequest(noise(95), first.handler())};
    first.heard.wait();
    tasks.append(recognizer->recognitionTaskWithRequest(noise(35), second.handler()));
    first.ended.wait();
    EXPECT_EQ(second.parts, 0);
    second.ended.wait();
    EXPECT_FALSE(hanging.hasEnded);
    canGoOn.signal();
    hanging.ended.wait();
    for (const Listener *listener : {&hanging, &first, &second})
        EXPECT_FALSE(listener->problem);
    for (const auto &task : std::as_const(tasks))
        task->progress()->waitForFinishWithTimeout();
}

TEST_F(WhisperRecognizerTest, SurvivesDamagedModels) {
    const QByteArray good = FileManager::defaultManager().contentsOfFile(model);
    const auto with = [&](qsizetype offset, qint32 value) {
        QByteArray bytes = good;
        std::memcpy(bytes.data() + offset, &value, sizeof value);
        return bytes;
    };
    const QByteArray models[] = {
        {},
        "<html>",
        good.first(good.size() / 2),
        with(4, -1),
        with(4, 1 << 30),
        // Heads among which the state can't be divided.
        with(16, 0),
        with(20, 0),
        with(40, 0),
        with(44, 99),
    };
    for (const QByteArray &bytes : models) {
        const QString path = folder().filePath("damaged.bin");
        ASSERT_TRUE(FileManager::defaultManager().writeFile(bytes, path));
        Listener listener;
        const auto task =
            whisperRecognizer(path, "en")->recognitionTaskWithRequest(noise(5), listener.handler());
        listener.ended.wait();
        EXPECT_EQ(listener.problem.domain(), "SVTranscriptionErrorDomain") << (&bytes - models);
    }
}

TEST_F(WhisperRecognizerTest, TellsAFileThatCantBeRead) {
    Listener listener;
    const auto request = make<SVSpeechSourceRecognitionRequest>([](Error *error) {
        fail(error, Error::cocoa(CocoaError::FileReadNoPermission));
        return nullptr;
    });
    const auto task = whisperRecognizer(model, "en")->recognitionTaskWithRequest(request, listener.handler());
    listener.ended.wait();
    EXPECT_EQ(listener.problem.code(), CocoaError::FileReadNoPermission);
}

TEST_F(WhisperRecognizerTest, FindsServicesByLanguageAndModel) {
    FileManager &files = FileManager::defaultManager();
    files.createFolder(WhisperModels::folder(), true);
    files.copyItem(model, WhisperModels::folder() + "/ggml-small.bin");
    files.copyItem(model, WhisperModels::folder() + "/mine_1.bin");
    const auto catalogue = std::make_shared<WhisperCatalogue>();
    const struct {
        const char *identifier;
        bool exists, isPrepared;
    } cases[] = {
        {"whisper_de_small", true, true},
        {"whisper_de_mine_1", true, true},
        {"whisper_yue_tiny", true, false},
        {"whisper_de_unknown", false, false},
        {"whisper_xx_small", false, false},
        {"system_de", false, false},
        {"", false, false},
    };
    for (const auto &[identifier, exists, isPrepared] : cases) {
        std::optional<SVSpeechRecognizerService::Pointer> service;
        catalogue->fetchServiceWithIdentifier(identifier, [&](const auto &found) { service = found; });
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return service.has_value(); }, 60));
        ASSERT_EQ(bool(*service), exists) << identifier;
        if (!exists)
            continue;
        EXPECT_EQ((*service)->identifier(), identifier);
        EXPECT_EQ((*service)->isPrepared(), isPrepared) << identifier;
        EXPECT_EQ(bool((*service)->recognizer()), isPrepared) << identifier;
    }
    // One that whisper doesn't take is missing until another file is there.
    const QString small = WhisperModels::path("small");
    files.writeFile("<html>", small);
    Listener listener;
    const auto task =
        whisperRecognizer(small, "de")->recognitionTaskWithRequest(noise(2), listener.handler());
    listener.ended.wait();
    EXPECT_FALSE(catalogue->serviceWithIdentifier("whisper_de_small")->isPrepared());
    files.removeItem(small);
    files.copyItem(model, small);
    WhisperModels::update();
    EXPECT_TRUE(catalogue->serviceWithIdentifier("whisper_de_small")->isPrepared());
    QStringList titles;
    catalogue->fetchServicesForLanguage("en", [&](const auto &services) {
        for (const auto &service : services)
            titles.append(service->title());
    });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !titles.isEmpty(); }, 60));
    EXPECT_EQ(titles.join(", "), "Tiny, Base, Small, Medium, Large, mine_1");
}
} // namespace
