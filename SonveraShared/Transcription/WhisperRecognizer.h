#pragma once

#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

/// Whisper's services: a language each, with a model. Their identifiers read "whisper_LANGUAGE_MODEL".
///
/// Whisper works in processes of their own, one for each task, and on one stretch of sound at a time.
class WhisperCatalogue : public SVSpeechRecognizerCatalogue {
public:
    /// Null when whisper wasn't there when this program was built.
    static std::shared_ptr<WhisperCatalogue> create();

    void fetchServiceWithIdentifier(const QString &identifier, const ServiceHandler &handler) override;
    SVSpeechRecognizerService::Pointer serviceWithIdentifier(const QString &identifier) override;
    void fetchServicesForLanguage(const QString &language, const ServicesHandler &handler) override;
    QStringList languages() const override;
    qsizetype numberOfPreferredLanguages() const override;
    QString defaultServiceIdentifier() const override;
};

/// Where the program with whisper is, if it was built.
QString whisperProgram();
/// A recogniser for the model in a file.
std::shared_ptr<SVSpeechRecognizer> whisperRecognizer(const QString &modelPath, const QString &language);
