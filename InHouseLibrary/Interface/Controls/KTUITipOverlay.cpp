/*
 * Shows a strip of text along a related view, picks the text from a list of tips or a single tip,
 * and slides it in and out. Presenting hangs the strip into the right parent, fills it if new text
 * is due and animates a share from 0 to 1, from which the geometry follows. While it is shown, a
 * filter on the whole application watches presses and keys, and timers change the tip or end the
 * show. A subclass uses the same path to ask for a review and reports one result per strip.
 */
#include "InHouseLibrary/Interface/Controls/KTUITipOverlay.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "InHouseLibrary/Usage/Prompts/KTAKExpectation.h"
#include "InHouseLibrary/Usage/ReviewRequest.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Interface/Icon.h"
#include "Platform/Interface/Theme.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Settings/Bundle.h"

#include <QAbstractTextDocumentLayout>
#include <QApplication>
#include <QDir>
#include <QMouseEvent>
#include <QTextBrowser>

#include <cmath>
#include <map>

namespace {
constexpr int LeastHeight = 44, TextMargin = 8, IconRoom = 44, IconSize = 18;

// The map is built at the first call, so a condition can be registered from another file's static
// initialisation, whatever the order.
std::map<std::pair<QString, QString>, std::function<bool()>> &conditions() {
    static std::map<std::pair<QString, QString>, std::function<bool()>> conditions;
    return conditions;
}

/// Shows icons, and pictures that lie among the application's resources.
class TipPage : public QTextBrowser {
public:
    using QTextBrowser::QTextBrowser;
    QVariant loadResource(int type, const QUrl &name) override {
        if (name.scheme() == QLatin1String("icon"))
            return Icon::pixmap(name.path(), 26, Theme::color(Theme::Color::Star), devicePixelRatioF());
        // A tip shows what came with the application, and nothing from elsewhere.
        const QString folder = Bundle::mainBundle()->path();
        // The path is cleaned before the comparison, so "../x.png" turns into a path outside the
        // folder and is refused. The slash at the end of the prefix keeps out a neighbour whose
        // name merely starts the same, such as "App2" beside "App".
        const QString path = QDir::cleanPath(folder + '/' + name.path());
        return name.isRelative() && path.startsWith(folder + '/')
                   ? QTextBrowser::loadResource(type, QUrl::fromLocalFile(path))
                   : QVariant();
    }
};
} // namespace

KTUITipOverlay::KTUITipOverlay(QWidget *parent)
    : QWidget(parent)
    , m_page(new TipPage(this))
    , m_icon(u"lightbulb"_s) {
    m_page->setFrameShape(QFrame::NoFrame);
    m_page->setOpenLinks(false);
    m_page->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_page->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_page->setFocusPolicy(Qt::NoFocus);
    m_page->setTextInteractionFlags(Qt::NoTextInteraction);
    // Presses pass through the page to the strip itself. The filter relies on this: childAt()
    // skips such a child, so the strip counts as the innermost view.
    m_page->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_page->setStyleSheet(u"background: transparent"_s);
    // Without a margin of its own the document's height is that of the text alone, to which
    // optimalHeight adds TextMargin.
    m_page->document()->setDocumentMargin(0);
    // Hidden explicitly, the strip doesn't appear along with its parent but waits for
    // presentWithStyle.
    hide();
}

KTUITipOverlay::~KTUITipOverlay() {
    // When the base class hides a visible strip during destruction, this class's hideEvent no
    // longer runs, so the filter is taken off here.
    qApp->removeEventFilter(this);
}

// Which tip.

void KTUITipOverlay::registerCondition(
    const QString &className, const QString &condition, std::function<bool()> isTrue) {
    // A second registration under the same two names replaces the first.
    conditions()[{className, condition}] = std::move(isTrue);
}

// A bundle identifier decides alone, even when the tip also names a condition. A tip with neither
// is for everybody, and one whose condition nobody registered is left out.
bool KTUITipOverlay::isEligible(const QVariantMap &tip) {
    if (const QVariant identifier = tip.value("BundleIdentifier"); identifier.isValid())
        return identifier.toString() == Identity::bundleIdentifier;
    if (!tip.contains("Condition"))
        return true;
    const auto found = conditions().find({tip.value("Class").toString(), tip.value("Condition").toString()});
    return found != conditions().end() && found->second();
}

void KTUITipOverlay::setTipsArray(const QVariantList &tips) {
    m_tips = tips;
    setNeedsTipDisplay();
}

void KTUITipOverlay::loadTipsFromResource(const QString &name) {
    const QString path = Bundle::mainBundle()->pathForResource(name, "plist");
    setTipsArray(path.isNull() ? QVariantList() : PropertyList::readFile(path).toList());
}

// Any number is accepted; displayNextTip begins at 0 when it lies outside the list.
void KTUITipOverlay::setTipsArrayNextIndex(qsizetype index) {
    m_nextIndex = index;
    if (!m_tips.isEmpty())
        setNeedsTipDisplay();
}

void KTUITipOverlay::setTip(const QString &title, const QString &message) {
    m_title = title;
    m_message = message;
    setNeedsTipDisplay();
}

// A hidden strip only remembers that it needs new text. The tip is chosen when it is presented, so
// several changes before that use up no tips.
void KTUITipOverlay::setNeedsTipDisplay() {
    m_needsDisplay = true;
    if (isVisible())
        displayNextTip();
}

void KTUITipOverlay::displayNextTip() {
    m_needsDisplay = false;
    const auto show = [this](const QString &title, const QString &message) {
        setHtml(u"<b>%1</b> "_s.arg(title) + message);
    };
    if (m_tips.isEmpty()) {
        show(m_title, m_message);
        return;
    }
    // Each tip is tried at most once, going round from the next index. With three tips and a next
    // index of 2, the order is 2, 0, 1: after the last tip the index is 3, which is out of range
    // and becomes 0.
    for (qsizetype tried = 0; tried < m_tips.size(); ++tried) {
        const qsizetype index = m_nextIndex >= 0 && m_nextIndex < m_tips.size() ? m_nextIndex : 0;
        m_nextIndex = index + 1;
        const QVariantMap tip = m_tips[index].toMap();
        if (!isEligible(tip))
            continue;
        show(KTLibraryBundle::mainBundle()->localizedStringForKey("Tip:"), tip.value("Text").toString());
        return;
    }
    // None is for this user.
    disappear(false);
}

// The colour is written into the page as text, so m_html is kept and changeEvent can build the
// page again for a new palette. Both values go into one arg() call, so that a "%1" within a tip
// isn't taken for a placeholder.
void KTUITipOverlay::setHtml(const QString &html) {
    m_html = html;
    m_page->document()->setDefaultFont(Theme::font(14));
    m_page->setHtml(u"<body style='color: %1'><div style='line-height: 112%'>%2</div></body>"_s.arg(
        Theme::color(Theme::Color::Label).name(), html));
    // Another tip may need another height. A running animation sets the geometry at its next step
    // anyway.
    if (!m_animation.isRunning())
        place(m_share);
}

QString KTUITipOverlay::displayedText() const {
    return m_page->toPlainText();
}

void KTUITipOverlay::changeEvent(QEvent *event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::PaletteChange && !m_html.isEmpty())
        setHtml(m_html);
}

// Coming and going.

void KTUITipOverlay::setDisappearAfter(double seconds) {
    m_disappearAfter = seconds;
    startTimers();
}

void KTUITipOverlay::setNextTipAfter(double seconds) {
    m_nextTipAfter = seconds;
    startTimers();
}

// Both timers are dropped first, so changing either time makes both count from zero again. Called
// from hideEvent after hide(), it only stops them, since the strip is no longer visible.
void KTUITipOverlay::startTimers() {
    m_disappearTimer.invalidate();
    m_nextTipTimer.invalidate();
    if (!isVisible())
        return;
    if (m_disappearAfter > 0)
        m_disappearTimer = MainLoop::shared().after(m_disappearAfter, [this] { disappear(true); });
    if (m_nextTipAfter > 0)
        m_nextTipTimer = MainLoop::shared().repeat(m_nextTipAfter, [this] { displayNextTip(); });
}

void KTUITipOverlay::showEvent(QShowEvent *event) {
    QWidget::showEvent(event);
    startTimers();
    qApp->installEventFilter(this);
}

void KTUITipOverlay::hideEvent(QHideEvent *event) {
    QWidget::hideEvent(event);
    startTimers();
    qApp->removeEventFilter(this);
}

// It returns false throughout, so presses and keys still reach the view they were meant for.
bool KTUITipOverlay::eventFilter(QObject *watched, QEvent *event) {
    if (watched == m_relatedView && (event->type() == QEvent::Resize || event->type() == QEvent::Move)) {
        place(m_share);
        return false;
    }
    const bool isKey = event->type() == QEvent::KeyPress;
    if ((event->type() != QEvent::MouseButtonPress && !isKey) || !watched->isWidgetType() ||
        static_cast<QWidget *>(watched)->window() != window())
        return false;
    if (isKey) {
        // It may lie over what the keyboard goes to.
        if (m_disappearOnTouch)
            disappear(true);
        return false;
    }
    // Each press comes here once more for every view that it is handed on to.
    const auto *mouse = static_cast<QMouseEvent *>(event);
    // Only the innermost view under the pointer has no child there, so a press handed on from a
    // button to its parents counts once. Presses during the way out are ignored.
    if (static_cast<QWidget *>(watched)->childAt(mouse->position().toPoint()) || m_isDisappearing)
        return false;
    const bool isInside = rect().contains(mapFromGlobal(mouse->globalPosition()).toPoint());
    // The delegate may delete the strip, so self is checked before members are used again.
    const QPointer self(this);
    if (m_disappearOnTouch)
        disappear(true);
    else if (isInside)
        displayNextTip();
    if (self && isInside) {
        if (m_delegate)
            m_delegate->tipOverlayTouchDownInside(this);
        if (self)
            touchedInside();
    }
    return false;
}

// Also sets the document's text width, which resizeEvent needs before it reads the document's
// height. A text 20.3 high gives 21 + 16 = 37 and so the least height, 44; one 40 high gives 56.
int KTUITipOverlay::optimalHeight(int width) const {
    const int left = m_icon.isEmpty() ? Theme::OuterMargin : IconRoom;
    m_page->document()->setTextWidth(std::max(1, width - left - Theme::OuterMargin));
    const double text = m_page->document()->documentLayout()->documentSize().height();
    return std::max(LeastHeight, int(std::ceil(text)) + 2 * TextMargin);
}

void KTUITipOverlay::place(double share) {
    m_share = share;
    if (!m_relatedView || !parentWidget())
        return;
    const bool isInside = m_style == Style::InsideTop || m_style == Style::InsideBottom;
    // Inside, the strip is a child of the related view and uses its coordinates; outside, it is a
    // sibling and uses those of the common parent.
    const QRect related = isInside ? m_relatedView->rect() : m_relatedView->geometry();
    const int height = int(std::lround(optimalHeight(related.width()) * share));
    int top = related.top();
    // QRect's bottom() is the last row within, hence the 1. In a view 500 high, a strip of 44
    // starts at 499 + 1 - 44 = 456, and at half share, 22 high, at 478: the lower edge stays put.
    if (m_style == Style::InsideBottom)
        top = related.bottom() + 1 - height;
    else if (m_style == Style::Below)
        top = related.bottom() + 1;
    else if (m_style == Style::Above)
        top = related.top() - height;
    setGeometry(related.left(), top, related.width(), height);
}

// The related view must exist, and for Below and Above it needs a parent, or place does nothing.
void KTUITipOverlay::presentWithStyle(Style style, QWidget *relatedView, bool animated) {
    if (m_relatedView)
        m_relatedView->removeEventFilter(this);
    m_style = style;
    m_relatedView = relatedView;
    relatedView->installEventFilter(this);
    const bool isInside = style == Style::InsideTop || style == Style::InsideBottom;
    setParent(isInside ? relatedView : relatedView->parentWidget());
    m_isDisappearing = false;
    // Set before the text, so that setHtml doesn't place the strip at the height of an earlier
    // show.
    m_share = 0;
    if (m_needsDisplay)
        displayNextTip();
    // setParent has hidden the strip, so it must be shown again.
    show();
    raise();
    m_animation = Animation::start(animated ? Theme::RowDuration : 0, [this](double way) { place(way); });
}

// The flag stays set until the movement ends, so a timer or a further press can't start it again
// or tell the delegate twice.
void KTUITipOverlay::disappear(bool animated) {
    if (!isVisible() || m_isDisappearing)
        return;
    m_isDisappearing = true;
    const QPointer self(this);
    if (m_delegate)
        m_delegate->tipOverlayWillHide(this);
    if (!self)
        return;
    m_animation = Animation::start(
        animated ? Theme::RowDuration : 0, [this](double way) { place(1 - way); },
        [this, self] {
            m_isDisappearing = false;
            hide();
            if (self && m_delegate)
                m_delegate->tipOverlayDidHide(this);
        });
}

void KTUITipOverlay::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    const int left = m_icon.isEmpty() ? Theme::OuterMargin : IconRoom;
    const int full = optimalHeight(width());
    const int text = int(std::ceil(m_page->document()->size().height()));
    // While the strip grows or shrinks, the text stays at the edge that moves.
    const bool isUpward = m_style == Style::InsideBottom || m_style == Style::Above;
    // With a full height of 44, a text of 20 and a strip now 22 high, the text starts at 12 if the
    // strip grows upward, and otherwise at 22 - 44 + 12 = -10.
    const int top = (isUpward ? 0 : height() - full) + (full - text) / 2;
    m_page->setGeometry(left, top, width() - left - Theme::OuterMargin, text + 1);
}

void KTUITipOverlay::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    painter.fillRect(rect(), Theme::color(Theme::Color::Background));
    // One pixel of the device: half a unit at a ratio of 2.
    const double line = 1 / devicePixelRatioF();
    // At the edge of a screen, a bar has a line already.
    if (m_style != Style::InsideTop)
        painter.fillRect(QRectF(0, 0, width(), line), Theme::color(Theme::Color::Separator));
    if (m_style != Style::InsideBottom)
        painter.fillRect(QRectF(0, height() - line, width(), line), Theme::color(Theme::Color::Separator));
    const double middle = m_page->geometry().center().y();
    Icon::draw(painter, m_icon,
        QRectF(Theme::OuterMargin, std::round(middle - IconSize / 2.0), IconSize, IconSize),
        Theme::color(Theme::Color::Accent));
}

// The question for a review.

void KTUITipOverlayAskReview::presentAskForReviewWithStyle(Style style, QWidget *relatedView, bool animated) {
    // The answer may come when the view has gone, hence the QPointer. The observation then gets
    // its result at once, as no strip will exist to report it.
    KTAKExpectation::sharedExpectation()->optimizeFactor(
        u"ReviewInline"_s, [style, view = QPointer(relatedView), animated](const auto &observation) {
            if (view)
                (new KTUITipOverlayAskReview(observation))->presentWithStyle(style, view, animated);
            else
                observation->reportResult(false, 0);
        });
}

KTUITipOverlayAskReview::KTUITipOverlayAskReview(std::shared_ptr<KTAKExpectationObservation> observation)
    : m_observation(std::move(observation)) {
    setNextTipAfter(0);
    setDisappearAfter(10);
    setIcon({});
    const QString star = u"<img src='icon:star-fill'> "_s;
    setTip({}, u"<center><b>%1</b><br>%2</center>"_s.arg(
                   KTLibraryBundle::mainBundle()->localizedStringForKey("ReviewThisAppAlertViewTitle"),
                   star.repeated(5)));
}

KTUITipOverlayAskReview::~KTUITipOverlayAskReview() {
    report(false);
}

// The observation is taken out before it is told, so the first result stands. After a press has
// reported true, the false from hideEvent or the destructor goes nowhere.
void KTUITipOverlayAskReview::report(bool result) {
    if (const auto observation = std::exchange(m_observation, nullptr))
        observation->reportResult(result, 0);
}

void KTUITipOverlayAskReview::touchedInside() {
    if (!m_observation)
        return;
    report(true);
    KT_requestReview();
}

void KTUITipOverlayAskReview::hideEvent(QHideEvent *event) {
    KTUITipOverlay::hideEvent(event);
    // A window that is minimised hides nothing for good.
    if (event->spontaneous())
        return;
    report(false);
    // Deletion waits for the event loop, because the last step of disappear still uses the strip
    // after hide() returns.
    deleteLater();
}
