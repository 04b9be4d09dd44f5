#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Interface/Controls/Progress/ProgressFollower.h"

class ActivityIndicator;
class Button;
class ProgressBar;
class QLabel;

/// Shows one operation and lets the user cancel it, with the Escape key, too. Whoever presents it takes it
/// away at the end; the user can't.
class KTUIProgressViewController : public KTUIViewControllerOrientable {
public:
    void init(const KTNSProgress::Pointer &progress = KTNSProgress::progress()) { setProgress(progress); }
    /// In a sheet with that title, which is answered.
    static std::shared_ptr<ViewController> presentSheet(const KTNSProgress::Pointer &progress,
        const QString &title, const std::shared_ptr<ViewController> &presenting);
    /// Takes such a sheet away, once an alert above it has been answered. The completion comes when it is
    /// gone, and at once without a sheet.
    static void endSheet(const std::shared_ptr<ViewController> &sheet, std::function<void()> completion);
    const KTNSProgress::Pointer &progress() const { return m_progress; }
    void setProgress(const KTNSProgress::Pointer &progress);
    /// What the button does.
    void cancelAction() { progress()->cancel(); }

protected:
    QWidget *loadView() override;
    void viewDidLoad() override { updateView(); }
    void preparePresentation(Presentation &presentation) override;

private:
    void updateView();

    QLabel *m_messageLabel = nullptr;
    ProgressBar *m_progressView = nullptr;
    ActivityIndicator *m_activityView = nullptr;
    Button *m_cancelButton = nullptr;
    KTNSProgress::Pointer m_progress;
    ProgressFollower m_follower;
};
