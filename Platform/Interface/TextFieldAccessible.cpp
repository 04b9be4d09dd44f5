#include "Platform/Interface/TextFieldAccessible.h"

#include <QAccessibleWidget>
#include <QFontMetrics>
#include <QLineEdit>

namespace {

class TextFieldAccessible : public QAccessibleWidget,
                            public QAccessibleTextInterface,
                            public QAccessibleEditableTextInterface {
public:
    explicit TextFieldAccessible(QLineEdit *field)
        : QAccessibleWidget(field, QAccessible::EditableText) {}

    QString text(QAccessible::Text kind) const override {
        if (kind == QAccessible::Value)
            return field()->displayText();
        const QString text = QAccessibleWidget::text(kind);
        return text.isEmpty() && kind == QAccessible::Description ? field()->placeholderText() : text;
    }
    QAccessible::State state() const override {
        auto state = QAccessibleWidget::state();
        state.readOnly = field()->isReadOnly();
        state.editable = !state.readOnly;
        state.passwordEdit = isSecret();
        state.selectableText = true;
        return state;
    }
    void *interface_cast(QAccessible::InterfaceType type) override {
        if (type == QAccessible::TextInterface)
            return static_cast<QAccessibleTextInterface *>(this);
        if (type == QAccessible::EditableTextInterface)
            return static_cast<QAccessibleEditableTextInterface *>(this);
        return QAccessibleWidget::interface_cast(type);
    }

    int characterCount() const override { return int(field()->text().size()); }
    QString text(int start, int end) const override {
        return isSecret() || start > end ? QString() : field()->text().mid(start, end - start);
    }
    QString attributes(int, int *start, int *end) const override {
        *start = 0;
        *end = characterCount();
        return {};
    }

    int cursorPosition() const override { return field()->cursorPosition(); }
    void setCursorPosition(int position) override { field()->setCursorPosition(position); }
    void scrollToSubstring(int start, int end) override {
        setCursorPosition(end);
        setCursorPosition(start);
    }
    int offsetAtPoint(const QPoint &point) const override {
        return field()->cursorPositionAt(field()->mapFromGlobal(point));
    }
    QRect characterRect(int offset) const override {
        const QString shown = field()->displayText();
        if (offset < 0 || offset >= shown.size())
            return {};
        const QFontMetrics metrics(field()->font());
        const auto widthUntil = [&](int place) { return metrics.horizontalAdvance(shown, place); };
        const QRect cursor = field()->inputMethodQuery(Qt::ImCursorRectangle).toRect();
        const QPoint place(
            cursor.center().x() + widthUntil(offset) - widthUntil(cursorPosition()), cursor.y());
        return {
            field()->mapToGlobal(place), QSize(metrics.horizontalAdvance(shown[offset]), cursor.height())};
    }

    int selectionCount() const override { return field()->hasSelectedText() ? 1 : 0; }
    void selection(int index, int *start, int *end) const override {
        const bool isThere = index == 0 && field()->hasSelectedText();
        *start = isThere ? field()->selectionStart() : 0;
        *end = isThere ? field()->selectionEnd() : 0;
    }
    void setSelection(int index, int start, int end) override {
        if (index == 0)
            field()->setSelection(start, end - start);
    }
    void addSelection(int start, int end) override { setSelection(0, start, end); }
    void removeSelection(int) override { field()->deselect(); }

    void insertText(int offset, const QString &text) override { replaceText(offset, offset, text); }
    void deleteText(int start, int end) override { replaceText(start, end, {}); }
    void replaceText(int start, int end, const QString &text) override {
        if (!field()->isReadOnly())
            field()->setText(field()->text().replace(start, end - start, text));
    }

private:
    QLineEdit *field() const { return static_cast<QLineEdit *>(widget()); }
    bool isSecret() const { return field()->echoMode() != QLineEdit::Normal; }
};

} // namespace

QAccessibleInterface *makeTextFieldInterface(QLineEdit *field) {
    return new TextFieldAccessible(field);
}
