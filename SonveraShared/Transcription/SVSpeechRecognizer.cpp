#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

#include "Platform/Kernel/MainLoop.h"

namespace {
SVSpeechRecognizer::Catalogue &catalogue() {
    static SVSpeechRecognizer::Catalogue catalogue;
    return catalogue;
}
} // namespace

void SVSpeechRecognizer::fetchServiceWithIdentifier(
    const QString &identifier, const ServiceHandler &handler) {
    if (catalogue())
        catalogue()(identifier, handler);
    else
        MainLoop::shared().post([handler] { handler(nullptr); });
}

void SVSpeechRecognizer::setCatalogue(const Catalogue &value) {
    catalogue() = value;
}
