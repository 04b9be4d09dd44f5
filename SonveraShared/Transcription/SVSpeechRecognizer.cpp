#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

#include "Platform/Kernel/MainLoop.h"

namespace {
class EmptyCatalogue : public SVSpeechRecognizerCatalogue {
    void fetchServiceWithIdentifier(const QString &, const ServiceHandler &handler) override {
        MainLoop::shared().post([handler] { handler(nullptr); });
    }
};

std::shared_ptr<SVSpeechRecognizerCatalogue> &sharedCatalogue() {
    static std::shared_ptr<SVSpeechRecognizerCatalogue> catalogue = std::make_shared<EmptyCatalogue>();
    return catalogue;
}
} // namespace

void SVSpeechRecognizer::fetchServiceWithIdentifier(
    const QString &identifier, const ServiceHandler &handler) {
    catalogue().fetchServiceWithIdentifier(identifier, handler);
}

SVSpeechRecognizerCatalogue &SVSpeechRecognizer::catalogue() {
    return *sharedCatalogue();
}

void SVSpeechRecognizer::setCatalogue(const std::shared_ptr<SVSpeechRecognizerCatalogue> &catalogue) {
    sharedCatalogue() = catalogue ? catalogue : std::make_shared<EmptyCatalogue>();
}
