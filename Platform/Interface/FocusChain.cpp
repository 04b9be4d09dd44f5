/*
 * Moves the keyboard focus in reading order and keeps track of whether a press or a key came last.
 * moveFocus() lets a Reader collect the candidates of its scopes into one flat list, looks up the
 * current widget there and steps on by one, wrapping at the ends. PressWatch, an event filter on
 * the application, keeps the flag that moveFocus() turns into a focus reason. The flag stays false
 * until hideFocusAfterPresses() has installed that filter.
 */
#include "Platform/Interface/FocusChain.h"

#include "Platform/Interface/PresentationHost.h"
#include "Platform/Interface/TableView.h"

#include <QAbstractScrollArea>
#include <QApplication>

#include <algorithm>

namespace {
/// Finds what Tab reaches as one reads: line by line, and what stands in one part of a screen together.
class Reader {
public:
    Reader(const QWidget *from, const QWidget *skipped)
        : m_from(from)
        , m_skipped(skipped) {}

    void read(const QWidget *around) {
        QList<QWidget *> inside;
        for (QObject *child : around->children()) {
            auto *widget = qobject_cast<QWidget *>(child);
            if (widget && widget->isVisible() && !widget->isWindow())
                inside << widget;
        }
        // Sorted by top edge first; the stable sort leaves widgets of equal height in the order of
        // the children.
        std::stable_sort(inside.begin(), inside.end(),
            [](const QWidget *first, const QWidget *second) { return first->y() < second->y(); });
        const int forward = around->layoutDirection() == Qt::RightToLeft ? -1 : 1;
        for (auto start = inside.begin(); start != inside.end();) {
            const int bottom = (*start)->geometry().bottom();
            // A line ends before the first widget whose centre lies below the bottom of the line's
            // first widget. If that one covers 0 to 39, a widget from 10 to 49 (centre 29) joins
            // it, and one from 30 to 69 (centre 49) begins the next line.
            const auto end = std::find_if(start + 1, inside.end(),
                [bottom](const QWidget *widget) { return widget->geometry().center().y() > bottom; });
            // From right to left, the factor -1 turns the order of the left edges round.
            std::stable_sort(start, end, [forward](const QWidget *first, const QWidget *second) {
                return forward * first->x() < forward * second->x();
            });
            for (; start != end; ++start)
                add(*start);
        }
    }
    const QList<QWidget *> &found() const { return m_found; }

private:
    void add(QWidget *widget) {
        const bool takesFocus =
            (widget->focusPolicy() & Qt::TabFocus) && widget->isEnabled() && !widget->focusProxy();
        // The starting widget is listed even if it can't take the focus, or moveFocus() would have
        // no place to count from.
        if (takesFocus || widget == m_from)
            m_found << widget;
        const bool isOtherList = qobject_cast<QAbstractScrollArea *>(widget) &&
                                 (widget->focusPolicy() & Qt::TabFocus) && !widget->isAncestorOf(m_from);
        // The skipped widget may itself have been listed above; what is inside it is left out.
        if (widget != m_skipped && !isOtherList)
            read(widget);
    }

    const QWidget *const m_from, *const m_skipped;
    QList<QWidget *> m_found;
};

class PressWatch : public QObject {
public:
    using QObject::QObject;
    /// Rather than a key.
    inline static bool wasLast = false;

protected:
    // Returns false throughout, so that events are watched but still reach their targets.
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::KeyPress)
            wasLast = false;
        if (event->type() != QEvent::MouseButtonPress)
            return false;
        wasLast = true;
        QWidget *focused = QApplication::focusWidget();
        if (auto *control = dynamic_cast<Control *>(focused))
            control->setShowsFocus(false);
        else if (auto *table = dynamic_cast<TableView *>(focused))
            table->setShowsFocus(false);
        return false;
    }
};
} // namespace

void focusInSheet(QWidget *widget) {
    const auto *host = dynamic_cast<const PresentationHost *>(QApplication::focusWidget());
    if (host && host->isAncestorOf(widget))
        widget->setFocus(host->wasOpenedByKeyboard() ? Qt::TabFocusReason : Qt::OtherFocusReason);
}

void hideFocusAfterPresses() {
    // The application owns the watch, and the QPointer turns null with it, so a second call
    // installs nothing while the first watch lives.
    static QPointer<PressWatch> watch;
    if (watch)
        return;
    watch = new PressWatch(qApp);
    qApp->installEventFilter(watch);
}

bool showsFocus(const QWidget *widget) {
    const auto *control = dynamic_cast<const Control *>(widget);
    const auto *table = dynamic_cast<const TableView *>(widget);
    return (control && control->state() & Control::Focused) || (table && table->showsFocus());
}

bool moveFocus(const QList<QWidget *> &scopes, QWidget *from, bool next, const QWidget *skipped) {
    Reader reader(from, skipped);
    for (const QWidget *scope : scopes)
        reader.read(scope);
    const auto &found = reader.found();
    // The place is -1 if the starting widget lies outside the scopes.
    const qsizetype count = found.size(), place = found.indexOf(from);
    if (count == 0 || (count == 1 && place == 0))
        return false;
    // With 4 found, next goes from 3 to 0 and back goes from 0 to 3. From -1, next gives 0, and
    // back, which counts it as 0, gives 3.
    const qsizetype target = next ? (place + 1) % count : (std::max<qsizetype>(place, 0) + count - 1) % count;
    // Coming round to a form that begins with controls, one reads it from there. Elsewhere, the first row may
    // be "None".
    auto *table = next ? dynamic_cast<TableView *>(found[target]) : nullptr;
    const bool isForm = table && table->style() == TableView::Style::Grouped;
    if (const auto *first = isForm ? table->cellForRow({0, 0}) : nullptr) {
        // The table is told to go on from its first row before it gets the focus below, and just
        // if that row's cell holds something that Tab reaches.
        Reader controls(table, nullptr);
        controls.read(first);
        if (!controls.found().isEmpty())
            table->goOnFrom({0, 0});
    }
    // Where something goes that had the keyboard, such as in a phone that is turned, Qt looks for the next,
    // too.
    found[target]->setFocus(PressWatch::wasLast ? Qt::MouseFocusReason
                            : next              ? Qt::TabFocusReason
                                                : Qt::BacktabFocusReason);
    return true;
}
