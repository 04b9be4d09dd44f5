/*
 * Keeps what a bar's button shows and does apart from the button itself, which makeView() creates
 * for the bar that asks. Setters store a value and report it under one key; the observer from
 * makeView() then runs configure(), which writes everything to the button again. Presses and calls
 * from code both end in perform(). An item with a caller's widget just hands that to the bar.
 */
#include "Platform/Interface/BarButtonItem.h"

#include "Platform/Interface/ObservationAdaptor.h"

namespace {
const QString changeKey = u"appearance"_s;
constexpr char ownViewProperty[] = "BarButtonItem";
} // namespace

void BarButtonItem::init(const QString &title, std::function<void()> action, Style style) {
    m_title = title;
    m_action = std::move(action);
    m_style = style;
}

std::shared_ptr<BarButtonItem> BarButtonItem::withIcon(
    const QString &icon, const QString &title, std::function<void()> action, Style style) {
    auto item = make<BarButtonItem>(title, std::move(action), style);
    item->m_icon = icon;
    return item;
}

std::shared_ptr<BarButtonItem> BarButtonItem::withView(QWidget *view) {
    auto item = make<BarButtonItem>(QString(), std::function<void()>());
    item->m_ownView = view;
    // isOwnView() gets nothing but a widget, so the mark has to be on the widget itself.
    view->setProperty(ownViewProperty, true);
    return item;
}

bool BarButtonItem::isOwnView(const QWidget *view) {
    return view->property(ownViewProperty).toBool();
}

std::shared_ptr<BarButtonItem> BarButtonItem::flexibleSpace() {
    auto item = make<BarButtonItem>(QString(), std::function<void()>());
    item->m_isSpace = true;
    return item;
}

BarButtonItem::~BarButtonItem() {
    // The item can go while its widget is still handling an event, so the deletion waits for the
    // event loop. The pointer is null if a bar has already deleted the widget.
    if (m_ownView)
        m_ownView->deleteLater();
}

void BarButtonItem::changed() {
    ChangeScope change(this, changeKey);
}

template <typename T>
void BarButtonItem::change(T &field, const T &value) {
    // Setting the same value again wakes no observer.
    if (field == value)
        return;
    field = value;
    changed();
}

void BarButtonItem::setTitle(const QString &title) {
    change(m_title, title);
}

void BarButtonItem::setIcon(const QString &icon) {
    change(m_icon, icon);
}

void BarButtonItem::setStyle(Style style) {
    change(m_style, style);
}

void BarButtonItem::setEnabled(bool isEnabled) {
    change(m_isEnabled, isEnabled);
}

void BarButtonItem::setShowsTitle(bool shows) {
    change(m_showsTitle, shows);
}

void BarButtonItem::setMenu(std::function<void(QMenu &)> fill) {
    m_menu = std::move(fill);
    // Functions can't be compared, so each call counts as a change.
    changed();
}

void BarButtonItem::perform() {
    if (!m_isEnabled)
        return;
    // A menu needs a button to open at. Without one, such as before makeView(), the action runs
    // instead.
    if (auto *button = dynamic_cast<Button *>(m_view.data()); button && m_menu) {
        button->openMenu();
        return;
    }
    // The action may let go of this item.
    if (const auto action = m_action)
        action();
}

void BarButtonItem::configure(Button *button, bool isToolbar, bool isStacked) const {
    const bool hasIcon = !m_icon.isEmpty();
    // An icon takes the title's place, except in a toolbar that shows both. A title that isn't
    // drawn becomes the tool tip, and it is the accessible name either way.
    const bool hasTitle = !hasIcon || (isToolbar && m_showsTitle);
    button->setTitle(hasTitle ? m_title : QString());
    button->setIcon(m_icon);
    button->setStacked(isStacked && hasIcon && hasTitle);
    button->setAccessibleName(m_title);
    button->setToolTip(hasTitle ? QString() : m_title);
    button->setLook(m_style == Style::Done ? Button::Look::Prominent
                    : hasIcon              ? Button::Look::Plain
                                           : Button::Look::Quiet);
    button->setContentColor(m_style == Style::Red ? Theme::Color::RedText : Theme::Color::Label);
    button->setEnabled(m_isEnabled);
    button->setMenu(m_menu);
}

QWidget *BarButtonItem::makeView(QWidget *bar, bool isToolbar, bool isStacked) {
    if (m_ownView) {
        m_ownView->setParent(bar);
        m_view = m_ownView;
        return m_view;
    }
    auto *button = new Button({}, Button::Look::Quiet, bar);
    m_view = button;
    const auto self = sharedFrom(this);
    observeFor(button, self, changeKey,
        [this, button, isToolbar, isStacked](const Change &) { configure(button, isToolbar, isStacked); });
    button->addHandler(Control::PrimaryAction, whileAlive(this, &BarButtonItem::perform));
    return button;
}
