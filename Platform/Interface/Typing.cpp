/*
 * Filters the events of the whole application to tell whether someone is typing. Keys that count
 * as typing, and words from an input method, start a pause of one second; while it lasts,
 * isGoingOn is true and afterPause collects calls. They run when the pause is over or a mouse
 * button is pressed. As long as calls wait, keys that don't edit the focused text are swallowed,
 * except those that quit.
 */
#include "Platform/Interface/Typing.h"

#include "Platform/Interface/TableView.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"

#include <QApplication>
#include <QKeyEvent>
#include <QTextEdit>

namespace {
constexpr double PauseSeconds = 1;

// A blank counts, being printable; Return and Tab don't. With Control, Alt or Meta, a key is a
// command.
bool isLetter(const QKeyEvent *event) {
    return !event->text().isEmpty() && event->text().front().isPrint() &&
           !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
}

/// Pressed for the sake of the next key.
bool isModifier(const QKeyEvent *event) {
    // Relies on Qt numbering these keys in one row from Shift to ScrollLock. AltGr lies apart.
    return (event->key() >= Qt::Key_Shift && event->key() <= Qt::Key_ScrollLock) ||
           event->key() == Qt::Key_AltGr;
}

bool isEdit(const QWidget *text, const QKeyEvent *event) {
    switch (event->key()) {
    case Qt::Key_Backspace:
    case Qt::Key_Delete:
    case Qt::Key_Left:
    case Qt::Key_Right:
        return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // Only a text of several lines takes Return as a character.
        return qobject_cast<const QTextEdit *>(text);
    default:
        return isLetter(event);
    }
}

class Watch : public QObject {
public:
    using QObject::QObject;
    bool isTyping() const { return m_pause.isValid(); }
    void wait(std::function<void()> call) { m_waiting.push_back(std::move(call)); }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        // Qt sends a key to the window object before the widget, so others than widgets are left
        // out.
        if (!watched->isWidgetType())
            return false;
        if (event->type() == QEvent::MouseButtonPress)
            end();
        // Through an input method, no keys arrive.
        if (event->type() == QEvent::InputMethod) {
            const auto *input = static_cast<QInputMethodEvent *>(event);
            // An empty preedit means that the word was chosen or given up. Given up without a
            // commit, it doesn't prolong the pause.
            m_composed = input->preeditString().isEmpty() ? nullptr : static_cast<QWidget *>(watched);
            if (m_composed || !input->commitString().isEmpty()) {
                m_isAstray = false;
                goOn();
            }
        }
        if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride)
            return false;
        const auto *key = static_cast<QKeyEvent *>(event);
        const bool isHeld = !m_waiting.empty() && key->keyCombination() != Window::QuitKeys;
        if (event->type() == QEvent::ShortcutOverride) {
            // Once accepted, the key comes as a plain key press instead of a shortcut, and can be
            // swallowed below.
            if (isHeld)
                event->accept();
            return isHeld;
        }
        // What a text doesn't use goes on to what is around it.
        if (watched != QApplication::focusWidget() || isModifier(key))
            return isHeld;
        const auto *focused = static_cast<QWidget *>(watched);
        const bool isText = focused->testAttribute(Qt::WA_InputMethodEnabled);
        const bool isTyped = isText && isEdit(focused, key);
        const bool isAstray = !isText && isTypedAstray(focused, key);
        if (isTyped || isAstray || isHeld)
            goOn();
        else
            m_pause.invalidate();
        // Set only now, as isTypedAstray needs the value from the key before.
        m_isAstray = isAstray;
        // With "ab cd" typed at a button, the blank is swallowed instead of pressing it. While
        // calls wait, only keys that edit the text get through.
        return isHeld ? !isTyped : isAstray && Typing::isPress(*key);
    }

private:
    bool isTypedAstray(const QWidget *focused, const QKeyEvent *key) const {
        if (!dynamic_cast<const Control *>(focused) && !dynamic_cast<const TableView *>(focused))
            return false;
        if (!Typing::isPress(*key))
            return isLetter(key) || key->key() == Qt::Key_Backspace;
        // A blank or Return is astray only soon after letters that were; as a first key, it
        // presses.
        return m_pause.isValid() && m_isAstray;
    }
    void goOn() {
        m_pause = MainLoop::shared().after(PauseSeconds, [this] {
            // The word would be lost, and the Enter that ends it would go elsewhere.
            if (m_composed && m_composed == QApplication::focusWidget())
                goOn();
            else
                end();
        });
    }
    void end() {
        // Comes first, so that a call which uses afterPause itself runs at once. The list is
        // emptied before the calls, which may therefore add to it.
        m_pause.invalidate();
        for (const auto &call : std::exchange(m_waiting, {}))
            call();
    }

    Timer m_pause;
    /// Whether the last keys were typed where there is no text.
    bool m_isAstray = false;
    /// Has a word that isn't chosen yet.
    QPointer<QWidget> m_composed;
    std::vector<std::function<void()>> m_waiting;
};

// Becomes null when the application deletes the watch, its child; from then on, nobody counts as
// typing.
QPointer<Watch> &theWatch() {
    static QPointer<Watch> watch;
    return watch;
}
} // namespace

void Typing::watch() {
    if (theWatch())
        return;
    theWatch() = new Watch(qApp);
    qApp->installEventFilter(theWatch());
}

bool Typing::isGoingOn() {
    return theWatch() && theWatch()->isTyping();
}

bool Typing::isPress(const QKeyEvent &key) {
    return key.key() == Qt::Key_Space || key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
}

void Typing::afterPause(std::function<void()> call) {
    if (isGoingOn())
        theWatch()->wait(std::move(call));
    else
        call();
}
