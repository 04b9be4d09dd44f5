#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Interface/ViewController.h"

class PresentationHost;
class Window;

/// One showing of a view controller above others in their window. Main thread only.
///
/// The keyboard stays inside, and shortcuts of the window rest: a presented screen hears keys in
/// keyPressEvent(). It ends exactly once and says how. Made by ViewController::presentation(); a controller
/// that is shown again gets a new one.
class Presentation : public Object {
public:
    enum class Style {
        Sheet,      ///< A card in the middle; fills a narrow window.
        Popover,    ///< Points at its anchor; in a narrow window, or without an anchor, a sheet.
        Alert,      ///< Small, and needs an answer.
        Choice,     ///< A popover where it has an anchor and the window is wide, else an alert.
        FullScreen, ///< Fills the window; leaves only by code.
        Lock,       ///< The same, above all else: what comes later waits until it has gone.
    };
    enum class End {
        Answered,     ///< By code: a button, a choice, a newer state of things.
        SwipedAway,   ///< The user swiped, pressed Escape or clicked beside it.
        WindowClosed, ///< Its window has gone, or there was none.
    };

    Style style() const { return m_style; }
    void setStyle(Style style) { m_style = style; }
    /// What a popover points at: a part of a widget, or all of it.
    void setAnchor(QWidget *view, const QRect &part = {});
    void setAnchor(const std::shared_ptr<BarButtonItem> &item) { m_anchorItem = item; }
    bool hasAnchor() const { return anchorView(); }
    /// What a popover or a sheet leaves free at the window's lower edge. That can still be pressed.
    void setBottomView(QWidget *view) { m_bottomView = view; }
    QWidget *bottomView() const { return m_bottomView; }

    /// Asked when the user sends the screen away; false keeps it. Code isn't asked.
    void setShouldEnd(std::function<bool()> shouldEnd) { m_shouldEnd = std::move(shouldEnd); }
    /// What the Escape key does, where that isn't the same as a press beside the screen.
    void setEscape(std::function<void()> escape) { m_escape = std::move(escape); }
    /// Called once, when the screen is gone; at once if that has been already.
    void addEndHandler(std::function<void(End)> handler);

    /// Whether the screen has ever stood on screen.
    bool hasAppeared() const { return m_hasAppeared; }
    bool isEnding() const { return m_phase == Phase::Closing; }
    bool hasEnded() const { return m_phase == Phase::Ended; }
    std::shared_ptr<ViewController> presentedController() const { return m_controller; }
    std::shared_ptr<ViewController> presentingController() const { return m_presenter.lock(); }

    /// As the user would: asks first. Answers whether it ends.
    bool endByUser();
    void escapePressed();
    /// All that is shown above ends with it. The completion comes when it is gone.
    void end(End how = End::Answered, bool animated = true, std::function<void()> completion = {});

    ~Presentation() override;

private:
    enum class Phase { Idle, Waiting, Appearing, Shown, Closing, Ended };
    friend class PresentationHost;
    friend class ViewController;
    friend class Window;

    void begin(const std::shared_ptr<ViewController> &controller,
        const std::shared_ptr<ViewController> &presenter, bool animated, std::function<void()> completion);
    void show();
    void stand();
    void finish();
    /// Gives the keyboard back.
    void focusBeneath(std::shared_ptr<ViewController> screen);
    /// What the style comes down to in this window.
    Style shownStyle() const;
    bool fillsWindow() const;
    bool leavesByCodeOnly() const { return m_style == Style::FullScreen || m_style == Style::Lock; }
    double duration() const;
    QWidget *anchorView() const;
    QRect anchorRect() const;
    /// How high the bottom view is now.
    int bottomMargin() const;
    std::shared_ptr<ViewController> controllerBeneath() const;
    /// One alert is seen at a time, the latest first: this one hides the one that it lies on.
    bool replaceAlertBeneath();

    Style m_style = Style::Sheet;
    End m_how = End::Answered;
    Phase m_phase = Phase::Idle;
    bool m_hasAppeared = false, m_isAnimated = true, m_covers = false;
    QPointer<QWidget> m_anchorView, m_bottomView;
    QRect m_anchorPart;
    std::weak_ptr<BarButtonItem> m_anchorItem;
    std::function<bool()> m_shouldEnd;
    std::function<void()> m_escape;
    std::vector<std::function<void(End)>> m_endHandlers;
    std::vector<std::function<void()>> m_completions;
    std::function<void()> m_shown;
    std::shared_ptr<ViewController> m_controller;
    std::weak_ptr<ViewController> m_presenter;
    QPointer<Window> m_window;
    QPointer<PresentationHost> m_host, m_replacedAlert;
    QPointer<QWidget> m_focusBefore;
    Animation m_animation;
};
