/*
 * Gathers what couldn't be sent and tells it in one alert instead of many. A block on each
 * progress turns the error into a reason and posts it to the main thread, where the shared Report
 * collects it and shows it a little later. If more fails while the alert is open on top, a new one
 * with old and new names replaces it. Reasons already told are remembered until noteArrival()
 * clears them.
 */
#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/FailureGroups.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/LateAlerts.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"

namespace {
const QString fileNameKey = u"FileDisplayName"_s;

/// What the user hasn't seen yet, in one alert. Main thread.
class Report {
public:
    static Report &shared() {
        static Report report;
        return report;
    }

    /// Once: unless the reason was told since something has arrived.
    void add(const QString &name, const QString &reason, bool isToldOnce) {
        // While an alert is open, a known reason is still let in, so that its name can join those
        // shown.
        if (isToldOnce && !m_alert && m_toldReasons.contains(reason))
            return;
        // show() takes this list whole, so what is added before it runs is told in the same alert.
        m_latest << NamedFailure{name, reason};
        // Many may fail at once.
        if (!std::exchange(m_isDue, true))
            MainLoop::shared().post([this] { LateAlerts::present([this] { show(); }); });
    }
    void forgetReasons() { m_toldReasons.clear(); }

private:
    void show() {
        using Alert = KTUIAlertControllerManager;
        // Reset before the list is taken, so that the next failure posts a show() of its own.
        m_isDue = false;
        // Raised before the old alert is ended: when alert 1 makes room for alert 2, the handler
        // of 1 finds another number and leaves the names and m_alert alone.
        const int number = ++m_number;
        const auto *window = Window::keyWindow();
        // Beneath another alert it stays: that one would go with it, unread.
        if (m_alert && window && window->topViewController() == m_alert)
            std::exchange(m_alert, nullptr)->presentation()->end(Presentation::End::Answered, false);
        else
            m_failures.clear();
        m_failures += std::exchange(m_latest, {});
        QStringList texts;
        for (const auto &[names, reason] : groupedByReason(m_failures)) {
            // From now on add() drops this reason for items that want it told once, as soon as no
            // alert is open.
            m_toldReasons << reason;
            texts << (names.isNull() ? reason
                                     : format(localizedText(u"SendingErrorAlertViewMSG"_s), names, reason));
        }
        const auto alert = Alert::alertControllerWithTitle(
            localizedText(u"SendingErrorAlertViewTitle"_s), texts.join(u"\n\n"_s), Alert::Style::Alert);
        alert->addActionWithTitle(localizedText(u"OkButtonTitle"_s));
        alert->setCompletionHandler([this, number](bool) {
            // A newer one has the names now.
            if (number != m_number)
                return;
            m_failures.clear();
            m_alert = nullptr;
        });
        m_alert = alert->tryPresentInKeyWindow();
    }

    QList<NamedFailure> m_failures, m_latest;
    QStringList m_toldReasons;
    std::shared_ptr<AlertController> m_alert;
    int m_number = 0;
    bool m_isDue = false;
};
} // namespace

void KTUISendSelectorViewController::addUploadErrorMessageHandler(const KTNSProgress::Pointer &progress,
    const QString &fileName, const Controller &usingViewController, const std::weak_ptr<SendItem> &item) {
    // Without a controller there is nobody to tell, and the progress keeps its own name.
    if (!usingViewController)
        return;
    progress->setName(format(localizedText(u"UploadingFile"_s), fileName));
    // Kept with the progress, for when the item is gone by the time it fails.
    progress->appendUserInfo({{fileNameKey, fileName}});
    // The block holds the item weakly, so that a progress doesn't keep it alive. For an item that
    // is gone, no further try is promised.
    progress->addProgressListeningBlock([item](const KTNSProgress::Pointer &ended) {
        // What the user has deleted meanwhile was cancelled, too.
        if (ended->isComplete() || ended->isCanceled() || ended->error().isCancelled())
            return;
        const auto failed = item.lock();
        const auto retry = failed ? failed->retry() : SendItem::Retry::None;
        if (retry == SendItem::Retry::Untold)
            return;
        QString reason = accountErrorText(ended->error());
        // A wrong login has to be corrected first.
        if (retry != SendItem::Retry::None && !isWrongAccountLogin(ended->error()))
            reason += u' ' + localizedText(u"Send-ComesAgain"_s);
        // It may have got its title since it was queued.
        const QString name = failed ? failed->name() : ended->userInfo().value(fileNameKey).toString();
        // The progress may end on another thread, while Report belongs to the main one. So the
        // block takes finished texts along and not the item.
        MainLoop::shared().post([name, reason, retry] {
            Report::shared().add(name, reason, retry == SendItem::Retry::ToldOnce);
        });
    });
}

void KTUISendSelectorViewController::noteArrival() {
    MainLoop::shared().post([] { Report::shared().forgetReasons(); });
}
