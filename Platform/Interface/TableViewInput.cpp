#include "Platform/Interface/TableGestures.h"

#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/PresentationHost.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/Format.h"

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QStyle>

void TableView::setEditing(bool isEditing, bool) {
    if (std::exchange(m_isEditing, isEditing) == isEditing)
        return;
    updateCells();
}

void TableView::endRowEditing() {
    m_gestures->closeSwipe();
}

bool TableView::canDelete(const IndexPath &path) const {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    auto *self = const_cast<TableView *>(this);
    return source && contains(path) && source->canEditRow(self, path) &&
           (!delegate || delegate->editingStyleForRow(self, path) == EditingStyle::Delete);
}

void TableView::commit(EditingStyle style, const IndexPath &path) {
    if (const auto source = m_source.lock(); source && contains(path))
        source->commitEditing(this, style, path);
}

void TableView::moveByUser(const IndexPath &from, const IndexPath &proposed, bool animated) {
    const auto source = m_source.lock();
    const auto delegate = m_delegate.lock();
    if (!source || !contains(from) || !contains(proposed) || !source->canMoveRow(this, from))
        return;
    const IndexPath to = delegate ? delegate->targetForMove(this, from, proposed) : proposed;
    if (!contains(to) || to == from)
        return;
    source->moveRow(this, from, to);
    moveRow(from, to, animated);
}

bool TableView::openContextMenu(const IndexPath &path, const QPoint &globalPoint) {
    const auto delegate = m_delegate.lock();
    if (!contains(path))
        return false;
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    if (delegate)
        delegate->fillContextMenu(this, path, *menu);
    if (canDelete(path)) {
        QString title = delegate ? delegate->titleForDeleteButton(this, path) : QString();
        if (title.isEmpty())
            title = interfaceText("DeleteButtonTitle");
        const QVariant element = elementOf(path);
        menu->addAction(Icon::icon(u"trash"_s), title, this, [this, path, element] {
            // The list may have changed beneath the menu.
            if (contains(path) && elementOf(path) == element)
                commit(EditingStyle::Delete, path);
        });
    }
    if (menu->isEmpty()) {
        delete menu;
        return false;
    }
    connect(menu, &QMenu::aboutToHide, this, [this] { m_gestures->forgetHover(); });
    menu->popup(globalPoint);
    return true;
}

IndexPath TableView::firstCurrent() const {
    return contains(m_currentPlace) ? m_currentPlace : rowAtContent(verticalScrollBar()->value());
}

bool TableView::goOnFromGoneRow() {
    if (contains(m_current) || !contains(m_currentPlace))
        return false;
    setCurrent(m_currentPlace, true);
    return true;
}

void TableView::goOnFrom(const IndexPath &path) {
    if ((showsFocus() && contains(m_current)) || !contains(path))
        return;
    setCurrent(path, false);
    m_isCurrentGuessed = false;
}

void TableView::setCurrent(const IndexPath &path, bool scrolls) {
    const IndexPath before = std::exchange(m_current, path);
    m_isCurrentGuessed &= path == before;
    m_currentElement = contains(path) ? elementOf(path) : QVariant();
    if (scrolls)
        scrollToRow(path, Scroll::Nearest, false);
    for (const IndexPath &changed : {before, path}) {
        if (auto *cell = cellForRow(changed)) {
            cell->m_isCurrent = m_showsCurrent && changed == m_current && hasFocus();
            cell->update();
        }
    }
    if (path != before)
        speakCurrent();
}

/// Without rows, the list itself says what stands in their place.
void TableView::speakCurrent() {
    QWidget *place = rowAtContent(0).isValid() ? static_cast<QWidget *>(cellForRow(m_current)) : this;
    if (!place || !hasFocus() || !QAccessible::isActive())
        return;
    QAccessibleEvent event(place, QAccessible::Focus);
    QAccessible::updateAccessibility(&event);
}

/// A screen reader stays at the row. What pressing it has checked there is said for it: of rows, readers
/// don't tell that.
void TableView::activateCurrent() {
    const auto isChecked = [this] {
        auto *cell = Accessibility::isActive() ? cellForRow(m_current) : nullptr;
        const auto *thing = cell ? QAccessible::queryAccessibleInterface(cell) : nullptr;
        return thing && thing->state().checked;
    };
    const bool wasChecked = isChecked();
    const QPointer self(this);
    activate(m_current);
    auto *cell = self ? cellForRow(m_current) : nullptr;
    if (!cell || isChecked() == wasChecked)
        return;
    QAccessible::State changed;
    changed.checked = true;
    QAccessibleStateChangeEvent event(cell, changed);
    QAccessible::updateAccessibility(&event);
    const auto places = focusableIn(m_current);
    const auto *control = places.size() == 1 ? dynamic_cast<const Control *>(places.first()) : nullptr;
    const bool isSwitch = control && control->accessibleRole() == QAccessible::CheckBox;
    Accessibility::announce(interfaceText(isSwitch     ? (wasChecked ? "Off" : "On")
                                          : wasChecked ? "RowUnchecked"
                                                       : "RowChecked"));
}

void TableView::setShowsFocus(bool shows) {
    if (std::exchange(m_showsCurrent, shows) != shows)
        setCurrent(m_current, false);
}

bool TableView::viewportEvent(QEvent *event) {
    if (event->type() == QEvent::LayoutRequest)
        arrange();
    if (event->type() == QEvent::UngrabMouse)
        m_gestures->cancel();
    return QAbstractScrollArea::viewportEvent(event);
}

void TableView::showEvent(QShowEvent *event) {
    QAbstractScrollArea::showEvent(event);
    load();
    layOutCells();
}

void TableView::resizeEvent(QResizeEvent *event) {
    QAbstractScrollArea::resizeEvent(event);
    // What is typed into stays in sight, such as when a keyboard comes up on the screen.
    const QWidget *focused = QApplication::focusWidget();
    const bool isInside = focused && focused != this && viewport()->isAncestorOf(focused) &&
                          focused->testAttribute(Qt::WA_InputMethodEnabled);
    const auto place = [&] {
        const bool isLow = focused->height() <= 2 * Theme::TouchSize;
        const QRect part =
            isLow ? focused->rect() : focused->inputMethodQuery(Qt::ImCursorRectangle).toRect();
        return part.translated(focused->mapTo(viewport(), QPoint()));
    };
    const bool wasInSight = isInside && place().intersects(QRect({}, event->oldSize()));
    arrange();
    if (!wasInSight)
        return;
    const QScopedValueRollback scrolling(m_scrollsItself, true);
    auto *bar = verticalScrollBar();
    const int below = place().bottom() + 1 - (viewport()->height() - m_bottomInset);
    bar->setValue(bar->value() + std::min(std::max(below, 0), std::max(place().top(), 0)));
}

void TableView::changeEvent(QEvent *event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::FontChange && !m_isStale)
        reloadData();
}

void TableView::paintEvent(QPaintEvent *event) {
    QPainter painter(viewport());
    const int offset = verticalScrollBar()->value();
    const bool isGrouped = m_style == Style::Grouped;
    for (const Section &section : m_sections) {
        const QRect all(rowsLeft(), section.top - offset, rowsWidth(), section.bottom() - section.top);
        if (!all.intersects(event->rect()))
            continue;
        const int margin = isGrouped ? Theme::CardMargin : Theme::OuterMargin;
        const int flags = int(Qt::TextWordWrap | QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft));
        painter.setPen(Theme::color(Theme::Color::SecondaryLabel));
        if (!section.headerView && !section.header.isEmpty()) {
            const int above = isGrouped ? 10 : 0;
            painter.setFont(headerFont());
            painter.drawText(QRect(all.left() + margin, all.top() + above, all.width() - 2 * margin,
                                 section.headerHeight - above),
                flags | Qt::AlignVCenter, section.header);
        }
        if (!section.footerView && !section.footer.isEmpty()) {
            painter.setFont(Theme::font(Theme::TextStyle::Footnote));
            painter.drawText(QRect(all.left() + margin, all.bottom() + 1 - section.footerHeight + 7,
                                 all.width() - 2 * margin, section.footerHeight),
                flags, section.footer);
        }
    }
}

void TableView::mousePressEvent(QMouseEvent *event) {
    if (event->button() != Qt::LeftButton)
        return;
    m_scrollAnimation.stop();
    m_gestures->press(event);
}

void TableView::mouseMoveEvent(QMouseEvent *event) {
    m_gestures->move(event);
}

void TableView::mouseReleaseEvent(QMouseEvent *event) {
    if (event->button() == Qt::LeftButton)
        m_gestures->release(event);
}

void TableView::contextMenuEvent(QContextMenuEvent *event) {
    const bool isKeyboard = event->reason() == QContextMenuEvent::Keyboard;
    const IndexPath path = isKeyboard ? m_current : indexPathAt(event->pos());
    openContextMenu(
        path, isKeyboard ? viewport()->mapToGlobal(rectForRow(path).center()) : event->globalPos());
}

void TableView::dragEnterEvent(QDragEnterEvent *event) {
    // What comes from here is here.
    if (event->source() == this)
        return;
    if (const auto delegate = m_delegate.lock(); delegate && delegate->canDrop(this, event->mimeData()))
        event->acceptProposedAction();
}

void TableView::dragMoveEvent(QDragMoveEvent *event) {
    event->acceptProposedAction();
}

void TableView::dropEvent(QDropEvent *event) {
    const auto delegate = m_delegate.lock();
    if (!delegate || !delegate->canDrop(this, event->mimeData()))
        return;
    // What is dropped stays where it came from.
    event->setDropAction(Qt::CopyAction);
    event->accept();
    delegate->drop(this, event->mimeData(), indexPathAt(event->position().toPoint()));
}

void TableView::keyPressEvent(QKeyEvent *event) {
    const auto go = [&](const IndexPath &path) {
        m_showsCurrent = true;
        // From a control inside a row, the keyboard comes back to the rows.
        setFocus(Qt::OtherFocusReason);
        if (contains(path))
            setCurrent(path, true);
        m_isCurrentGuessed = false;
        if (const auto delegate = m_delegate.lock())
            delegate->didScrollByUser(this);
    };
    const bool isMoving = event->modifiers() & Qt::AltModifier;
    switch (event->key()) {
    case Qt::Key_Up:
    case Qt::Key_Down: {
        const IndexPath from = m_current;
        const IndexPath to =
            contains(from) ? neighbour(from, event->key() == Qt::Key_Down ? 1 : -1) : firstCurrent();
        if (isMoving && contains(from)) {
            moveByUser(from, to);
            scrollToRow(m_current, Scroll::Nearest, false);
            if (const auto *cell = m_current == from ? nullptr : cellForRow(m_current))
                Accessibility::announce(format(interfaceText("ChoiceOfSeveral"), cell->accessibleName(),
                    m_current.row + 1, numberOfRows(m_current.section)));
            return;
        }
        // At the end, the user still has to see where that is.
        go(contains(to) ? to : from);
        return;
    }
    case Qt::Key_Left:
    case Qt::Key_Right: {
        // A row that is a slider or a choice takes these keys as its control would.
        const auto places = focusableIn(m_current);
        auto *control = places.size() == 1 ? dynamic_cast<Control *>(places.first()) : nullptr;
        if (!control || !control->accessibleRange() || !hasFocus() || m_isCurrentGuessed ||
            (event->modifiers() & ~Qt::KeypadModifier))
            break;
        // Through the application, a key that the control leaves would come back here.
        static_cast<QObject *>(control)->event(event);
        return;
    }
    case Qt::Key_Home:
        go(rowAtContent(0));
        return;
    case Qt::Key_End:
        for (int section = numberOfSections() - 1; section >= 0; --section) {
            if (numberOfRows(section) > 0) {
                go({section, numberOfRows(section) - 1});
                return;
            }
        }
        return;
    case Qt::Key_PageUp:
    case Qt::Key_PageDown: {
        const int page = viewport()->height() * (event->key() == Qt::Key_PageDown ? 1 : -1);
        const int y = contains(m_current) ? contentRectForRow(m_current).top() : verticalScrollBar()->value();
        const IndexPath target = rowAtContent(std::max(0, y + page));
        if (target.isValid())
            go(target);
        else
            go({numberOfSections() - 1, numberOfRows(numberOfSections() - 1) - 1});
        return;
    }
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Space:
    case Qt::Key_Select:
        // A key that is held chooses one row, once.
        if (event->isAutoRepeat())
            return;
        if (const auto delegate = m_delegate.lock(); event->key() == Qt::Key_Space && delegate &&
                                                     contains(m_current) &&
                                                     delegate->pressSpace(this, m_current))
            return;
        setShowsFocus(true);
        // Nobody has seen yet which row that is.
        if (!std::exchange(m_isCurrentGuessed, false) && contains(m_current))
            activateCurrent();
        return;
    case Qt::Key_Delete:
        if (!hasFocus() || m_isCurrentGuessed || !canDelete(m_current))
            break;
        // A key that is held too long takes no more than one.
        if (const auto delegate = m_delegate.lock();
            !event->isAutoRepeat() && !(delegate && delegate->pressDelete(this, m_current)))
            commit(EditingStyle::Delete, m_current);
        return;
    case Qt::Key_F2:
        if (const auto delegate = m_delegate.lock(); delegate && contains(m_current))
            delegate->renameRow(this, m_current);
        return;
    case Qt::Key_A:
        if (!event->matches(QKeySequence::SelectAll) || !isSelectingSeveral())
            break;
        for (IndexPath path = rowAtContent(0); contains(path); path = neighbour(path, 1)) {
            const auto delegate = m_delegate.lock();
            if (!isRowSelected(path) && (!delegate || (delegate->shouldIndentWhileEditing(this, path) &&
                                                          delegate->isChosenWithAll(this, path))))
                choose(path);
        }
        return;
    case Qt::Key_C: {
        const auto delegate = m_delegate.lock();
        if (!event->matches(QKeySequence::Copy) || !delegate || !contains(m_current))
            break;
        delegate->copyRow(this, m_current);
        return;
    }
    case Qt::Key_V: {
        const auto delegate = m_delegate.lock();
        const auto *data = QGuiApplication::clipboard()->mimeData();
        if (!event->matches(QKeySequence::Paste) || !delegate || !delegate->canDrop(this, data))
            break;
        delegate->drop(this, data, m_current);
        return;
    }
    case Qt::Key_Escape:
        if (!m_gestures->isMovingRow())
            break;
        m_gestures->cancel();
        return;
    default:
        break;
    }
    // A row with a text takes what is typed.
    const auto places = focusableIn(m_current);
    auto *field = places.size() == 1 ? dynamic_cast<TextField *>(places.first()) : nullptr;
    const bool isLetter = !event->text().isEmpty() && event->text()[0].isPrint() &&
                          !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
    if (field && isLetter && hasFocus() && !m_isCurrentGuessed) {
        field->beginEditing();
        static_cast<QObject *>(field)->event(event);
        return;
    }
    event->ignore();
}

IndexPath TableView::neighbour(IndexPath path, int direction) const {
    path.row += direction;
    while (!contains(path)) {
        path.section += direction;
        if (path.section < 0 || path.section >= numberOfSections())
            return {};
        path.row = direction > 0 ? 0 : numberOfRows(path.section) - 1;
    }
    return path;
}

QList<QWidget *> TableView::focusableIn(const IndexPath &path) const {
    QList<QWidget *> found;
    const auto *cell = cellForRow(path);
    if (!cell)
        return found;
    const auto inside = cell->findChildren<QWidget *>();
    for (QWidget *widget : inside) {
        if ((widget->focusPolicy() & Qt::TabFocus) && widget->isEnabled() && widget->isVisible() &&
            !widget->focusProxy())
            found << widget;
    }
    const int forward = layoutDirection() == Qt::RightToLeft ? -1 : 1;
    std::stable_sort(found.begin(), found.end(), [&](QWidget *first, QWidget *second) {
        return forward * first->mapTo(cell, QPoint()).x() < forward * second->mapTo(cell, QPoint()).x();
    });
    return found;
}

// Tab goes from the list into the current row. In a form it goes on through all rows, in a long list on to
// what stands after the list.
bool TableView::focusNextPrevChild(bool next) {
    QWidget *focused = QApplication::focusWidget();
    const bool isInside = focused && focused != this && viewport()->isAncestorOf(focused);
    const bool goesOn = m_style == Style::Grouped;
    const int direction = next ? 1 : -1;
    if (isInside || (next && hasFocus())) {
        IndexPath path = m_current;
        auto places = focusableIn(path);
        qsizetype place = isInside ? places.indexOf(focused) + direction : 0;
        while (place < 0 || place >= places.size()) {
            path = goesOn ? neighbour(path, direction) : IndexPath();
            if (!path.isValid())
                break;
            if (!cellForRow(path) || !viewport()->rect().contains(rectForRow(path)))
                scrollToRow(path, Scroll::Nearest, false);
            places = focusableIn(path);
            place = next ? 0 : places.size() - 1;
        }
        if (place >= 0 && place < places.size()) {
            places[place]->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
            return true;
        }
        if (!next) {
            setFocus(Qt::BacktabFocusReason);
            return true;
        }
    }
    QList<QWidget *> scopes{window()};
    for (QWidget *around = parentWidget(); around; around = around->parentWidget()) {
        if (const auto *host = dynamic_cast<PresentationHost *>(around)) {
            scopes = host->focusScopes();
            break;
        }
    }
    return moveFocus(scopes, this, next, viewport());
}

void TableView::focusMoved(QWidget *now) {
    if (now && now != this && viewport()->isAncestorOf(now)) {
        for (const auto &[path, cell] : m_cells) {
            if (cell->isAncestorOf(now)) {
                setCurrent(path, false);
                break;
            }
        }
    }
    // A cell that has lost the keyboard may go now. Not at once: whoever moves the focus isn't done yet.
    const bool waits = std::any_of(m_cells.begin(), m_cells.end(), [&](const auto &shown) {
        return shown.second->m_needsReload || !rectForRow(shown.first).intersects(viewport()->rect());
    });
    if (waits)
        QApplication::postEvent(viewport(), new QEvent(QEvent::LayoutRequest));
}

void TableView::focusInEvent(QFocusEvent *event) {
    QAbstractScrollArea::focusInEvent(event);
    if (event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason)
        m_showsCurrent = true;
    // What is pressed must stay below the mouse.
    else if (event->reason() == Qt::MouseFocusReason)
        m_showsCurrent = false;
    if (!contains(m_current)) {
        m_isCurrentGuessed = !m_showsCurrent && !contains(m_currentPlace);
        m_current = firstCurrent();
    }
    // Who comes back from another window finds the list where he has scrolled it.
    setCurrent(m_current, m_showsCurrent && event->reason() != Qt::ActiveWindowFocusReason);
    // Qt tells of the list itself after this.
    MainLoop::shared().post([self = QPointer(this)] {
        if (self)
            self->speakCurrent();
    });
}

void TableView::focusOutEvent(QFocusEvent *event) {
    QAbstractScrollArea::focusOutEvent(event);
    setCurrent(m_current, false);
}
