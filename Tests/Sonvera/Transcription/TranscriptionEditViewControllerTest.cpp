#include "Sonvera/Transcription/TranscriptionEditViewController.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Interface/AlertController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/InterfaceTest.h"

#include <QClipboard>
#include <QDirIterator>
#include <QFile>
#include <QFileDialog>
#include <QMenu>
#include <QMimeData>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QTextBlock>

#include <thread>

namespace {

SVTranscription transcriptOf(const QStringList &words) {
    QList<SVTranscriptionSegment> segments;
    for (const QString &word : words)
        segments.append({double(segments.size()), 1, word});
    return SVTranscription(segments);
}

/// "0 one|1 two": times and words.
QString linesOf(const SVTranscription &transcription) {
    QStringList lines;
    for (const auto &segment : transcription.segments())
        lines << u"%1 %2"_s.arg(segment.timestamp).arg(segment.substring);
    return lines.join('|');
}

class Delegate : public TranscriptionEditControllerDelegate {
public:
    void transcriptionEditControllerDidFinish(
        TranscriptionEditController *, const SVTranscription &transcription) override {
        told << (transcription.isNull() ? "finish with nothing" : "finish: " + linesOf(transcription));
    }
    void transcriptionEditControllerDidCancel(TranscriptionEditController *) override { told << "cancel"; }
    void transcriptionEditControllerDidRequestTranscription(TranscriptionEditController *) override {
        told << "transcribe";
    }
    void transcriptionEditControllerDidRequestCancelTranscription(TranscriptionEditController *) override {
        told << "stop";
    }
    void transcriptionEditControllerDidStartModifyingTranscription(TranscriptionEditController *) override {
        told << "modify";
    }
    void transcriptionEditControllerDidModifyTranscription(TranscriptionEditController *) override {
        ++modifications;
    }
    QStringList take() { return std::exchange(told, {}); }

    int modifications = 0;

private:
    QStringList told;
};

class TranscriptionEditViewControllerTest : public InterfaceTest {
protected:
    using Editor = std::shared_ptr<TranscriptionEditViewController>;

    TranscriptionEditViewControllerTest() { window->setRootViewController(root); }

    Editor open(const SVTranscription &transcription) {
        auto editor = make<TranscriptionEditViewController>(transcription);
        editor->setDelegate(delegate);
        editor->setBaseFileName("Talk");
        KT_presentController(root, editor);
        settle();
        return editor;
    }
    void close() const {
        root->dismiss();
        settle();
    }
    static void select(const Editor &editor, int from, int to) {
        QTextCursor cursor(editor->textView()->document());
        cursor.setPosition(from);
        cursor.setPosition(to, QTextCursor::KeepAnchor);
        editor->textView()->setTextCursor(cursor);
    }
    static void press(const Editor &editor, Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(editor->textView(), key, modifiers);
    }
    static std::shared_ptr<BarButtonItem> button(const Editor &editor, const QString &title) {
        const auto item = editor->navigationItem();
        for (const auto &button : item->leftItems() + item->toolbarItems() + item->rightItems())
            if (button->title() == title)
                return button;
        return nullptr;
    }
    static QString questionAfterCancel(const Editor &editor) {
        button(editor, "Cancel")->perform();
        settle();
        const auto alert = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
        const QString question = alert ? alert->title() : QString();
        choose(editor, "Cancel");
        return question;
    }
    static void choose(const Editor &editor, const QString &answer) {
        settle();
        const auto alert = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
        ASSERT_TRUE(alert);
        for (const auto &action : alert->actions())
            if (action->title() == answer)
                alert->choose(action);
        settle();
    }

    const std::shared_ptr<ViewController> root = make<ViewController>();
    const std::shared_ptr<Delegate> delegate = std::make_shared<Delegate>();
};

TEST_F(TranscriptionEditViewControllerTest, EditsLeaveTheTimesOfOtherWords) {
    const struct {
        const char *name;
        std::function<void(const Editor &)> edit;
        const char *result;
    } edits[] = {
        {"typing inside", [](const Editor &e) { select(e, 5, 5), QTest::keyClicks(e->textView(), "oo"); },
            "0 one|1 toowo|2 three|3 four"},
        {"a word gone", [](const Editor &e) { select(e, 4, 8), press(e, Qt::Key_Delete); },
            "0 one|2 three|3 four"},
        {"a word typed over", [](const Editor &e) { select(e, 4, 7), QTest::keyClicks(e->textView(), "2"); },
            "0 one|1 2|2 three|3 four"},
        {"all gone and back",
            [](const Editor &e) {
                press(e, Qt::Key_A, Qt::ControlModifier);
                press(e, Qt::Key_Backspace);
                press(e, Qt::Key_Z, Qt::ControlModifier);
            },
            "0 one|1 two|2 three|3 four"},
        {"a line end", [](const Editor &e) { select(e, 7, 8), press(e, Qt::Key_Return); },
            "0 one|1 two|2 \nthree|3 four"},
        {"an empty line",
            [](const Editor &e) {
                select(e, 18, 18);
                press(e, Qt::Key_Return);
                press(e, Qt::Key_Return);
                QTest::keyClicks(e->textView(), "!");
            },
            "0 one|1 two|2 three|3 four|4 \n\n!"},
        {"words joined", [](const Editor &e) { select(e, 8, 8), press(e, Qt::Key_Backspace); },
            "0 one|1 twothree|3 four"},
    };
    for (const auto &[name, edit, result] : edits) {
        SCOPED_TRACE(name);
        const auto editor = open(transcriptOf({"one", "two", "three", "four"}));
        edit(editor);
        EXPECT_EQ(linesOf(editor->transcription()), result);
        button(editor, "Done")->perform();
        EXPECT_EQ(delegate->take(), (QStringList{"modify", QString("finish: ") + result}));
        close();
    }
}

TEST_F(TranscriptionEditViewControllerTest, LongSpeechHasParagraphsOnTheScreenAlone) {
    QStringList sentences;
    for (int i = 0; i < 200; ++i)
        sentences << QString("This is sentence %1.").arg(i);
    const SVTranscription speech = transcriptOf(sentences);
    const auto editor = open(speech);
    auto *document = editor->textView()->document();
    EXPECT_GT(document->blockCount(), 4);
    // The words of a paragraph's beginning go, another one is split, and a third is joined to the one before.
    const auto editParagraph = [&](int number, int offset, Qt::Key key) {
        const int position = document->findBlockByNumber(number).position() + offset;
        select(editor, position, position);
        press(editor, key);
    };
    const auto numberAt = [&](int number) {
        return document->findBlockByNumber(number).text().section(' ', 3, 3).chopped(1).toInt();
    };
    const int cut = numberAt(1), split = numberAt(2), joined = numberAt(4);
    editParagraph(4, 0, Qt::Key_Backspace);
    editParagraph(2, 4, Qt::Key_Return);
    editParagraph(1, 0, Qt::Key_Delete);
    QStringList expected = sentences;
    expected[cut].remove(0, 1);
    expected[split].insert(4, '\n');
    EXPECT_EQ(linesOf(editor->transcription()), linesOf(transcriptOf(expected)));
    EXPECT_GT(joined, split);
    close();
}

TEST_F(TranscriptionEditViewControllerTest, APauseBeginsAParagraph) {
    // Every tenth piece follows after a silence.
    QList<SVTranscriptionSegment> segments;
    for (int i = 0; i < 30; ++i)
        segments.append({3.0 * i + (i / 10) * 4, 3, QString("words without any full stop %1").arg(i)});
    const auto editor = open(SVTranscription(segments));
    const auto *document = editor->textView()->document();
    ASSERT_EQ(document->blockCount(), 3);
    EXPECT_TRUE(document->findBlockByNumber(1).text().endsWith("stop 19"));
    close();
}

TEST_F(TranscriptionEditViewControllerTest, AParagraphGoesAndTheLineEndBeforeItStays) {
    QStringList sentences = {"Intro\n"};
    for (int i = 0; i < 100; ++i)
        sentences << QString("This is sentence %1.").arg(i);
    const auto editor = open(transcriptOf(sentences));
    auto *document = editor->textView()->document();
    select(editor, document->findBlockByNumber(1).position(), document->findBlockByNumber(2).position());
    press(editor, Qt::Key_Delete);
    EXPECT_TRUE(editor->transcription().formattedString().startsWith("Intro\nThis is sentence 3"))
        << qPrintable(editor->transcription().formattedString().first(60));
    close();
}

TEST_F(TranscriptionEditViewControllerTest, GrowsWhileItIsRead) {
    QStringList words;
    for (int i = 0; i < 500; ++i)
        words << "word\n";
    const auto editor = open(transcriptOf(words));
    auto *bar = editor->textView()->verticalScrollBar();
    bar->setValue(100);
    words << "last";
    editor->setIntialTranscription(transcriptOf(words));
    settle();
    EXPECT_EQ(bar->value(), 100);
    EXPECT_TRUE(editor->text().endsWith("word\nlast"));
    button(editor, "Done")->perform();
    EXPECT_EQ(delegate->take(), QStringList("cancel"));
    close();
}

TEST_F(TranscriptionEditViewControllerTest, BeginsWhereTheUserIsInTheMemo) {
    QStringList words;
    for (int i = 0; i < 3000; ++i)
        words << u"word%1"_s.arg(i);
    const auto editor = open(transcriptOf(words));
    const auto wordHere = [&] {
        QTextCursor cursor = editor->textView()->textCursor();
        cursor.select(QTextCursor::WordUnderCursor);
        return cursor.selectedText();
    };
    for (const auto &[seconds, word] : {std::pair(1500.5, "word1500"), {0, "word0"}, {3000, "word0"}}) {
        editor->showWordsAt(seconds);
        EXPECT_EQ(wordHere(), word);
        EXPECT_TRUE(
            editor->textView()->viewport()->rect().contains(editor->textView()->cursorRect().center()));
    }
    // Without times, it was typed, and goes on.
    editor->setIntialTranscription(SVTranscription({{0, 0, u"typed text"_s}}));
    editor->showWordsAt(0);
    EXPECT_TRUE(editor->textView()->textCursor().atEnd());
}

TEST_F(TranscriptionEditViewControllerTest, ChangesAreKeptUnlessCancelled) {
    const auto cancel = [](const QString &answer) {
        return [answer](const Editor &editor) {
            button(editor, "Cancel")->perform();
            choose(editor, answer);
        };
    };
    const struct {
        const char *name;
        std::function<void(const Editor &)> end;
        QStringList told;
        bool stays;
    } ends[] = {
        {"discarded", cancel("Discard"), {"cancel"}, true},
        {"kept", cancel("Keep"), {"finish: 0 !one"}, true},
        {"not cancelled", cancel("Cancel"), {}, true},
        {"Escape",
            [](const Editor &e) {
                press(e, Qt::Key_Escape);
                choose(e, "Discard");
            },
            {"cancel"}, true},
        {"window closed", [this](const Editor &) { window->close(); }, {"finish: 0 !one"}, false},
    };
    for (const auto &[name, end, told, stays] : ends) {
        SCOPED_TRACE(name);
        const auto editor = open(transcriptOf({"one"}));
        EXPECT_FALSE(button(editor, "Cancel"));
        QTest::keyClicks(editor->textView(), "!");
        EXPECT_FALSE(button(editor, "Delete")->isEnabled());
        EXPECT_EQ(delegate->take(), QStringList("modify"));
        end(editor);
        settle();
        EXPECT_EQ(delegate->take(), told);
        EXPECT_EQ(bool(root->presentedViewController()), stays);
        close();
    }
    window->show();
    const auto editor = open(transcriptOf({"one"}));
    button(editor, "Delete")->perform();
    EXPECT_TRUE(editor->text().isEmpty());
    button(editor, "Done")->perform();
    EXPECT_EQ(delegate->take(), (QStringList{"modify", "finish with nothing"}));
    close();
    const auto undone = open(transcriptOf({"one", "two"}));
    button(undone, "Delete")->perform();
    press(undone, Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(linesOf(undone->transcription()), "0 one|1 two");
    button(undone, "Done")->perform();
    EXPECT_EQ(delegate->take(), (QStringList{"modify", "finish: 0 one|1 two"}));
    close();
    const auto closed = open(transcriptOf({"one"}));
    button(closed, "Delete")->perform();
    window->close();
    settle();
    EXPECT_EQ(delegate->take(), (QStringList{"modify", "cancel"})) << "nobody was asked";
}

TEST_F(TranscriptionEditViewControllerTest, DiscardingChangesLeavesANewTranscription) {
    const auto editor = open(transcriptOf({"old"}));
    editor->setTranscription(transcriptOf({"new", "words"}));
    QTest::keyClicks(editor->textView(), "!");
    button(editor, "Cancel")->perform();
    choose(editor, "Discard");
    EXPECT_EQ(editor->text(), "new words");
    EXPECT_EQ(questionAfterCancel(editor), "Keep the new transcript?");
    // Whoever closes the window of an emptied one wasn't asked, either.
    press(editor, Qt::Key_A, Qt::ControlModifier);
    press(editor, Qt::Key_Delete);
    delegate->take();
    window->close();
    settle();
    EXPECT_EQ(delegate->take(), QStringList("finish: 0 new|1 words"));
}

TEST_F(TranscriptionEditViewControllerTest, UndoingTheFirstChangeIsOneToKeep) {
    const auto editor = open(transcriptOf({"one"}));
    EXPECT_EQ(delegate->modifications, 0);
    QTest::keyClicks(editor->textView(), "!");
    EXPECT_EQ(delegate->modifications, 1);
    press(editor, Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(editor->text(), "one");
    EXPECT_EQ(delegate->modifications, 2);
    EXPECT_EQ(questionAfterCancel(editor), "Keep your changes?");
}

TEST_F(TranscriptionEditViewControllerTest, WaitsForItsTranscription) {
    const auto editor = open(transcriptOf({"one"}));
    button(editor, "Transcribe")->perform();
    const auto progress = KTNSProgress::progress();
    progress->setCancelable(true);
    editor->setTranscriptionProgress(progress);
    EXPECT_TRUE(editor->textView()->isReadOnly());
    EXPECT_FALSE(button(editor, "Transcribe"));
    button(editor, "Stop transcribing")->perform();
    EXPECT_EQ(delegate->take(), (QStringList{"transcribe", "stop"}));
    editor->setTranscription(transcriptOf({"one", "two"}));
    EXPECT_FALSE(button(editor, "Cancel"));
    // As after the sheet that the button has opened, which is gone now.
    QWidget *sheet = editor->view();
    while (sheet->focusPolicy() == Qt::NoFocus)
        sheet = sheet->parentWidget();
    sheet->setFocus();
    std::thread([&] { progress->setProgressFinishedWithError(); }).join();
    settle();
    EXPECT_FALSE(editor->textView()->isReadOnly());
    EXPECT_TRUE(editor->textView()->hasFocus());
    EXPECT_TRUE(button(editor, "Transcribe"));
    EXPECT_EQ(questionAfterCancel(editor), "Keep the new transcript?");
    button(editor, "Done")->perform();
    EXPECT_EQ(delegate->take(), QStringList("finish: 0 one|1 two"));
}

TEST_F(TranscriptionEditViewControllerTest, AsksHowToPasteTimes) {
    const QString times = "\n\n00:00.500 --> 00:00.900\nbetween\n", transcript = "WEBVTT" + times;
    const std::pair<const char *, QString> answers[] = {
        {"Cancel", "0 one|1 two"},
        {"Paste as text", "0 one|1 twoWEBVTT|2 " + times},
        {"Paste with times", "0 one|0.5 between|1 two"},
    };
    for (const auto &[answer, result] : answers) {
        SCOPED_TRACE(answer);
        const auto editor = open(transcriptOf({"one", "two"}));
        QGuiApplication::clipboard()->setText(transcript);
        editor->textView()->moveCursor(QTextCursor::End);
        editor->textView()->paste();
        choose(editor, answer);
        EXPECT_EQ(linesOf(editor->transcription()), result);
        EXPECT_EQ(bool(button(editor, "Cancel")), QString(answer) != "Cancel");
        close();
    }
}

TEST_F(TranscriptionEditViewControllerTest, CopiesTextAlone) {
    const auto editor = open(transcriptOf({"one", "two\n", "three"}));
    press(editor, Qt::Key_A, Qt::ControlModifier);
    press(editor, Qt::Key_C, Qt::ControlModifier);
    const auto *copied = QGuiApplication::clipboard()->mimeData();
    EXPECT_EQ(copied->text(), "one two\nthree");
    EXPECT_FALSE(copied->hasHtml());
    // What comes from elsewhere stays what it is.
    auto *other = new QMimeData;
    other->setHtml("<b>bold</b>");
    other->setText("bold");
    QGuiApplication::clipboard()->setMimeData(other);
    settle();
    EXPECT_TRUE(QGuiApplication::clipboard()->mimeData()->hasHtml());
}

TEST_F(TranscriptionEditViewControllerTest, SendsAFileThatGoesWhenNobodyNeedsIt) {
    const auto editor = open(transcriptOf({"one", "two"}));
    const std::pair<const char *, QString> formats[] = {
        {"As text", "one two"},
        {"With times (WebVTT)",
            "WEBVTT\n\n00:00:00.000 --> 00:00:01.000\none\n\n00:00:01.000 --> 00:00:02.000\ntwo\n\n"},
    };
    for (const auto &[format, content] : formats) {
        SCOPED_TRACE(format);
        button(editor, "Send")->perform();
        choose(editor, format);
        QMenu *menu = nullptr;
        ASSERT_TRUE(MainLoop::shared().runUntil(
            [&] { return (menu = qobject_cast<QMenu *>(QApplication::activePopupWidget())) != nullptr; },
            60));
        for (QAction *action : menu->actions())
            if (action->text() == "Copy" || action->text() == "Save as…")
                action->trigger();
        menu->close();
        settle();
        EXPECT_EQ(QGuiApplication::clipboard()->text(), content);
        auto *dialog = window->findChild<QFileDialog *>();
        ASSERT_TRUE(dialog);
        const QString name = dialog->selectedFiles().value(0).section('/', -1);
        EXPECT_EQ(name, content.startsWith("WEBVTT") ? "Talk.vtt" : "Talk.txt");
        const QTemporaryDir folder;
        QFile file(folder.filePath(name));
        Q_EMIT dialog->fileSelected(file.fileName());
        delete dialog;
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return file.exists() && file.size() > 0; }, 60));
        ASSERT_TRUE(file.open(QFile::ReadOnly));
        EXPECT_EQ(QString(file.readAll()), content);
        QGuiApplication::clipboard()->setText("other");
        const auto isGone = [&] {
            return !QDirIterator(
                KT_sharedTemporaryDirectoryURL().path(), {name}, QDir::Files, QDirIterator::Subdirectories)
                        .hasNext();
        };
        EXPECT_TRUE(MainLoop::shared().runUntil(isGone, 60));
    }
    editor->setIntialTranscription(SVTranscription({{0, 0, u"typed"_s}}));
    button(editor, "Send")->perform();
    settle();
    const auto sheet = std::dynamic_pointer_cast<AlertController>(editor->presentedViewController());
    ASSERT_TRUE(sheet);
    QStringList offered;
    for (const auto &action : sheet->actions())
        offered << action->title();
    EXPECT_EQ(offered, (QStringList{"As text", "Cancel"}));
}

} // namespace
