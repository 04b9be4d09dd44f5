/*
 * Chooses the title and bar buttons for a screen's state and measures how far the keyboard covers
 * its view. A new state or a new entry leads to a fresh choice by bestFor(), whose result goes to
 * the navigation item. The keyboard is followed between viewWillAppear() and viewWillDisappear().
 */
#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerStateManager.h"

#include <QGuiApplication>
#include <QInputMethod>

#include <bit>

using Manager = KTUIViewControllerStateManager;

const QString Manager::stateKey = u"state"_s;
const QString Manager::bottomKeyboardGuideLengthKey = u"bottomKeyboardGuideLength"_s;

// Keys come in ascending order and only a higher count replaces the best, so the lower key wins a
// tie. For state 3, keys 1 and 2 share one bit each and 1 is taken; a key 3 would share two and
// win. Without a common bit, key 0 remains, and without an entry there, an empty value.
template <typename T>
T Manager::bestFor(const std::map<unsigned, T> &values, unsigned state) {
    unsigned best = 0;
    int mostBits = 0;
    for (const auto &[key, value] : values) {
        if (const int bits = std::popcount(key & state); bits > mostBits) {
            best = key;
            mostBits = bits;
        }
    }
    const auto found = values.find(best);
    return found == values.end() ? T() : found->second;
}

template <typename T>
void Manager::set(std::map<unsigned, T> &values, const std::optional<T> &value, unsigned state) {
    if (value)
        values[state] = *value;
    else
        values.erase(state);
}

void Manager::setState(unsigned state) {
    if (state == m_state)
        return;
    // The scope lasts until the function returns, so title and buttons already fit the new state
    // when it closes.
    ChangeScope change(&m_relatedController, stateKey);
    m_state = state;
    showTitle();
    showBarButtonItems();
}

void Manager::setTitle(const QString &title, unsigned state) {
    set(m_titles, title.isNull() ? std::nullopt : std::optional(title), state);
    showTitle();
}

void Manager::showTitle() {
    m_relatedController.navigationItem()->setTitle(titleForState(m_state));
}

void Manager::setLeftBarButtonItems(const std::optional<BarButtonItems> &items, unsigned state) {
    // Stays set from the first call on, even if that brought no value. Both sides are managed
    // then: setting left items alone also empties the right side.
    m_managesBarButtonItems = true;
    set(m_leftItems, items, state);
    showBarButtonItems();
}

void Manager::setRightBarButtonItems(const std::optional<BarButtonItems> &items, unsigned state) {
    m_managesBarButtonItems = true;
    set(m_rightItems, items, state);
    showBarButtonItems();
}

void Manager::showBarButtonItems() {
    if (!m_managesBarButtonItems)
        return;
    const auto &item = m_relatedController.navigationItem();
    item->setLeftItems(leftBarButtonItemsForState(m_state));
    item->setRightItems(rightBarButtonItemsForState(m_state));
}

void Manager::viewWillAppear() {
    const auto *keyboard = QGuiApplication::inputMethod();
    // Replacing the object cuts the connections of an earlier appearance, as they last only as
    // long as it does.
    m_keyboardObserver = std::make_unique<QObject>();
    const auto follow = [this, keyboard] {
        setKeyboardFrame(keyboard->isVisible() ? keyboard->keyboardRectangle().toRect() : QRect());
    };
    QObject::connect(keyboard, &QInputMethod::visibleChanged, m_keyboardObserver.get(), follow);
    QObject::connect(keyboard, &QInputMethod::keyboardRectangleChanged, m_keyboardObserver.get(), follow);
    // The keyboard may be up already, and then no signal would come.
    follow();
}

void Manager::viewWillDisappear() {
    m_keyboardObserver.reset();
}

void Manager::setKeyboardFrame(const QRect &frame) {
    QWidget *view = m_relatedController.view();
    // The frame is in window coordinates, and the view needn't fill the window. If the keyboard's
    // top lies at 400 in a view 600 high, 200 are covered; the clamp below gives 0 for a keyboard
    // wholly below the view.
    const int top = view->mapFrom(view->window(), frame.topLeft()).y();
    const int length = frame.isEmpty() ? 0 : std::clamp(view->height() - top, 0, view->height());
    if (length == m_keyboardLength)
        return;
    ChangeScope change(&m_relatedController, bottomKeyboardGuideLengthKey);
    m_keyboardLength = length;
}
