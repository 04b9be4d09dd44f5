/*
 * Shows and hides the screen keyboard over D-Bus as the keyboard focus enters and leaves text
 * widgets. Focus changes reach TapWatch::follow, and its event filter on the application watches
 * presses and releases, to delay hiding until the finger is up and to show the keyboard again
 * after a tap on focused text.
 */
#include "Platform/Linux/ScreenKeyboard.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/DBusSignal.h"

#include <QApplication>
#include <QMouseEvent>

#include <gio/gio.h>

namespace {
bool isText(const QWidget *widget) {
    return widget && widget->testAttribute(Qt::WA_InputMethodEnabled);
}

/// Phones turn it off for whoever has another keyboard.
bool isTurnedOff() {
    constexpr const char *group = "org.gnome.desktop.a11y.applications";
    auto *groups = g_settings_schema_source_get_default();
    // g_settings_new ends the program if the schema isn't installed, so it's looked up first.
    // Without it the keyboard counts as turned on.
    g_autoptr(GSettingsSchema) known =
        groups ? g_settings_schema_source_lookup(groups, group, true) : nullptr;
    g_autoptr(GSettings) settings = known ? g_settings_new(group) : nullptr;
    return settings && !g_settings_get_boolean(settings, "screen-keyboard-enabled");
}

void setVisible(bool isVisible) {
    const QString service = u"sm.puri.OSK0"_s;
    if (!isTurnedOff())
        callDBus(QDBusConnection::sessionBus(), service, u"/sm/puri/OSK0"_s, service, u"SetVisible"_s,
            {isVisible});
}

class TapWatch : public QObject {
public:
    using QObject::QObject;

    void follow(bool isText) {
        // What a finger is about to press would move away from under it.
        m_hidesAfterPress = !isText && m_isPressed && QApplication::activeWindow();
        if (!m_hidesAfterPress)
            setVisible(isText);
    }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override {
        if (event->type() != QEvent::MouseButtonPress && event->type() != QEvent::MouseButtonRelease)
            return false;
        const QPointF place = static_cast<QMouseEvent *>(event)->globalPosition();
        m_isPressed = event->type() == QEvent::MouseButtonPress;
        if (m_isPressed) {
            m_pressed = place;
            return false;
        }
        // Posted, so that the release is handled first: it may move the focus to a text widget,
        // and then the keyboard stays.
        if (std::exchange(m_hidesAfterPress, false))
            MainLoop::shared().post([] {
                if (!isText(QApplication::focusWidget()))
                    setVisible(false);
            });
        // The user may have hidden it, while the text kept the focus. A finger that scrolls only reads.
        const QWidget *focused = QApplication::focusWidget();
        const bool isTap = (place - m_pressed).manhattanLength() < QApplication::startDragDistance();
        // The filter also sees events for windows that aren't widgets, so the type is checked
        // before the cast. A tap on a child of the focused widget counts too.
        if (isTap && isText(focused) && watched->isWidgetType() &&
            (watched == focused || focused->isAncestorOf(static_cast<QWidget *>(watched))))
            setVisible(true);
        return false;
    }

private:
    QPointF m_pressed;
    bool m_isPressed = false, m_hidesAfterPress = false;
};
} // namespace

void ScreenKeyboard::follow() {
    if (!QGuiApplication::platformName().startsWith(u"wayland"))
        return;
    auto *watch = new TapWatch(qApp);
    QObject::connect(
        qApp, &QApplication::focusChanged, watch, [watch](const QWidget *before, const QWidget *now) {
            // Going from one text widget to another changes nothing, so the keyboard doesn't
            // flicker. No widget counts as no text.
            if (isText(now) != isText(before))
                watch->follow(isText(now));
        });
    qApp->installEventFilter(watch);
}
