#pragma once

#include "Sonvera/Transcription/TranscriptionServiceSelectorViewController.h"

/// Lets the user choose how to transcribe, and start.
class TranscriptionServiceSelectorCoordinator : public KTUIValueSelectorCoordinator {
public:
    /// Called once: with the service, or with null when the user left.
    using ServiceCompletion = std::function<void(const SVSpeechRecognizerService::Pointer &service)>;

    /// The service of that identifier is suggested.
    void init(const Controller &presenter, const QString &serviceIdentifier, ServiceCompletion completion);

protected:
    QString controllerIdentifier() const override;
    void setupController(const Controller &controller) override;

private:
    QString m_serviceIdentifier;
};
