/*
 * Notes at every mouse move or press that passes through the application whether a finger made it,
 * and counts a widget as hovered only if none did. Until watch() has been called, isAt() follows
 * Qt's underMouse() alone.
 */
#include "Platform/Interface/Hover.h"

#include "Platform/Interface/Control.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPointer>

namespace {
bool wasFinger = false;

class Watch : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::MouseMove || event->type() == QEvent::MouseButtonPress)
            wasFinger = Control::isFinger(static_cast<QMouseEvent *>(event));
        return false;
    }
};
} // namespace

void Hover::watch() {
    static QPointer<Watch> watch;
    if (watch)
        return;
    watch = new Watch(qApp);
    qApp->installEventFilter(watch);
}

bool Hover::isAt(const QWidget *widget) {
    return widget->underMouse() && !wasFinger;
}

// Clears the attribute that underMouse() reads.
void Hover::forget(QWidget *widget) {
    widget->setAttribute(Qt::WA_UnderMouse, false);
    widget->update();
}
