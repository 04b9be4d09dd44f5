/*
 * Draws and lays out one row of a table: its ground, texts, icon or check mark, accessory, grip
 * and focus frame. Setters store their value and then either repaint or run layOut(), which places
 * the child widgets and hands what is left between the edges to layoutContent(). Painting takes
 * its content rectangle from the same width methods, so texts and child widgets keep to the same
 * columns. The table is reached through m_table, which may be null and is tested before use.
 * Buttons and presses report back to it with the path the cell has at that moment.
 */
#include "Platform/Interface/TableViewCell.h"

#include "Platform/Interface/Button.h"
#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Hover.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/TextScale.h"

#include <QAccessible>
#include <QCoreApplication>
#include <QEvent>
#include <QStyle>

#include <cmath>

namespace {
// CheckSize serves the icon as well as the check mark, since both stand in the same leading
// column.
constexpr int CheckSize = 24, ControlGap = 12, AccessorySize = 14, IndentationWidth = 15;
constexpr int GripWidth = 28;
// Beyond the ground of a control, for its focus ring.
constexpr int RingMargin = 4;
} // namespace

TableViewCell::TableViewCell(QWidget *parent)
    : QWidget(parent) {}

TableViewCell::~TableViewCell() {
    // The table holds plain pointers to its cells, which would dangle if a cell went without
    // telling it.
    if (m_table)
        m_table->forget(this);
}

TableView *TableViewCell::tableView() const {
    return m_table;
}

void TableViewCell::setText(const QString &text) {
    m_text = text;
    // Screen readers get both texts as one name: "Inbox" with the details "3 new" becomes "Inbox,
    // 3 new".
    setAccessibleName(m_detailText.isEmpty() ? text : text + u", "_s + m_detailText);
    update();
}

void TableViewCell::setDetailText(const QString &text) {
    m_detailText = text;
    // Sets the unchanged text again, because the accessible name is put together there from both.
    setText(m_text);
}

void TableViewCell::setTextColor(Theme::Color color) {
    m_textColor = color;
    update();
}

void TableViewCell::setTextStyle(Theme::TextStyle style) {
    m_textStyle = style;
    update();
}

void TableViewCell::setTextAlignment(Qt::Alignment alignment) {
    m_alignment = alignment;
    update();
}

void TableViewCell::setIcon(const QString &icon, Theme::Color color) {
    m_icon = icon;
    m_iconColor = color;
    update();
}

void TableViewCell::setIndentationLevel(int level) {
    m_indentation = level;
    layOut();
}

void TableViewCell::setAccessory(Accessory accessory) {
    m_accessory = accessory;
    layOut();
}

void TableViewCell::setEditingAccessory(Accessory accessory) {
    m_editingAccessory = accessory;
    layOut();
}

void TableViewCell::setAccessoryView(QWidget *view) {
    // The view in use has to be caught here: otherwise it would be scheduled for deletion below
    // and still be kept as the accessory.
    if (view == m_accessoryView)
        return;
    // The cell owns its accessory view. The old one is deleted only once control is back in the
    // event loop, so it may be replaced from within its own handler; until then it has to be
    // hidden. Null just removes it.
    if (m_accessoryView) {
        m_accessoryView->hide();
        m_accessoryView->deleteLater();
    }
    m_accessoryView = view;
    if (view) {
        view->setParent(this);
        view->show();
    }
    layOut();
}

void TableViewCell::setMarked(bool isMarked) {
    // The exchange stores the new value and yields the old one, so setting the same mark again
    // neither repaints nor announces anything.
    if (std::exchange(m_isMarked, isMarked) == isMarked)
        return;
    update();
    if (!QAccessible::isActive())
        return;
    // The event names the states that have changed, not their new values. A mark is announced as a
    // selection.
    QAccessible::State changed;
    changed.selected = true;
    QAccessibleStateChangeEvent event(this, changed);
    QAccessible::updateAccessibility(&event);
}

void TableViewCell::setRed(bool isRed) {
    m_isRed = isRed;
    update();
}

void TableViewCell::setFilled(bool isFilled) {
    m_isFilled = isFilled;
    // More than a repaint is needed, as the edit button gets its colour in layOut().
    layOut();
}

void TableViewCell::setGroundHidden(bool isHidden) {
    m_isGroundHidden = isHidden;
    update();
}

void TableViewCell::setKept(bool isKept) {
    // Only the step from kept to not kept wakes the table; setting false twice posts one request,
    // not two.
    if (std::exchange(m_isKept, isKept) && !isKept)
        controlWasReleased();
}

// Keys act on the row that was touched last, wherever in it.
void TableViewCell::controlWasPressed() {
    if (!m_table || !m_path.isValid())
        return;
    // The user has touched this row himself, so where the keyboard is no longer counts as a guess.
    // The table isn't asked to scroll.
    m_table->m_isCurrentGuessed = false;
    m_table->setCurrent(m_path, false);
}

// The table may have waited for this to show other contents, or another row.
void TableViewCell::controlWasReleased() {
    // Posted, not called: the table gets it after the control's handler has returned, and so
    // doesn't rearrange cells while one of them is still at work.
    if (m_table)
        QCoreApplication::postEvent(m_table->viewport(), new QEvent(QEvent::LayoutRequest));
}

// Selected and marked are separate states that share the tinted ground. Only selection fills the
// check circle; only a mark adds the stripe at the edge and colours the text.
void TableViewCell::setSelected(bool isSelected, bool) {
    m_isSelected = isSelected;
    update();
}

void TableViewCell::setHighlighted(bool isHighlighted) {
    m_isHighlighted = isHighlighted;
    update();
}

void TableViewCell::setEditing(bool isEditing, bool) {
    m_isEditing = isEditing;
    layOut();
}

void TableViewCell::prepareForReuse() {
    // Written directly, because setKept(false) would post a layout request. Texts, icon and
    // accessories stay as the last row left them, so whoever fills the cell has to set each one
    // that can differ.
    m_isKept = false;
    m_isHighlighted = false;
}

bool TableViewCell::showsCheck() const {
    return m_isEditing && m_indents && m_table && m_table->isSelectingSeveral();
}

int TableViewCell::leadingWidth() const {
    const bool isCard = m_table && m_table->style() == TableView::Style::Grouped;
    const int margin = isCard ? Theme::CardMargin : Theme::OuterMargin;
    const bool hasControl = showsCheck() || (m_isEditing && m_editingStyle != EditingStyle::None);
    // Icon and editing control share one column, which is counted once. With an icon and
    // indentation level 2, the content begins at margin + 36 + 30.
    const int control = (hasControl && m_indents) || !m_icon.isEmpty() ? CheckSize + ControlGap : 0;
    return margin + control + m_indentation * IndentationWidth;
}

int TableViewCell::trailingWidth() const {
    const bool isCard = m_table && m_table->style() == TableView::Style::Grouped;
    int width = isCard ? Theme::CardMargin : Theme::OuterMargin;
    if (m_isEditing && m_canMove)
        width += GripWidth;
    // A Control reaches RingMargin beyond its visible ground, and layOut() moves it that much
    // towards the edge. One that is 40 wide therefore takes 40 - 4 + 12 = 48 besides the margin.
    if (m_accessoryView && !m_accessoryView->isHidden())
        return width + m_accessoryView->width() -
               (dynamic_cast<Control *>(m_accessoryView) ? RingMargin : 0) + ControlGap;
    switch (shownAccessory()) {
    case Accessory::None:
        return width;
    case Accessory::Detail:
        return width + 22 + ControlGap;
    default:
        return width + AccessorySize + ControlGap;
    }
}

QRect TableViewCell::contentRect() const {
    const int leading = leadingWidth(), trailing = trailingWidth();
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    // Leading and trailing swap sides in right-to-left layouts. In a row 400 wide with 52 leading
    // and 42 trailing, the content spans 52 to 358, or mirrored 42 to 348.
    return rect().adjusted(isMirrored ? trailing : leading, 0, -(isMirrored ? leading : trailing), 0);
}

QRect TableViewCell::gripRect() const {
    // A null rectangle means there is no grip; layOut() and paintControls() test for it before
    // they move accessories inwards by GripWidth.
    if (!m_isEditing || !m_canMove)
        return {};
    const int margin = Theme::CardMargin - 6;
    const int left = layoutDirection() == Qt::RightToLeft ? margin : width() - margin - GripWidth;
    return {left, 0, GripWidth, height()};
}

int TableViewCell::heightForWidth(int) const {
    return m_detailText.isEmpty() ? Theme::rowHeight() : Theme::heightFor(64, 35);
}

// Runs after every resize and many setters, so it has to be repeatable: buttons are made when
// first needed, then only shown, hidden and moved. Distances count from the trailing edge, which
// is the left one when mirrored.
void TableViewCell::layOut() {
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    const auto placeAtEnd = [&](QWidget *view, int distance) {
        const QSize size = view->sizeHint();
        view->setGeometry(isMirrored ? distance : width() - distance - size.width(),
            (height() - size.height()) / 2, size.width(), size.height());
    };
    const bool isCard = m_table && m_table->style() == TableView::Style::Grouped;
    const int margin =
        (isCard ? Theme::CardMargin : Theme::OuterMargin) + (gripRect().isNull() ? 0 : GripWidth);
    if (m_accessoryView)
        placeAtEnd(m_accessoryView, margin - (dynamic_cast<Control *>(m_accessoryView) ? RingMargin : 0));

    const bool hasDetail = shownAccessory() == Accessory::Detail && !m_accessoryView;
    if (hasDetail && !m_detailButton) {
        m_detailButton = Button::withIcon(u"info-circle"_s, interfaceText("Details"), this);
        // The handler reads the path when it is pressed, so the button stays right when the cell
        // is used again for another row.
        m_detailButton->addHandler(Control::PrimaryAction, [this] {
            if (const auto delegate = m_table ? m_table->delegate() : nullptr)
                delegate->accessoryTapped(m_table, m_path);
        });
    }
    if (m_detailButton) {
        m_detailButton->setVisible(hasDetail);
        placeAtEnd(m_detailButton, margin - 11);
    }

    // The check mark and this button stand in the same place, so a row that shows the one doesn't
    // get the other.
    const bool hasEditButton = m_isEditing && !showsCheck() && m_editingStyle != EditingStyle::None;
    if (hasEditButton && !m_editButton) {
        m_editButton = Button::withIcon({}, {}, this);
        m_editButton->setIconSize(22);
        m_editButton->addHandler(Control::PrimaryAction, [this] {
            if (m_table)
                m_table->commit(m_editingStyle, m_path);
        });
    }
    if (m_editButton) {
        const bool isInsert = m_editingStyle == EditingStyle::Insert;
        m_editButton->setVisible(hasEditButton);
        m_editButton->setIcon(isInsert ? u"plus-circle-fill"_s : u"dash-circle"_s);
        m_editButton->setContentColor(m_isFilled ? Theme::Color::OnAccent
                                      : isInsert ? Theme::Color::Accent
                                                 : Theme::Color::SecondaryLabel);
        m_editButton->setAccessibleName(interfaceText(isInsert ? "Add" : "DeleteButtonTitle"));
        const QSize size = m_editButton->sizeHint();
        // Centres the button on the check column, whatever its size: one that is 30 wide starts at
        // margin + 12 - 15, three before the margin.
        const int x = (isCard ? Theme::CardMargin : Theme::OuterMargin) + CheckSize / 2 - size.width() / 2;
        m_editButton->setGeometry(isMirrored ? width() - x - size.width() : x, (height() - size.height()) / 2,
            size.width(), size.height());
    }
    // Has to come after the accessory view is placed, because contentRect() reads the width it was
    // given above.
    layoutContent(contentRect());
    update();
}

// The first match wins: disabled, then filled, then marked. A red row keeps its own text colour
// even when it is marked.
QColor TableViewCell::textColor() const {
    if (!isEnabled())
        return Theme::color(Theme::Color::TertiaryLabel);
    if (m_isFilled)
        return Theme::color(Theme::Color::OnAccent);
    return Theme::color(m_isMarked && !m_isRed ? Theme::Color::Accent : m_textColor);
}

void TableViewCell::paintContent(QPainter &painter, const QRect &content) {
    QRectF rect = content;
    const Qt::Alignment side = QStyle::visualAlignment(layoutDirection(), m_alignment);
    const bool hasDetail = !m_detailText.isEmpty();
    // Each of two texts has one line.
    const double margin = hasDetail ? rect.height() / 4 : 0;
    // With two texts, both are drawn from the middle half of the row and shifted from its centre.
    // In a row 64 high at text scale 1, the title is centred at 23 and the details at 42.5. The
    // shifts grow with the text scale, to keep the lines apart.
    rect.adjust(0, margin, 0, -margin);
    const Qt::Alignment alignment = (side & Qt::AlignHorizontal_Mask) | Qt::AlignVCenter;
    const auto shifted = [&](double offset) { return rect.translated(0, offset * Theme::textScale()); };
    if (!hasDetail) {
        drawLabel(painter, rect, m_text, Theme::font(m_textStyle), textColor(), alignment);
        return;
    }
    // What has details is somebody's title, of any length. It never gets smaller than they are.
    drawText(painter, shifted(-9), m_text, Theme::font(m_textStyle), textColor(), alignment);
    drawLabel(painter, shifted(10.5), m_detailText, Theme::font(Theme::TextStyle::Footnote),
        Theme::color(m_isRed ? Theme::Color::RedText : Theme::Color::SecondaryLabel), alignment);
}

void TableViewCell::paintGround(QPainter &painter) const {
    QColor ground = Theme::color(Theme::Color::Background);
    // The order is the precedence: red covers filled, and filled covers selected or marked.
    if (m_isRed)
        ground = Theme::color(Theme::Color::RecordTint);
    else if (m_isFilled)
        ground = Theme::color(Theme::Color::Accent);
    else if (m_isSelected || m_isMarked)
        ground = Theme::color(Theme::Color::Tint);
    QColor fill = Theme::color(Theme::Color::Fill);
    fill.setAlphaF(fill.alphaF() * (m_isHighlighted ? 1.4f : 0.5f));
    // A highlight shows on any row, but hovering only where the row can be selected. The fill is
    // blended in, so the colour chosen above still shows through.
    if (m_isHighlighted || (Hover::isAt(this) && m_table && m_table->isSelectable(m_path)))
        ground = Theme::blended(fill, ground);

    const bool isCard = m_table && m_table->style() == TableView::Style::Grouped;
    if (isCard) {
        // A piece of the section's card: edges that belong to its neighbours lie outside.
        const double radius = Theme::CardRadius;
        // Twice the radius puts the rounded corners of a middle row outside the widget, where they
        // are clipped, so only the side lines remain. The first row keeps its top corners and the
        // last its bottom ones. The halves centre the thin outline on whole pixels.
        const QRectF card =
            QRectF(rect()).adjusted(0.5, m_isFirst ? 0.5 : -2 * radius, -0.5, m_isLast ? -0.5 : 2 * radius);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(Theme::color(Theme::Color::Separator), 1));
        painter.setBrush(ground);
        painter.drawRoundedRect(card, radius, radius);
    } else {
        painter.fillRect(rect(), ground);
    }
    if (m_isMarked || m_isRed)
        painter.fillRect(QRect(layoutDirection() == Qt::RightToLeft ? width() - 4 : 0, 0, 4, height()),
            Theme::color(m_isRed ? Theme::Color::Record : Theme::Color::Accent));
    // The last row of a card already ends in the card's outline. In a plain table the last row
    // does get a separator.
    if ((m_isLast && isCard) || m_isFilled)
        return;
    const int start = leadingWidth();
    // Leaves the card's outline at the trailing edge uncovered.
    const int end = isCard ? 1 : 0;
    painter.fillRect(
        QRect(layoutDirection() == Qt::RightToLeft ? end : start, height() - 1, width() - start - end, 1),
        Theme::color(Theme::Color::Separator));
}

void TableViewCell::paintControls(QPainter &painter) const {
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    const bool isCard = m_table && m_table->style() == TableView::Style::Grouped;
    const int margin = isCard ? Theme::CardMargin : Theme::OuterMargin;
    const auto place = [&](double distance, double size, bool isAtEnd) {
        // The end in left-to-right and the start in right-to-left both lie on the right. With
        // width 400, distance 16 and size 24, a leading item is at 16, or mirrored at 360.
        // Rounding keeps it on whole pixels when the height left over is odd.
        return QRectF(isAtEnd != isMirrored ? width() - distance - size : distance,
            std::round((height() - size) / 2), size, size);
    };
    // An icon takes the place of the check circle, so a selected row with an icon shows it by its
    // ground alone.
    if (!m_icon.isEmpty()) {
        Icon::draw(painter, m_icon, place(margin, CheckSize, false), Theme::color(m_iconColor));
    } else if (showsCheck()) {
        const QRectF circle = place(margin, CheckSize, false);
        painter.setRenderHint(QPainter::Antialiasing);
        if (m_isSelected) {
            painter.setPen(Qt::NoPen);
            painter.setBrush(Theme::color(Theme::Color::Accent));
            painter.drawEllipse(circle);
            painter.setPen(
                QPen(Theme::color(Theme::Color::OnAccent), 2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
            painter.setBrush(Qt::NoBrush);
            // The points are measured in a circle of 24, so they have to change along with
            // CheckSize.
            painter.drawPolyline(
                QPolygonF{{7.5, 12.5}, {10.5, 15.5}, {16.5, 9}}.translated(circle.topLeft()));
        } else {
            painter.setPen(QPen(Theme::color(Theme::Color::TertiaryLabel), 2));
            painter.setBrush(Qt::NoBrush);
            // Half of the pen lies outside the path; one pixel inwards keeps the ring as large as
            // the filled circle.
            painter.drawEllipse(circle.adjusted(1, 1, -1, -1));
        }
    }
    if (const QRect grip = gripRect(); !grip.isNull())
        Icon::draw(painter, u"grip-vertical"_s, QRectF(grip).adjusted(4, 0, -4, 0),
            Theme::color(m_isFilled ? Theme::Color::OnAccent : Theme::Color::TertiaryLabel));
    if (m_accessoryView)
        return;
    const int distance = margin + (gripRect().isNull() ? 0 : GripWidth);
    if (shownAccessory() == Accessory::Disclosure)
        Icon::draw(painter, isMirrored ? u"chevron-left"_s : u"chevron-right"_s,
            place(distance, AccessorySize, true), Theme::color(Theme::Color::TertiaryLabel));
    else if (shownAccessory() == Accessory::Checkmark)
        Icon::draw(painter, u"check-lg"_s, place(distance, AccessorySize + 2, true),
            Theme::color(Theme::Color::Accent));
}

void TableViewCell::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    if (!m_isGroundHidden) {
        painter.save();
        paintGround(painter);
        painter.restore();
    }
    // Subclasses may paint their own content, so what they change in the painter is undone before
    // the controls are drawn.
    painter.save();
    paintContent(painter, contentRect());
    painter.restore();
    paintControls(painter);
    if (m_isCurrent) {
        // Drawn last, to lie above everything else. It sets pen and brush anew, as paintControls()
        // leaves its own behind.
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(Theme::color(m_isFilled ? Theme::Color::OnAccent : Theme::Color::Accent), 2));
        painter.drawRoundedRect(
            QRectF(rect()).adjusted(3, 3, -3, -3), Theme::ButtonRadius, Theme::ButtonRadius);
    }
}

void TableViewCell::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    layOut();
}

bool TableViewCell::event(QEvent *event) {
    switch (event->type()) {
    case QEvent::Enter:
    case QEvent::Leave:
        // paintGround() looks up the hovering itself, so a repaint is enough.
        update();
        break;
    case QEvent::LayoutDirectionChange:
    // Qt also posts this when a visible child's size hint changes, so an accessory view that grows
    // is placed again and the content gives way.
    case QEvent::LayoutRequest:
        layOut();
        break;
    default:
        break;
    }
    return QWidget::event(event);
}
