#include "InHouseLibrary/Accounts/AccountRepair.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/KTACAccountStore.h"
#include "InHouseLibrary/Accounts/KTUIAccountEditorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Window.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

namespace {
using Alert = KTUIAlertControllerManager;

/// One question, from the alert to the stored account.
class Repair : public Object {
public:
    void init(const KTACAccount::Pointer &account, const Error &error) {
        m_account = account;
        m_reason = isWrongAccountLogin(error)
                       ? localizedText(u"Share-AlertMsg-NotSentDueToAuthenticationError"_s)
                       : accountErrorText(error);
    }

    KTACAccount::Pointer wait() {
        m_end.wait();
        const std::lock_guard lock(monitor());
        return m_repaired;
    }
    /// Only the first end counts.
    void end(const KTACAccount::Pointer &repaired) {
        {
            const std::lock_guard lock(monitor());
            if (std::exchange(m_hasEnded, true))
                return;
            m_repaired = repaired;
        }
        m_end.signal();
    }

    // Main thread.

    void ask() {
        const auto alert = Alert::alertControllerWithTitle(
            localizedText(u"SendingErrorAlertViewTitle"_s), m_reason, Alert::Style::Alert);
        const auto self = sharedFrom(this);
        // What an administrator has set up isn't the user's to correct.
        if (m_account->isEditable())
            alert->addActionWithTitle(localizedText(u"Share-Button-ReviewConnectionParameters"_s),
                AlertAction::Style::Default, [self](const auto &) { self->edit(); });
        alert->addCancelActionWithTitle();
        alert->setCompletionHandler([self](bool) {
            if (!self->m_isEditing)
                self->end(nullptr);
        });
        m_shown = alert->tryPresentInKeyWindow();
    }
    void close() {
        const auto shown = m_shown.lock();
        const auto *window = Window::keyWindow();
        // Beneath an alert it stays, with nothing to decide any more: that one would go with it, unread.
        if (shown && window && window->topViewController() == shown)
            shown->presentation()->end();
    }

private:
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
        accounts->updateAccount(
            account, [self = sharedFrom(this), account](bool isStored, const Error &error) {
                if (!isStored && error)
                    Alert::infoAlertControllerWithTitle(
                        localizedText(u"Account-Failed"_s), accountErrorText(error))
                        ->tryPresentInKeyWindow();
                // The user has corrected it, and means these files to go there.
                self->end(account);
            });
    }

    KTACAccount::Pointer m_account;
    QString m_reason;
    Semaphore m_end;
    // Guarded by the monitor.
    KTACAccount::Pointer m_repaired;
    bool m_hasEnded = false;
    // Main thread.
    std::weak_ptr<ViewController> m_shown;
    bool m_isEditing = false, m_isStoring = false;
};
} // namespace

KTACAccount::Pointer repairAccount(
    const KTACAccount::Pointer &account, const Error &error, const KTNSProgress::Pointer &progress) {
    const auto repair = make<Repair>(account, error);
    const auto step = KTNSProgress::subprogressSyncProgress();
    step->setProgressProcessorBlock([repair](const auto &) {
        repair->end(nullptr);
        MainLoop::shared().post([repair] { repair->close(); });
    });
    progress->addSubprogress(step);
    MainLoop::shared().post([repair] { repair->ask(); });
    const auto repaired = repair->wait();
    step->setProgressProcessorBlock({});
    step->setProgressFinishedWithError();
    return repaired;
}
