#include "Platform/Interface/Typing.h"

#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"

#include <QApplication>
#include <QKeyEvent>
#include <QTextEdit>

namespace {
constexpr double PauseSeconds = 1;

bool isEdit(const QWidget *text, const QKeyEvent *event) {
    switch (event->key()) {
    case Qt::Key_Backspace:
    case Qt::Key_Delete:
    case Qt::Key_Left:
    case Qt::Key_Right:
        return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        return qobject_cast<const QTextEdit *>(text);
    default:
        return !event->text().isEmpty() && event->text().front().isPrint() &&
               !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
    }
}

class Watch : public QObject {
public:
    using QObject::QObject;
    bool isTyping() const { return m_pause.isValid(); }
    void wait(std::function<void()> call) { m_waiting.push_back(std::move(call)); }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        if (!watched->isWidgetType())
            return false;
        if (event->type() == QEvent::MouseButtonPress)
            end();
        // Through an input method, no keys arrive.
        if (event->type() == QEvent::InputMethod) {
            const auto *input = static_cast<QInputMethodEvent *>(event);
            m_composed = input->preeditString().isEmpty() ? nullptr : static_cast<QWidget *>(watched);
            if (m_composed || !input->commitString().isEmpty())
                goOn();
        }
        if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride)
            return false;
        const auto *key = static_cast<QKeyEvent *>(event);
        const bool isHeld = !m_waiting.empty() && key->keyCombination() != Window::QuitKeys;
        if (event->type() == QEvent::ShortcutOverride) {
            if (isHeld)
                event->accept();
            return isHeld;
        }
        // What a text doesn't use goes on to what is around it.
        if (watched != QApplication::focusWidget())
            return isHeld;
        const auto *text = static_cast<QWidget *>(watched);
        const bool isTyped = text->testAttribute(Qt::WA_InputMethodEnabled) && isEdit(text, key);
        if (isTyped || isHeld)
            goOn();
        else
            m_pause.invalidate();
        return isHeld && !isTyped;
    }

private:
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
        m_pause.invalidate();
        for (const auto &call : std::exchange(m_waiting, {}))
            call();
    }

    Timer m_pause;
    /// Has a word that isn't chosen yet.
    QPointer<QWidget> m_composed;
    std::vector<std::function<void()>> m_waiting;
};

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

void Typing::afterPause(std::function<void()> call) {
    if (isGoingOn())
        theWatch()->wait(std::move(call));
    else
        call();
}
