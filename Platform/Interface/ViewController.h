#pragma once

#include "Platform/Interface/NavigationItem.h"

class NavigationController;
class Presentation;

/// Why a screen goes from sight.
enum class Departure {
    Covered,   ///< Something lies over it; it comes back.
    Popped,    ///< Taken off a navigation stack.
    Dismissed, ///< Its presentation ended.
    Removed,   ///< Taken out of its container, or its window has closed.
};

/// One screen: the object that owns a widget and knows what it is for. Main thread only.
///
/// The widget is made at its first use. Whoever shows the controller keeps it alive: a navigation stack, a
/// presentation, a window or a parent; its widget goes with it. Handlers of its widgets may therefore capture
/// `this`.
class ViewController : public Object {
public:
    ViewController();
    ~ViewController() override;

    QWidget *view();
    bool isViewLoaded() const { return m_view; }
    /// Loaded and on screen, or about to be.
    bool isViewInWindow() const;

    QString title() const { return m_navigationItem->title(); }
    virtual void setTitle(const QString &title) { m_navigationItem->setTitle(title); }
    const std::shared_ptr<NavigationItem> &navigationItem() const { return m_navigationItem; }
    bool isEditing() const { return m_isEditing; }
    virtual void setEditing(bool isEditing, bool animated = false);
    /// "Edit", or "Done" while editing; made once.
    const std::shared_ptr<BarButtonItem> &editButtonItem();
    /// How large it would like to be as a popover or sheet; nothing leaves it to the style.
    QSize preferredContentSize() const { return m_preferredContentSize; }
    virtual void setPreferredContentSize(const QSize &size);

    // Containers. A child's widget is placed by its parent.
    std::shared_ptr<ViewController> parentViewController() const { return m_parent.lock(); }
    const QList<std::shared_ptr<ViewController>> &childViewControllers() const { return m_children; }
    void addChildViewController(const std::shared_ptr<ViewController> &child);
    void removeFromParentViewController();
    /// The nearest one around this controller, or null.
    std::shared_ptr<NavigationController> navigationController() const;

    // Presentation.
    /// How this controller is shown, and how that ends. A new one for each time. Set it up before presenting.
    const std::shared_ptr<Presentation> &presentation();
    /// Shows a controller above this one, and above all that is shown there already. While something there
    /// closes, it waits for the end. The completion comes when the screen stands.
    void present(const std::shared_ptr<ViewController> &controller, bool animated = true,
        std::function<void()> completion = {});
    /// Ends what this controller presents with all above it; when it presents nothing, its own presentation.
    /// The completion comes when it is gone, and at once when there is nothing to end.
    void dismiss(bool animated = true, std::function<void()> completion = {});
    std::shared_ptr<ViewController> presentedViewController() const;
    std::shared_ptr<ViewController> presentingViewController() const;
    /// Called once, after the controller has left the screen for good: popped, dismissed, or taken away with
    /// what is around it; also if it was never seen there. One that is only covered stays.
    void addLeaveHandler(std::function<void()> handler) { m_leaveHandlers.push_back(std::move(handler)); }
    /// Whether a window shows it, or would if nothing covered it.
    bool isHeldByWindow() const;
    /// Whether there is only room for one column.
    bool isCompact() const;

    // Called by the system; overrides call the base first.
    virtual void viewDidLoad() {}
    virtual void viewWillAppear(bool /*animated*/) {}
    virtual void viewDidAppear(bool /*animated*/) {}
    virtual void viewWillDisappear(Departure, bool /*animated*/) {}
    virtual void viewDidDisappear(Departure, bool /*animated*/) {}

    // For containers: each change of sight has a beginning and an end. Both pass to the children that are
    // seen. Calls that change nothing are ignored.
    void beginAppearing(bool animated);
    void beginDisappearing(Departure departure, bool animated);
    void endAppearanceChange();
    bool isAppeared() const { return m_sight == Sight::Appeared || m_sight == Sight::Appearing; }

protected:
    /// Makes the widget; ownership passes. An empty one here.
    virtual QWidget *loadView();
    /// Sets up each new presentation() of this controller.
    virtual void preparePresentation(Presentation &) {}
    /// The children that are on screen while this controller is.
    virtual QList<std::shared_ptr<ViewController>> seenChildren() const { return m_children; }

private:
    enum class Sight { Disappeared, Appearing, Appeared, Disappearing };
    friend class Presentation;
    friend class Window;
    /// On the next turn of the main loop, since it may just be moving to another place.
    void leaveSoon();
    void leave();

    QPointer<QWidget> m_view;
    std::shared_ptr<NavigationItem> m_navigationItem;
    std::shared_ptr<BarButtonItem> m_editButtonItem;
    std::weak_ptr<ViewController> m_parent;
    QList<std::shared_ptr<ViewController>> m_children;
    std::shared_ptr<Presentation> m_presentation;
    std::vector<std::function<void()>> m_leaveHandlers;
    QSize m_preferredContentSize;
    Sight m_sight = Sight::Disappeared;
    Departure m_departure = Departure::Removed;
    bool m_isAnimated = false, m_isEditing = false, m_isLoading = false;
};
