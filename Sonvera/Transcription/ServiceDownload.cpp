#include "Sonvera/Transcription/ServiceDownload.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"

#include <QLocale>

using Service = SVSpeechRecognizerService;

namespace {
WorkNotes notes() {
    return WorkNotes(u"Service Downloads"_s);
}

void forget(const QString &identifier) {
    WorkNotes::queue()->async([identifier] { notes().remove(identifier); });
}

enum class Failure { IsTold, WaitsForNextStart };

KTNSProgress::Pointer download(Service &service, Failure withoutNetwork) {
    const auto progress = service.prepare();
    const QString identifier = service.identifier();
    WorkNotes::queue()->async([identifier] { notes().write(identifier, {}, WorkNotes::Outlives::Program); });
    progress->addProgressListeningBlock([identifier, withoutNetwork](const KTNSProgress::Pointer &ended) {
        const Error error = ended->error();
        const bool isEnding = AppLifecycle::shared()->state() >= AppLifecycle::State::Background;
        if (error && !error.isCancelled() &&
            (isEnding || (withoutNetwork == Failure::WaitsForNextStart && error.domain() == UrlErrorDomain)))
            return;
        forget(identifier);
        if (error && !error.isCancelled())
            UserAlert::ofFailure(localizedText(u"Transcription-NotFetched"_s), error).present();
    });
    return progress;
}
} // namespace

QString ServiceDownload::sizeText(const Service &service) {
    const qint64 bytes = service.preparationSize();
    return QLocale().formattedDataSize(bytes, bytes >= 1'000'000'000 ? 1 : 0, QLocale::DataSizeSIFormat);
}

KTNSProgress::Pointer ServiceDownload::begin(Service &service) {
    return download(service, Failure::IsTold);
}

void ServiceDownload::offer(const Service::Pointer &service, const std::shared_ptr<ViewController> &presenter,
    const std::function<void()> &didAnswer) {
    const auto question = KTUIAlertControllerManager::alertControllerWithTitle(
        format(localizedText(u"Transcription-FetchTitle"_s), service->title()),
        format(localizedText(u"Transcription-FetchMessage"_s), sizeText(*service)),
        AlertController::Style::Alert);
    question->addActionWithTitle(
        localizedText(u"Transcription-Fetch"_s), AlertAction::Style::Default, [=](const auto &) {
            begin(*service);
            didAnswer();
        });
    question->addCancelActionWithTitle(localizedText(u"Transcription-NotNow"_s));
    question->presentFromViewController(presenter);
}

void ServiceDownload::resume() {
    WorkNotes::queue()->async([] {
        for (const QString &identifier : notes().keys())
            MainLoop::shared().post([identifier] {
                SVSpeechRecognizer::fetchServiceWithIdentifier(
                    identifier, [](const Service::Pointer &service) {
                        // Where speech recognition is still being built, the next start tries again.
                        if (service)
                            download(*service, Failure::WaitsForNextStart);
                    });
            });
    });
}
