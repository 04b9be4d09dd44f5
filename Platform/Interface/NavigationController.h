#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Interface/NavigationBar.h"
#include "Platform/Interface/ViewController.h"

/// A stack of screens with a navigation bar above and, where the top screen has buttons for it, a toolbar
/// below. Where there is a back button, a finger that comes in from the edge does the same.
class NavigationController : public ViewController {
public:
    void init() {}
    void init(const std::shared_ptr<ViewController> &root);

    /// The root first.
    const QList<std::shared_ptr<ViewController>> &viewControllers() const { return childViewControllers(); }
    void setViewControllers(const QList<std::shared_ptr<ViewController>> &controllers, bool animated = false);
    std::shared_ptr<ViewController> topViewController() const;

    void push(const std::shared_ptr<ViewController> &controller, bool animated = true);
    /// Answers the screen that goes; null when only the root is left.
    std::shared_ptr<ViewController> pop(bool animated = true);
    void popToRoot(bool animated = true);
    void popTo(const std::shared_ptr<ViewController> &controller, bool animated = true);

    NavigationBar *navigationBar();

protected:
    QWidget *loadView() override;
    void viewDidLoad() override;
    QList<std::shared_ptr<ViewController>> seenChildren() const override;

private:
    class Frame;
    class EdgeSwipe;
    bool canGoBack() const;
    /// A finger pulls the top screen aside, by a part of the width.
    void beginSwipe();
    void setSwipe(double part);
    void endSwipe(bool goesBack);
    void show(const std::shared_ptr<ViewController> &controller, bool isForward, bool animated,
        Departure departure);
    void settle();
    void updateBars();
    void layOut();
    /// Above the screen's toolbar, if it has one.
    QRect contentRect(const std::shared_ptr<ViewController> &controller) const;
    void showLeavingToolbar(bool isAbove);
    /// Moves a screen with its toolbar aside, by a part of the width.
    void move(const std::shared_ptr<ViewController> &controller, double distance);

    QPointer<NavigationBar> m_bar;
    QPointer<Toolbar> m_toolbar;
    // A picture of the one that the leaving screen had.
    QPointer<QWidget> m_leavingToolbar;
    QPointer<QWidget> m_content;
    std::shared_ptr<ViewController> m_shown, m_leaving;
    // What a finger uncovers.
    std::shared_ptr<ViewController> m_uncovered;
    double m_swipe = 0;
    Observation m_observation;
    Animation m_animation;
};
