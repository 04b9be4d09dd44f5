/*
 * Draws and operates a button with a title, an icon or both, side by side or stacked. Titles and
 * icons are stored by control state and looked up by valueOf() when they are measured or painted,
 * so a change of state copies nothing. The widget is larger than what it shows: groundRect()
 * leaves a margin for the focus ring, and both the painting and the place of the menu start from
 * it. activate() opens the menu if there is one and sends the primary action otherwise.
 */
#include "Platform/Interface/Button.h"

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Hover.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/TextScale.h"

#include <QMenu>

#include <cmath>

namespace {
// The focus ring reaches this far beyond the ground.
constexpr int RingMargin = 4;
constexpr int Gap = 8;

QFont fontOf(const Button &button, bool isStacked) {
    // Qt sets this attribute in setFont(), so a font given by the caller goes before those of the
    // look.
    if (button.testAttribute(Qt::WA_SetFont))
        return button.font();
    if (isStacked)
        return Theme::font(Theme::TextStyle::Caption);
    QFont usual = Theme::font(Theme::TextStyle::Button);
    if (button.look() == Button::Look::Prominent || button.look() == Button::Look::Red)
        usual.setWeight(QFont::DemiBold);
    return usual;
}
} // namespace

// Opens below the part if the menu fits there or there is at least as much room as above, measured
// in the window. With 100 below, 300 above and a menu of 196, the 200 needed don't fit below, so
// it opens 200 above the part's top.
void openBeside(QMenu *menu, const QWidget *view, const QRect &part) {
    constexpr int distance = 4;
    const int height = menu->sizeHint().height() + distance;
    const int above = view->mapTo(view->window(), part.topLeft()).y();
    const int below = view->window()->height() - above - part.height();
    // What lay on the button would be taken for a second press of it.
    const int top = below >= height || below >= above ? part.height() + distance : -height;
    menu->popup(view->mapToGlobal(part.topLeft() + QPoint(0, top)));
}

Button::Button(const QString &title, Look look, QWidget *parent)
    : Control(parent)
    , m_look(look) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setTitle(title);
}

Button *Button::withIcon(const QString &icon, const QString &name, QWidget *parent) {
    auto *button = new Button({}, Look::Plain, parent);
    button->setIcon(icon);
    button->setAccessibleName(name);
    button->setToolTip(name);
    return button;
}

void Button::setLook(Look look) {
    m_look = look;
    updateGeometry();
    update();
}

void Button::setTitle(const QString &title, unsigned state) {
    m_titles[state] = title;
    // An empty title leaves the accessible name alone, which a button with just an icon has been
    // given separately. Titles for other states don't change the name.
    if (state == Normal && !title.isEmpty())
        setAccessibleName(title);
    updateGeometry();
    update();
}

void Button::setIcon(const QString &icon, unsigned state) {
    m_icons[state] = icon;
    updateGeometry();
    update();
}

void Button::setIconSize(int size) {
    m_iconSize = size;
    updateGeometry();
    update();
}

// A colour doesn't change the size, so a repaint is enough. Setters that do change it also call
// updateGeometry(), or the layout would keep the old size.
void Button::setContentColor(Theme::Color color) {
    m_color = color;
    update();
}

void Button::setStacked(bool isStacked) {
    m_isStacked = isStacked;
    updateGeometry();
    update();
}

void Button::setOnRed(bool isOnRed) {
    m_isOnRed = isOnRed;
    update();
}

void Button::setDrawnHeight(int height) {
    m_drawnHeight = height;
    updateGeometry();
    update();
}

void Button::setMenu(std::function<void(QMenu &)> fill) {
    m_menu = std::move(fill);
}

void Button::openMenu() {
    if (!m_menu)
        return;
    // Filled anew at each opening, so the entries fit the moment, and deleted when it closes.
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    m_menu(*menu);
    // While the menu is open it has the mouse, so the button may not hear that the pointer has
    // left. The cursor's real position decides when the menu hides.
    connect(menu, &QMenu::aboutToHide, this, [this] {
        if (!rect().contains(mapFromGlobal(QCursor::pos())))
            Hover::forget(this);
    });
    openBeside(menu, this, groundRect().toRect());
}

void Button::activate() {
    if (!isEnabled())
        return;
    if (m_menu)
        openMenu();
    else
        sendEvents(PrimaryAction);
}

QAccessible::Role Button::accessibleRole() const {
    return m_menu ? QAccessible::ButtonMenu : QAccessible::Button;
}

// Looks for the exact state without the focus, then also without the highlight, then for Normal. A
// selected button that is highlighted and has titles for Selected and Normal thus shows the one
// for Selected. With no match at all the result is empty.
QString Button::valueOf(const std::map<unsigned, QString> &values) const {
    auto found = values.find(state() & ~unsigned(Focused));
    if (found == values.end())
        found = values.find(state() & ~unsigned(Focused | Highlighted));
    if (found == values.end())
        found = values.find(Normal);
    return found == values.end() ? QString() : found->second;
}

QSize Button::sizeHint() const {
    const QString title = currentTitle();
    const QFontMetricsF metrics(fontOf(*this, m_isStacked));
    const double text = title.isEmpty() ? 0 : std::ceil(metrics.horizontalAdvance(title));
    const int icon = currentIcon().isEmpty() ? 0 : m_iconSize;
    if (m_isStacked)
        return {std::max(std::max(int(text), icon) + 2 * RingMargin, Theme::TouchSize),
            Theme::heightFor(Theme::TouchSize + RingMargin, 12)};
    const double width = text + icon + (text > 0 && icon > 0 ? Gap : 0);
    // Only a title gets padding, and more of it on a ground. A quiet button with a text of 60 and
    // an icon of 20 wants 60 + 20 + 8 + 2 * (13 + 4) = 122, an icon alone 20 + 8 = 28, and neither
    // goes below the touch size.
    const int padding = text > 0 && m_look != Look::Plain ? 13 : text > 0 ? 6 : 0;
    return {std::max(int(width) + 2 * (padding + RingMargin), Theme::TouchSize),
        std::max(m_drawnHeight + 2 * RingMargin, Theme::TouchSize)};
}

// A layout may make it narrower than the hint, as paintEvent() fits the font to the width that is
// left.
QSize Button::minimumSizeHint() const {
    return {Theme::TouchSize, sizeHint().height()};
}

// Takes the ring's margin off the sides and centres the drawn height: 44 in a widget 52 high
// starts at 4. A lower widget shrinks the ground, and a stacked button uses the full height.
// Rounding the top keeps the edge on a whole pixel.
QRectF Button::groundRect() const {
    QRectF ground = QRectF(rect()).adjusted(RingMargin, 0, -RingMargin, 0);
    const double height =
        m_isStacked ? QWidget::height() : std::min<double>(m_drawnHeight, QWidget::height());
    return {ground.left(), std::round((QWidget::height() - height) / 2), ground.width(), height};
}

QColor Button::contentColor() const {
    const bool isFilled = m_look == Look::Prominent || m_look == Look::Red;
    // This goes before the test for disabled, because on red paintEvent() shows that state by
    // painting at half opacity.
    if (m_isOnRed)
        return m_look == Look::Prominent ? Theme::color(Theme::Color::Record) : QColor(Qt::white);
    if (!isEnabled())
        return Theme::color(Theme::Color::TertiaryLabel);
    if (isFilled)
        return Theme::color(m_look == Look::Red ? Theme::Color::OnRecord : Theme::Color::OnAccent);
    return Theme::color(isSelected() ? Theme::Color::Accent : m_color);
}

void Button::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    if (m_isOnRed && !isEnabled())
        painter.setOpacity(0.5);
    const QRectF ground = groundRect();
    // The radius is at most half the height, where the ends become half circles.
    const double radius = std::min<double>(
        m_drawnHeight >= Theme::TouchSize ? Theme::CardRadius : Theme::ButtonRadius, ground.height() / 2);
    const bool isFilled = m_look == Look::Prominent || m_look == Look::Red;
    if (m_isOnRed && m_look != Look::Plain)
        fillRounded(painter, ground, radius, isFilled ? QColor(Qt::white) : QColor(0, 0, 0, 50));
    else if (isFilled && isEnabled())
        fillRounded(painter, ground, radius,
            Theme::color(m_look == Look::Red ? Theme::Color::Record : Theme::Color::Accent));
    else if (m_look != Look::Plain)
        fillRounded(painter, ground, radius, Theme::color(Theme::Color::Fill));
    // On filled and red grounds only the overlay's strength counts and its colour becomes black.
    if (const QColor over = overlay(); over.alpha() > 0)
        fillRounded(painter, ground, radius, isFilled || m_isOnRed ? QColor(0, 0, 0, over.alpha()) : over);

    const QColor color = contentColor();
    const QString title = currentTitle(), icon = currentIcon();
    const double iconSize = icon.isEmpty() ? 0 : m_iconSize;
    const double gap = iconSize > 0 && !title.isEmpty() ? Gap : 0;
    // Beside an icon the title gets the width that icon and gap leave; stacked, it has a line of
    // its own.
    const QFont font = fittingFont(fontOf(*this, m_isStacked), title,
        ground.width() - (m_isStacked ? 0 : iconSize + gap) - (m_look == Look::Plain ? 0 : 2 * RingMargin));
    if (m_isStacked) {
        const QFontMetricsF metrics(font);
        // Icon, space and text line are centred as one block: 20 + 4 + 14 = 38 starts 19 above the
        // middle.
        const double all = iconSize + 4 + metrics.height(), top = std::round(ground.center().y() - all / 2);
        Icon::draw(
            painter, icon, {std::round(ground.center().x() - iconSize / 2), top, iconSize, iconSize}, color);
        drawText(painter, {ground.left(), top + iconSize + 4, ground.width(), metrics.height()}, title, font,
            color, Qt::AlignCenter);
    } else {
        const double text = QFontMetricsF(font).horizontalAdvance(title);
        // Icon and title are centred together. With an icon of 20, a gap of 8 and a text of 60,
        // the block is 88 wide and starts 56 into a ground of 200. A longer one is held to the
        // ground's width.
        const double width = std::min(iconSize + gap + text, ground.width());
        const double left = std::round(ground.center().x() - width / 2);
        Icon::draw(
            painter, icon, {left, std::round(ground.center().y() - iconSize / 2), iconSize, iconSize}, color);
        drawText(painter, {left + iconSize + gap, ground.top(), width - iconSize - gap + 1, ground.height()},
            title, font, color);
    }
    if (state() & Focused)
        drawFocusRing(painter, ground, radius,
            m_isOnRed                           ? Theme::Color::OnRecord
            : m_color == Theme::Color::OnAccent ? Theme::Color::OnAccent
                                                : Theme::Color::Accent);
}
