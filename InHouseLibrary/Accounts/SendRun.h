#pragma once

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendNames.h"

/// Sends items to one account, one file after the other. Where the server refuses the login, the user may
/// repair the account, which then is the one for the rest.
class SendRun {
public:
    /// One progress for each item.
    SendRun(const SendRequest &request, const KTUISendSelectorViewController::Progresses &progresses,
        bool mayAskUser);
    /// Returns at the end. Not for the main thread.
    void run();

private:
    using Progress = KTNSProgress::Pointer;

    bool sendItem(SendItem &item, const Progress &progress, Error *error);
    bool sendFile(
        const Url &file, const QString &name, const Progress &itemProgress, Progress progress, Error *error);
    bool sendOnce(const Url &file, const QString &name, const Progress &progress, Error *error);

    const SendRequest m_request;
    const KTUISendSelectorViewController::Progresses m_progresses;
    KTACAccount::Pointer m_account;
    SendNames m_names;
    bool m_mayAsk;
};
