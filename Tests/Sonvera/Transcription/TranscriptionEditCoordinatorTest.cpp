/*
 * Runs the transcription edit coordinator from opening an editor to stored words, with a
 * recognizer whose results the test dictates. The fixture puts a fake service behind the
 * recognizer catalogue and a plain editor behind the real editor's class name, so a test can look
 * at exactly what the coordinator handed over. A typical test opens the editor, starts a
 * transcription through its delegate, feeds results to the captured handler and then compares the
 * editor, the memo and the notes on disk. File work and main loop work alternate, so the queues
 * have to be drained or a condition awaited before stored state is compared.
 */
#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Controls/KTUILabel.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Coordinator/MissingWords.h"
#include "Sonvera/Information/RunningOperationsViewController.h"
#include "Sonvera/Transcription/TranscriptDrafts.h"
#include "Sonvera/Transcription/TranscriptionEditViewController.h"
#include "Sonvera/Transcription/TranscriptionServiceSelectorViewController.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"
#include "Tests/Support/FailingFileWrites.h"
#include "Tests/Support/InterfaceTest.h"
#include "Tests/Support/Sounds.h"

#include <QFile>
#include <QTemporaryDir>

namespace {

/// Hears what the test says.
class Recognizer : public SVSpeechRecognizer {
public:
    class Task : public SVSpeechRecognitionTask {
    public:
        KTNSProgress::Pointer progress() const override { return m_progress; }
        Date startDate() const override { return Date(0); }

    private:
        const KTNSProgress::Pointer m_progress = KTNSProgress::progress();
    };

    SVSpeechAudioBufferRecognitionRequest::Pointer audioBufferRequest() override { return nullptr; }
    // Keeps the newest request, handler and task for the test to use. A second task replaces the
    // first one's, so a test can drive one recognition at a time. The request becomes null if it
    // isn't a source request.
    SVSpeechRecognitionTask::Pointer recognitionTaskWithRequest(
        const SVSpeechRecognitionRequest::Pointer &newRequest, const ResultHandler &resultHandler) override {
        request = std::dynamic_pointer_cast<SVSpeechSourceRecognitionRequest>(newRequest);
        handler = resultHandler;
        task = make<Task>();
        // The processor block answers a cancelled task as a real recognizer would, with an error
        // instead of a result. It reads the handler member when it runs, so it reaches whichever
        // handler was set last.
        task->progress()->setProgressProcessorBlock(
            [this](const auto &) { handler({}, Error::cocoa(CocoaError::UserCancelled)); });
        return task;
    }
    // Delivers a result in which each word lasts one second and starts at its index: "one two"
    // becomes "one" at 0 and "two" at 1. An empty string yields a result without segments. A
    // transcription has to have been started first, since that sets the handler.
    void hear(const QString &words, bool isFinal) {
        QList<SVTranscriptionSegment> segments;
        for (const QString &word : words.split(' ', Qt::SkipEmptyParts))
            segments.append({double(segments.size()), 1, word});
        handler({SVTranscription(segments), isFinal}, {});
    }

    std::shared_ptr<SVSpeechSourceRecognitionRequest> request;
    std::shared_ptr<Task> task;
    ResultHandler handler;
};

class Service : public SVSpeechRecognizerService {
public:
    QString identifier() const override { return "test_en"; }
    QString language() const override { return "en"; }
    QString title() const override { return "Test"; }
    // Without the model there is no recognizer, so the caller has to go through prepare() first.
    std::shared_ptr<SVSpeechRecognizer> recognizer() override { return isHere ? own : nullptr; }
    bool isPrepared() override { return isHere; }
    // Joins a fetch that is still running and begins a new one only when there is none or the last
    // has stopped. Nothing here moves the fetch on; the test sets its progress and ends it.
    KTNSProgress::Pointer prepare() override {
        if (!preparation())
            fetching = KTNSProgress::progress();
        return fetching;
    }
    // A stopped fetch is no longer reported, but the member still holds it, so that a test can ask
    // afterwards whether it was cancelled.
    KTNSProgress::Pointer preparation() override {
        return fetching && !fetching->isStopped() ? fetching : nullptr;
    }

    // Set this to true before ending the fetch successfully: whoever waited for the fetch asks for
    // the recognizer next, and would get null.
    bool isHere = true;
    KTNSProgress::Pointer fetching;
    const std::shared_ptr<Recognizer> own = make<Recognizer>();
};

// Gives the same service for whatever identifier or language is asked, and calls the handler
// before returning, so choosing a service adds no waiting to the tests.
class Catalogue : public SVSpeechRecognizerCatalogue {
public:
    explicit Catalogue(const std::shared_ptr<Service> &service)
        : m_service(service) {}
    void fetchServiceWithIdentifier(const QString &, const ServiceHandler &handler) override {
        handler(m_service);
    }
    void fetchServicesForLanguage(const QString &, const ServicesHandler &handler) override {
        handler({m_service});
    }
    QStringList languages() const override { return {"en"}; }

private:
    const std::shared_ptr<Service> m_service;
};

// Stands in for the editor screen and keeps what the coordinator sets. It calls no delegate method
// itself; the tests do that on its behalf.
class Editor : public ViewController, public TranscriptionEditController {
public:
    SVTranscription intialTranscription() const override { return initial; }
    // Loading replaces both texts and clears the flags, while setTranscription() leaves the
    // initial text alone and marks the editor dirty. The dirty flag therefore tells which of the
    // two the coordinator called last.
    void setIntialTranscription(const SVTranscription &transcription) override {
        initial = text = transcription;
        isDirty = isPlaced = false;
    }
    SVTranscription transcription() const override { return text; }
    void setTranscription(const SVTranscription &transcription) override {
        text = transcription;
        isDirty = true;
    }
    KTNSProgress::Pointer transcriptionProgress() const override { return progress; }
    void setTranscriptionProgress(const KTNSProgress::Pointer &newProgress) override {
        progress = newProgress;
    }
    QString baseFileName() const override { return name; }
    void setBaseFileName(const QString &newName) override { name = newName; }
    // Held weakly, so this is null once the coordinator has gone.
    std::shared_ptr<TranscriptionEditControllerDelegate> delegate() const override { return owner.lock(); }
    void setDelegate(const std::shared_ptr<TranscriptionEditControllerDelegate> &delegate) override {
        owner = delegate;
    }
    void showWordsAt(double) override { isPlaced = true; }

    SVTranscription initial, text;
    bool isDirty = false;
    /// Whether the caret is where the user goes on.
    bool isPlaced = false;
    KTNSProgress::Pointer progress;
    QString name;
    std::weak_ptr<TranscriptionEditControllerDelegate> owner;
};

// Holds one memo with three seconds of sound in a database inside a temporary folder, and the
// coordinator that was opened last.
class TranscriptionEditCoordinatorTest : public InterfaceTest {
protected:
    TranscriptionEditCoordinatorTest() {
        SVSpeechRecognizer::setCatalogue(std::make_shared<Catalogue>(service));
        registerTranscriptionScreens();
        // Added after the screens are registered, so that this class name now creates the plain
        // editor. Tests that need the real one call registerTranscriptionEditor() before opening.
        ClassRegistry::shared().add(
            "TranscriptionEditViewController", [] { return make<Editor>(); }, KTUIControllerPurpose);
        window->setRootViewController(root);
        memo = list->addRecording();
        memo->setTitle("Talk");
        // The file name has to be set before the sound is saved, because the sound goes to the URL
        // the memo reports. The file information is recalculated last, when there is a file to
        // read.
        memo->setFileName(MemoFolders::uniqueFileNameWithExtension("wav", "Talk"), false);
        saveSound(memo->currentURL().path(), tone({16000, 1}, 3, 440));
        memo->recalculateFileInfoData();
    }
    ~TranscriptionEditCoordinatorTest() override {
        // The catalogue is global and would outlive the fixture. The remaining work is finished
        // before the database closes, as it may still write there.
        SVSpeechRecognizer::setCatalogue(nullptr);
        finishWork();
        list->closeDatabase();
    }

    // Work goes back and forth between the file queue and the main loop: a finished operation may
    // post to the main loop, and that may queue another operation. Three rounds let such chains
    // run out.
    static void finishWork() {
        for (int round = 0; round < 3; ++round) {
            MemoWork::fileOperationQueue()->drain();
            settle();
        }
    }
    // Lets the main loop settle before each check of the condition, and gives up at the limit of
    // 30 with a result of false.
    static bool wait(const std::function<bool()> &condition) {
        return MainLoop::shared().runUntil(
            [&] {
                settle(0.1);
                return condition();
            },
            30);
    }
    static QString textOf(const SVTranscription &transcription) { return transcription.formattedString(); }

    // Replaces the coordinator and returns once its loading is done. The result is null if no
    // controller came up or if it is the real editor; tests with the real one take it from the
    // coordinator instead.
    std::shared_ptr<Editor> open() {
        coordinator = make<TranscriptionEditCoordinator>(root, memo);
        coordinator->startCoordinator();
        finishWork();
        return std::dynamic_pointer_cast<Editor>(coordinator->controller());
    }
    /// As the user does it: the editor's button, perhaps a confirmation, then Start.
    static void transcribe(const auto &editor) {
        // Read before the request, since existing text is what brings up the confirmation. With an
        // empty editor the sheet with Start has to come at once.
        const bool replacesText = !editor->transcription().isEmpty();
        editor->delegate()->transcriptionEditControllerDidRequestTranscription(editor.get());
        settle();
        const auto question = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
        // A failed assertion leaves only this helper; the calling test goes on.
        ASSERT_EQ(bool(question), replacesText);
        if (question)
            question->choose(question->actions().first());
        settle();
        const auto sheet = std::dynamic_pointer_cast<NavigationController>(editor->presentedViewController());
        ASSERT_TRUE(sheet);
        sheet->topViewController()->navigationItem()->rightItems().first()->perform();
        settle();
        EXPECT_FALSE(editor->presentedViewController());
    }

    // The order of these members matters: the list needs the folder's path, and the recognizer
    // reference needs the service.
    QTemporaryDir folder;
    const std::shared_ptr<RecordingListWithDBStorage> list =
        make<RecordingListWithDBStorage>(folder.filePath("memos.sql"));
    const std::shared_ptr<Service> service = make<Service>();
    Recognizer &recognizer = *service->own;
    const std::shared_ptr<ViewController> root = make<ViewController>();
    std::shared_ptr<TranscriptionEditCoordinator> coordinator;
    Recording::Pointer memo;
};

TEST_F(TranscriptionEditCoordinatorTest, ShowsTheWordsAsTheyComeAndStoresThemWhenDone) {
    const auto editor = open();
    ASSERT_TRUE(editor);
    EXPECT_EQ(editor->name, "Talk");
    // A stopped progress is how the editor learns that nothing is under way and that the user may
    // write.
    EXPECT_TRUE(editor->progress->isStopped());
    transcribe(editor);
    // The editor and the memo share one progress object, so the editor follows the task without
    // any copying.
    EXPECT_EQ(editor->progress, memo->transcriptionProgress());
    EXPECT_TRUE(memo->hasWritePreventingProgress());
    const auto sound = recognizer.request->open(nullptr);
    ASSERT_TRUE(sound);
    // Three seconds at 16000 samples per second are 48000 samples, so the whole memo is offered
    // for recognition.
    EXPECT_EQ(sound->length(), 48000);

    recognizer.hear("one two", false);
    settle();
    EXPECT_EQ(textOf(editor->text), "one two");
    // Words that may still change are loaded as the initial text and don't count as an edit. The
    // final ones do, so that leaving the editor has something to save.
    EXPECT_FALSE(editor->isDirty);
    recognizer.hear("one two three", true);
    settle();
    EXPECT_EQ(textOf(editor->text), "one two three");
    EXPECT_TRUE(editor->isDirty);
    EXPECT_TRUE(editor->progress->isComplete());
    EXPECT_FALSE(memo->transcriptionProgress());
    // While an editor is open the result belongs to the editor. The memo gets it only with Done.
    EXPECT_TRUE(textOf(memo->transcription()).isEmpty());

    editor->delegate()->transcriptionEditControllerDidFinish(editor.get(), editor->text);
    // Storing goes on after the delegate call returns, so the type is awaited rather than compared
    // at once.
    EXPECT_TRUE(wait([&] { return memo->transcriptionType() == Recording::AutomaticTranscription; }));
    finishWork();
    EXPECT_FALSE(coordinator->isRunning());
    EXPECT_EQ(textOf(memo->transcription()), "one two three");
    EXPECT_EQ(textOf(open()->initial), "one two three");
}

TEST_F(TranscriptionEditCoordinatorTest, ACrashCostsNoWordsUnlessTheyWereCancelled) {
    memo->setTranscription(SVTranscription({{0, 1, "old"}}));
    finishWork();
    // Types words and leaves time for them to be kept as a draft. The text is assigned directly,
    // so the coordinator learns of it only through the two delegate calls. Draining the notes
    // queue makes sure that the draft is on disk.
    const auto write = [&](const QString &words) {
        const auto editor = open();
        editor->text = SVTranscription({{0, 1, words}});
        editor->delegate()->transcriptionEditControllerDidStartModifyingTranscription(editor.get());
        editor->delegate()->transcriptionEditControllerDidModifyTranscription(editor.get());
        settle(5);
        WorkNotes::queue()->drain();
        return editor;
    };
    write("new");
    // Nobody pressed anything.
    coordinator->stopCoordinator();
    // The stored words are the initial text and the draft lies over them as an unsaved edit, so
    // Cancel can still go back to "old".
    auto editor = open();
    EXPECT_EQ(textOf(editor->initial), "old");
    EXPECT_EQ(textOf(editor->text), "new");
    EXPECT_TRUE(editor->isDirty);
    // Cancel drops the draft as well; otherwise the next editor would show "new" again.
    editor->delegate()->transcriptionEditControllerDidCancel(editor.get());
    settle();
    EXPECT_EQ(textOf(open()->text), "old");
    coordinator->stopCoordinator();

    editor = write("newer");
    editor->delegate()->transcriptionEditControllerDidFinish(editor.get(), editor->text);
    EXPECT_TRUE(wait([&] { return memo->transcriptionType() != 0; }));
    finishWork();
    // Done has to remove the draft once the words are stored. A draft left behind would open as an
    // unsaved edit and set the dirty flag checked below.
    WorkNotes::queue()->drain();
    editor = open();
    EXPECT_EQ(textOf(editor->text), "newer");
    EXPECT_FALSE(editor->isDirty);
}

TEST_F(TranscriptionEditCoordinatorTest, ComesBackAtOnceToWhatWasTyped) {
    const auto other = list->addRecording();
    finishWork();
    const auto editor = open();
    // Two sources compete on coming back: the older draft on disk and the words last typed. Their
    // order could depend on timing, hence ten rounds.
    for (int round = 0; round < 10; ++round) {
        const QString words = QString::number(round);
        editor->delegate()->transcriptionEditControllerDidStartModifyingTranscription(editor.get());
        editor->text = SVTranscription({{0, 1, u"draft"_s}});
        editor->delegate()->transcriptionEditControllerDidModifyTranscription(editor.get());
        settle(5);
        WorkNotes::queue()->drain();
        // Changed after the draft was written and without telling the delegate, so the coordinator
        // has to take these words from the editor itself when it moves to the other memo.
        editor->text = SVTranscription({{0, 1, words}});
        coordinator->setRecording(other, true);
        coordinator->setRecording(memo, true);
        finishWork();
        ASSERT_EQ(textOf(editor->text), words);
    }
}

TEST_F(TranscriptionEditCoordinatorTest, TellsOfWordsThatACrashWouldCost) {
    QStringList alerts;
    UserAlert::presenter() = [&](const UserAlert &alert) { alerts << alert.message; };
    // The presenter is global and refers to a local list, so it has to be reset however the test
    // ends.
    const auto presenter = qScopeGuard([] { UserAlert::presenter() = {}; });
    const auto editor = open();
    const auto type = [&](const QString &words) {
        editor->text = SVTranscription({{0, 1, words}});
        editor->delegate()->transcriptionEditControllerDidModifyTranscription(editor.get());
    };
    const auto pass = [] {
        settle(5);
        WorkNotes::queue()->drain();
        settle();
    };
    {
        // Writes fail until this goes out of scope at the end of the block.
        const FailingFileWrites full(1);
        type("one");
        pass();
        type("two");
        for (int i = 0; i < 3; ++i)
            pass();
        // Four passes with failing writes and two different texts still give a single alert, so
        // the user isn't told again at each attempt.
        ASSERT_EQ(alerts.size(), 1);
        EXPECT_TRUE(alerts.first().contains("The disk is full.")) << qPrintable(alerts.first());
    }
    // Without another letter.
    pass();
    // The draft is written again by itself once writes succeed, and with the newest words, not
    // with the "one" that failed first. The empty default turns a missing draft into a failed
    // comparison.
    EXPECT_EQ(textOf(TranscriptDrafts::find(memo->uid()).value_or(TranscriptDrafts::Draft()).words), "two");
    EXPECT_EQ(alerts.size(), 1);
}

TEST_F(TranscriptionEditCoordinatorTest, GoesOnWithoutTheEditor) {
    transcribe(open());
    coordinator->stopCoordinator();
    settle();
    // The running task hangs on the memo and not on the coordinator, so it outlives the editor.
    EXPECT_TRUE(memo->transcriptionProgress());
    // Renamed while the task runs: the list of running operations has to show the present title,
    // not the one from the start.
    memo->setTitle("Speech");
    EXPECT_TRUE(std::ranges::any_of(make<RunningOperationsViewController>()->rows(),
        [](const auto &row) { return objectOf<KTNSProgress>(row)->name() == "Transcribing Speech"; }));
    // One that opens meanwhile follows it.
    const auto second = open();
    EXPECT_EQ(second->progress, memo->transcriptionProgress());
    recognizer.hear("one", false);
    settle();
    EXPECT_EQ(textOf(second->text), "one");
    coordinator->stopCoordinator();
    // No new result arrives between the two editors, so the words heard so far have to be kept
    // with the task and given to an editor as it opens.
    EXPECT_EQ(textOf(open()->text), "one");
    coordinator->stopCoordinator();
    settle();
    // With no editor open there is nobody to press Done, so the final result goes straight into
    // the memo.
    recognizer.hear("one two", true);
    EXPECT_TRUE(wait([&] { return memo->transcriptionType() == Recording::AutomaticTranscription; }));
    EXPECT_EQ(textOf(memo->transcription()), "one two");
}

TEST_F(TranscriptionEditCoordinatorTest, KeepsTheOldWordsWhenNothingComes) {
    memo->setTranscription(SVTranscription({{0, 1, "old"}}));
    const auto editor = open();
    // Each case ends the task in its own way. The flag says whether the user hears of it: failures
    // and empty results are told, a stop that the user asked for is not.
    const struct {
        const char *name;
        std::function<void()> end;
        bool isTold;
    } ends[] = {
        {"nothing heard", [&] { recognizer.hear("", true); }, true},
        {"failure", [&] { recognizer.handler({}, Error::cocoa(CocoaError::FileReadCorruptFile)); }, true},
        {"stopped by the user",
            [&] {
                editor->delegate()->transcriptionEditControllerDidRequestCancelTranscription(editor.get());
                settle();
                const auto alert =
                    std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
                ASSERT_TRUE(alert);
                // Asking to stop doesn't stop yet. The task runs on until the question is answered
                // with its first action.
                EXPECT_FALSE(recognizer.task->progress()->isCanceled());
                alert->choose(alert->actions().first());
            },
            false},
    };
    for (const auto &[name, end, isTold] : ends) {
        SCOPED_TRACE(name);
        transcribe(editor);
        // Puts unfinished words in place of "old", so the checks below prove that the old ones are
        // brought back and not merely left alone.
        recognizer.hear("new", false);
        settle();
        end();
        settle();
        EXPECT_TRUE(editor->progress->isStopped());
        EXPECT_EQ(textOf(editor->text), "old");
        EXPECT_FALSE(editor->isDirty);
        const auto alert = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
        EXPECT_EQ(bool(alert), isTold);
        // The alert has to go before the next round, because transcribe() takes whatever the
        // editor presents for its own question.
        if (alert)
            alert->choose(alert->actions().first());
        settle();
    }
}

TEST_F(TranscriptionEditCoordinatorTest, KeepsChangesWhenLeftDuringATask) {
    const auto editor = open();
    editor->setTranscription(SVTranscription({{0, 1, "changed"}}));
    editor->delegate()->transcriptionEditControllerDidStartModifyingTranscription(editor.get());
    transcribe(editor);
    // Leaving with unsaved changes during a task has to save them by itself, since the cancelled
    // task below brings nothing that could replace them.
    coordinator->stopCoordinator();
    recognizer.handler({}, Error::cocoa(CocoaError::UserCancelled));
    EXPECT_TRUE(wait([&] { return memo->transcriptionType() == 2; }));
    EXPECT_EQ(textOf(memo->transcription()), "changed");
}

TEST_F(TranscriptionEditCoordinatorTest, EscapeKeepsCorrectionsWhileTheirReplacementIsMade) {
    registerTranscriptionEditor();
    memo->setTranscription(SVTranscription({{0, 1, "old"}}));
    open();
    const auto editor = std::dynamic_pointer_cast<TranscriptionEditViewController>(coordinator->controller());
    ASSERT_TRUE(editor);
    // The letters have to land behind "old" to make "older".
    editor->textView()->moveCursor(QTextCursor::End);
    QTest::keyClicks(editor->textView(), "er");
    transcribe(editor);
    QTest::keyClick(editor->textView(), Qt::Key_Escape);
    settle();
    EXPECT_FALSE(root->presentedViewController());
    // The corrections are stored first, although a replacement is on its way. If the task failed
    // later, they would otherwise be lost; when it succeeds, its "new" replaces them.
    EXPECT_TRUE(wait([&] { return textOf(memo->transcription()) == "older"; }));
    recognizer.hear("new", true);
    EXPECT_TRUE(wait([&] { return textOf(memo->transcription()) == "new"; }));
}

TEST_F(TranscriptionEditCoordinatorTest, TakesUpAgainOnlyWhatIsStillMissing) {
    // Counts the notes about transcriptions that still have to be made. Work is finished first,
    // since notes are written and removed in the background.
    const auto notes = [] {
        finishWork();
        return MissingWords::all().size();
    };
    // A note is to remain only where the task ended because the program did, so that the next run
    // takes it up again. An error that was told and a cancellation both remove it, the first with
    // an alert and the second silently.
    const struct {
        const char *name;
        Error error;
        AppLifecycle::State state;
        qsizetype left;
        bool isTold;
    } ends[] = {
        {"told", Error::cocoa(CocoaError::FileReadNoSuchFile), AppLifecycle::State::Inactive, 0, true},
        {"at the program's end", Error(u"SVTranscriptionErrorDomain"_s, 1, u"killed"_s),
            AppLifecycle::State::Background, 1, false},
        {"cancelled", Error::cocoa(CocoaError::UserCancelled), AppLifecycle::State::Inactive, 0, false},
    };
    for (const auto &end : ends) {
        SCOPED_TRACE(end.name);
        transcribe(open());
        coordinator->stopCoordinator();
        EXPECT_TRUE(wait([&] { return notes() == 1; }));
        // Set before the error arrives, because the same kind of ending is judged by whether the
        // program is in the background.
        AppLifecycle::shared()->setState(end.state);
        recognizer.handler({}, end.error);
        EXPECT_TRUE(wait([&] { return !memo->transcriptionProgress() && notes() == end.left; }));
        AppLifecycle::shared()->setState(AppLifecycle::State::Inactive);
        const auto alert = std::dynamic_pointer_cast<AlertController>(root->presentedViewController());
        EXPECT_EQ(bool(alert), end.isTold);
        if (alert)
            alert->choose(alert->actions().first());
        settle();
        // What is written then is not to be replaced.
        TranscriptionTaskCoordinator::store(SVTranscription({{0, 1, "typed"}}), {}, memo);
        // Storing typed words also removes a note that was left: after the second case the count
        // goes from 1 to 0. Otherwise the next run would transcribe over them.
        EXPECT_TRUE(wait([&] { return TranscriptionTaskCoordinator::areAllStored() && notes() == 0; }));
        // Empties the memo again, so that each case starts from the same state.
        TranscriptionTaskCoordinator::store({}, {}, memo);
        EXPECT_TRUE(wait([&] { return memo->transcription().isEmpty(); }));
        finishWork();
    }
}

TEST_F(TranscriptionEditCoordinatorTest, KnowsTheOldWordsWhenItOpensDuringATask) {
    memo->setTranscription(SVTranscription({{0, 1, "old"}}));
    finishWork();
    const auto first = open();
    transcribe(first);
    coordinator->stopCoordinator();
    const auto editor = open();
    // This editor opened when the task was already running, so "old" has to come from the memo and
    // be remembered beneath the unfinished words.
    recognizer.hear("new", false);
    settle();
    EXPECT_EQ(textOf(editor->text), "new");
    recognizer.handler({}, Error::cocoa(CocoaError::UserCancelled));
    settle();
    EXPECT_EQ(textOf(editor->text), "old");
    EXPECT_FALSE(editor->isDirty);
}

TEST_F(TranscriptionEditCoordinatorTest, LetsNobodyWriteBeforeItShowsWhatWasRecorded) {
    // This progress is set by the test itself and stands for work on the memo that the coordinator
    // didn't begin.
    const auto running = KTNSProgress::progress();
    memo->setTranscriptionProgress(running);
    const auto editor = open();
    EXPECT_EQ(editor->progress, running);
    // The words are stored before the progress ends. The editor must load them before it shows a
    // stopped progress, or the user could write into a text about to be replaced.
    memo->setTranscription(SVTranscription({{0, 1, "said"}}));
    running->setProgressFinishedWithError();
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return editor->progress != running; }, 30));
    EXPECT_TRUE(wait([&] { return editor->progress->isStopped(); }));
    EXPECT_EQ(textOf(editor->text), "said");
}

TEST_F(TranscriptionEditCoordinatorTest, LetsNobodyWriteWhileTheMemoIsBeingCut) {
    // The middle word lies from 1 to 2 seconds, which is the stretch cut out below; "one" ends
    // before it and "three" starts after it.
    memo->setTranscription(SVTranscription({{0, 0.5, "one"}, {1, 1, "two"}, {2.5, 0.5, "three"}}));
    ASSERT_TRUE(memo->commitSynchronously(true));
    // Holding the file lock keeps the cut from completing, so that the state in between can be
    // looked at.
    auto hold = memo->fileLock()->take(nullptr);
    memo->mergeRecordingDescriptions(memo->recordingDescriptionsRemovingPosition(1, 1, false),
        {.format = u"wav"_s, .recordingOwnsFiles = true, .useTrashcan = true});
    // Done by hand instead of with open(), which would drain the file queue while the lock is
    // still held here.
    coordinator = make<TranscriptionEditCoordinator>(root, memo);
    coordinator->startCoordinator();
    const auto editor = std::dynamic_pointer_cast<Editor>(coordinator->controller());
    EXPECT_TRUE(wait([&] { return textOf(editor->text) == "one two three"; }));
    // The old words may be seen already, but the running progress keeps the user from changing
    // them.
    EXPECT_FALSE(editor->progress->isStopped());
    hold = {};
    EXPECT_TRUE(wait([&] { return editor->progress->isStopped(); }));
    EXPECT_EQ(textOf(editor->text), "one three");
    // The text was replaced after the cut, so the caret has to be put back where the user goes on.
    EXPECT_TRUE(editor->isPlaced);
}

TEST_F(TranscriptionEditCoordinatorTest, LeavesADraftThatWasNotShownYet) {
    TranscriptDrafts::keep({SVTranscription({{0, 1, "draft"}})}, memo->uid());
    // Again without open(), because its waiting would let the draft appear. Cancel has to come
    // before that.
    coordinator = make<TranscriptionEditCoordinator>(root, memo);
    coordinator->startCoordinator();
    const auto editor = std::dynamic_pointer_cast<Editor>(coordinator->controller());
    // Done, too, where nothing was changed.
    editor->delegate()->transcriptionEditControllerDidCancel(editor.get());
    finishWork();
    // Cancel gives up only what the user has seen. This draft wasn't loaded yet, so it has to
    // survive.
    EXPECT_EQ(textOf(open()->text), "draft");
}

TEST_F(TranscriptionEditCoordinatorTest, ADraftOutlastsADamagedDatabaseAndADeletedMemo) {
    // Writes the memo's data out, so that the new list can find the memo again from its files.
    ASSERT_TRUE(memo->commitSynchronously(true));
    for (const QString &uid : {memo->uid(), u"deleted"_s, u"gone"_s})
        TranscriptDrafts::keep({SVTranscription({{0, 1, "draft"}})}, uid);
    // The draft files have to exist before the date of one of them is changed.
    WorkNotes::queue()->drain();
    QFile old(WorkNotes(u"Transcript Drafts"_s, u".plist"_s).pathOf(u"gone"_s));
    ASSERT_TRUE(old.open(QFile::ReadWrite) &&
                old.setFileTime(Date::now().toDateTime().addDays(-31), QFile::FileModificationTime));
    old.close();
    // An empty one has taken its place, and the files bring the memos back.
    const auto next = make<RecordingListWithDBStorage>(folder.filePath("new.sql"));
    // The memos have to be back in the list before unknown drafts are dropped, or the draft of
    // this memo would belong to nobody.
    next->updateAndAddRecordingsForReferenceLocations();
    TranscriptDrafts::dropUnknown(next);
    RecordingList::listOperationQueue()->drain();
    finishWork();
    ASSERT_TRUE(next->recordingForUid(memo->uid()));
    EXPECT_TRUE(wait([] { return !TranscriptDrafts::find(u"gone"_s); }));
    EXPECT_TRUE(TranscriptDrafts::find(memo->uid()));
    EXPECT_TRUE(TranscriptDrafts::find(u"deleted"_s));
    next->closeDatabase();
}

TEST_F(TranscriptionEditCoordinatorTest, KeepsWhatAnotherDeviceHasWrittenMeanwhile) {
    memo->setTranscription(SVTranscription({{0, 1, "old"}}));
    finishWork();
    const auto editor = open();
    editor->setTranscription(SVTranscription({{0, 1, "mine"}}));
    editor->delegate()->transcriptionEditControllerDidStartModifyingTranscription(editor.get());
    // Changes the stored words after editing has begun, so what Done replaces is no longer the
    // "old" the editor started from.
    memo->setTranscription(SVTranscription({{0, 1, "theirs"}}));
    finishWork();
    editor->delegate()->transcriptionEditControllerDidFinish(editor.get(), editor->text);
    EXPECT_TRUE(wait([&] { return memo->transcriptionType() != 0; }));
    // Neither version wins: the user's words come first, then an empty line, then the others.
    EXPECT_EQ(textOf(memo->transcription()), "mine\n\ntheirs");
}

TEST_F(TranscriptionEditCoordinatorTest, SavesWhatIsEdited) {
    registerTranscriptionEditor();
    memo->setTranscription(SVTranscription({{0, 1, "one"}, {1, 1, "two"}}));
    // Closing the window comes last, since each round opens its editor in that window.
    const std::pair<const char *, std::function<void(ViewController &)>> ends[] = {
        {"Done", [](ViewController &e) { e.navigationItem()->rightItems().first()->perform(); }},
        {"window closed", [this](ViewController &) { window->close(); }},
    };
    // Carried from round to round: the first makes "one two!" and the second adds to it, giving
    // "one two!!". So the second also checks that the first was stored properly.
    QString expected = "one two";
    for (const auto &[name, end] : ends) {
        SCOPED_TRACE(name);
        open();
        const auto editor =
            std::dynamic_pointer_cast<TranscriptionEditViewController>(coordinator->controller());
        ASSERT_TRUE(editor);
        EXPECT_EQ(editor->text(), expected);
        editor->textView()->moveCursor(QTextCursor::End);
        QTest::keyClicks(editor->textView(), "!");
        end(*editor);
        expected += '!';
        EXPECT_TRUE(wait([&] { return textOf(memo->transcription()) == expected; }));
        EXPECT_FALSE(coordinator->isRunning());
        // Typing behind the last word must not disturb the timing: "two" still starts at 1.
        EXPECT_EQ(memo->transcription().segments()[1].timestamp, 1);
    }
}

TEST_F(TranscriptionEditCoordinatorTest, DoesNotEditWhatCannotBeRead) {
    // The memo is committed before its sound is overwritten, leaving a file that exists but has no
    // readable sound.
    ASSERT_TRUE(wait([&] { return memo->commitSynchronously(true); }));
    QFile file(memo->currentURL().path());
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("nothing that plays");
    file.close();
    EXPECT_FALSE(open());
    EXPECT_FALSE(coordinator->isRunning());
    // With no editor to show it on, the alert appears on the root controller.
    EXPECT_TRUE(std::dynamic_pointer_cast<AlertController>(root->presentedViewController()));
}

TEST_F(TranscriptionEditCoordinatorTest, FetchesWhatTheServiceLacks) {
    service->isHere = false;
    const auto editor = open();
    transcribe(editor);
    // Nothing may be asked of the recognizer until the model is there.
    EXPECT_FALSE(recognizer.request);
    service->fetching->setCurrentProgress(0.5);
    // Fetching takes the first half of the editor's progress and recognition the second. Half a
    // fetch gives 0.5 × 0.5 = 0.25, and half the recognition below gives 0.5 + 0.5 × 0.5 = 0.75.
    EXPECT_FLOAT_EQ(editor->progress->currentProgressPercentage(), 0.25);
    service->isHere = true;
    service->fetching->setProgressFinishedWithError();
    settle();
    ASSERT_TRUE(recognizer.request);
    recognizer.task->progress()->setCurrentProgress(0.5);
    EXPECT_FLOAT_EQ(editor->progress->currentProgressPercentage(), 0.75);
    recognizer.hear("one", true);
    settle();
    EXPECT_EQ(textOf(editor->text), "one");
}

TEST_F(TranscriptionEditCoordinatorTest, ThePageTellsThatAModelIsStillBeingFetched) {
    registerTranscriptionEditor();
    service->isHere = false;
    open();
    const auto editor = std::dynamic_pointer_cast<TranscriptionEditViewController>(coordinator->controller());
    ASSERT_TRUE(editor);
    transcribe(editor);
    // Joins the texts of the visible labels, so a message that should have gone, or a second one,
    // shows up in the comparison.
    const auto told = [&] {
        settle();
        QStringList texts;
        for (const auto *label : editor->view()->findChildren<KTUILabel *>())
            if (label->isVisible())
                texts << label->text();
        return texts.join(u'|');
    };
    // Presses stop and returns the question's message, then answers with the last action, which
    // leaves the task running. It can thus be asked again in the next phase.
    const auto questionAfterStop = [&] {
        editor->navigationItem()->toolbarItems()[1]->perform();
        settle();
        const auto question = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
        const QString message = question ? question->message() : QString();
        if (question)
            question->choose(question->actions().last());
        settle();
        return message;
    };
    service->fetching->setCurrentProgress(0.125f);
    // 0.125 is 12.5 percent and is shown cut down to 12.
    EXPECT_EQ(told(), u"Downloading, 12 %"_s);
    EXPECT_EQ(questionAfterStop(), u"What came is kept for the next time."_s);
    service->isHere = true;
    service->fetching->setProgressFinishedWithError();
    EXPECT_EQ(told(), QString());
    EXPECT_EQ(questionAfterStop(), u"What was recognised so far is lost."_s);
    // Ends the task, so that nothing is still running when the fixture is taken down.
    recognizer.hear(u"one"_s, true);
    settle();
}

TEST_F(TranscriptionEditCoordinatorTest, GoesOnWithADownloadThatTheLastRunHadBegun) {
    service->isHere = false;
    transcribe(open());
    coordinator->stopCoordinator();
    ASSERT_TRUE(wait([] { return MissingWords::all().size() == 1; }));
    // Copied while the download runs, because cancelling it below removes the note. The copy is
    // written back later to play the part of one left by an earlier run.
    MissingWords::Note note = MissingWords::all().first();
    EXPECT_TRUE(note.isDownloading);
    service->fetching->setProgressFinishedWithError(Error::cocoa(CocoaError::UserCancelled));
    ASSERT_TRUE(wait([] { return MissingWords::all().isEmpty(); }));

    // One that was there, and was removed, isn't downloaded unasked.
    for (const bool isDownloading : {false, true}) {
        // Cleared so that the check at the end of the round sees only a fetch begun in this round.
        service->fetching = nullptr;
        note.isDownloading = isDownloading;
        MissingWords::write(note);
        TranscriptionTaskCoordinator::beginUnfinishedTasks(list);
        finishWork();
        DispatchQueue::global()->drain();
        settle();
        EXPECT_EQ(bool(service->fetching), isDownloading);
    }
    service->isHere = true;
    service->fetching->setProgressFinishedWithError();
    settle();
    recognizer.hear(u"one"_s, true);
    EXPECT_TRUE(wait([&] { return textOf(memo->transcription()) == u"one"_s; }));
}

TEST_F(TranscriptionEditCoordinatorTest, GoesOnBehindWhatTheLastRunHasRecognisedUnlessTheMemoWasCut) {
    transcribe(open());
    coordinator->stopCoordinator();
    // An unfinished result that also says how far it has listened: everything up to second 1 is
    // settled.
    recognizer.handler({SVTranscription({{0, 1, u"one"_s}}), false, 1}, {});
    MissingWords::Note note;
    ASSERT_TRUE(wait([&] {
        note = MissingWords::all().value(0);
        // Waits until the note on disk has caught up with the result, since the copy is what both
        // rounds start from.
        return note.heard.until == 1;
    }));
    recognizer.handler({}, Error::cocoa(CocoaError::UserCancelled));
    ASSERT_TRUE(wait([] { return MissingWords::all().isEmpty(); }));
    for (const bool isCut : {false, true}) {
        // The noted stretch no longer matches the memo, as if the sound had been edited between
        // the runs.
        if (isCut)
            note.stretches.first().length += 2;
        // Cleared, so that the wait below can't be satisfied by the request of the earlier task.
        recognizer.request = nullptr;
        MissingWords::write(note);
        TranscriptionTaskCoordinator::beginUnfinishedTasks(list);
        ASSERT_TRUE(wait([&] { return bool(recognizer.request); }));
        // Without a cut the recognizer gets what lies behind second 1: 48000 − 16000 = 32000
        // samples. After a cut the noted position means nothing any more, so all 48000 are read
        // again.
        EXPECT_EQ(recognizer.request->open(nullptr)->length(), isCut ? 48000 : 32000);
        recognizer.hear(u"two"_s, true);
        // The words of the last run are put before the new ones only if they still fit the sound.
        const QString all = isCut ? u"two"_s : u"one two"_s;
        EXPECT_TRUE(wait([&] { return textOf(memo->transcription()) == all; }));
        EXPECT_TRUE(wait([] { return MissingWords::all().isEmpty(); }));
    }
}

TEST_F(TranscriptionEditCoordinatorTest, StopsADownloadOnlyWhenNobodyElseWaitsForIt) {
    service->isHere = false;
    const auto first = memo;
    // Starts a task without an editor staying open. The fixture's memo is swapped because open()
    // takes its recording from there.
    const auto begin = [&](const Recording::Pointer &which) {
        memo = which;
        transcribe(open());
        coordinator->stopCoordinator();
    };
    const auto stop = [](const Recording::Pointer &which) {
        which->transcriptionProgress()->cancel();
        settle();
        EXPECT_FALSE(which->transcriptionProgress());
    };
    const auto second = list->addRecording();
    begin(first);
    begin(second);
    stop(first);
    // The second memo still waits for the same download, so cancelling the first must only
    // withdraw the first.
    EXPECT_FALSE(service->fetching->isCanceled());
    // Ends the fetch when it is cancelled, as a real download would. Without this it would stay
    // unstopped and prepare() below would return it again.
    service->fetching->setProgressProcessorBlock([&](const auto &fetching) {
        fetching->setProgressFinishedWithError(Error::cocoa(CocoaError::UserCancelled));
    });
    stop(second);
    EXPECT_TRUE(service->fetching->isCanceled());

    // One that the settings had begun.
    service->prepare();
    begin(first);
    stop(first);
    EXPECT_FALSE(service->fetching->isCanceled());
    // Joins the same fetch once more, to show that it still leads to a transcription after the
    // earlier stop.
    begin(first);
    service->isHere = true;
    service->fetching->setProgressFinishedWithError();
    settle();
    recognizer.hear(u"one"_s, true);
    EXPECT_TRUE(wait([&] { return textOf(first->transcription()) == u"one"_s; }));
}

TEST_F(TranscriptionEditCoordinatorTest, SettingsShowWhatIsBeingFetchedAndStopIt) {
    service->isHere = false;
    const QVariantMap setting = {{"Key", "TranscriptionDefaultServiceIdentifier"}, {"Title", "Service"}};
    // Makes a fresh screen each time and puts it in the window in place of the last one, so it
    // knows nothing of what was chosen before. It hides the fixture's open() in this test.
    const auto open = [&] {
        const auto screen = make<TranscriptionServiceSelectorViewController>();
        screen->setDefaults(std::make_shared<QVariantMap>());
        screen->editSetting(setting, nullptr);
        window->setRootViewController(make<NavigationController>(screen));
        settle();
        return screen;
    };
    const auto choose = [&](const std::shared_ptr<TranscriptionServiceSelectorViewController> &screen,
                            qsizetype answer) {
        screen->didSelectRow(screen->tableView(), {1, 0});
        settle();
        const auto alert = std::dynamic_pointer_cast<AlertController>(screen->presentedViewController());
        ASSERT_TRUE(alert);
        alert->choose(alert->actions()[answer]);
        settle();
    };
    // The first action begins the download. When the same row is chosen again on a new screen, the
    // first action of its alert stops it.
    choose(open(), 0);
    ASSERT_TRUE(service->fetching);
    // Marked as cancelable before the second screen offers to stop it.
    service->fetching->setCancelable(true);
    // Also when the screen was left and comes back.
    choose(open(), 0);
    EXPECT_TRUE(service->fetching->isCanceled());
}

} // namespace
