/*
 * Lays out and paints the bar above a screen, with its title and buttons, and the toolbar with its
 * row of items. NavigationBar observes its item: a change of the buttons leads to rebuild(), any
 * other just to dress(), and both end in place(), which computes all positions. Toolbar goes from
 * setItems() through rebuild() to place(). A new size or a layout request places the existing
 * views again, unless the toolbar has to change between stacked and unstacked buttons, which takes
 * new views. The lists hold the views by QPointer, since a view can be destroyed or move to
 * another bar meanwhile.
 */
#include "Platform/Interface/NavigationBar.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/FocusChain.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/TextScale.h"
#include "Platform/Kernel/Format.h"

#include <QApplication>
#include <QEvent>

#include <cmath>

const QString NavigationItem::appearanceKey = u"appearance"_s;

namespace {
// The grounds of buttons begin at the outer margin; their touch areas reach a little further.
constexpr int TextMargin = Theme::OuterMargin - 4, IconMargin = 4;
// Arrows are narrower than other icons.
constexpr int BackMargin = 1, BackIconSize = 18;
// A back button that has less has its arrow alone.
constexpr int LeastBackWidth = 80, BackIconWidth = 35;

// A view that isn't a Button counts as having a ground, and so gets the wider margin.
bool hasGround(QWidget *view) {
    const auto *button = dynamic_cast<Button *>(view);
    return !button || button->look() != Button::Look::Plain;
}

void removeViews(QList<QPointer<QWidget>> &views, QWidget *bar) {
    // The list is emptied before any view is touched, so whatever hiding sets off finds no old
    // views in it.
    for (const auto &view : std::exchange(views, {})) {
        // Another bar may have taken an item's own view already.
        if (!view || view->parentWidget() != bar)
            continue;
        view->hide();
        // The view may be the one whose press brought this about.
        if (!BarButtonItem::isOwnView(view))
            view->deleteLater();
    }
}

void drawLine(QPainter &painter, int y, int width) {
    painter.fillRect(0, y, width, 1, Theme::color(Theme::Color::Separator));
}
} // namespace

NavigationBar::NavigationBar(QWidget *parent)
    : QWidget(parent) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setFixedHeight(Theme::NavigationBarHeight);
}

QSize NavigationBar::sizeHint() const {
    return {320, Theme::NavigationBarHeight};
}

void NavigationBar::setItem(
    const std::shared_ptr<NavigationItem> &item, const QString &backTitle, std::function<void()> back) {
    // The old observation ends before the item is replaced, so no late change of the old item
    // arrives.
    m_observation.end();
    m_item = item;
    m_backTitle = backTitle;
    m_back = std::move(back);
    if (item)
        m_observation =
            item->observe(NavigationItem::appearanceKey, [this](const Change &) { itemDidChange(); });
    rebuild();
}

// An item's own left buttons take the place of the back button. place() relies on this: if the
// item has no left items, a view on the left must be the back button.
bool NavigationBar::hasBackButton() const {
    return m_item && m_back && !m_item->hidesBackButton() && m_item->leftItems().isEmpty();
}

void NavigationBar::itemDidChange() {
    // Another title takes no button away from whoever is there.
    if (m_item->leftItems() == m_leftItems && m_item->rightItems() == m_rightItems &&
        hasBackButton() == m_hasBackButton)
        dress();
    else
        rebuild();
}

void NavigationBar::rebuild() {
    QWidget *focused = QApplication::focusWidget();
    // Place and visibility of the focus are noted before the old views go, because hiding the
    // focused one takes the focus away.
    const qsizetype leftPlace = m_left.indexOf(focused), rightPlace = m_right.indexOf(focused);
    const bool hadFocus = focused && (leftPlace >= 0 || rightPlace >= 0);
    const bool wasShown = showsFocus(focused);
    removeViews(m_left, this);
    removeViews(m_right, this);
    m_leftItems = m_item ? m_item->leftItems() : BarButtonItems();
    m_rightItems = m_item ? m_item->rightItems() : BarButtonItems();
    m_hasBackButton = hasBackButton();
    if (m_hasBackButton) {
        const QString name = m_backTitle.isEmpty() ? interfaceText("BackButtonTitle") : m_backTitle;
        auto *back = new Button(name, Button::Look::Plain, this);
        back->setIcon(layoutDirection() == Qt::RightToLeft ? u"chevron-right"_s : u"chevron-left"_s);
        back->setIconSize(BackIconSize);
        if (!m_backTitle.isEmpty())
            back->setAccessibleName(format(interfaceText("BackToScreen"), m_backTitle));
        // The handler has its own copy of the function, which therefore survives if going back
        // calls setItem() and replaces m_back while it runs.
        back->addHandler(Control::PrimaryAction, [go = m_back] { go(); });
        m_left << back;
    }
    for (const auto &item : m_leftItems)
        m_left << item->makeView(this, false, false);
    for (const auto &item : m_rightItems)
        m_right << item->makeView(this, false, false);
    dress();
    // Not before they are in their places: one that appears below the mouse stays lit.
    for (const auto &view : m_left + m_right)
        view->show();
    // Else the keyboard would go on to whatever comes next.
    const auto &side = leftPlace >= 0 ? m_left : m_right;
    // The focus returns to the same place on the same side, or to the last button there: from
    // place 2 it goes to 1 if two are left. The reason tells the new button whether the focus was
    // visible before.
    if (hadFocus && !side.isEmpty())
        side[std::min(std::max(leftPlace, rightPlace), side.size() - 1)]->setFocus(
            wasShown ? Qt::TabFocusReason : Qt::MouseFocusReason);
}

// Applies what can change without new buttons: title, colour and title view.
void NavigationBar::dress() {
    QWidget *titleView = m_item ? m_item->titleView() : nullptr;
    // A title view that another bar has taken meanwhile has another parent and must not be hidden
    // here.
    if (m_titleView && m_titleView != titleView && m_titleView->parentWidget() == this)
        m_titleView->hide();
    m_titleView = titleView;
    if (!m_item)
        return;
    setAccessibleName(m_item->title());
    for (const auto &view : m_left + m_right)
        if (auto *button = dynamic_cast<Button *>(view.data()))
            button->setOnRed(m_item->isRed());
    if (titleView) {
        // Takes the view over from wherever it was. Qt hides a widget that changes its parent,
        // hence the show() after it.
        titleView->setParent(this);
        titleView->show();
    }
    place();
}

// Places the right side first, then the left, and gives the title what remains between them.
// Everything is reckoned from left to right; put() and the title's rectangle mirror it at the end.
void NavigationBar::place() {
    if (!m_item)
        return;
    const bool isMirrored = layoutDirection() == Qt::RightToLeft;
    const auto put = [&](QWidget *view, int x, const QSize &size) {
        const int left = isMirrored ? width() - x - size.width() : x;
        // The lowest row belongs to the separator, so views are centred in the height without it:
        // 30 in a bar of 45 begins at (45 - 1 - 30) / 2 = 7.
        view->setGeometry(left, (height() - 1 - size.height()) / 2, size.width(), size.height());
    };
    auto *titleView = m_item->titleView();
    const double wanted =
        titleView
            ? titleView->sizeHint().width()
            : QFontMetricsF(Theme::font(Theme::TextStyle::BarTitle)).horizontalAdvance(m_item->title()) + 1;
    int left = 0, right = width();
    // The enlarged texts of buttons and title get smaller again together.
    const double scale = std::max(1.0, Theme::textScale());
    int all = 0;
    for (const auto &view : m_left + m_right)
        all += view ? view->sizeHint().width() : 0;
    // With texts enlarged by 1.5, a need of 400 in a room of 300 gives 0.75; a need of 500 would
    // give 0.6 but stops at 1 / 1.5 = 0.67, the usual size. With texts that aren't enlarged, both
    // limits are 1 and nothing shrinks. As the scale is at least 1, the limits stay in order,
    // which std::clamp requires.
    const double share =
        std::clamp((width() - 2 * Theme::OuterMargin - 16) / std::max(all + wanted, 1.0), 1 / scale, 1.0);
    const auto sizeOf = [share](QWidget *view) {
        const QSize size = view->sizeHint();
        // Shrinking stops at the touch size, except for a view that wanted less from the start;
        // that one keeps its width.
        return QSize(
            std::max(std::min(size.width(), Theme::TouchSize), int(size.width() * share)), size.height());
    };
    // From the last to the first, since places are given from the right edge inwards; so the items
    // still read in their order.
    for (auto view = m_right.rbegin(); view != m_right.rend(); ++view) {
        if (!*view)
            continue;
        // Nothing has been placed on this side yet, so this view is the outermost and decides the
        // margin.
        if (right == width())
            right -= hasGround(*view) ? TextMargin : IconMargin;
        const QSize size = sizeOf(*view);
        right -= size.width();
        put(*view, right, size);
    }
    for (const auto &view : m_left) {
        if (!view)
            continue;
        const bool isBack = m_item->leftItems().isEmpty();
        if (left == 0)
            left = isBack ? BackMargin : hasGround(view) ? TextMargin : IconMargin;
        QSize size = sizeOf(view);
        // The title of the screen before is the first to make room.
        if (isBack) {
            // If 120 remains beside the title, a button that wants 150 gets 120. If 70 remains,
            // that is below 80, and the button shrinks to 35 for its arrow.
            const int room = right - left - int(wanted) - 2 * Theme::OuterMargin;
            if (room < size.width())
                size.setWidth(room < LeastBackWidth ? BackIconWidth : room);
        }
        put(view, left, size);
        left += size.width();
    }
    // A side without views keeps the outer margin; otherwise there is a gap of 8 between buttons
    // and title.
    left += left == 0 ? Theme::OuterMargin : 8;
    right -= right == width() ? Theme::OuterMargin : 8;
    // The title stands in the middle of the bar unless the buttons need that room.
    const double room = std::max(0, right - left), length = std::min(wanted, room);
    // In a bar of 320, a title of 100 would begin at 110; if the buttons on the left reach to 120,
    // it begins there. The inner maximum keeps the limits in order even if the two sides overlap.
    const double start =
        std::clamp((width() - length) / 2, double(left), std::max<double>(left, right - length));
    m_titleRect = {isMirrored ? width() - start - length : start, 0, length, double(height() - 1)};
    // A title view gets the rectangle as its geometry; without one, paintEvent() writes the title
    // into it.
    if (titleView)
        titleView->setGeometry(m_titleRect.toRect());
    update();
}

void NavigationBar::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    place();
}

bool NavigationBar::event(QEvent *event) {
    // A view whose wanted size changes makes Qt post a LayoutRequest to its parent; as no layout
    // handles it here, place() has to.
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::LayoutDirectionChange ||
        event->type() == QEvent::FontChange)
        place();
    return QWidget::event(event);
}

void NavigationBar::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    const bool isRed = m_item && m_item->isRed();
    painter.fillRect(rect(), Theme::color(isRed ? Theme::Color::Record : Theme::Color::Background));
    // A red bar has no separator.
    if (!isRed)
        drawLine(painter, height() - 1, width());
    if (m_item && !m_item->titleView())
        drawText(painter, m_titleRect, m_item->title(),
            fittingFont(Theme::font(Theme::TextStyle::BarTitle), m_item->title(), m_titleRect.width()),
            Theme::color(isRed ? Theme::Color::OnRecord : Theme::Color::Label), Qt::AlignCenter);
}

Toolbar::Toolbar(QWidget *parent)
    : QWidget(parent) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

QSize Toolbar::sizeHint() const {
    return {320, Theme::toolbarHeight()};
}

void Toolbar::setItems(const BarButtonItems &items) {
    // The same items keep their views, and with them the focus and a press under way.
    if (items == m_items)
        return;
    m_items = items;
    rebuild();
}

// Decides whether the buttons are stacked. A narrow window suffices; in a wider one, it takes
// items that all have visible titles and together don't fit side by side. A single space or an
// item without a title rules that out.
bool Toolbar::isNarrow() const {
    if (window()->width() < Theme::CompactWidth)
        return true;
    int all = 0;
    for (const auto &item : m_items) {
        if (item->isSpace() || !item->showsTitle() || item->title().isEmpty())
            return false;
        // Measured with a passing button, because the views on show may be stacked and would give
        // other widths.
        Button button(item->title(), Button::Look::Plain);
        button.setIcon(item->icon());
        all += button.sizeHint().width();
    }
    return all > width() - 2 * TextMargin;
}

void Toolbar::rebuild() {
    removeViews(m_views, this);
    m_isStacked = isNarrow();
    for (const auto &item : m_items) {
        if (item->isSpace()) {
            // A space gets a null entry, so that m_views and m_items keep the same indices;
            // place() and matchTitles() count on that.
            m_views << nullptr;
            continue;
        }
        m_views << item->makeView(this, true, m_isStacked);
    }
    place();
    for (const auto &view : m_views)
        if (view)
            view->show();
}

// Where one title has to be smaller, all are.
void Toolbar::matchTitles() {
    constexpr int Margin = 4;
    const QFont usual = Theme::font(Theme::TextStyle::Caption);
    int size = usual.pixelSize();
    for (qsizetype i = 0; i < m_views.size(); ++i)
        if (m_views[i] && m_items[i]->showsTitle())
            size = std::min(
                size, fittingFont(usual, m_items[i]->title(), m_views[i]->width() - 2 * Margin).pixelSize());
    QFont font = usual;
    font.setPixelSize(size);
    for (const auto &view : m_views)
        if (auto *button = dynamic_cast<Button *>(view.data()); button && size < usual.pixelSize())
            button->setFont(font);
}

void Toolbar::place() {
    int all = 0, widest = 0, count = 0, titles = 0;
    bool hasSpace = false;
    for (qsizetype i = 0; i < m_views.size(); ++i) {
        hasSpace |= m_items[i]->isSpace();
        if (!m_views[i])
            continue;
        // Takes back the font that matchTitles() may have set; otherwise the width would be
        // measured from shrunken titles, and they wouldn't grow again in a wider bar.
        if (m_isStacked)
            m_views[i]->setFont({});
        const int wanted = m_views[i]->sizeHint().width();
        all += wanted;
        widest = std::max(widest, wanted);
        ++count;
        titles += m_items[i]->showsTitle() && !m_items[i]->title().isEmpty();
    }
    // Returning here also keeps the divisions by count below from dividing by zero.
    if (count == 0)
        return;
    // Buttons with titles stand together in the middle of a wide bar; on a phone they have columns of equal
    // width where each title fits; all others share what room there is.
    const int margin = TextMargin;
    // Buttons that want 400 where there is room for 320 shrink to 0.8 of their width; with room to
    // spare they keep it.
    const double share = std::min(1.0, (width() - 2.0 * margin) / all);
    all = int(all * share);
    const int room = width() - 2 * margin - all;
    const bool isGathered = !hasSpace && !m_isStacked && titles == count;
    // Columns need titles throughout and no spaces, and the widest button has to fit: five in a
    // width of 360 may want 72 at most.
    const bool hasColumns = !hasSpace && m_isStacked && titles == count && widest <= width() / count;
    const int spaces = int(m_views.count(nullptr));
    double gap = 0, x = margin;
    if (isGathered) {
        // Three buttons with 20 left over stand 10 apart; with 100 left over the gap would be 50,
        // but stops at 16, and the group stays in the middle.
        gap = std::clamp(room / double(std::max(count - 1, 1)), 0.0, 16.0);
        x = (width() - all - gap * (count - 1)) / 2;
    } else if (!hasSpace) {
        // The first and last button touch the margins and the rest is spread evenly; a single one
        // is moved to the middle instead.
        gap = std::max(0.0, room / double(std::max(count - 1, 1)));
        x += count == 1 ? room / 2.0 : 0;
    }
    int column = 0;
    for (const auto &view : m_views) {
        if (!view) {
            // Spaces divide the spare room equally, so one between two buttons pushes them to
            // opposite ends.
            x += std::max(0, room) / double(std::max(spaces, 1));
            continue;
        }
        QSize size = view->sizeHint();
        if (hasColumns)
            size.setWidth(std::min(size.width(), width() / count));
        else
            size.setWidth(int(size.width() * share));
        // Each button is centred in its column: four in a width of 360 have their centres at 45,
        // 135, 225 and 315. This overrides the x carried over from the button before.
        if (hasColumns)
            x = width() * (column++ + 0.5) / count - size.width() / 2.0;
        const int left =
            int(std::lround(layoutDirection() == Qt::RightToLeft ? width() - x - size.width() : x));
        // Here the separator is the top row, so the odd pixel goes above the view rather than
        // below.
        view->setGeometry(left, (height() + 1 - size.height()) / 2, size.width(), size.height());
        x += size.width() + gap;
    }
    // Only after the loop, since the titles are fitted to the widths set there.
    if (m_isStacked)
        matchTitles();
    // Fonts that change here ask for a new layout, again and again.
    QCoreApplication::removePostedEvents(this, QEvent::LayoutRequest);
}

void Toolbar::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    // Stacked and unstacked buttons are made differently by makeView(), so crossing that limit
    // takes new views; otherwise the old ones are just moved.
    if (m_isStacked != isNarrow())
        rebuild();
    else
        place();
}

bool Toolbar::event(QEvent *event) {
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::LayoutDirectionChange)
        place();
    return QWidget::event(event);
}

void Toolbar::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.fillRect(rect(), Theme::color(Theme::Color::Background));
    drawLine(painter, 0, width());
}
