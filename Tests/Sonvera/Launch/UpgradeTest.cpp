/*
 * Tries out the offer to transcribe on this device, first on its own and then within a launch of
 * the app delegate. A catalogue with one fake service or none stands in for speech recognition, so
 * the outcome depends on the stored service identifier, the flag of the open offer and whether the
 * service is prepared. The table test calls offerTranscription() directly and reads the result
 * from the presented message, the number of completions and the settings. The launch test stores
 * the settings of an earlier run first, launches, and sees that recording waits until the message
 * has gone. The catalogue is global, so it has to be set before the offer looks for a service.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIMessageView.h"
#include "InHouseLibrary/Interface/Controllers/KTUIMessageViewController.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/Identity.h"
#include "Sonvera/Information/TranscriptionOffer.h"
#include "Sonvera/Launch/SonveraAppDelegate.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "SonveraShared/Transcription/SVSpeechRecognizer.h"
#include "Tests/Support/InterfaceTest.h"

#include <QLabel>

namespace {
// Counts as prepared from the moment prepare() is called, so isHere tells afterwards whether the
// offer has asked for the preparation.
class Service : public SVSpeechRecognizerService {
public:
    void init() {}
    QString identifier() const override { return u"whisper_en_small"_s; }
    std::shared_ptr<SVSpeechRecognizer> recognizer() override { return nullptr; }
    QString title() const override { return u"Small"_s; }
    bool isPrepared() override { return isHere; }
    qint64 preparationSize() const override { return 488'000'000; }
    // The progress has already finished when it is returned, and isHere is set before that, so
    // whoever waits for it finds isPrepared() true.
    KTNSProgress::Pointer prepare() override {
        isHere = true;
        return KTNSProgress::finishedProgressWithError({});
    }
    bool isHere = false;
};

/// Knows one service, or none.
class Catalogue : public SVSpeechRecognizerCatalogue {
public:
    explicit Catalogue(const std::shared_ptr<Service> &service)
        : m_service(service) {}
    // Calls the handler before it returns, so an answer never comes late.
    void fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler) override {
        handler(serviceWithIdentifier(identifier));
    }
    // Gives null for an identifier other than that of its service. That is how a former choice
    // such as "system_en" turns out not to work here.
    SVSpeechRecognizerService::Pointer serviceWithIdentifier(const QString &identifier) override {
        return m_service && m_service->identifier() == identifier ? m_service : nullptr;
    }
    QString defaultServiceIdentifier() const override {
        return m_service ? m_service->identifier() : QString();
    }

private:
    const std::shared_ptr<Service> m_service;
};

// No catalogue in these tests knows this one, since the only service is called "whisper_en_small".
const QString formerService = u"system_en"_s;

// Null if nothing is presented and also if something other than a message is, because the cast of
// a null pointer is null as well.
std::shared_ptr<KTUIMessageViewController> messageAbove(const std::shared_ptr<ViewController> &screen) {
    return std::dynamic_pointer_cast<KTUIMessageViewController>(screen->presentedViewController());
}
} // namespace

class TranscriptionOfferTest : public InterfaceTest {};

// Each case begins with the offer open and ends with the question answered or never asked; accepts
// matters only where asks is true.
TEST_F(TranscriptionOfferTest, AsksWhoseServiceCanNotWorkHere) {
    const struct {
        const char *name;
        bool hasService, isHere;
        QString chosen;
        bool asks, accepts;
    } cases[] = {
        {"accepted", true, false, formerService, true, true},
        {"declined", true, false, formerService, true, false},
        {"the model is here", true, true, formerService, true, true},
        {"works already", true, true, u"whisper_en_small"_s, false, false},
        {"no speech recognition", false, false, formerService, false, false},
    };
    for (const auto &[name, hasService, isHere, chosen, asks, accepts] : cases) {
        SCOPED_TRACE(name);
        const auto service = make<Service>();
        service->isHere = isHere;
        SVSpeechRecognizer::setCatalogue(std::make_shared<Catalogue>(hasService ? service : nullptr));
        UserDefaults::setTranscriptionDefaultServiceIdentifier(chosen);
        // Open in each case, so that its value afterwards shows what the offer has done with it.
        UserDefaults::setTranscriptionOfferOpen(true);
        const auto screen = make<ViewController>();
        window->setRootViewController(screen);
        int completions = 0;
        offerTranscription(screen, [&] { ++completions; });
        settle();
        const auto message = messageAbove(screen);
        ASSERT_EQ(bool(message), asks);
        // Without a question the completion has run by now, which makes 1; with one it must wait
        // for the answer, which makes 0.
        EXPECT_EQ(completions, !asks);
        // Stays open while the question is on the screen, and also where there is no service to
        // offer. Only "works already" closes it here, as false || !true is false.
        EXPECT_EQ(UserDefaults::isTranscriptionOfferOpen(), asks || !hasService);
        if (!asks)
            continue;
        EXPECT_EQ(message->currentMessageView()->titleLabel()->text(), u"Transcribe on this device?");
        auto *view = message->currentMessageView();
        QTest::mouseClick(accepts ? view->acceptButton() : view->declineButton(), Qt::LeftButton);
        settle();
        EXPECT_EQ(completions, 1);
        EXPECT_FALSE(messageAbove(screen));
        // Declining keeps the former identifier, although it names a service that does not work
        // here.
        EXPECT_EQ(UserDefaults::transcriptionDefaultServiceIdentifier(),
            accepts ? service->identifier() : formerService);
        // Only accepting prepares the service; after declining, isHere is what the case began
        // with.
        EXPECT_EQ(service->isHere, isHere || accepts);
        EXPECT_FALSE(UserDefaults::isTranscriptionOfferOpen());
    }
    // The catalogue is global and would otherwise reach the tests that follow.
    SVSpeechRecognizer::setCatalogue(nullptr);
}

TEST_F(TranscriptionOfferTest, ComesOnceAfterAnUpgradeAndBeforeTheFirstRecording) {
    MainLoop::shared().useSystemClock();
    const auto service = make<Service>();
    SVSpeechRecognizer::setCatalogue(std::make_shared<Catalogue>(service));
    AudioSession::setShared(make<AudioSession>(std::make_shared<SimulatedAudioDevices>()));
    // With a first run and a version of the last run on record, this launch is an upgrade and not
    // a first start.
    UserDefaults::setFirstRunDate(Date(0));
    UserDefaults::setVersionOfLastRun(u"5.1.3"_s);
    UserDefaults::setAutomaticallyTranscribeMemos(true);
    UserDefaults::setTranscriptionDefaultServiceIdentifier(formerService);
    // Makes the launch want to record at once, which is what the offer has to hold back.
    UserDefaults::setStartRecordingWhenAppStarts(true);

    const auto delegate = make<SonveraAppDelegate>();
    delegate->launch({}, {});
    // Looks for the window that the delegate has opened, which is any Window but that of the
    // fixture. It searches anew at each call, since neither window nor message is there at first.
    const auto shownMessage = [&]() -> std::shared_ptr<KTUIMessageViewController> {
        for (QWidget *widget : QApplication::topLevelWidgets())
            if (auto *other = dynamic_cast<Window *>(widget); other && other != window.get())
                return messageAbove(other->rootViewController());
        return nullptr;
    };
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return shownMessage() != nullptr; }, 60));
    // The new version is stored while the message is still up, so a later start could no longer
    // tell the upgrade by it. The open flag has to carry the offer over.
    EXPECT_EQ(UserDefaults::versionOfLastRun(), Identity::version);
    // Killed now, the next start asks again.
    EXPECT_TRUE(UserDefaults::isTranscriptionOfferOpen());
    const auto coordinator = RecordingAudioManager::sharedRecordingAudioManager();
    // Gives a recording that does not wait for the answer the chance to start; otherwise the next
    // check would prove little.
    MainLoop::shared().runPending();
    EXPECT_FALSE(coordinator->isRunning());
    // Swiping the message away is an answer too: recording may begin, and the former service stays
    // chosen.
    shownMessage()->presentation()->end(Presentation::End::SwipedAway, false);
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return coordinator->isRunning(); }, 60));
    EXPECT_EQ(UserDefaults::transcriptionDefaultServiceIdentifier(), formerService);
    AppLifecycle::shared()->setState(AppLifecycle::State::Terminating);
}
