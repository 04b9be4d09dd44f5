#pragma once

#include "Platform/Interface/Button.h"
#include "Platform/Kernel/Object.h"

#include <QPointer>

/// A button of a navigation bar or toolbar. Changes show at once. Main thread only.
class BarButtonItem : public Object {
public:
    enum class Style {
        Plain,
        Done, ///< The one that finishes: filled with the accent. One in each bar, at most.
        Red,  ///< Begins a recording: red on no ground.
    };

    void init(const QString &title, std::function<void()> action, Style style = Style::Plain);
    /// An icon alone; in a toolbar the title stands beside or below it, elsewhere it is only said.
    static std::shared_ptr<BarButtonItem> withIcon(
        const QString &icon, const QString &title, std::function<void()> action, Style style = Style::Plain);
    /// A widget of the caller's. The item owns it.
    static std::shared_ptr<BarButtonItem> withView(QWidget *view);
    /// In a toolbar, room that takes what is left.
    static std::shared_ptr<BarButtonItem> flexibleSpace();
    ~BarButtonItem() override;

    const QString &title() const { return m_title; }
    void setTitle(const QString &title);
    const QString &icon() const { return m_icon; }
    void setIcon(const QString &icon);
    Style style() const { return m_style; }
    void setStyle(Style style);
    bool isEnabled() const { return m_isEnabled; }
    void setEnabled(bool isEnabled);
    /// In a toolbar: whether the title is shown beside the icon.
    bool showsTitle() const { return m_showsTitle; }
    void setShowsTitle(bool shows);
    void setAction(std::function<void()> action) { m_action = std::move(action); }
    /// A press opens a menu instead.
    void setMenu(std::function<void(QMenu &)> fill);
    bool isSpace() const { return m_isSpace; }

    /// Does what a press does.
    void perform();
    /// The widget that shows it now, or null. Popovers point at it.
    QWidget *view() const { return m_view; }
    /// For bars: the widget to show, made anew unless it is the caller's own.
    QWidget *makeView(QWidget *bar, bool isToolbar, bool isStacked);
    /// Whether a bar's widget is a caller's own, which stays when the bar changes.
    static bool isOwnView(const QWidget *view);

private:
    void changed();
    template <typename T>
    void change(T &field, const T &value);
    void configure(Button *button, bool isToolbar, bool isStacked) const;

    QString m_title, m_icon;
    std::function<void()> m_action;
    std::function<void(QMenu &)> m_menu;
    Style m_style = Style::Plain;
    bool m_isEnabled = true, m_showsTitle = true, m_isSpace = false;
    QPointer<QWidget> m_view, m_ownView;
};
using BarButtonItems = QList<std::shared_ptr<BarButtonItem>>;
