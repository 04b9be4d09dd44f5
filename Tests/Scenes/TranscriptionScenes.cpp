/*
 * Registers named scenes that show the screens for transcribing a memo, each drawing on the stage
 * it is handed. Scenes about choosing a service use a made-up catalogue, which is set globally
 * before the screen that asks it is started. Scenes about the transcript open the window with a
 * sample memo first and put the editor over it. Their text is cut from one list of sentences, so a
 * partial transcript is simply a shorter run of the same interview.
 */
#include "Tests/Scenes/SampleMemos.h"
#include "Tests/Scenes/Scene.h"

#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Launch/RootViewControllerManager.h"
#include "Sonvera/Transcription/TranscriptionEditCoordinator.h"
#include "Sonvera/Transcription/TranscriptionEditViewController.h"
#include "Sonvera/Transcription/TranscriptionServiceSelectorCoordinator.h"
#include "SonveraShared/Model/Files/MemoWork.h"

namespace {

// Can be listed and chosen, but there is no recognizer behind it to transcribe with.
class Service : public SVSpeechRecognizerService {
public:
    Service(const QString &title, qint64 size)
        : m_title(title)
        , m_size(size) {}
    QString identifier() const override { return m_title; }
    std::shared_ptr<SVSpeechRecognizer> recognizer() override { return nullptr; }
    QString language() const override { return "en"; }
    QString title() const override { return m_title; }
    // Size 0 means that nothing is left to prepare: "Base" is ready, "Tiny" with 77'700'000 is
    // not.
    bool isPrepared() override { return m_size == 0; }
    qint64 preparationSize() const override { return m_size; }

private:
    const QString m_title;
    const qint64 m_size;
};

class Catalogue : public SVSpeechRecognizerCatalogue {
public:
    // Answers before it returns and whatever the identifier is, with index 2: "Small", which still
    // has to be prepared.
    void fetchServiceWithIdentifier(const QString &, const ServiceHandler &handler) override {
        handler(m_services[2]);
    }
    void fetchServicesForLanguage(const QString &, const ServicesHandler &handler) override {
        handler(m_services);
    }
    QStringList languages() const override { return {"en", "de", "fr", "it", "ja", "nl", "sv", "zh"}; }
    qsizetype numberOfPreferredLanguages() const override { return 2; }

private:
    // The order counts, as fetchServiceWithIdentifier() picks by index.
    const QList<SVSpeechRecognizerService::Pointer> m_services = {make<Service>("Tiny", 77'700'000),
        make<Service>("Base", 0), make<Service>("Small", 488'000'000), make<Service>("Medium", 1'534'000'000),
        make<Service>("Large", 3'095'000'000)};
};

// Answers the controller below the question; a caller reaches the question through what that
// controller presents.
std::shared_ptr<ViewController> showQuestion(Stage &stage) {
    SVSpeechRecognizer::setCatalogue(std::make_shared<Catalogue>());
    registerValueSelectors();
    registerTranscriptionScreens();
    auto root = make<ViewController>();
    stage.show(make<NavigationController>(root));
    make<TranscriptionServiceSelectorCoordinator>(root, QString(), [](const auto &) {})->startCoordinator();
    stage.wait();
    return root;
}

const Scene transcribe("transcribe", [](Stage &stage) { showQuestion(stage); });

const Scene language("transcribe-language", [](Stage &stage) {
    // Needs the question to be a navigation controller with the selector on top. The row is then
    // chosen by a direct call, without a touch.
    const auto shown =
        std::dynamic_pointer_cast<NavigationController>(showQuestion(stage)->presentedViewController());
    const auto screen =
        std::dynamic_pointer_cast<TranscriptionServiceSelectorViewController>(shown->topViewController());
    screen->didSelectRow(screen->tableView(), {0, 0});
});

const Scene setting("transcribe-setting", [](Stage &stage) {
    SVSpeechRecognizer::setCatalogue(std::make_shared<Catalogue>());
    // No coordinator here: the screen gets an empty map of defaults and its setting by hand before
    // it is pushed.
    auto screen = make<TranscriptionServiceSelectorViewController>();
    screen->setDefaults(std::make_shared<QVariantMap>());
    screen->editSetting({{"Key", "Service"}, {"Title", "Settings-TranscriptionService"}}, nullptr);
    const auto navigation = make<NavigationController>(make<ViewController>());
    stage.show(navigation);
    navigation->push(screen);
    stage.wait();
});

const Scene missing("transcribe-missing", [](Stage &stage) {
    // Called for its registrations. It also sets a catalogue, so that can be taken away only
    // afterwards, before a new root asks again.
    showQuestion(stage)->dismiss();
    SVSpeechRecognizer::setCatalogue(nullptr);
    auto root = make<ViewController>();
    stage.show(make<NavigationController>(root));
    make<TranscriptionServiceSelectorCoordinator>(root, QString(), [](const auto &) {})->startCoordinator();
});

// A line break at the front starts a new paragraph, here where the speaker changes. Some sentences
// go on in the next entry.
const char *const sentences[] = {"Thanks for taking the time, Marta.",
    "Could you start by telling me how you came to work on rivers?", "\nBy accident, really.",
    "I had a summer job measuring gravel.",
    "You stand in cold water all day with a ruler, and after two weeks you",
    "either hate it or you begin to see patterns.", "\nAnd you saw patterns.",
    "\nI saw that the big stones weren’t where the books said they’d be.", "My supervisor told me to",
    "measure again.", "So I measured again, for three years.", "\nWhat changed your mind about the model?",
    "\nThe flood in 2019.", "We had painted four hundred stones the week before.",
    "When the water went down, we found sixty of them, and not one had moved the way",
    "we’d drawn it on the whiteboard.", "\nSo the data came first, and the theory had to follow?"};

SVTranscription interview(int count) {
    QList<SVTranscriptionSegment> segments;
    // Segment i starts at 5 * i and lasts 5, so a count of 9 covers 0 to 45 and stops in
    // mid-sentence. The count must not exceed the number of sentences.
    for (int i = 0; i < count; ++i)
        segments.append({i * 5., 5, QString::fromUtf8(sentences[i])});
    return SVTranscription(segments);
}

/// The program with the memo that the transcript belongs to.
std::shared_ptr<ViewController> showInterview(Stage &stage, const SampleMemos &memos) {
    auto &screens = memos.showWindow(stage);
    screens.presentRecordingAndStartPlaying(memos.interview(), false);
    // Callers present something on the returned controller at once, so the window gets time to
    // settle first.
    stage.wait();
    return screens.rootViewController();
}

const Scene transcript("transcript", [](Stage &stage) {
    registerTranscriptionEditor();
    const auto &memos = SampleMemos::fresh();
    memos.interview()->setTranscription(interview(int(std::size(sentences))));
    make<TranscriptionEditCoordinator>(showInterview(stage, memos), memos.interview())->startCoordinator();
    // Work that is queued for files by now ends before the scene does.
    MemoWork::fileOperationQueue()->drain();
});

const Scene working("transcript-working", [](Stage &stage) {
    const auto editor = make<TranscriptionEditViewController>(interview(9));
    const auto progress = KTNSProgress::progress();
    progress->setCancelable(true);
    // Nobody moves this progress on, so the picture stays the same however long it takes.
    progress->setCurrentProgress(0.38f);
    editor->setTranscriptionProgress(progress);
    KT_presentController(showInterview(stage, SampleMemos::fresh()), editor);
});

const Scene sending("transcript-sending", [](Stage &stage) {
    const auto editor = make<TranscriptionEditViewController>();
    KT_presentController(showInterview(stage, SampleMemos::fresh()), editor);
    stage.wait();
    // The editor is already on the screen, empty, when the transcript arrives; the button is
    // pressed after that.
    editor->setTranscription(interview(int(std::size(sentences))));
    // Relies on the order of the toolbar: its last item is the one pressed.
    editor->navigationItem()->toolbarItems().last()->perform();
});

} // namespace
