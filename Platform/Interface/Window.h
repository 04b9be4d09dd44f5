#pragma once

#include "Platform/Interface/ViewController.h"
#include "Platform/Kernel/MainLoop.h"

class PresentationHost;

/// A window of the desktop: a root view controller, and what is presented above it.
///
/// Closing it ends every presentation in it first. Ctrl+Q closes all windows, whatever is presented; Ctrl+W
/// closes what is presented as Escape does, else this one. Main thread only.
class Window : public QWidget {
public:
    static constexpr QKeyCombination QuitKeys = Qt::CTRL | Qt::Key_Q, CloseKeys = Qt::CTRL | Qt::Key_W;

    explicit Window(QWidget *parent = nullptr);
    ~Window() override;

    void setRootViewController(const std::shared_ptr<ViewController> &controller);
    const std::shared_ptr<ViewController> &rootViewController() const { return m_root; }
    /// The controller that lies above all others.
    std::shared_ptr<ViewController> topViewController() const;

    /// For the user, who has asked for it elsewhere: before all other programs' windows, also when it was
    /// minimised.
    void bringToFront();
    void setVisible(bool isVisible) override;

    /// The active window, else the one that was active last; null when there is none.
    static Window *keyWindow();
    /// The window around a widget, or null.
    static Window *around(const QWidget *view);
    /// Whether a lock lies above all else.
    bool isLocked() const;
    /// Whether something presented lies over a widget in this window, so that nobody may use it now.
    bool covers(const QWidget *view) const;
    /// Whether that leaves it free to be used all the same.
    bool leavesFree(const QWidget *view) const;

protected:
    bool focusNextPrevChild(bool next) override;
    void resizeEvent(QResizeEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    void changeEvent(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    friend class Presentation;
    friend class PresentationHost;
    friend class ViewController;
    void layOut();
    /// What is presented above all else; null when nothing is.
    PresentationHost *topHost() const;
    void endPresentations();
    void showWaiting();
    /// Menus and dialogs, which stand in windows of their own.
    static void closeLooseWindows();
    static void closeMenus();

    std::shared_ptr<ViewController> m_root;
    // The topmost last.
    QList<std::shared_ptr<Presentation>> m_presentations, m_waiting;
    /// While it comes to the front: its screens stay as they are.
    bool m_isRenewed = false;
    Timer m_secondTry;
};
