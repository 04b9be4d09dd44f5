// The transcript of an hour, every word with its time, in the editor: how long each thing that a user does
// holds up the main thread at most.

#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Window.h"
#include "Sonvera/Transcription/TranscriptionEditViewController.h"
#include "Tests/Bench/MainThreadTimes.h"

#include <QKeyEvent>
#include <QScrollBar>
#include <QTemporaryDir>

namespace {
// One word begins each 0.36 s and lasts 0.3 s, so 10000 words reach 3600 s. Indices 11, 23 and so
// on end a sentence.
SVTranscription speech(int words) {
    QList<SVTranscriptionSegment> segments;
    for (int i = 0; i < words; ++i)
        segments.append({i * 0.36, 0.3, i % 12 == 11 ? u"away."_s : u"word%1"_s.arg(i % 97)});
    return SVTranscription(segments);
}

// sendEvent() delivers at once and doesn't take ownership, so the event may live on the stack and
// the key has been handled on return.
void press(QWidget *widget, int key, const QString &text = {}) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QApplication::sendEvent(widget, &event);
}
} // namespace

int main(int argc, char **argv) {
    // Qt reads these when the application object is made, so they must be set before it.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    qputenv("QT_SCALE_FACTOR", "2");
    const QTemporaryDir home;
    qputenv("SONVERA_HOME", home.path().toUtf8());
    MainThreadTimes application(argc, argv);
    Window window;
    window.resize(1200, 800);
    window.show();
    const auto root = make<ViewController>();
    window.setRootViewController(root);
    const auto editor = make<TranscriptionEditViewController>();
    application.measure("open", [&] { KT_presentController(root, editor); });
    auto *view = editor->textView();
    const SVTranscription hour = speech(10000);
    application.measure("show", [&] { editor->setIntialTranscription(hour); });
    auto *bar = view->verticalScrollBar();
    // Each page is an event of its own. Scrolling in a plain loop would hold up the main thread as
    // one long block.
    application.measure("scroll through 100 pages", [&] {
        for (int page = 0; page <= 100; ++page)
            QMetaObject::invokeMethod(
                bar,
                [=] {
                    // The maximum is read when the event runs, since the layout may have changed
                    // it by then.
                    bar->setValue(bar->maximum() / 100 * page);
                    // Paints at once, where update() could merge several pages into one painting.
                    view->viewport()->repaint();
                },
                Qt::QueuedConnection);
    });
    QTextCursor cursor(view->document());
    cursor.setPosition(view->document()->characterCount() / 2);
    application.measure("go to the middle", [&] { view->setTextCursor(cursor); });
    application.measure("type", [&] {
        for (int i = 0; i < 50; ++i)
            QMetaObject::invokeMethod(
                view, [view] { press(view, Qt::Key_X, u"x"_s); }, Qt::QueuedConnection);
    });
    application.measure("resize", [&] { window.resize(800, 700); });
    SVTranscription edited;
    // Taken before the deletion below, as the exit code depends on it.
    application.measure("take the transcript", [&] { edited = editor->transcription(); });
    application.measure("select all, delete", [&] {
        view->selectAll();
        press(view, Qt::Key_Delete);
    });
    application.measure("undo", [&] { view->undo(); });
    application.measure("copy", [&] {
        view->selectAll();
        view->copy();
    });
    editor->setIntialTranscription(hour);
    // 170 more words at 0.36 s each add 61.2 s.
    application.measure("grow by a minute", [&] { editor->setIntialTranscription(speech(10170)); });
    // Succeeds if the transcript still has as many segments after the typing as before it.
    return edited.segments().size() == hour.segments().size() ? 0 : 1;
}
