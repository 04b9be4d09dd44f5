#include "Sonvera/Transcription/ServiceDownload.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/Settings/SettingsHelper.h"
#include "SonveraShared/Settings/UserDefaults.h"
#include "Tests/Support/InterfaceTest.h"

namespace {
class Service : public SVSpeechRecognizerService {
public:
    QString identifier() const override { return u"test_en"_s; }
    QString title() const override { return u"Small"_s; }
    std::shared_ptr<SVSpeechRecognizer> recognizer() override { return nullptr; }
    bool isPrepared() override { return false; }
    KTNSProgress::Pointer prepare() override {
        ++downloads;
        return fetching = KTNSProgress::progress();
    }
    KTNSProgress::Pointer preparation() override {
        return fetching && !fetching->isStopped() ? fetching : nullptr;
    }

    int downloads = 0;
    KTNSProgress::Pointer fetching;
};

class Catalogue : public SVSpeechRecognizerCatalogue {
public:
    void fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler) override {
        handler(identifier == service->identifier() ? service : nullptr);
    }
    QString defaultServiceIdentifier() const override { return service->identifier(); }

    const std::shared_ptr<Service> service = make<Service>();
};

class ServiceDownloadTest : public InterfaceTest {
protected:
    ServiceDownloadTest() {
        SVSpeechRecognizer::setCatalogue(catalogue);
        UserAlert::presenter() = [this](const UserAlert &) { ++alerts; };
    }
    ~ServiceDownloadTest() override {
        SVSpeechRecognizer::setCatalogue(nullptr);
        UserAlert::presenter() = {};
    }
    void finish(const Error &error) {
        service.fetching->setProgressFinishedWithError(error);
        settle();
    }
    /// How many downloads the next start begins.
    int resumed() {
        const int before = service.downloads;
        WorkNotes::queue()->drain();
        ServiceDownload::resume();
        WorkNotes::queue()->drain();
        settle();
        return service.downloads - before;
    }

    const std::shared_ptr<Catalogue> catalogue = std::make_shared<Catalogue>();
    Service &service = *catalogue->service;
    int alerts = 0;
};
} // namespace

TEST_F(ServiceDownloadTest, GoesOnAtTheNextStartUntilItHasEnded) {
    EXPECT_EQ(resumed(), 0);
    ServiceDownload::begin(service);
    EXPECT_EQ(resumed(), 1);
    // Networks may come later than the user.
    finish(Error::url(UrlError::NotConnectedToInternet));
    EXPECT_EQ(alerts, 0);
    EXPECT_EQ(resumed(), 1);
    finish({});
    EXPECT_EQ(resumed(), 0);
    for (const bool isCancelled : {true, false}) {
        ServiceDownload::begin(service);
        finish(isCancelled ? Error::cocoa(CocoaError::UserCancelled)
                           : Error::url(UrlError::NotConnectedToInternet));
        EXPECT_EQ(alerts, !isCancelled);
        EXPECT_EQ(resumed(), 0);
    }
}

TEST_F(ServiceDownloadTest, TheSwitchForTranscriptsAsksForTheirModel) {
    const auto root = make<ViewController>();
    window->setRootViewController(root);
    const auto helper = make<SettingsHelper>();
    KTUIDetailTableViewCell cell;
    const auto values = std::make_shared<QVariantMap>();
    for (const bool isOn : {false, true}) {
        values->insert(UserDefaults::isAutomaticallyTranscribeMemos.key(), isOn);
        helper->callMethod(u"offerTranscriptionModel"_s, {&cell, values});
        settle();
        ASSERT_EQ(bool(root->presentedViewController()), isOn);
    }
    const auto question = std::dynamic_pointer_cast<AlertController>(root->presentedViewController());
    ASSERT_TRUE(question);
    EXPECT_EQ(question->title(), u"Download “Small”?"_s);
    question->choose(question->actions().first());
    settle();
    EXPECT_TRUE(service.preparation());
}
