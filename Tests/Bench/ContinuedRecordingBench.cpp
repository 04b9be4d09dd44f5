#include "Platform/AudioDevices/SimulatedAudioDevices.h"
#include "Platform/Files/FileWrites.h"
#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "Tests/Bench/Hour.h"

#include <QTemporaryDir>

#include <thread>

namespace {
/// A worn-out card.
class SlowWrites final : public FileWrites {
public:
    ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
        waitFor(0.002 + double(size) / 2e7);
        return FileWrites::writeAt(file, data, size, offset);
    }
    ssize_t copy(int from, int to, size_t size) override {
        waitFor(0.002 + double(size) / 2e7);
        return FileWrites::copy(from, to, size);
    }
    int sync(int file) override {
        waitFor(0.5);
        return FileWrites::sync(file);
    }

private:
    static void waitFor(double seconds) {
        std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
    }
};

void makeLonger(const Url &hour, int times, const Url &url) {
    const QList<SoundPart> parts(times, {hour});
    Error error;
    const auto asset = AudioFileConverter::assetMergingFiles(parts, false, false, &error);
    require(asset.has_value(), error);
    Semaphore end;
    AudioFileConverter::convertAsset(*asset, url,
        {.type = url.pathExtension() == u"wav"_s ? AudioFileSettings::Type::Wav
                                                 : AudioFileSettings::Type::M4a},
        [&](bool isWritten, const Error &problem) {
            require(isWritten, problem);
            end.signal();
        });
    end.wait();
    // A memo has more than sound.
    AudioFileMetadata metadata;
    metadata.title = u"Memo"_s;
    require(RecordingFile::recordingFileWithURL(url)->writeMetadata(metadata, &error), error);
}
} // namespace

// How long recording holds up the main thread, in milliseconds: with a new file and its backup, and with a
// long one, while it's opened (here, or in the background and then taken over), while recording begins, and
// while the file is closed. Given are an hour and four, on this disk and on a slow one.
int main() {
    MainLoop::shared().useManualClock();
    QTemporaryDir folder;
    const auto place = [&](const QString &name) { return Url::fromFilePath(folder.filePath(name), false); };
    const auto devices = std::make_shared<SimulatedAudioDevices>();
    devices->plug(AudioDevices::Direction::Input,
        {.type = AudioPortType::BuiltInMic, .uid = u"mic"_s, .sampleRate = 44100});
    SlowWrites slow;
    for (const QString &extension : {u"m4a"_s, u"wav"_s}) {
        const Url hour = place(u"hour."_s + extension);
        makeHour(hour.path(),
            {.type = extension == u"wav"_s ? AudioFileSettings::Type::Wav : AudioFileSettings::Type::M4a});
        for (const int hours : {1, 4}) {
            const Url url = place(u"memo."_s + extension);
            makeLonger(hour, hours, url);
            for (const bool isSlow : {false, true}) {
                FileWrites::replace(isSlow ? &slow : nullptr);
                const auto recorder = make<KTAVAudioRecorder>(make<AudioSession>(devices));
                std::printf("%d h %s%s:", hours, qPrintable(extension), isSlow ? ", slow disk" : "");
                const auto measure = [&](const char *name, const std::function<void()> &act) {
                    std::printf("  %s %.1f", name, 1000 * secondsFor(act));
                };
                const auto goOn = [&](double seconds) {
                    for (double time = 0; time < seconds; time += 0.5) {
                        MainLoop::shared().advance(0.5);
                        const double wanted = recorder->currentTime();
                        MainLoop::shared().runUntil([&] { return recorder->currentTime() > wanted; }, 1);
                    }
                };
                const auto settings = KTAVAudioRecorder::audioSettingsForPreset(2, url, 1);
                measure("new", [&] {
                    recorder->setURL(place(u"new."_s + extension), place(u"backup.wav"_s), settings);
                });
                measure("setURL", [&] { recorder->setURL(url); });
                bool isOpen = false;
                measure("openURL", [&] {
                    recorder->openURL(url, settings, {}, DispatchQueue::global(), [&](const Error &problem) {
                        require(!problem, problem);
                        isOpen = true;
                    });
                });
                double longest = 0;
                while (!isOpen)
                    longest = std::max(longest, secondsFor([] { MainLoop::shared().runPending(); }));
                std::printf(" then %.1f", 1000 * longest);
                measure("record", [&] { recorder->record(); });
                goOn(10);
                measure("pause", [&] { recorder->pause(); });
                measure("stop", [&] { recorder->stop(); });
                measure("record again", [&] { recorder->record(); });
                goOn(2);
                measure("stop", [&] { recorder->stop(); });
                std::printf("\n");
                std::fflush(stdout);
                FileWrites::replace(nullptr);
            }
        }
    }
}
