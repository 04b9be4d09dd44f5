#include "Sonvera/Information/TranscriptionOffer.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Controllers/KTUIMessageViewController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Coordinator/LiveTranscription.h"
#include "Sonvera/Transcription/ServiceDownload.h"
#include "SonveraShared/Settings/UserDefaults.h"

using Service = SVSpeechRecognizerService;

namespace {
class Offer : public KTUIMessageViewController {
public:
    void init(const Service::Pointer &service) {
        KTUIMessageViewController::init();
        m_service = service;
        setMessageDescriptions({{{KTUIMessageViewControllerDictionaryKeyType, Question},
            {KTUIMessageViewControllerDictionaryKeyTitle, u"Messages-Transcription"_s},
            {KTUIMessageViewControllerDictionaryKeyAcceptButtonTitle, u"Messages-UseTranscription"_s},
            {KTUIMessageViewControllerDictionaryKeyDeclineButtonTitle, u"Messages-NotNow"_s}}});
    }

protected:
    QString messageForMessageIdentifier(qint64) const override {
        const QString text = localizedText(u"Messages-TranscriptionText"_s);
        return m_service->isPrepared() ? text
                                       : text + u' ' +
                                             format(localizedText(u"Messages-TranscriptionDownload"_s),
                                                 m_service->title(), ServiceDownload::sizeText(*m_service));
    }
    void didReceiveEventType(Event event) override {
        if (event == Event::Accepted)
            useService();
        else
            UserDefaults::setTranscriptionOfferOpen(false);
        KTUIMessageViewController::didReceiveEventType(event);
    }

private:
    void useService() {
        UserDefaults::setTranscriptionDefaultServiceIdentifier(m_service->identifier());
        // What a crash or a lost connection cuts off is offered again.
        ServiceDownload::begin(*m_service)
            ->addProgressListeningBlock([](const KTNSProgress::Pointer &preparing) {
                if (preparing->isComplete() || preparing->isCanceled())
                    UserDefaults::setTranscriptionOfferOpen(false);
            });
    }

    Service::Pointer m_service;
};
} // namespace

void offerTranscription(
    const std::shared_ptr<ViewController> &presenter, const std::function<void()> &completion) {
    SVSpeechRecognizer::fetchServiceWithIdentifier(
        LiveTranscription::chosenServiceIdentifier(), [=](const Service::Pointer &chosen) {
            SVSpeechRecognizerCatalogue &catalogue = SVSpeechRecognizer::catalogue();
            const auto service = catalogue.serviceWithIdentifier(catalogue.defaultServiceIdentifier());
            const bool isSettled = chosen && chosen->isPrepared();
            if (!service || isSettled) {
                if (isSettled)
                    UserDefaults::setTranscriptionOfferOpen(false);
                completion();
                return;
            }
            const auto offer = make<Offer>(service);
            offer->presentation()->addEndHandler([completion](Presentation::End how) {
                if (how != Presentation::End::WindowClosed)
                    completion();
            });
            presenter->present(offer);
        });
}
