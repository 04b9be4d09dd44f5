// Labels: whisper
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Transcription/WhisperRecognizer.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/Sounds.h"
#include "Tests/Support/Speech.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

/// Memos with words as whisper gives them: a few at a time, without a gap, never where an edit cuts.
class HeardWordsTest : public testing::Test {
protected:
    static constexpr double Length = 240;

    static void SetUpTestSuite() {
        const QTemporaryDir folder;
        writeSpeechModel(folder.filePath("model.bin"));
        Semaphore hasEnded;
        const auto request =
            make<SVSpeechSourceRecognitionRequest>([](Error *) { return std::make_unique<Noise>(Length); });
        const auto task =
            whisperRecognizer(folder.filePath("model.bin"), "en")
                ->recognitionTaskWithRequest(request, [&](const auto &result, const Error &error) {
                    EXPECT_FALSE(error);
                    heard = result.bestTranscription;
                    if (result.isFinal || error)
                        hasEnded.signal();
                });
        hasEnded.wait();
        // Larger models hear several words at a time.
        const auto segments = heard.segments();
        QList<SVTranscriptionSegment> phrases;
        for (qsizetype index = 0; index + 2 < segments.size(); index += 3) {
            const auto &first = segments[index], &last = segments[index + 2];
            phrases.append({first.timestamp, last.timestamp + last.duration - first.timestamp,
                first.substring + ' ' + segments[index + 1].substring + ' ' + last.substring});
        }
        heard = SVTranscription(phrases);
        ASSERT_GT(heard.segments().size(), 3);
    }
    static Recording::Pointer memo() {
        const auto memo = make<Recording>();
        memo->setDuration(Length);
        memo->setTranscription(heard);
        memo->setTranscriptionType(1);
        return memo;
    }
    static QStringList wordsOf(const SVTranscription &transcription) {
        return transcription.formattedString().split(' ', Qt::SkipEmptyParts);
    }
    static SVTranscription wordsOf(const QList<MemoRange> &ranges) {
        return transcriptionForRecordingDescriptions(ranges, 0, nullptr);
    }

    static inline SVTranscription heard;
};

TEST_F(HeardWordsTest, FollowTheirSoundThroughCutsAndMerges) {
    const auto memo = this->memo(), other = this->memo();
    const QStringList all = wordsOf(heard);
    // In the middle of what is being said.
    const auto segments = heard.segments();
    const auto inside = [&](qsizetype index) {
        return segments[index].timestamp + segments[index].duration / 2;
    };
    const double from = inside(segments.size() / 3), to = inside(2 * segments.size() / 3);
    const SVTranscription before = wordsOf(memo->recordingDescriptionsChangingPosition(0, from, false)),
                          part = wordsOf(memo->recordingDescriptionsChangingPosition(from, to - from, false)),
                          after =
                              wordsOf(memo->recordingDescriptionsChangingPosition(to, Length - to, false)),
                          rest = wordsOf(memo->recordingDescriptionsRemovingPosition(from, to - from, false));
    EXPECT_EQ(wordsOf(before) + wordsOf(part) + wordsOf(after), all);
    EXPECT_NE(before.segments().size() + part.segments().size() + after.segments().size(), segments.size())
        << "no phrase was cut";
    // Those beside the cut may belong to what was said there.
    QStringList kept = wordsOf(before);
    kept.removeLast();
    EXPECT_EQ(wordsOf(rest), kept + wordsOf(after).sliced(1));
    EXPECT_LE(part.duration(), to - from + 0.001);
    const SVTranscription merged = wordsOf(memo->recordingDescriptionsChangingPosition(0, 0, false) +
                                           other->recordingDescriptionsChangingPosition(0, 0, false));
    EXPECT_EQ(wordsOf(merged), all + all);
    // Whatever was whole keeps its distance to the cut.
    const auto startOf = [](const SVTranscription &transcription, const QString &text) {
        for (const auto &segment : transcription.segments())
            if (segment.substring == text)
                return segment.timestamp;
        return -1.0;
    };
    const auto &last = segments.last();
    EXPECT_NEAR(startOf(after, last.substring), last.timestamp - to, 0.001);
    EXPECT_NEAR(startOf(rest, last.substring), last.timestamp - (to - from), 0.001);
    EXPECT_NEAR(startOf(merged.subtranscriptionFromTimestamp(Length), last.substring), last.timestamp, 0.001);
}

TEST_F(HeardWordsTest, AreReadByOtherPrograms) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("memo.m4a"), text = folder.filePath("memo.vtt");
    saveSound(path, tone({16000, 1}, Length, 440));
    const auto file = RecordingFile::recordingFileWithURL(Url::fromFilePath(path, false));
    ASSERT_TRUE(file->saveTranscription(heard.mp4Subtitle()));
    QFile sent(text);
    ASSERT_TRUE(sent.open(QFile::WriteOnly));
    sent.write(heard.VTTString().toUtf8());
    sent.close();
    for (const QString &name : {path, text}) {
        SCOPED_TRACE(qPrintable(name));
        const QByteArray read = ffmpeg({"-i", name, "-map", "0:s:0", "-f", "webvtt", "-"});
        auto segments = SVTranscription::transcriptionForVTTString(QString::fromUtf8(read)).segments();
        // Where nothing is said, a track has pieces without text.
        segments.removeIf([](const auto &segment) { return segment.substring.isEmpty(); });
        ASSERT_EQ(segments.size(), heard.segments().size());
        for (qsizetype index = 0; index < segments.size(); ++index) {
            const auto expected = heard.segments()[index];
            EXPECT_EQ(segments[index].substring, expected.substring);
            EXPECT_NEAR(segments[index].timestamp, expected.timestamp, 0.002);
            EXPECT_NEAR(segments[index].duration, expected.duration, 0.002);
        }
    }
}
