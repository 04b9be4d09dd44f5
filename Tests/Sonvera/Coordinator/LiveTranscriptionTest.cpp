// Labels: threads
#include "Tests/Sonvera/Coordinator/CoordinatorTest.h"
#include "Tests/Sonvera/Coordinator/SimulatedRecognizer.h"
#include "Tests/Support/FailingFileWrites.h"

#include <thread>

using Mode = RecordingAudioManager::Mode;

namespace {
/// A disk on which the notes of missing words take a while.
class SlowNotes : public FileWrites {
public:
    SlowNotes() { replace(this); }
    int rename(const char *from, const char *to, unsigned flags) override {
        if (QByteArrayView(to).contains("/Missing Words/"))
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
        return FileWrites::rename(from, to, flags);
    }
};
} // namespace

class LiveTranscriptionTest : public CoordinatorTest {
protected:
    LiveTranscriptionTest() {
        SVSpeechRecognizer::setCatalogue(std::make_shared<SimulatedCatalogue>(service));
        UserDefaults::setTranscriptionDefaultServiceIdentifier(service->identifier());
        useTranscription(true);
        // Of other tests' memos.
        for (const MissingWords::Note &note : MissingWords::all())
            MissingWords::remove(note.identifier);
    }
    ~LiveTranscriptionTest() override {
        useTranscription(false);
        SVSpeechRecognizer::setCatalogue(nullptr);
    }
    static void useTranscription(bool uses) {
        UserDefaults::setAutomaticallyTranscribeMemos(uses);
        MainLoop::shared().runPending();
    }
    /// Each word with the second in which it begins. They follow the sound on a queue.
    static void expectWords(const Recording::Pointer &memo, const QString &expected) {
        QString words;
        wait([&] {
            finishWork();
            QStringList all;
            for (const auto &segment : memo->transcription().segments())
                if (!segment.substring.isEmpty())
                    all.append(u"%1 %2"_s.arg(segment.substring.trimmed()).arg(int(segment.timestamp)));
            words = all.join(u", "_s);
            return words == expected;
        });
        EXPECT_EQ(words, expected);
    }

    /// One that was to replace two seconds of the memo, from the first on.
    void breakOffTake(const Recording::Pointer &memo) {
        coordinator->setPosition(1);
        // It stays, as the next one does: a file may still be on its way to the disk.
        new SlowNotes;
        ASSERT_TRUE(coordinator->start());
        advance(2);
        ASSERT_TRUE(wait([&] { return QFileInfo(memo->soundParts()[1].file.path()).size() > 100'000; }));
        // There is room again before the take is finished, which begins in the same turn.
        const Observation end = coordinator->observe(
            RecordingAudioManager::runningKey, [](const Change &) { FileWrites::replace(nullptr); });
        new FailingFileWrites(1);
        MainLoop::shared().advance(0.3);
        ASSERT_TRUE(wait([&] { return !coordinator->isRunning(); }));
    }

    const std::shared_ptr<SimulatedService> service = make<SimulatedService>();
    SimulatedRecognizer &recognizer = *service->own;
};

TEST_F(LiveTranscriptionTest, LeavesATranscriptThatCannotBeRead) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 2);
    coordinator->setRecording(nullptr);
    finishWork();
    memo->setTranscription(SVTranscription({{0, 1, u"edited"_s}}));
    memo->setTranscriptionType(3);
    ASSERT_TRUE(memo->commitSynchronously(true));
    // Nobody has read the file of this name yet.
    memo->setFileName(u"Other.wav"_s, false);
    QFile file(memo->currentURL().path());
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("nothing that can be read");
    file.close();
    const auto next = newMemo(u"Next"_s);
    load(next, Mode::RecordingMode);
    record(300, 2);
    coordinator->stop();
    recognizer.finish(0);
    recognizer.finish(1);
    expectWords(next, u"b0 0, b1 1"_s);
    expectWords(memo, {});
    EXPECT_EQ(errors.size(), 1) << "the new words are missing";
}

TEST_F(LiveTranscriptionTest, PutsWordsWhereTheirSoundIs) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 2);
    record(300, 2);
    coordinator->stop();
    recognizer.finish(0);
    expectWords(memo, u"a0 0, a1 1, a2 2, a3 3"_s);
    EXPECT_EQ(memo->transcriptionType(), 1);

    // Its words come only after another take was put into the middle of it.
    coordinator->setPosition(1);
    coordinator->setInserting(true);
    record(500, 4);
    coordinator->stop();
    expectWords(memo, u"a0 0, a1 5, a2 6, a3 7"_s);
    coordinator->setPosition(3);
    coordinator->setInserting(true);
    record(700, 1);
    coordinator->stop();
    recognizer.finish(1);
    expectWords(memo, u"a0 0, b0 1, b1 2, b2 4, b3 5, a1 6, a2 7, a3 8"_s);
    recognizer.finish(2);
    expectWords(memo, u"a0 0, b0 1, b1 2, c0 3, b2 4, b3 5, a1 6, a2 7, a3 8"_s);

    // Without transcription, old words go with their sound.
    useTranscription(false);
    coordinator->setInserting(false);
    coordinator->setPosition(0);
    record(900, 3);
    coordinator->stop();
    expectWords(memo, u"c0 3, b2 4, b3 5, a1 6, a2 7, a3 8"_s);
    EXPECT_EQ(recognizer.requests.size(), 3);
    EXPECT_FALSE(memo->transcriptionProgress());
}

TEST_F(LiveTranscriptionTest, KeepsAMemoFromBeingCutUntilAllOfItsWordsAreThere) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 1);
    coordinator->stop();
    record(300, 1);
    coordinator->stop();
    recognizer.finish(1);
    expectWords(memo, u"b0 1"_s);
    EXPECT_TRUE(memo->hasWritePreventingProgress());
    recognizer.finish(0);
    expectWords(memo, u"a0 0, b0 1"_s);
    EXPECT_FALSE(memo->hasWritePreventingProgress());

    // Whoever stops them stops all.
    for (int take = 0; take < 2; ++take) {
        record(300, 1);
        coordinator->stop();
    }
    memo->transcriptionProgress()->cancel();
    finishWork();
    EXPECT_FALSE(memo->transcriptionProgress());
}

TEST_F(LiveTranscriptionTest, KeepsTheNoteOfATakeWhoseFileBrokeOff) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 4);
    coordinator->stop();
    recognizer.finish(0);
    // Its note stays where the disk is full before the words are saved.
    ASSERT_TRUE(wait([] {
        finishWork();
        return MissingWords::all().isEmpty();
    }));
    breakOffTake(memo);
    recognizer.finish(1);
    ASSERT_TRUE(wait([] {
        finishWork();
        const auto notes = MissingWords::all();
        return notes.size() == 1 && notes[0].stretches.size() == 1 && notes[0].stretches[0].position == 1;
    }));
    EXPECT_NEAR(memo->duration(), 4, 0.1);
    expectWords(memo, u"a0 0, a3 3"_s);
}

TEST_F(LiveTranscriptionTest, BringsNoWordsThatABrokenOffTakeHasReplaced) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 4);
    coordinator->stop();
    breakOffTake(memo);
    ASSERT_TRUE(wait([&] { return coordinator->isReadyToStart(); }));
    // What is still missing moves with its sound.
    coordinator->setPosition(0);
    coordinator->setInserting(true);
    record(500, 1);
    coordinator->stop();
    for (int request : {0, 1, 2})
        recognizer.finish(request);
    expectWords(memo, u"c0 0"_s);
    QList<int> places;
    for (const auto &note : MissingWords::all())
        for (const HeardStretch &stretch : note.stretches)
            places.append(int(std::lround(stretch.position)));
    EXPECT_THAT(places, testing::UnorderedElementsAre(1, 2, 4));
}

TEST_F(LiveTranscriptionTest, FindsTheWordsThatTheLastRunDidNotGetTo) {
    const auto missing = [](qsizetype notes, qsizetype stretches) {
        return wait([=] {
            finishWork();
            const auto all = MissingWords::all();
            qsizetype count = 0;
            for (const auto &note : all)
                count += note.stretches.size();
            return all.size() == notes && count == stretches;
        });
    };
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 2);
    coordinator->stop();
    coordinator->setPosition(1);
    coordinator->setInserting(true);
    record(500, 1);
    coordinator->setRecording(nullptr);
    recognizer.finish(1);
    expectWords(memo, u"b0 1"_s);
    ASSERT_TRUE(missing(1, 2));
    // The program was killed while it recorded this one.
    const auto killed = newMemo(u"Killed"_s);
    saveSound(killed->currentURL().path(), tone({16000, 1}, 1, 700));
    const RecordingTake take = {.identifier = u"take"_s,
        .recordingUid = killed->uid(),
        .fileName = killed->fileName(),
        .isOwnFile = true,
        .wordsNote = u"words"_s};
    TakeNotes::write(killed, take);
    TakeNotes::leave(take);
    MissingWords::write({u"words"_s, killed->uid(), service->identifier(), false, {}});

    const auto next = make<RecordingAudioManager>();
    next->setRecordingList(list);
    ASSERT_TRUE(wait([&] { return recognizer.requests.size() == 3; }));
    // One after the other; the second memo waits.
    EXPECT_TRUE(memo->transcriptionProgress());
    ASSERT_TRUE(wait([&] { return bool(killed->transcriptionProgress()); }));
    // A screen that shows them waits through to the words.
    const QList shown{memo->transcriptionProgress(), killed->transcriptionProgress()};
    const bool isMemoFirst = recognizer.requests[2]->seconds > 1.5;
    EXPECT_GT(strength(recognizer.requests[2]->sound, isMemoFirst ? 300 : 700, 1000, 10000), 0.4);
    recognizer.finish(2);
    ASSERT_TRUE(wait([&] { return recognizer.requests.size() == 4; }));
    EXPECT_FALSE(shown[isMemoFirst ? 1 : 0]->isStopped());
    recognizer.finish(3);
    expectWords(memo, isMemoFirst ? u"c0 0, b0 1, c1 2"_s : u"d0 0, b0 1, d1 2"_s);
    expectWords(killed, isMemoFirst ? u"d0 0"_s : u"c0 0"_s);
    EXPECT_FALSE(memo->transcriptionProgress());
    EXPECT_TRUE(missing(0, 0));
}

TEST_F(LiveTranscriptionTest, GoesOnBehindWhatTheLastRunHasRecognised) {
    const auto memo = newMemo();
    load(memo, Mode::RecordingMode);
    record(300, 4);
    coordinator->stop();
    recognizer.hear(2, 0);
    ASSERT_TRUE(wait([] {
        finishWork();
        const auto notes = MissingWords::all();
        return notes.size() == 1 && notes[0].heard.until == 2;
    }));
    const auto next = make<RecordingAudioManager>();
    next->setRecordingList(list);
    ASSERT_TRUE(wait([&] { return recognizer.requests.size() == 2; }));
    EXPECT_NEAR(recognizer.requests[1]->seconds, 2, 0.2);
    recognizer.finish(1);
    expectWords(memo, u"a0 0, a1 1, b0 2, b1 3"_s);
}

TEST_F(LiveTranscriptionTest, ForgetsWhatWasRecordedOverBeforeItsWordsCame) {
    for (const bool restarts : {false, true}) {
        const auto memo = newMemo(restarts ? u"Next"_s : u"Memo"_s);
        load(memo, Mode::RecordingMode);
        const int first = int(recognizer.requests.size());
        record(300, 4);
        if (restarts)
            recognizer.hear(4, first);
        MainLoop::shared().runPending();
        coordinator->setPosition(2);
        record(500, 3);
        coordinator->stop();
        recognizer.finish(first + 1);
        const auto next = restarts ? make<RecordingAudioManager>() : nullptr;
        if (restarts) {
            finishWork();
            next->setRecordingList(list);
            ASSERT_TRUE(wait([&] { return recognizer.requests.size() == first + 3; }));
        }
        recognizer.finish(restarts ? first + 2 : first);
        expectWords(memo, restarts ? u"c0 0, c1 1, d0 2, d1 3, d2 4"_s : u"a0 0, a1 1, b0 2, b1 3, b2 4"_s);
    }
}
