#include "SonveraShared/Transcription/SVTranscription.h"

namespace {
const SVTranscription words(
    {{0, 1, "Good"}, {1, 1, "morning"}, {2, 2, ""}, {4, 1, "all\n"}, {5, 1, "of you"}});

/// "0+1 Good|1+1 morning": times and texts of the segments.
QString summary(const SVTranscription &transcription) {
    QStringList parts;
    for (const SVTranscriptionSegment &segment : transcription.segments())
        parts.append(u"%1+%2 %3"_s.arg(segment.timestamp).arg(segment.duration).arg(segment.substring));
    return parts.join(u'|');
}
} // namespace

TEST(SVTranscriptionTest, CutsAndJoins) {
    SVTranscription first({{0, 2, "a"}, {3, 2, "b"}}), second({{1, 1, "c"}});
    EXPECT_EQ(summary(first.subtranscriptionToTimestamp(4)), "0+2 a|3+1 b");
    EXPECT_EQ(summary(first.subtranscriptionToTimestamp(2.5)), "0+2 a|2.5+0 ");
    EXPECT_EQ(summary(first.subtranscriptionFromTimestamp(3)), "0+2 b");
    EXPECT_EQ(summary(first.transcriptionByAppendingTranscription(second)), "0+2 a|3+2 b|6+1 c");
    EXPECT_EQ(summary(first.transcriptionByInsertingTranscription(second, 2.5)), "0+2 a|3.5+1 c|5+2 b");
    // Where a word begins, it comes after what is inserted, once.
    EXPECT_EQ(summary(first.transcriptionByInsertingTranscription(second, 3)), "0+2 a|4+1 c|5+2 b");
    EXPECT_EQ(summary(first.transcriptionByInsertingTranscription(second, 0)), "1+1 c|2+2 a|5+2 b");
    EXPECT_EQ(summary(first.transcriptionByMergingTranscription(second)), "0+2 a|1+1 c|3+2 b");
    EXPECT_EQ(summary(first.transcriptionByChangingRate(2)), "0+1 a|1.5+1 b");
    EXPECT_EQ(first.transcriptionByChangingRate(0), first);
}

TEST(SVTranscriptionTest, SplitsWhatIsBeingSpoken) {
    const struct {
        const char *name;
        QString text;
        double timestamp;
        QString expected;
    } cases[] = {
        {"between words", "one two six", 4, "2+2 one two |4+2 six"},
        {"in a word, which stays with its beginning", "one two six", 3, "2+1 one |3+3 two six"},
        {"in the last word", "one two six", 5.5, "2+4 one two six"},
        {"soon after its beginning", "one two six", 2.25, "2+0.25 one |2.25+3.75 two six"},
        {"as good as at its beginning", "one two six", 2.025, "2.025+3.975 one two six"},
        {"at its beginning", "one two six", 2, "2+4 one two six"},
        {"at its end", "one two six", 6, "2+4 one two six"},
        {"without blanks", u"今日は天気"_s, 3, u"2+1 今日|3+3 は天気"_s},
        {"before who speaks", "one two\nAnna: six", 3.5, "2+1.5 one two|3.5+2.5 \nAnna: six"},
        {"soon after who speaks", "\nAnna: six", 2.25, "2+0.25 \nAnna: |2.25+3.75 six"},
        {"without text", "", 3, "2+4 "},
    };
    for (const auto &[name, text, timestamp, expected] : cases)
        EXPECT_EQ(
            summary(SVTranscription({{2, 4, text}}).transcriptionBySplittingAtTimestamp(timestamp)), expected)
            << name;
}

TEST(SVTranscriptionTest, KeepsWhatTwoHaveWritten) {
    const auto typed = [](const char *text) { return SVTranscription({{0, 0, text}}); };
    const auto heard = [](const char *first, const char *second) {
        return SVTranscription({{0, 1, first}, {1, 1, second}});
    };
    const struct {
        SVTranscription mine, theirs, former;
        const char *expected;
    } cases[] = {
        {typed("mine"), typed("old"), typed("old"), "mine"},
        {typed("old"), typed("theirs"), typed("old"), "theirs"},
        {typed("mine"), typed("theirs"), {}, "mine\n\ntheirs"},
        {typed("mine\n\ntheirs"), typed("theirs"), typed("old"), "mine\n\ntheirs"},
        {{}, typed("theirs"), typed("old"), "theirs"},
        {typed("mine"), {}, typed("old"), "mine"},
        {heard("Good", "mornink"), heard("Goot", "morning"), heard("Goot", "mornink"), "Good morning"},
        {heard("Good", "a"), heard("Good", "b"), heard("Goot", "c"), "Good a b"},
    };
    for (const auto &[mine, theirs, former, expected] : cases)
        EXPECT_EQ(mine.transcriptionByKeepingChangesOfOthers(theirs, former).formattedString(), expected);
}

TEST(SVTranscriptionTest, TurnsAnEditedTextBack) {
    SegmentedText text = SVTranscription::attributedStringForTranscription(words);
    EXPECT_EQ(text.text, "Good morning all\nof you");
    EXPECT_EQ(SVTranscription::transcriptionForAttributedString(text, words), words);
    // "morning" becomes "evening dear", which an editor gives the format of what stands there.
    text.text.replace(5, 7, "evening dear");
    text.runs[1].length += 5;
    text.runs[2].start += 5;
    text.runs[3].start += 5;
    EXPECT_EQ(summary(SVTranscription::transcriptionForAttributedString(text, words)),
        "0+1 Good|1+1 evening dear|2+2 |4+1 all\n|5+1 of you");
    EXPECT_EQ(summary(SVTranscription::transcriptionForAttributedString({"new", {}}, {})), "0+0 new");
    // Subtitles put each segment on its own line.
    EXPECT_EQ(words.mp4Subtitle().formattedString(), "Good\nmorning\nall\nof you");
}

TEST(SVTranscriptionTest, JoinsWordsWhoseBlankWasDeleted) {
    const SVTranscription heard({{0, 1, "the"}, {1, 1, "foot"}, {2, 1, ""}, {3, 1, "ball"}, {5, 1, "game"}});
    const struct {
        const char *deleted, *expected;
    } cases[] = {
        {" ", "0+2 thefoot|2+1 |3+1 ball|5+1 game"},
        {"foot ", "0+1 the|2+1 |3+1 ball|5+1 game"},
        {" foot", "0+1 the|2+1 |3+1 ball|5+1 game"},
        {" foot ", "0+4 theball|5+1 game"},
        {"t b", "0+1 the|1+3 fooall|5+1 game"},
        {" game", "0+1 the|1+1 foot|2+1 |3+1 ball"},
    };
    for (const auto &[deleted, expected] : cases) {
        SegmentedText text = SVTranscription::attributedStringForTranscription(heard);
        const qsizetype from = text.text.indexOf(QLatin1StringView(deleted));
        const qsizetype to = from + qsizetype(strlen(deleted));
        text.text.remove(from, to - from);
        const auto moved = [&](qsizetype place) {
            return place <= from ? place : std::max(place, to) - (to - from);
        };
        for (SegmentedText::Run &run : text.runs)
            run = {moved(run.start), moved(run.start + run.length) - moved(run.start), run.segment};
        const auto edited = SVTranscription::transcriptionForAttributedString(text, heard);
        EXPECT_EQ(summary(edited), expected) << deleted;
        EXPECT_EQ(edited.formattedString(), text.text) << deleted;
    }
}

TEST(SVTranscriptionTest, WritesAndReadsWebVTT) {
    SVTranscription transcription({{1.001, 2, "one"}, {4, 1, ""}, {3723.5, 1.25, "two\n\nlines"}});
    QString text = transcription.VTTString();
    EXPECT_EQ(text, "WEBVTT\n\n00:00:01.001 --> 00:00:03.001\none\n\n"
                    "01:02:03.500 --> 01:02:04.750\ntwo\n<br/>\nlines\n\n");
    SVTranscription read = SVTranscription::transcriptionForVTTString(text);
    ASSERT_EQ(read.segments().size(), 2);
    EXPECT_EQ(read.segments()[1], transcription.segments()[2]);
    EXPECT_EQ(summary(SVTranscription::transcriptionForVTTString(
                  "WEBVTT\r\n\r\nNOTE x\r\n\r\nid\r\n01:05.5 --> 01:07.000 align:start\r\n  a --> b "
                  "\r\n\r\nx --> y\r\nc\r\n")),
        "65.5+1.5 a --> b|0+0 c");

    for (const char *words : {"a < b && b > c", "1 --> 2", "<br/>\n\n<i>", "&lt;&amp;lt;"}) {
        transcription = SVTranscription({{1, 2, words}});
        text = transcription.VTTString();
        EXPECT_EQ(text.count(u'<') - text.count("<br/>"), 0) << words;
        EXPECT_EQ(SVTranscription::transcriptionForVTTString(text), transcription) << words;
    }
    // As older versions wrote it.
    EXPECT_EQ(summary(SVTranscription::transcriptionForVTTString("WEBVTT\n\n0:00 --> 0:01\nR&D <all>\n")),
        "0+1 R&D <all>");
}
