#pragma once

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Error.h"

#include <QStringList>

#include <functional>

struct MailDraft {
    QStringList recipients = {};
    QString subject = {};
    QString text = {};
    /// Files are attached under their own names; those that can't be read are left out.
    QStringList attachedPaths = {};
};

/// Opens a new mail for the user, who decides what becomes of it. The class registry knows the one of this
/// program as "MailComposer"; without it there is no mail. Main thread only.
class MailComposer {
public:
    virtual ~MailComposer() = default;
    /// Null when there is no mail.
    static std::shared_ptr<MailComposer> create() {
        return ClassRegistry::shared().make<MailComposer>(u"MailComposer"_s);
    }

    /// Without an error once the mail stands before the user; nobody tells whether it is sent then.
    using Completion = std::function<void(const Error &)>;
    /// The completion comes on the main thread in any case.
    virtual void composeMail(const MailDraft &mail, Completion completion) = 0;
};
