#pragma once

#include "Platform/Interface/ViewController.h"
#include "SonveraShared/Transcription/SVSpeechRecognizer.h"

/// Gets what services of speech recognition lack. Main thread.
namespace ServiceDownload {

/// How much it is.
QString sizeText(const SVSpeechRecognizerService &service);
/// Goes on whatever becomes of the screen, and after the next start when the program ends meanwhile. Tells
/// the user of a failure.
KTNSProgress::Pointer begin(SVSpeechRecognizerService &service);
/// Asks first. Without a presenter, above what is shown.
void offer(const SVSpeechRecognizerService::Pointer &service,
    const std::shared_ptr<ViewController> &presenter, const std::function<void()> &didAnswer);
/// What the last run of the program hadn't finished.
void resume();

} // namespace ServiceDownload
