#include "Platform/Interface/Accessibility.h"

#include "Platform/Interface/AccessibleEvents.h"
#include "Platform/Interface/Control.h"
#include "Platform/Interface/NavigationBar.h"
#include "Platform/Interface/PresentationHost.h"
#include "Platform/Interface/TableAccessible.h"
#include "Platform/Interface/TextFieldAccessible.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"

#include <QAccessibleWidget>
#include <QApplication>
#include <QLineEdit>
#include <QPointer>

namespace {

class ControlAccessible : public QAccessibleWidget, public QAccessibleValueInterface {
public:
    explicit ControlAccessible(Control *control)
        : QAccessibleWidget(control, control->accessibleRole()) {}

    QAccessible::Role role() const override { return control()->accessibleRole(); }
    QString text(QAccessible::Text kind) const override {
        if (kind == QAccessible::Value)
            return control()->accessibleValue();
        if (kind != QAccessible::Description)
            return QAccessibleWidget::text(kind);
        // The bus carries a value only as a number; its words travel here.
        QStringList parts{control()->accessibleValue(), control()->accessibleDescription()};
        parts.removeAll(QString());
        return parts.join(u", "_s);
    }
    QAccessible::State state() const override {
        auto state = QAccessibleWidget::state();
        state.disabled |= !isUsable();
        const auto role = control()->accessibleRole();
        if (role == QAccessible::CheckBox || role == QAccessible::RadioButton) {
            state.checkable = true;
            state.checked = control()->isSelected();
        } else if (control()->isSelected()) {
            state.pressed = true;
        }
        return state;
    }
    void *interface_cast(QAccessible::InterfaceType type) override {
        if (type == QAccessible::ValueInterface)
            return hasNumber() ? static_cast<QAccessibleValueInterface *>(this) : nullptr;
        return QAccessibleWidget::interface_cast(type);
    }

    QStringList actionNames() const override {
        QStringList names;
        if (isUsable()) {
            names << pressAction();
            if (control()->accessibleRange())
                names << increaseAction() << decreaseAction();
        }
        return names + QAccessibleWidget::actionNames();
    }
    void doAction(const QString &name) override {
        const auto range = control()->accessibleRange();
        if (!isUsable())
            return;
        if (name == pressAction())
            control()->activate();
        else if (range && name == increaseAction())
            setCurrentValue(range->value + range->step);
        else if (range && name == decreaseAction())
            setCurrentValue(range->value - range->step);
        else
            QAccessibleWidget::doAction(name);
    }

    QVariant currentValue() const override { return range().value; }
    QVariant minimumValue() const override { return range().minimum; }
    QVariant maximumValue() const override { return range().maximum; }
    QVariant minimumStepSize() const override { return range().step; }
    void setCurrentValue(const QVariant &value) override {
        const Control::Range limits = range();
        if (isUsable() && limits.maximum >= limits.minimum)
            control()->adjustTo(std::clamp(value.toDouble(), limits.minimum, limits.maximum));
    }

private:
    Control *control() const { return static_cast<Control *>(widget()); }
    /// A choice has a place among others, which nobody wants to hear as a number.
    bool hasNumber() const {
        return control()->accessibleRange() && control()->accessibleRole() != QAccessible::ComboBox;
    }
    bool isUsable() const { return control()->isEnabled() && Accessibility::isInReach(control()); }
    Control::Range range() const { return control()->accessibleRange().value_or(Control::Range{}); }
};

/// What is to be said. Qt 6.4 has no announcements of its own, but screen readers read a notification that
/// shows.
class Announcement : public QWidget {
public:
    using QWidget::QWidget;
};

/// Has other parts than its children.
class ArrangedAccessible : public QAccessibleWidget {
public:
    using QAccessibleWidget::QAccessibleWidget;

    int childCount() const override { return int(parts().size()); }
    QAccessibleInterface *child(int index) const override { return parts().value(index); }
    int indexOfChild(const QAccessibleInterface *child) const override {
        return int(parts().indexOf(const_cast<QAccessibleInterface *>(child)));
    }

protected:
    virtual QList<QAccessibleInterface *> parts() const {
        QList<QAccessibleInterface *> parts;
        for (int index = 0; index < QAccessibleWidget::childCount(); ++index)
            parts << QAccessibleWidget::child(index);
        return parts;
    }
};

/// Shows only what the user can use: not the screens beneath a presented one.
class WindowAccessible : public ArrangedAccessible {
public:
    explicit WindowAccessible(Window *window)
        : ArrangedAccessible(window, QAccessible::Window) {}

private:
    QList<QAccessibleInterface *> parts() const override {
        auto parts = ArrangedAccessible::parts();
        parts.removeIf([window = static_cast<const Window *>(widget())](const auto *part) {
            return !part || window->covers(qobject_cast<QWidget *>(part->object()));
        });
        return parts;
    }
};

/// With what it leaves free below it, which would be hidden with the screens beneath.
class PresentationAccessible : public ArrangedAccessible {
public:
    explicit PresentationAccessible(PresentationHost *host)
        : ArrangedAccessible(host, QAccessible::Dialog) {}
    QAccessible::State state() const override {
        auto state = QAccessibleWidget::state();
        state.modal = true;
        return state;
    }

private:
    QList<QAccessibleInterface *> parts() const override {
        auto parts = ArrangedAccessible::parts();
        if (QWidget *free = static_cast<const PresentationHost *>(widget())->freeView())
            parts << QAccessible::queryAccessibleInterface(free);
        return parts;
    }
};

QAccessibleInterface *makeInterface(const QString &, QObject *object) {
    if (auto *control = dynamic_cast<Control *>(object))
        return new ControlAccessible(control);
    if (auto *announcement = dynamic_cast<Announcement *>(object))
        return new QAccessibleWidget(announcement, QAccessible::Notification);
    if (auto *host = dynamic_cast<PresentationHost *>(object))
        return new PresentationAccessible(host);
    if (auto *window = dynamic_cast<Window *>(object))
        return new WindowAccessible(window);
    if (auto *bar = dynamic_cast<NavigationBar *>(object))
        return new QAccessibleWidget(bar, QAccessible::ToolBar);
    if (auto *bar = dynamic_cast<Toolbar *>(object))
        return new QAccessibleWidget(bar, QAccessible::ToolBar);
    if (auto *field = dynamic_cast<QLineEdit *>(object))
        return makeTextFieldInterface(field);
    return makeTableInterface(object);
}

} // namespace

void Accessibility::install() {
    static bool isInstalled = false;
    if (std::exchange(isInstalled, true))
        return;
    QAccessible::installFactory(makeInterface);
    filterAccessibleEvents();
}

static std::function<void(const QString &)> &listener() {
    static std::function<void(const QString &)> listener;
    return listener;
}

void Accessibility::setListener(std::function<void(const QString &)> newListener) {
    listener() = std::move(newListener);
}

bool Accessibility::isInReach(const QWidget *widget) {
    const QWidget *menu = QApplication::activePopupWidget();
    const auto *window = Window::around(widget);
    return (!menu || widget->window() == menu) &&
           !(window && window->covers(widget) && !window->leavesFree(widget));
}

bool Accessibility::isActive() {
    return listener() || QAccessible::isActive();
}

void Accessibility::announce(const QString &text) {
    if (listener()) {
        listener()(text);
        return;
    }
    QWidget *window = QApplication::activeWindow();
    if (text.isEmpty() || !window || !QAccessible::isActive())
        return;
    static QPointer<Announcement> last;
    delete last;
    last = new Announcement(window);
    last->setAttribute(Qt::WA_TransparentForMouseEvents);
    last->setAccessibleName(text);
    last->resize(1, 1);
    last->show();
    MainLoop::shared()
        .after(5,
            [announcement = last] {
                if (announcement)
                    announcement->deleteLater();
            })
        .release();
}
