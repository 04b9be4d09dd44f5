#include "Platform/Interface/TextView.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/ScrollIndicator.h"
#include "Platform/Interface/TextTouch.h"
#include "Platform/Interface/Theme.h"

#include <QAbstractTextDocumentLayout>
#include <QContextMenuEvent>
#include <QDropEvent>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QPointer>
#include <QScrollBar>
#include <QScroller>
#include <QTextBlock>
#include <QTextLayout>

namespace {

QString plain(QString text) {
    return text.replace(QChar::ParagraphSeparator, '\n').replace(QChar::LineSeparator, '\n');
}

struct Edit {
    QTextCursor range;
    QString replacement;
    bool isEdit = false;
};

// What a key is about to do to the text.
Edit editOf(QKeyEvent *event, QTextCursor cursor) {
    const auto removing = [&](QTextCursor::MoveOperation way) {
        if (!cursor.hasSelection())
            cursor.movePosition(way, QTextCursor::KeepAnchor);
        return Edit{cursor, {}, cursor.hasSelection()};
    };
    static const std::pair<QKeySequence::StandardKey, QTextCursor::MoveOperation> removals[] = {
        {QKeySequence::Delete, QTextCursor::NextCharacter},
        {QKeySequence::DeleteStartOfWord, QTextCursor::PreviousWord},
        {QKeySequence::DeleteEndOfWord, QTextCursor::NextWord},
        {QKeySequence::DeleteEndOfLine, QTextCursor::EndOfBlock},
        {QKeySequence::Backspace, QTextCursor::PreviousCharacter},
    };
    for (const auto &[keys, way] : removals) {
        if (event->matches(keys))
            return removing(way);
    }
    if (event->key() == Qt::Key_Backspace && !(event->modifiers() & ~Qt::ShiftModifier))
        return removing(QTextCursor::PreviousCharacter);
    if (event->matches(QKeySequence::InsertParagraphSeparator) ||
        event->matches(QKeySequence::InsertLineSeparator))
        return {cursor, u"\n"_s, true};
    const QString text = event->text();
    const bool isCommand =
        (event->modifiers() & (Qt::ControlModifier | Qt::AltModifier)) == Qt::ControlModifier;
    if (!isCommand && !text.isEmpty() && (text[0].isPrint() || text[0] == '\t'))
        return {cursor, text, true};
    return {};
}

} // namespace

TextView::TextView(QWidget *parent)
    : QTextEdit(parent) {
    setFrameShape(QFrame::NoFrame);
    setAcceptRichText(false);
    setTabChangesFocus(true);
    setFont(Theme::font(Theme::TextStyle::MessageText));
    viewport()->setAutoFillBackground(false);
    // Drawn here, where the text will begin. QTextEdit knows the document's margin only.
    QPalette palette;
    palette.setColor(QPalette::PlaceholderText, Qt::transparent);
    setPalette(palette);
    // Asked before editing begins.
    setFocusPolicy(Qt::TabFocus);
    new ScrollIndicator(this);
    new TextTouch(this);
    connect(this, &QTextEdit::textChanged, this, [this] {
        if (const auto delegate = m_delegate.lock())
            delegate->textViewDidChange(this);
    });
    connect(this, &QTextEdit::cursorPositionChanged, this, [this] {
        if (const auto delegate = m_delegate.lock())
            delegate->textViewDidChangeSelection(this);
    });
}

bool TextView::allows(const QTextCursor &range, const QString &replacement) {
    m_isTyped = true;
    const auto delegate = m_delegate.lock();
    return !delegate || delegate->textViewShouldChangeText(this, range.selectionStart(),
                            range.selectionEnd() - range.selectionStart(), replacement);
}

void TextView::paintEvent(QPaintEvent *event) {
    // Only while it paints: where the caret has no width, Qt leaves it behind when it moves.
    auto *layout = document()->documentLayout();
    const QVariant caretWidth = layout->property("cursorWidth");
    layout->setProperty("cursorWidth", 0);
    QTextEdit::paintEvent(event);
    layout->setProperty("cursorWidth", caretWidth);
    if (hasFocus() && !isReadOnly()) {
        QPainter painter(viewport());
        drawCaret(painter, cursorRect(), document()->isEmpty());
    }
    if (placeholderText().isEmpty() || !document()->isEmpty() ||
        !document()->firstBlock().layout()->preeditAreaText().isEmpty())
        return;
    const QRect start = cursorRect();
    const int side =
        layoutDirection() == Qt::RightToLeft ? viewport()->width() - start.right() : start.left();
    QPainter painter(viewport());
    painter.setFont(font());
    painter.setPen(QGuiApplication::palette().color(QPalette::PlaceholderText));
    painter.drawText(viewport()->rect().adjusted(side, start.top(), -side, 0),
        Qt::AlignTop | Qt::TextWordWrap, placeholderText());
}

void TextView::keyPressEvent(QKeyEvent *event) {
    if (!isReadOnly()) {
        if (event->matches(QKeySequence::Cut)) {
            cutSelection(true);
            return;
        }
        const Edit edit = editOf(event, textCursor());
        const QPointer self(this);
        if (edit.isEdit && !allows(edit.range, edit.replacement)) {
            if (self)
                event->accept();
            return;
        }
        if (!self)
            return;
        if (edit.isEdit && edit.replacement.isEmpty()) {
            // Exactly what was asked for.
            QTextCursor(edit.range).removeSelectedText();
            ensureCursorVisible();
            return;
        }
        // QTextEdit would rather change how an empty paragraph looks than begin another one.
        if (edit.isEdit && event->matches(QKeySequence::InsertParagraphSeparator)) {
            QTextCursor(edit.range).insertBlock();
            ensureCursorVisible();
            return;
        }
        // A step of its own, or else Undo would take back all that was typed since the last paragraph.
        if (edit.isEdit && edit.replacement == u" ") {
            QTextCursor cursor = edit.range;
            cursor.beginEditBlock();
            cursor.insertText(edit.replacement);
            cursor.endEditBlock();
            ensureCursorVisible();
            return;
        }
    }
    QTextEdit::keyPressEvent(event);
}

void TextView::cutSelection(bool copies) {
    QTextCursor cursor = textCursor();
    if (!cursor.hasSelection() || !allows(cursor, {}))
        return;
    if (copies)
        copy();
    cursor.removeSelectedText();
}

void TextView::inputMethodEvent(QInputMethodEvent *event) {
    if (!event->commitString().isEmpty() || event->replacementLength() > 0) {
        QTextCursor range = textCursor();
        if (event->replacementLength() > 0) {
            range.setPosition(range.selectionStart() + event->replacementStart());
            range.setPosition(range.position() + event->replacementLength(), QTextCursor::KeepAnchor);
        }
        if (!allows(range, event->commitString())) {
            QInputMethodEvent nothing;
            QTextEdit::inputMethodEvent(&nothing);
            return;
        }
    }
    QTextEdit::inputMethodEvent(event);
}

QMimeData *TextView::createMimeDataFromSelection() const {
    auto *data = new QMimeData;
    data->setText(plain(textCursor().selectedText()));
    return data;
}

void TextView::insertFromMimeData(const QMimeData *source) {
    if (source->hasText() && allows(textCursor(), plain(source->text())))
        QTextEdit::insertFromMimeData(source);
}

void TextView::dropEvent(QDropEvent *event) {
    // Text that is dragged within the view would go from its old place unasked.
    if (event->source() == this || event->source() == viewport()) {
        event->setDropAction(Qt::CopyAction);
        event->ignore();
        return;
    }
    QTextEdit::dropEvent(event);
}

void TextView::contextMenuEvent(QContextMenuEvent *event) {
    QMenu *menu = createStandardContextMenu(event->pos());
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto actions = menu->actions();
    for (QAction *action : actions) {
        const bool isCut = action->objectName() == QLatin1String("edit-cut");
        if (!isCut && action->objectName() != QLatin1String("edit-delete"))
            continue;
        action->disconnect();
        connect(action, &QAction::triggered, this, [this, isCut] { cutSelection(isCut); });
    }
    menu->popup(event->globalPos());
}

bool TextView::mayBegin() {
    const auto delegate = m_delegate.lock();
    return m_isEditing || isReadOnly() || !delegate || delegate->textViewShouldBeginEditing(this);
}

void TextView::mousePressEvent(QMouseEvent *event) {
    const QPointer self(this);
    if (!mayBegin()) {
        if (self)
            event->accept();
        return;
    }
    if (!self)
        return;
    setFocus(Qt::MouseFocusReason);
    // Just above a line, Qt would take the end of the one before.
    QPointF place = event->position();
    if (const QRect line = cursorRect(cursorForPosition(event->pos())); place.y() < line.top())
        place.setY(line.center().y());
    QMouseEvent inLine(event->type(), place, event->scenePosition(), event->globalPosition(), event->button(),
        event->buttons(), event->modifiers(), event->source(), event->pointingDevice());
    QTextEdit::mousePressEvent(&inLine);
}

void TextView::resizeEvent(QResizeEvent *event) {
    const bool wasInSight = hasFocus() && QRect(QPoint(), event->oldSize()).contains(cursorRect().center());
    const bool isWrappedAnew =
        event->oldSize().width() > 0 && event->oldSize().width() != event->size().width();
    // Who turns a phone to and fro reads on at the same line.
    if (isWrappedAnew && verticalScrollBar()->value() != m_placeScrolled)
        m_place = cursorForPosition({}).position();
    const auto top = [this] {
        QTextCursor place(document());
        place.setPosition(std::min(m_place, document()->characterCount() - 1));
        return cursorRect(place).top();
    };
    const int formerTop = isWrappedAnew ? top() : 0;
    QTextEdit::resizeEvent(event);
    if (isWrappedAnew) {
        // A text that was thrown would go on to where its end was.
        QScroller::scroller(viewport())->stop();
        verticalScrollBar()->setValue(verticalScrollBar()->value() + top() - formerTop);
    }
    // Such as when a keyboard comes up on the screen.
    if (wasInSight)
        ensureCursorVisible();
    if (isWrappedAnew)
        m_placeScrolled = verticalScrollBar()->value();
}

void TextView::focusInEvent(QFocusEvent *event) {
    QTextEdit::focusInEvent(event);
    if (event->reason() != Qt::PopupFocusReason && event->reason() != Qt::ActiveWindowFocusReason)
        m_isTyped = false;
    if (isReadOnly() || std::exchange(m_isEditing, true))
        return;
    if (const auto delegate = m_delegate.lock())
        delegate->textViewDidBeginEditing(this);
}

void TextView::focusOutEvent(QFocusEvent *event) {
    QTextEdit::focusOutEvent(event);
    if (event->reason() == Qt::PopupFocusReason || event->reason() == Qt::ActiveWindowFocusReason)
        return;
    finishEditing();
}

void TextView::finishEditing() {
    if (!std::exchange(m_isEditing, false))
        return;
    if (const auto delegate = m_delegate.lock())
        delegate->textViewDidEndEditing(this);
}

bool TextView::event(QEvent *event) {
    // With another window active, the keyboard may have gone elsewhere without a word.
    if (event->type() == QEvent::WindowActivate && window()->focusWidget() != this)
        finishEditing();
    // Who has typed wants a tab. Who only passes goes on, and Shift+Tab always leaves.
    if (event->type() == QEvent::KeyPress && m_isTyped && !isReadOnly() &&
        static_cast<QKeyEvent *>(event)->keyCombination() == QKeyCombination(Qt::Key_Tab)) {
        keyPressEvent(static_cast<QKeyEvent *>(event));
        return true;
    }
    return QTextEdit::event(event);
}
