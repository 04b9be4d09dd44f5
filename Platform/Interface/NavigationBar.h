#pragma once

#include "Platform/Interface/NavigationItem.h"

#include <QWidget>

/// The bar at the top of a screen: buttons at its sides, the title between them.
class NavigationBar : public QWidget {
public:
    explicit NavigationBar(QWidget *parent = nullptr);
    /// `backTitle` names the screen that the back button leads to; without an action there is none.
    void setItem(const std::shared_ptr<NavigationItem> &item, const QString &backTitle = {},
        std::function<void()> back = {});
    QSize sizeHint() const override;

protected:
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    bool event(QEvent *event) override;

private:
    bool hasBackButton() const;
    void itemDidChange();
    void rebuild();
    /// Shows what isn't a button.
    void dress();
    void place();

    std::shared_ptr<NavigationItem> m_item;
    // What the buttons stand for.
    BarButtonItems m_leftItems, m_rightItems;
    bool m_hasBackButton = false;
    Observation m_observation;
    QString m_backTitle;
    std::function<void()> m_back;
    QList<QPointer<QWidget>> m_left, m_right;
    /// It belongs to its item's screen, which may come back.
    QPointer<QWidget> m_titleView;
    QRectF m_titleRect;
};

/// The bar at the bottom of a screen. On phones, titles stand below their icons.
class Toolbar : public QWidget {
public:
    explicit Toolbar(QWidget *parent = nullptr);
    void setItems(const BarButtonItems &items);
    QSize sizeHint() const override;

protected:
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    bool event(QEvent *event) override;

private:
    void rebuild();
    void matchTitles();
    void place();
    /// Whether titles stand below their icons: on phones, and where they have no room beside them.
    bool isNarrow() const;

    BarButtonItems m_items;
    QList<QPointer<QWidget>> m_views;
    bool m_isStacked = false;
};
