#pragma once

#include <QStringList>

#include <functional>

/// Opens a new mail for the user, who decides what becomes of it. The class registry knows the one of this
/// program as "MailComposer"; without it there is no mail. Main thread only.
class MailComposer {
public:
    virtual ~MailComposer() = default;

    /// Files are attached under their own names; those that can't be read are left out. The completion comes
    /// on the main thread once the mail stands before the user, or can't be shown.
    virtual void composeMail(const QStringList &attachedPaths, std::function<void()> completion) = 0;
};
