/*
 * Asks the user to correct an account that its server has refused, while the threads that need it
 * wait. repairAccount joins the question that is open for the account or starts one, and blocks on
 * a semaphore of its own; alert and editor run on the main thread. The question is over with
 * end(), or with leave() when the last waiting thread gives up, and both wake those who wait. The
 * result is the corrected account, or null.
 */
#include "InHouseLibrary/Accounts/AccountRepair.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/LateAlerts.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <QHash>

#include <mutex>

namespace {
using Alert = KTUIAlertControllerManager;

/// One question, from the alert to the stored account, for all who wait for the same account.
class Repair : public Object {
public:
    using Waiting = std::shared_ptr<Semaphore>;

    void init(const KTACAccount::Pointer &account, const Error &error) {
        m_account = account;
        m_refused = account->serviceURL();
        m_reason = isWrongAccountLogin(error)
                       ? localizedText(u"Share-AlertMsg-NotSentDueToAuthenticationError"_s)
                       : accountErrorText(error);
    }

    /// Null when it has ended.
    Waiting join() {
        const std::lock_guard lock(monitor());
        if (m_hasEnded)
            return nullptr;
        return m_waiting.emplace_back(std::make_shared<Semaphore>());
    }
    /// The question goes with the last one.
    void leave(const Waiting &waiting) {
        {
            const std::lock_guard lock(monitor());
            // Not in the list any more: end() has signalled it already, or it has left before.
            if (!m_waiting.removeOne(waiting))
                return;
            waiting->signal();
            if (!m_waiting.isEmpty())
                return;
            // m_repaired stays null, so the caller gets no account, and an end() that comes later
            // from the alert or the editor changes nothing.
            m_hasEnded = true;
        }
        MainLoop::shared().post([self = sharedFrom(this)] { self->close(); });
    }
    /// Whether it has just been corrected, and the user hasn't gone back to it since.
    bool hasCorrected(const KTACAccount &account) const {
        // For a thread that failed with the old address after the user had corrected it: it gets
        // the corrected account without a second alert. That holds only if the correction changed
        // the service URL, and not if the stored account has gone back to the refused one.
        const auto present = KTACAccountStore::sharedStore()->accountWithIdentifier(account.identifier());
        const std::lock_guard lock(monitor());
        return m_repaired && m_refused == account.serviceURL() && m_repaired->serviceURL() != m_refused &&
               !(m_isStored && present && present->serviceURL() == m_refused);
    }
    KTACAccount::Pointer repaired() const {
        const std::lock_guard lock(monitor());
        return m_repaired;
    }
    /// Only the first end counts.
    void end(const KTACAccount::Pointer &repaired, bool isStored = false) {
        const std::lock_guard lock(monitor());
        if (std::exchange(m_hasEnded, true))
            return;
        m_repaired = repaired;
        m_isStored = isStored;
        // The list is emptied, so that a later leave() finds nothing to signal twice.
        for (const Waiting &waiting : std::exchange(m_waiting, {}))
            waiting->signal();
    }

    // Main thread.

    void ask() {
        {
            // All may have left before the alert's turn came.
            const std::lock_guard lock(monitor());
            if (m_hasEnded)
                return;
        }
        const auto alert = Alert::alertControllerWithTitle(
            localizedText(u"SendingErrorAlertViewTitle"_s), m_reason, Alert::Style::Alert);
        const auto self = sharedFrom(this);
        alert->addActionWithTitle(localizedText(u"Share-Button-ReviewConnectionParameters"_s),
            AlertAction::Style::Default, [self](const auto &) { self->edit(); });
        alert->addCancelActionWithTitle();
        // Relies on the button's action running first: edit() sets m_isEditing, and then the
        // editor ends the question. If edit() finds no window, the flag stays false and the
        // question ends here.
        alert->setCompletionHandler([self](bool) {
            if (!self->m_isEditing)
                self->end(nullptr);
        });
        m_shown = alert->tryPresentInKeyWindow();
    }

private:
    void close() {
        const auto shown = m_shown.lock();
        const auto *window = Window::keyWindow();
        // Beneath an alert it stays, with nothing to decide any more: that one would go with it, unread.
        if (shown && window && window->topViewController() == shown)
            shown->presentation()->end();
    }
    void edit() {
        const auto *window = Window::keyWindow();
        if (!window || !window->rootViewController())
            return;
        m_isEditing = true;
        const auto self = sharedFrom(this);
        const auto editor = make<KTUIAccountEditorViewController>();
        editor->setAccount(m_account);
        const auto sheet = make<NavigationController>(editor);
        sheet->presentation()->setStyle(editor->presentation()->style());
        // store() comes before the sheet is closed: it sets m_isStoring, without which the end
        // handler below would end the question with null. The sheet is held weakly, as it holds
        // the editor and the editor this function.
        editor->setValueEditorCompletion(
            [self, weak = std::weak_ptr(sheet)](const QVariant &value, const QString &, const Error &) {
                if (const auto account = objectOf<KTACAccount>(value))
                    self->store(account);
                if (const auto leaving = weak.lock())
                    leaving->presentation()->end();
            });
        sheet->presentation()->addEndHandler([self](Presentation::End) {
            if (!self->m_isStoring)
                self->end(nullptr);
        });
        m_shown = sheet;
        window->rootViewController()->present(sheet);
    }

    void store(const KTACAccount::Pointer &account) {
        m_isStoring = true;
        const auto accounts = KTACAccountStore::sharedStore();
        // One of an open server is in no store.
        if (!accounts->accountWithIdentifier(account->identifier()))
            return end(account);
        // The threads wait until the store has answered, and get the corrected account even if it
        // couldn't be stored.
        accounts->updateAccount(
            account, [self = sharedFrom(this), account](bool isStored, const Error &error) {
                if (!isStored && error)
                    Alert::infoAlertControllerWithTitle(
                        localizedText(u"Account-Failed"_s), accountErrorText(error))
                        ->tryPresentInKeyWindow();
                // The user has corrected it, and means these files to go there.
                self->end(account, isStored);
            });
    }

    KTACAccount::Pointer m_account;
    /// With the login.
    Url m_refused;
    QString m_reason;
    // Guarded by the monitor.
    QList<Waiting> m_waiting;
    KTACAccount::Pointer m_repaired;
    bool m_hasEnded = false, m_isStored = false;
    // Main thread.
    std::weak_ptr<ViewController> m_shown;
    bool m_isEditing = false, m_isStoring = false;
};

/// By the accounts' identifiers.
class Repairs {
public:
    static Repairs &shared() {
        // Never deleted, so that no thread finds it destroyed while the program ends.
        static auto &repairs = *new Repairs;
        return repairs;
    }
    /// The one that is under way, or a new one. It has nothing to wait for where it has helped already.
    std::shared_ptr<Repair> join(
        const KTACAccount::Pointer &account, const Error &error, Repair::Waiting *waiting) {
        // Held from the look at the latest question to the start of a new one; otherwise two
        // threads that fail at once could each raise an alert.
        const std::lock_guard lock(m_mutex);
        auto &latest = m_latest[account->identifier()];
        *waiting = latest ? latest->join() : nullptr;
        if (*waiting || (latest && latest->hasCorrected(*account)))
            return latest;
        latest = make<Repair>(account, error);
        *waiting = latest->join();
        // The copy is needed, as `latest` refers into the hash, which may have changed by the time
        // this runs.
        MainLoop::shared().post([repair = latest] { LateAlerts::present([repair] { repair->ask(); }); });
        return latest;
    }

private:
    std::mutex m_mutex;
    // A repair that has ended stays here until the next one replaces it, for hasCorrected to look
    // at.
    QHash<QString, std::shared_ptr<Repair>> m_latest;
};
} // namespace

KTACAccount::Pointer repairAccount(
    const KTACAccount::Pointer &account, const Error &error, const KTNSProgress::Pointer &progress) {
    // What an administrator has set up isn't the user's to correct.
    if (!account->isEditable())
        return nullptr;
    Repair::Waiting waiting;
    const auto repair = Repairs::shared().join(account, error, &waiting);
    if (!waiting)
        return repair->repaired();
    const auto step = KTNSProgress::subprogressSyncProgress();
    // Set before the step is added, so that it is there for whatever comes through the progress.
    // It takes this caller out of the question, which ends the wait below.
    step->setProgressProcessorBlock([repair, waiting](const auto &) { repair->leave(waiting); });
    progress->addSubprogress(step);
    // Not for the main thread, which has to show the alert and would wait for itself.
    waiting->wait();
    step->setProgressProcessorBlock({});
    step->setProgressFinishedWithError();
    return repair->repaired();
}
