/*
 * Shows a running operation in an alert-style sheet. The follower's reports and a newly set
 * operation both lead to updateView(), which fills the widgets and then asks for a matching
 * height. The user's attempts to close the sheet cancel the operation at most, while endSheet()
 * takes the sheet away, after waiting for a presentation above it.
 */
#include "InHouseLibrary/Interface/Controllers/KTUIProgressViewController.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/ActivityIndicator.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Interface/ProgressBar.h"

#include <QBoxLayout>
#include <QLabel>

namespace {
// Buttons reach a little beyond their grounds.
constexpr int Width = 340, Margin = 20, RingMargin = 4;
} // namespace

std::shared_ptr<ViewController> KTUIProgressViewController::presentSheet(
    const KTNSProgress::Pointer &progress, const QString &title,
    const std::shared_ptr<ViewController> &presenting) {
    const auto screen = make<KTUIProgressViewController>(progress);
    screen->setTitle(title);
    const auto sheet = make<NavigationController>(screen);
    // The navigation controller is what gets presented, so the style and the rule for ending
    // belong on its presentation, not on one of the screen's own.
    screen->preparePresentation(*sheet->presentation());
    presenting->present(sheet);
    return sheet;
}

void KTUIProgressViewController::endSheet(
    const std::shared_ptr<ViewController> &sheet, std::function<void()> completion) {
    if (!sheet)
        return completion();
    const auto above = sheet->presentedViewController();
    // A presentation of the Lock style doesn't hold the sheet back; one of another style has to
    // end first.
    if (!above || above->presentation()->style() == Presentation::Style::Lock)
        return sheet->dismiss(true, std::move(completion));
    // Looks again from the start, as something else may stand above the sheet by then. The handler
    // shares ownership of the sheet, which therefore lives until it runs.
    above->presentation()->addEndHandler(
        [sheet, completion = std::move(completion)](auto) { endSheet(sheet, completion); });
}

void KTUIProgressViewController::setProgress(const KTNSProgress::Pointer &progress) {
    m_progress = progress;
    m_follower.follow(progress, [this] { updateView(); });
    // Shows the new operation without waiting for its next change. Before the view is loaded this
    // does nothing, and viewDidLoad() makes up for it.
    updateView();
}

void KTUIProgressViewController::preparePresentation(Presentation &presentation) {
    presentation.setStyle(Presentation::Style::Alert);
    presentation.setShouldEnd([this] {
        if (progress()->isCancelable())
            cancelAction();
        return false;
    });
}

QWidget *KTUIProgressViewController::loadView() {
    auto *all = new QWidget;
    all->setBackgroundRole(QPalette::Base);
    all->setAutoFillBackground(true);
    m_messageLabel = new QLabel;
    m_messageLabel->setTextFormat(Qt::PlainText);
    m_messageLabel->setWordWrap(true);
    m_messageLabel->setAlignment(Qt::AlignCenter);
    m_messageLabel->setFont(Theme::font(Theme::TextStyle::Value));
    m_progressView = new ProgressBar;
    m_activityView = new ActivityIndicator;
    m_activityView->startAnimating();
    m_cancelButton = new Button(localizedText(u"CancelButtonTitle"_s));
    m_cancelButton->setFont(Theme::font(Theme::TextStyle::Value));
    m_cancelButton->setDrawnHeight(Theme::TouchSize);
    m_cancelButton->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_cancelButton->addHandler(Control::PrimaryAction, [this] { cancelAction(); });

    auto *column = new QVBoxLayout(all);
    // The column leaves 20 - 4 = 16 at the sides, so the button can reach 4 beyond its ground. The
    // bar's own margins add the 4 again and put it 20 from the edge.
    column->setContentsMargins(Margin - RingMargin, Margin + 4, Margin - RingMargin, Margin - RingMargin);
    column->setSpacing(16);
    column->addWidget(m_messageLabel);
    auto *bar = new QHBoxLayout;
    bar->setContentsMargins(RingMargin, 0, RingMargin, 0);
    bar->addWidget(m_progressView);
    column->addLayout(bar);
    column->addWidget(m_activityView, 0, Qt::AlignHCenter);
    column->addWidget(m_cancelButton);
    return all;
}

void KTUIProgressViewController::updateView() {
    const auto &shown = progress();
    if (!isViewLoaded() || !shown)
        return;
    // Without a maximum there is no share to show, so the activity indicator takes the bar's
    // place.
    const bool isKnown = shown->maxProgress() > 0;
    m_messageLabel->setText(shown->name());
    m_progressView->setProgress(shown->currentProgressPercentage());
    m_progressView->setAccessibleName(shown->name());
    m_progressView->setVisible(isKnown);
    m_activityView->setVisible(!isKnown);
    m_cancelButton->setVisible(shown->isCancelable());
    m_cancelButton->setEnabled(!shown->isCanceled());
    auto *column = view()->layout();
    // Texts and visibility have just changed, so the layout is brought up to date before its
    // height is asked.
    column->activate();
    setPreferredContentSize({Width, column->totalHeightForWidth(Width)});
}
