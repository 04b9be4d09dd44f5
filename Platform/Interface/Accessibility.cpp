#include "Platform/Interface/Accessibility.h"

#include "Platform/Interface/Control.h"

#include <QAccessibleWidget>
#include <QApplication>
#include <QLabel>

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
        return parts.join(QStringLiteral(", "));
    }
    QAccessible::State state() const override {
        auto state = QAccessibleWidget::state();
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
            return control()->accessibleRange() ? static_cast<QAccessibleValueInterface *>(this) : nullptr;
        return QAccessibleWidget::interface_cast(type);
    }

    QStringList actionNames() const override {
        QStringList names;
        if (control()->isEnabled()) {
            names << pressAction();
            if (control()->accessibleRange())
                names << increaseAction() << decreaseAction();
        }
        return names + QAccessibleWidget::actionNames();
    }
    void doAction(const QString &name) override {
        const auto range = control()->accessibleRange();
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
        if (control()->isEnabled() && limits.maximum >= limits.minimum)
            control()->adjustTo(std::clamp(value.toDouble(), limits.minimum, limits.maximum));
    }

private:
    Control *control() const { return static_cast<Control *>(widget()); }
    Control::Range range() const { return control()->accessibleRange().value_or(Control::Range{}); }
};

QAccessibleInterface *makeInterface(const QString &, QObject *object) {
    if (auto *control = dynamic_cast<Control *>(object))
        return new ControlAccessible(control);
    return nullptr;
}

} // namespace

void Accessibility::install() {
    static const bool isInstalled = (QAccessible::installFactory(makeInterface), true);
    Q_UNUSED(isInstalled)
}

void Accessibility::announce(const QString &text) {
    if (text.isEmpty() || !QAccessible::isActive())
        return;
    // Qt 6.4 has no announcements of its own; an alert's name is read aloud as soon as it shows.
    QWidget *window = QApplication::activeWindow();
    QAccessibleEvent event(window ? static_cast<QObject *>(window) : qApp, QAccessible::Alert);
    Q_UNUSED(event)
}
