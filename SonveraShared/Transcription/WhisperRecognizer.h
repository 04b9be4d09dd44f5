#pragma once

#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

/// Whisper's services: a language each, with a model. Their identifiers read "whisper_LANGUAGE_MODEL".
///
/// Whisper works in processes of their own, one for each task, and on one stretch of sound at a time. There
/// are no services until its program is built.
class WhisperCatalogue : public SVSpeechRecognizerCatalogue {
public:
    WhisperCatalogue();

    void fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler) override;
    SVSpeechRecognizerService::Pointer serviceWithIdentifier(const QString &identifier) override;
    void fetchServicesForLanguage(const QString &language, const ServicesHandler &handler) override;
    QStringList languages() const override;
    qsizetype numberOfPreferredLanguages() const override;
    QString defaultServiceIdentifier() const override;
};

/// Where the program with whisper is, once it was built.
QString whisperProgram();
/// A recogniser for the model in a file.
std::shared_ptr<SVSpeechRecognizer> whisperRecognizer(const QString &modelPath, const QString &language);
