/*
 * Opens the model selection with a suggested service and hands the caller the service the user
 * settles on, or null when the base coordinator reports no values.
 */
#include "Sonvera/Transcription/TranscriptionServiceSelectorCoordinator.h"

void TranscriptionServiceSelectorCoordinator::init(
    const Controller &presenter, const QString &serviceIdentifier, ServiceCompletion completion) {
    // Kept before the base class is set up, because setupController() later passes it to the
    // screen.
    m_serviceIdentifier = serviceIdentifier;
    KTUIValueSelectorCoordinator::init(
        presenter, {}, {}, [completion = std::move(completion)](const std::optional<QVariantList> &values) {
            completion(values ? objectOf<SVSpeechRecognizerService>(values->value(0)) : nullptr);
        });
    // A tap merely selects; the screen's start button confirms.
    setConfirmsSingleSelection(true);
}

QString TranscriptionServiceSelectorCoordinator::controllerIdentifier() const {
    return u"TranscriptionServiceSelectorViewController"_s;
}

void TranscriptionServiceSelectorCoordinator::setupController(const Controller &controller) {
    KTUIValueSelectorCoordinator::setupController(controller);
    if (const auto screen = std::dynamic_pointer_cast<TranscriptionServiceSelectorViewController>(controller))
        screen->setServiceIdentifier(m_serviceIdentifier);
}
