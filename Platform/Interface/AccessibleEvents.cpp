#include "Platform/Interface/AccessibleEvents.h"

#include "Platform/Interface/Control.h"
#include "Platform/Kernel/MainLoop.h"

#include <QAccessible>
#include <QHash>
#include <QLineEdit>
#include <QPointer>
#include <QTableView>

namespace {

constexpr double ValueSeconds = 1;

/// What was last told of one thing.
struct Told {
    QString name, description;
    double valueTime = 0;
    bool hasTold = false, isValueWaiting = false, isNameWaiting = false, isDescriptionWaiting = false;
};

QHash<QObject *, Told> &allTold() {
    // Things may go after all that is static.
    static auto &told = *new QHash<QObject *, Told>;
    return told;
}

Told &toldOf(QObject *object) {
    auto told = allTold().find(object);
    if (told == allTold().end()) {
        told = allTold().insert(object, {});
        QObject::connect(object, &QObject::destroyed, [object] { allTold().remove(object); });
    }
    return *told;
}

/// What was last told to have the keyboard: to compare with, since it may have gone.
const QObject *&toldFocus() {
    static const QObject *object = nullptr;
    return object;
}

void filter(QAccessibleEvent *event);

void pass(QAccessibleEvent *event) {
    QAccessible::installUpdateHandler(nullptr);
    QAccessible::updateAccessibility(event);
    QAccessible::installUpdateHandler(filter);
}

void passValue(QObject *object) {
    auto *thing = QAccessible::queryAccessibleInterface(object);
    auto *value = thing ? thing->valueInterface() : nullptr;
    if (!value)
        return;
    QAccessibleValueChangeEvent event(object, value->currentValue());
    pass(&event);
}

void filterValue(QAccessibleEvent *event) {
    QObject *object = event->object();
    // Control::sayValue() says it in words. What changes by itself would be read out on and on.
    const auto *control = dynamic_cast<const Control *>(object);
    if (control && control->hasFocus() && !control->accessibleValue().isEmpty())
        return;
    Told &told = toldOf(object);
    const double now = MainLoop::shared().uptime(), next = told.valueTime + ValueSeconds;
    if (!std::exchange(told.hasTold, true) || now >= next) {
        told.valueTime = now;
        pass(event);
        return;
    }
    if (std::exchange(told.isValueWaiting, true))
        return;
    MainLoop::shared()
        .after(next - now,
            [object = QPointer(object)] {
                if (!object)
                    return;
                Told &told = toldOf(object);
                told.isValueWaiting = false;
                told.valueTime = MainLoop::shared().uptime();
                passValue(object);
            })
        .release();
}

/// A name is put together in several steps: what counts is the last one. The first names of a new screen are
/// no news, and readers that get too many at once hear nothing else.
void filterText(QObject *object, QAccessible::Event type) {
    const bool isName = type == QAccessible::NameChanged;
    if (std::exchange(isName ? toldOf(object).isNameWaiting : toldOf(object).isDescriptionWaiting, true))
        return;
    const auto *widget = qobject_cast<const QWidget *>(object);
    const bool isShown = !widget || widget->isVisible();
    MainLoop::shared().post([object = QPointer(object), type, isName, isShown] {
        const auto *thing = object ? QAccessible::queryAccessibleInterface(object) : nullptr;
        if (!thing)
            return;
        Told &told = toldOf(object);
        (isName ? told.isNameWaiting : told.isDescriptionWaiting) = false;
        const QString text = thing->text(isName ? QAccessible::Name : QAccessible::Description);
        const QString before = std::exchange(isName ? told.name : told.description, text);
        if (before == text || (before.isEmpty() && !isShown && object != toldFocus()))
            return;
        QAccessibleEvent event(object, type);
        pass(&event);
    });
}

/// Typing is heard, but not what.
void filterTyping(QAccessibleEvent *event) {
    const auto *field = qobject_cast<QLineEdit *>(event->object());
    if (!field || field->echoMode() == QLineEdit::Normal)
        return pass(event);
    const auto hidden = [](const QString &text) { return QString(text.size(), u'•'); };
    if (event->type() == QAccessible::TextInserted) {
        const auto *inserted = static_cast<QAccessibleTextInsertEvent *>(event);
        QAccessibleTextInsertEvent other(
            event->object(), inserted->changePosition(), hidden(inserted->textInserted()));
        pass(&other);
    } else if (event->type() == QAccessible::TextRemoved) {
        const auto *removed = static_cast<QAccessibleTextRemoveEvent *>(event);
        QAccessibleTextRemoveEvent other(
            event->object(), removed->changePosition(), hidden(removed->textRemoved()));
        pass(&other);
    } else {
        const auto *updated = static_cast<QAccessibleTextUpdateEvent *>(event);
        QAccessibleTextUpdateEvent other(event->object(), updated->changePosition(),
            hidden(updated->textRemoved()), hidden(updated->textInserted()));
        pass(&other);
    }
}

void filter(QAccessibleEvent *event) {
    // What has no object stands for a row; nothing comes too often from there.
    if (!event->object())
        return pass(event);
    switch (event->type()) {
    case QAccessible::Focus: {
        // A calendar tells of its chosen day also while the keyboard is elsewhere, and readers then say the
        // numbers of the whole week. The picker says which day it is.
        if (event->child() >= 0 && qobject_cast<const QTableView *>(event->object()))
            return;
        // Readers remember what they have seen: perhaps that a sheet lay over it, which nobody tells them
        // when the sheet goes, or the words of a value that has changed by itself since.
        QAccessible::State changed;
        changed.disabled = true;
        QAccessibleStateChangeEvent use(event->object(), changed);
        pass(&use);
        const auto *control = dynamic_cast<const Control *>(event->object());
        if (control && !control->accessibleValue().isEmpty()) {
            QAccessibleEvent words(event->object(), QAccessible::DescriptionChanged);
            pass(&words);
        }
        toldFocus() = event->object();
        return pass(event);
    }
    case QAccessible::ValueChanged:
        return filterValue(event);
    case QAccessible::NameChanged:
    case QAccessible::DescriptionChanged:
        return filterText(event->object(), event->type());
    case QAccessible::TextInserted:
    case QAccessible::TextRemoved:
    case QAccessible::TextUpdated:
    case QAccessible::TextCaretMoved:
    case QAccessible::TextSelectionChanged:
        // Qt tells of a field's caret before it tells that the keyboard is there. Readers would take that for
        // the whole news, and name no field.
        if (toldFocus() && event->object() != toldFocus())
            return;
        return event->type() == QAccessible::TextCaretMoved ||
                       event->type() == QAccessible::TextSelectionChanged
                   ? pass(event)
                   : filterTyping(event);
    default:
        pass(event);
    }
}

} // namespace

void filterAccessibleEvents() {
    QAccessible::installUpdateHandler(filter);
}
