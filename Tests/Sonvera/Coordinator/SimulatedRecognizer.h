/*
 * Stands in for speech recognition: sound is merely measured, and its seconds become numbered
 * words when a test calls finish or hear. The catalogue answers with its one service whatever is
 * asked for, and the service gives out the same recognizer each time, so a test can reach the
 * requests through it. Requests are kept in the order in which their tasks are begun, and that
 * index is what finish and hear expect.
 */
#pragma once

#include "SonveraShared/Transcription/SVSpeechRecognizer.h"
#include "Tests/Support/Sounds.h"

#include <gtest/gtest.h>

#include <cmath>

/// Hears one word for each second, and tells when the test says so.
class SimulatedRecognizer : public SVSpeechRecognizer {
public:
    class Request : public SVSpeechAudioBufferRecognitionRequest {
    public:
        // Counts time by the format of the buffer at hand: 22050 frames at 44100 add half a
        // second. Sound after the end fails the test.
        void appendAudioPCMBuffer(const AudioBuffer &buffer) override {
            EXPECT_FALSE(hasEnded);
            seconds = seconds + double(buffer.frames()) / buffer.format().sampleRate;
        }
        void endAudio() override { hasEnded = true; }
        std::atomic<double> seconds = 0;
        std::atomic<bool> hasEnded = false;
        ResultHandler handler;
        QString word;
        /// Of a request for sound that is there already.
        AudioBuffer sound;
    };
    class Task : public SVSpeechRecognitionTask {
    public:
        KTNSProgress::Pointer progress() const override { return m_progress; }
        Date startDate() const override { return Date(0); }

    private:
        const KTNSProgress::Pointer m_progress = KTNSProgress::progress();
    };

    SVSpeechAudioBufferRecognitionRequest::Pointer audioBufferRequest() override { return make<Request>(); }
    // Takes either a request from audioBufferRequest or one with a source. A source is read to its
    // end at once and counts as ended, so finish can follow without endAudio.
    SVSpeechRecognitionTask::Pointer recognitionTaskWithRequest(
        const SVSpeechRecognitionRequest::Pointer &request, const ResultHandler &resultHandler) override {
        auto own = std::dynamic_pointer_cast<Request>(request);
        if (const auto former = std::dynamic_pointer_cast<SVSpeechSourceRecognitionRequest>(request)) {
            own = make<Request>();
            own->sound = readAll(*former->open(nullptr));
            own->seconds = double(own->sound.frames()) / own->sound.format().sampleRate;
            own->hasEnded = true;
        }
        own->handler = resultHandler;
        // Comes before the append, while the size is still this request's index: the first says
        // "a0", "a1", the second "b0", "b1".
        own->word = QChar(char16_t(u'a' + requests.size()));
        requests.append(own);
        return make<Task>();
    }
    void finish(int index) {
        EXPECT_TRUE(requests[index]->hasEnded);
        requests[index]->handler({wordsUntil(requests[index]->seconds, index), true}, {});
    }
    // Gives a preliminary result, so unlike finish it may come while sound is still being added.
    void hear(double until, int index) {
        requests[index]->handler({wordsUntil(until, index), false, until}, {});
    }
    QList<std::shared_ptr<Request>> requests;

private:
    // Rounds to whole seconds: 2.4 gives words at 0.2 and 1.2, and 2.6 gives a third at 2.2.
    SVTranscription wordsUntil(double end, int index) const {
        QList<SVTranscriptionSegment> words;
        for (int second = 0; second < std::lround(end); ++second)
            words.append({second + 0.2, 0.5, requests[index]->word + QString::number(second)});
        return SVTranscription(words);
    }
};

class SimulatedCatalogue : public SVSpeechRecognizerCatalogue {
public:
    explicit SimulatedCatalogue(const SVSpeechRecognizerService::Pointer &service)
        : m_service(service) {}
    // The handler is called before this returns, so no loop has to run for the answer.
    void fetchServiceWithIdentifier(const QString &, const ServiceHandler &handler) override {
        handler(m_service);
    }
    void fetchServicesForLanguage(const QString &, const ServicesHandler &handler) override {
        handler({m_service});
    }
    QStringList languages() const override { return {u"de"_s}; }

private:
    const SVSpeechRecognizerService::Pointer m_service;
};

class SimulatedService : public SVSpeechRecognizerService {
public:
    QString identifier() const override { return u"whisper_de_small"_s; }
    std::shared_ptr<SVSpeechRecognizer> recognizer() override { return own; }
    const std::shared_ptr<SimulatedRecognizer> own = make<SimulatedRecognizer>();
};
