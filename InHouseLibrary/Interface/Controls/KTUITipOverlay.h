#pragma once

#include "Platform/Interface/Animation.h"
#include "Platform/Kernel/MainLoop.h"

#include <QPointer>
#include <QVariant>
#include <QWidget>

class KTAKExpectationObservation;
class KTUITipOverlay;
class QTextBrowser;

/// Hears of a strip of tips.
class KTUITipOverlayDelegate {
public:
    virtual ~KTUITipOverlayDelegate() = default;
    virtual void tipOverlayWillHide(KTUITipOverlay *) {}
    virtual void tipOverlayDidHide(KTUITipOverlay *) {}
    virtual void tipOverlayTouchDownInside(KTUITipOverlay *) {}
};

/// A thin strip with one short tip at a time. It is as high as the tip needs, and goes at the next press
/// anywhere in the window, or after a while. Whoever presents it owns it; hidden, it can be presented again.
///
/// A list of tips has maps with "Text" (simple HTML) and, for tips that aren't for everybody,
/// "BundleIdentifier", or "Class" and "Condition", the name of a registered condition.
class KTUITipOverlay : public QWidget {
public:
    enum class Style {
        InsideTop = 1, ///< Of the related view.
        InsideBottom,
        Below,
        Above,
    };

    explicit KTUITipOverlay(QWidget *parent = nullptr);
    ~KTUITipOverlay() override;
    void setDelegate(KTUITipOverlayDelegate *delegate) { m_delegate = delegate; }

    const QVariantList &tipsArray() const { return m_tips; }
    void setTipsArray(const QVariantList &tips);
    /// A property list among the application's resources; none when there is no such list.
    void loadTipsFromResource(const QString &name);
    /// Where the search for the next tip begins.
    qsizetype tipsArrayNextIndex() const { return m_nextIndex; }
    void setTipsArrayNextIndex(qsizetype index);
    /// Shown without a list of tips.
    void setTip(const QString &title, const QString &message);
    /// The conditions that tips may name.
    static void registerCondition(
        const QString &className, const QString &condition, std::function<bool()> isTrue);

    // Seconds; 0 for never.
    void setDisappearAfter(double seconds);
    void setNextTipAfter(double seconds);
    bool disappearOnTouch() const { return m_disappearOnTouch; }
    void setDisappearOnTouch(bool disappears) { m_disappearOnTouch = disappears; }

    void displayNextTip();
    QString displayedText() const;
    void presentWithStyle(Style style, QWidget *relatedView, bool animated);
    void disappear(bool animated);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void changeEvent(QEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    /// Called when a press inside has been told to the delegate.
    virtual void touchedInside() {}
    /// Simple HTML; "icon:star-fill" is a picture of the icon set.
    void setHtml(const QString &html);
    void setIcon(const QString &icon) { m_icon = icon; }

private:
    void setNeedsTipDisplay();
    static bool isEligible(const QVariantMap &tip);
    void startTimers();
    int optimalHeight(int width) const;
    /// `share` of the full height is shown.
    void place(double share);

    KTUITipOverlayDelegate *m_delegate = nullptr;
    QTextBrowser *m_page;
    QPointer<QWidget> m_relatedView;
    Style m_style = Style::Above;
    QVariantList m_tips;
    qsizetype m_nextIndex = 0;
    QString m_title, m_message, m_html, m_icon;
    double m_disappearAfter = 0, m_nextTipAfter = 10, m_share = 1;
    bool m_disappearOnTouch = true, m_needsDisplay = true, m_isDisappearing = false;
    Timer m_disappearTimer, m_nextTipTimer;
    Animation m_animation;
};

/// Asks for a review with a title and five stars.
class KTUITipOverlayAskReview : public KTUITipOverlay {
public:
    /// Shows the question soon, if this is the moment. The strip deletes itself when it has gone.
    static void presentAskForReviewWithStyle(Style style, QWidget *relatedView, bool animated);
    ~KTUITipOverlayAskReview() override;

protected:
    void touchedInside() override;
    void hideEvent(QHideEvent *event) override;

private:
    explicit KTUITipOverlayAskReview(std::shared_ptr<KTAKExpectationObservation> observation);
    void report(bool result);
    /// Null once it has heard of the result.
    std::shared_ptr<KTAKExpectationObservation> m_observation;
};
