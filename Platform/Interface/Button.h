#pragma once

#include "Platform/Interface/Control.h"
#include "Platform/Interface/Theme.h"

#include <map>

class QMenu;

/// Below that part of the view, or above it where the window has no room.
void openBeside(QMenu *menu, const QWidget *view, const QRect &part);

/// A button with a title, an icon or both. Drawn 34 high inside a touch area of 44.
class Button : public Control {
public:
    enum class Look {
        Plain,     ///< No ground.
        Quiet,     ///< A faint ground: most text buttons.
        Prominent, ///< Filled with the accent: the one that finishes.
        Red,       ///< Filled red: records, or confirms a deletion.
    };

    explicit Button(const QString &title = {}, Look look = Look::Quiet, QWidget *parent = nullptr);
    /// An icon on no ground. The name is what a screen reader and the tool tip say.
    static Button *withIcon(const QString &icon, const QString &name, QWidget *parent = nullptr);

    Look look() const { return m_look; }
    void setLook(Look look);
    /// A state without a title or an icon shows that of the normal one.
    void setTitle(const QString &title, unsigned state = Normal);
    void setIcon(const QString &icon, unsigned state = Normal);
    QString currentTitle() const { return valueOf(m_titles); }
    QString currentIcon() const { return valueOf(m_icons); }
    void setIconSize(int size);
    /// Of title and icon, where the look doesn't decide.
    void setContentColor(Theme::Color color);
    /// The title stands below the icon, as in a phone's toolbar.
    void setStacked(bool isStacked);
    /// On a red bar everything is white.
    void setOnRed(bool isOnRed);
    /// How high the ground is; 34 if it isn't set.
    void setDrawnHeight(int height);
    /// A press opens the menu that this fills.
    void setMenu(std::function<void(QMenu &)> fill);
    void openMenu();

    void activate() override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    QAccessible::Role accessibleRole() const override;

protected:
    void paintEvent(QPaintEvent *event) override;
    /// Where the ground is drawn.
    virtual QRectF groundRect() const;

private:
    QString valueOf(const std::map<unsigned, QString> &values) const;
    QColor contentColor() const;

    std::map<unsigned, QString> m_titles, m_icons;
    std::function<void(QMenu &)> m_menu;
    Look m_look;
    Theme::Color m_color = Theme::Color::Label;
    bool m_isStacked = false, m_isOnRed = false;
    int m_iconSize = 20, m_drawnHeight = Theme::ButtonHeight;
};
