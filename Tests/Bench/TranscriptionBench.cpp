/*
 * Runs a speech model over one sound file and prints how far it is, the time taken and the memory
 * in use. The main thread starts the task and then sleeps on a semaphore, while the result handler
 * prints and finally signals. The handler stores the error before it signals, so the exit code can
 * be made from it after the wait.
 */
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Transcription/WhisperRecognizer.h"
#include "Tests/Bench/Memory.h"

#include <chrono>
#include <cstdio>

// Transcribes a file: TranscriptionBench MODEL FILE. Tells how far it is as time goes, and what memory it
// takes.
int main(int count, char **arguments) {
    if (count != 3) {
        std::fputs("TranscriptionBench MODEL FILE\n", stderr);
        return 1;
    }
    const QString file = QString::fromLocal8Bit(arguments[2]);
    Semaphore hasEnded;
    Error problem;
    const auto begin = std::chrono::steady_clock::now();
    const auto task =
        whisperRecognizer(QString::fromLocal8Bit(arguments[1]), u"en"_s)
            ->recognitionTaskWithRequest(make<SVSpeechSourceRecognitionRequest>([&](Error *error) {
                return AudioFileReader::open(file, error);
            }),
                [&, tenth = 0](const SVSpeechRecognitionResult &result, const Error &error) mutable {
                    const double end = result.bestTranscription.duration();
                    const double seconds =
                        std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
                    // Prints when another 360 s of sound are passed: an end at 725 s gives 2,
                    // which is news if the last line stood at 1. The final result and an error are
                    // printed regardless.
                    if (int(end / 360) > tenth || result.isFinal || error) {
                        tenth = int(end / 360);
                        std::printf("%6.1f s: %4.0f s of sound, %lld segments, %lld MB\n", seconds, end,
                            qlonglong(result.bestTranscription.segments().size()),
                            qlonglong(memoryInKilobytes() / 1024));
                        std::fflush(stdout);
                    }
                    if (result.isFinal || error) {
                        problem = error;
                        hasEnded.signal();
                    }
                });
    hasEnded.wait();
    return bool(problem);
}
