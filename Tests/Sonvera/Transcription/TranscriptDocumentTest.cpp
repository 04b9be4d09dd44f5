#include "Sonvera/Transcription/TranscriptDocument.h"

#include "Sonvera/Sending/SentMemo.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Recording.h"
#include "Tests/Support/InterfaceTest.h"

#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

namespace {
const QString start = u"START"_s, end = u"END"_s;

/// "0+3 Hello|3+0 typed": times and texts of the segments.
QString summary(const SVTranscription &transcription) {
    QStringList parts;
    for (const SVTranscriptionSegment &segment : transcription.segments())
        if (!segment.substring.isEmpty())
            parts.append(u"%1+%2 %3"_s.arg(segment.timestamp).arg(segment.duration).arg(segment.substring));
    return parts.join(u'|');
}

/// As keys do: over words, in front of them, or at an end of the text.
void type(QTextDocument &document, const QString &place, const QString &text, bool isOver) {
    QTextCursor cursor = place == start || place == end ? QTextCursor(&document) : document.find(place);
    ASSERT_FALSE(cursor.isNull()) << qPrintable(place);
    if (place == end)
        cursor.movePosition(QTextCursor::End);
    else if (!isOver)
        cursor.setPosition(cursor.selectionStart());
    for (const QChar letter : text)
        letter == u'\n' ? cursor.insertBlock() : cursor.insertText(letter);
}

SVTranscription transcriptOf(const QTextDocument &document, const SVTranscription &initial) {
    return SVTranscription::transcriptionForAttributedString(textOfTranscription(document, initial), initial);
}

using TranscriptDocumentTest = InterfaceTest;
} // namespace

TEST_F(TranscriptDocumentTest, WhatIsTypedSharesTheTimeOfWordsOrHasNone) {
    const SVTranscription talk({{0, 3, {}}, {3, 4, u"Good morning everybody."_s},
        {7, 4, u"The roof has to be repaired."_s}, {11, 4, u"See you next week."_s}}),
        japanese({{3, 4, u"みなさんおはようございます。"_s}, {7, 4, u"屋根を直さないといけません。"_s}}),
        hour({{0, 4, u"Good morning everybody."_s}, {4, 90, u"The roof has to be repaired."_s},
            {94, 4, u"See you next week."_s}}),
        interview({{0, 7, u"Hello. Thanks for coming here"_s}, {7, 4, u"today, Ben. Sure."_s}}),
        question({{0, 7, u"We have to fix the roof before winter. Who of you can help on Saturday?"_s},
            {7, 4, u"I can."_s}});
    const struct {
        const char *name;
        const SVTranscription &initial;
        QString place, text, expected;
        /// Without the sound of the first seven seconds.
        QString cut;
        bool isOver = false;
    } cases[] = {
        {"heading", talk, start, u"Meeting\n5 May\n"_s,
            u"0+0 Meeting\n5 May\n|3+4 Good morning everybody.|7+4 The roof has to be repaired.|11+4 See you next week."_s,
            u"Meeting\n5 May\nThe roof has to be repaired. See you next week."_s},
        {"notes", talk, end, u"\nCall him 📞"_s,
            u"3+4 Good morning everybody.|7+4 The roof has to be repaired.|11+4 See you next week.|15+0 \nCall him 📞"_s,
            u"The roof has to be repaired. See you next week.\nCall him 📞"_s},
        {"who speaks", talk, start, u"Meeting\nAnna:\n"_s,
            u"0+0 Meeting\n|3+4 Anna:\nGood morning everybody.|7+4 The roof has to be repaired.|11+4 See you next week."_s,
            u"Meeting\nThe roof has to be repaired. See you next week."_s},
        {"who speaks after the first word", interview, u"Hello. "_s, u"Hello.\nAnna: "_s,
            u"0+7 Hello.\nAnna: Thanks for coming here|7+4 today, Ben. Sure."_s, u"today, Ben. Sure."_s,
            true},
        {"who speaks the last word", interview, u" Sure"_s, u"\nBen: Sure"_s,
            u"0+7 Hello. Thanks for coming here|7+4 today, Ben.\nBen: Sure."_s, u"today, Ben.\nBen: Sure."_s,
            true},
        {"heading in place of the first word", interview, u"Hello. "_s, u"Welcome\n"_s,
            u"0+0 Welcome\n|0+7 Thanks for coming here|7+4 today, Ben. Sure."_s,
            u"Welcome\ntoday, Ben. Sure."_s, true},
        {"notes in place of the last word", interview, u" Sure."_s, u"\nMeasure it"_s,
            u"0+7 Hello. Thanks for coming here|7+4 today, Ben.|11+0 \nMeasure it"_s,
            u"today, Ben.\nMeasure it"_s, true},
        {"a line's end behind a corrected sentence", question, u"roof before winter. "_s,
            u"ceiling before winter.\n"_s,
            u"0+7 We have to fix the ceiling before winter.\nWho of you can help on Saturday?|7+4 I can."_s,
            u"I can."_s, true},
        {"between", talk, u"The roof"_s, u"\nAside\n"_s,
            u"3+4 Good morning everybody.|7+4 \nAside\nThe roof has to be repaired.|11+4 See you next week."_s,
            u"\nAside\nThe roof has to be repaired. See you next week."_s},
        {"first words corrected", talk, u"Good morning"_s, u"Good evening"_s,
            u"3+4 Good evening everybody.|7+4 The roof has to be repaired.|11+4 See you next week."_s,
            u"The roof has to be repaired. See you next week."_s, true},
        {"phrases replaced", talk, u"Good morning everybody. The roof has to be repaired."_s, u"Hm."_s,
            u"3+8 Hm.|11+4 See you next week."_s, u"See you next week."_s, true},
        {"all replaced", talk, u"Good morning everybody. The roof has to be repaired. See you next week."_s,
            u"We greet each other, and talk about the roof."_s,
            u"3+0 We greet each other, and talk about the roof."_s,
            u"We greet each other, and talk about the roof."_s, true},
        {"more than a minute replaced", hour, u"The roof has to be repaired."_s, u"Long talk, left out"_s,
            u"0+4 Good morning everybody.|4+0 Long talk, left out|94+4 See you next week."_s,
            u"Long talk, left out See you next week."_s, true},
        {"without blanks", japanese, start, u"会議の記録\n"_s,
            u"0+0 会議の記録\n|3+4 みなさんおはようございます。|7+4 屋根を直さないといけません。"_s,
            u"会議の記録\n屋根を直さないといけません。"_s},
        {"a letter corrected without blanks", japanese, u"おはよう"_s, u"お早う"_s,
            u"3+4 みなさんお早うございます。|7+4 屋根を直さないといけません。"_s,
            u"屋根を直さないといけません。"_s, true},
    };
    for (const auto &[name, initial, place, text, expected, cut, isOver] : cases) {
        SCOPED_TRACE(name);
        QTextDocument document;
        appendTranscription(document, initial);
        type(document, place, text, isOver);
        const SVTranscription edited = transcriptOf(document, initial);
        EXPECT_EQ(summary(edited), expected);
        EXPECT_EQ(edited.formattedString(), document.toPlainText().replace(u" \n"_s, u"\n"_s));
        const auto memo = make<Recording>();
        memo->setDuration(100);
        EXPECT_EQ(notesForRecordingDescriptions(
                      memo->recordingDescriptionsRemovingPosition(0, 7, false), 0, memo, {{}, edited, 0})
                      .words.formattedString(),
            cut);
        while (document.isUndoAvailable())
            document.undo();
        EXPECT_EQ(summary(transcriptOf(document, initial)), summary(initial));
    }
}

TEST_F(TranscriptDocumentTest, WhatReplacesWordsAroundASilenceStandsInTheOrderOfTime) {
    const SVTranscription talk(
        {{0, 4, u"Good morning everybody."_s}, {4, 20, u"The roof has to be repaired."_s}, {24, 5, {}},
            {29, 4, u"It is raining in."_s}, {33, 4, u"See you next week."_s}});
    QTextDocument document;
    appendTranscription(document, talk);
    type(document, u"The roof has to be repaired. It is raining in."_s, u"Hm."_s, true);
    const auto segments = transcriptOf(document, talk).segments();
    EXPECT_TRUE(std::ranges::is_sorted(segments, {}, &SVTranscriptionSegment::timestamp));
    EXPECT_EQ(summary(SVTranscription(segments)),
        u"0+4 Good morning everybody.|4+29 Hm.|33+4 See you next week."_s);
}

TEST_F(TranscriptDocumentTest, WhatIsTypedAboveANoteStaysThere) {
    const SVTranscription talk({{0, 4, u"Good morning everybody."_s}, {4, 0, u"\nBring cake.\n"_s},
        {4, 4, u"The roof has to be repaired."_s}, {8, 4, u"See you next week."_s}});
    QTextDocument document;
    appendTranscription(document, talk);
    type(document, u"everybody."_s, u"everybody. Hello Ben."_s, true);
    type(document, u"The roof has to be repaired."_s, u"Hm."_s, true);
    EXPECT_EQ(summary(transcriptOf(document, talk)),
        u"0+4 Good morning everybody. Hello Ben.|4+0 \nBring cake.\n|4+4 Hm.|8+4 See you next week."_s);
}

TEST_F(TranscriptDocumentTest, ANameIsCutOutBesideALongQuestionThatStays) {
    const SVTranscription talk(
        {{0, 6, u"We met Anna in the garden, and she told us of the roof."_s}, {6, 4, u"It was raining."_s}});
    const QString question = u"\nWhere was that, who else was there, and what did you talk about?\n"_s;
    const auto memo = make<Recording>();
    memo->setDuration(10);
    const auto cut = [&](const SVTranscription &words, double from, double length) {
        return notesForRecordingDescriptions(
            memo->recordingDescriptionsRemovingPosition(from, length, false), 0, memo, {{}, words, 0})
            .words.formattedString();
    };
    for (const QString &place : {u"We met"_s, u"Anna"_s, u"in the garden"_s, u"she told"_s, u"It was"_s}) {
        SCOPED_TRACE(qPrintable(place));
        QTextDocument document;
        appendTranscription(document, talk);
        type(document, place, question, false);
        SVTranscription edited = transcriptOf(document, talk);
        EXPECT_EQ(edited.formattedString().simplified(), document.toPlainText().simplified());
        // Again, and as files keep it.
        QTextDocument again;
        appendTranscription(again, edited);
        type(again, u"roof"_s, u"ceiling"_s, true);
        edited = SVTranscription::transcriptionForVTTString(transcriptOf(again, edited).VTTString());
        const QString rest = cut(edited, 0.75, 0.5);
        EXPECT_FALSE(rest.contains(u"Anna"_s)) << qPrintable(rest);
        EXPECT_TRUE(rest.contains(question.trimmed())) << qPrintable(rest);
        EXPECT_TRUE(rest.contains(u"the ceiling."_s)) << qPrintable(rest);
    }
}

TEST_F(TranscriptDocumentTest, AWholeNameGoesWithItsSound) {
    const SVTranscription talk(
        {{0, 4,
             u"Did you ever meet hannah cats before the trial, or talk to somebody who had met her there?"_s},
            {7, 1.5, u"No, never in my life."_s}, {9, 1, u"\nBen: Thank you very much."_s}});
    const QString question = u"\nBut you were seen at the office with him on the Monday before?"_s;
    const auto memo = make<Recording>();
    memo->setDuration(10);
    const struct {
        const char *name;
        QString place, text;
        double from, end;
        QString rest;
        bool isOver = false;
    } cases[] = {
        {"corrected", u"hannah cats"_s, u"Anna Katz"_s, 0.75, 1.3, u"Did you ever"_s, true},
        {"corrected by a longer one", u"hannah cats"_s, u"Anna Katz-Feldmann"_s, 0.7, 1.5, u"Did you"_s,
            true},
        {"not recognised", u"before the"_s, u"Anna Katz "_s, 1.15, 1.6, u"Did you ever meet hannah"_s},
        {"who speaks", u"No,"_s, u"\nAnna Katz: "_s, 7.2, 8.6, u"met her there?\nBen: "_s},
        {"who speaks, on a line above", u"No,"_s, u"\nDr. Anna Katz\n"_s, 7, 8.6, u"met her there?\nBen: "_s},
        {"who answers a question", u"No,"_s, question + u"\nAnna Katz: "_s, 7.2, 8.6,
            question + u"\nBen: "_s},
    };
    for (const auto &[name, place, text, from, end, rest, isOver] : cases) {
        SCOPED_TRACE(name);
        QTextDocument document;
        appendTranscription(document, talk);
        type(document, place, text, isOver);
        const QString left = notesForRecordingDescriptions(
            memo->recordingDescriptionsRemovingPosition(from, end - from, false), 0, memo,
            {{}, transcriptOf(document, talk), 0})
                                 .words.formattedString();
        EXPECT_FALSE(left.contains(u"Anna"_s) || left.contains(u"Katz"_s)) << qPrintable(left);
        EXPECT_TRUE(left.contains(rest)) << qPrintable(left);
    }
}

// The screen shows long speech in paragraphs of its own.
TEST_F(TranscriptDocumentTest, LinesThatAreTypedAtAParagraphAreItsOwn) {
    QList<SVTranscriptionSegment> segments;
    for (int i = 0; i < 60; ++i)
        segments.append({3.0 * i, 3, u"This is sentence %1."_s.arg(i)});
    const SVTranscription speech(segments);
    QTextDocument shown;
    appendTranscription(shown, speech);
    const QString paragraph = shown.findBlockByNumber(1).text().first(20);
    const struct {
        QString text, expected;
    } cases[] = {
        {u"Anna: "_s, u".\nAnna: "_s},
        {u"アンナ："_s, u".\nアンナ："_s},
        {u"ანა: "_s, u".\nანა: "_s},
        {u"Chapter 2\n"_s, u".\nChapter 2\n"_s},
        {u"And "_s, u". And "_s},
    };
    for (const auto &[text, expected] : cases) {
        QTextDocument document;
        appendTranscription(document, speech);
        type(document, paragraph, text, false);
        const SVTranscription edited = transcriptOf(document, speech);
        EXPECT_EQ(edited.formattedString(),
            speech.formattedString().replace(u". "_s + paragraph, expected + paragraph));
        const auto memo = make<Recording>();
        memo->setTranscription(edited);
        EXPECT_TRUE(make<SentMemo>(nullptr, memo)
                        ->descriptionAsHTML()
                        .contains(QString(expected).replace(u'\n', u"<br/>"_s) + paragraph));
    }
    // Behind the paragraph before.
    QTextDocument document;
    appendTranscription(document, speech);
    QTextCursor cursor(document.findBlockByNumber(0));
    cursor.movePosition(QTextCursor::EndOfBlock);
    cursor.insertBlock();
    cursor.insertText(u"Chapter 2"_s);
    EXPECT_EQ(transcriptOf(document, speech).formattedString(),
        speech.formattedString().replace(u". "_s + paragraph, u".\nChapter 2\n"_s + paragraph));
}
