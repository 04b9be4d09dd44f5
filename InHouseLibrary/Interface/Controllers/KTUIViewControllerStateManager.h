#pragma once

#include "Platform/Interface/ViewController.h"

#include <map>

/// Keeps a screen's title and bar buttons for each of its states and shows those that fit best: the ones
/// whose state has the most bits in common with the current one, else those of state 0. Owned by the screen.
class KTUIViewControllerStateManager {
public:
    /// States are sets of bits. Screens have the higher ones for themselves.
    enum State : unsigned { Editing = 1, Selecting = 2 };

    explicit KTUIViewControllerStateManager(ViewController &relatedController)
        : m_relatedController(relatedController) {}

    unsigned state() const { return m_state; }
    void setState(unsigned state);

    QString titleForState(unsigned state) const { return bestFor(m_titles, state); }
    /// A null one is none.
    void setTitle(const QString &title, unsigned state);
    // Before the first of them are set, the bars are the screen's own business; then a state without any
    // shows none. No value takes them away.
    BarButtonItems leftBarButtonItemsForState(unsigned state) const { return bestFor(m_leftItems, state); }
    BarButtonItems rightBarButtonItemsForState(unsigned state) const { return bestFor(m_rightItems, state); }
    void setLeftBarButtonItems(const std::optional<BarButtonItems> &items, unsigned state);
    void setRightBarButtonItems(const std::optional<BarButtonItems> &items, unsigned state);

    /// How much of the screen's lower end the keyboard on the display covers.
    int bottomKeyboardGuideLength() const { return m_keyboardLength; }
    void viewWillAppear();
    void viewWillDisappear();
    /// Its place in the window; none while it is hidden.
    void setKeyboardFrame(const QRect &frame);

    static const QString stateKey;
    static const QString bottomKeyboardGuideLengthKey;

private:
    template <typename T>
    static T bestFor(const std::map<unsigned, T> &values, unsigned state);
    template <typename T>
    static void set(std::map<unsigned, T> &values, const std::optional<T> &value, unsigned state);
    void showTitle();
    void showBarButtonItems();

    ViewController &m_relatedController;
    unsigned m_state = 0;
    std::map<unsigned, QString> m_titles;
    std::map<unsigned, BarButtonItems> m_leftItems, m_rightItems;
    bool m_managesBarButtonItems = false;
    int m_keyboardLength = 0;
    std::unique_ptr<QObject> m_keyboardObserver;
};
