#pragma once

#include "Platform/Interface/BarButtonItem.h"

/// What the bars show for a screen. Owned by its view controller.
class NavigationItem : public Object {
public:
    /// Observable; told after each change of anything here.
    static const QString appearanceKey;

    const QString &title() const { return m_title; }
    void setTitle(const QString &title) { set(m_title, title); }
    /// In place of the title; owned by the caller.
    QWidget *titleView() const { return m_titleView; }
    void setTitleView(QWidget *view) { set(m_titleView, QPointer(view)); }
    const BarButtonItems &leftItems() const { return m_leftItems; }
    void setLeftItems(const BarButtonItems &items) { set(m_leftItems, items); }
    /// From left to right, as they stand.
    const BarButtonItems &rightItems() const { return m_rightItems; }
    void setRightItems(const BarButtonItems &items) { set(m_rightItems, items); }
    /// Without any, there is no toolbar.
    const BarButtonItems &toolbarItems() const { return m_toolbarItems; }
    void setToolbarItems(const BarButtonItems &items) { set(m_toolbarItems, items); }
    bool hidesBackButton() const { return m_hidesBackButton; }
    void setHidesBackButton(bool hides) { set(m_hidesBackButton, hides); }
    /// The screen needs the bar's room.
    bool hidesBar() const { return m_hidesBar; }
    void setHidesBar(bool hides) { set(m_hidesBar, hides); }
    /// While a recording runs.
    bool isRed() const { return m_isRed; }
    void setRed(bool isRed) { set(m_isRed, isRed); }

private:
    template <typename T>
    void set(T &field, const T &value) {
        if (field == value)
            return;
        ChangeScope change(this, appearanceKey);
        field = value;
    }

    QString m_title;
    QPointer<QWidget> m_titleView;
    BarButtonItems m_leftItems, m_rightItems, m_toolbarItems;
    bool m_hidesBackButton = false, m_hidesBar = false, m_isRed = false;
};
