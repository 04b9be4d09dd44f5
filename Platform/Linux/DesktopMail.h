#pragma once

#include "Platform/Kernel/Object.h"
#include "Platform/Optional/MailComposer.h"

/// The user's mail program, reached through the desktop's portal.
class DesktopMail : public Object, public MailComposer {
public:
    /// Has the class registry know it as soon as the portal says that there is mail.
    static void askPortal();
    void composeMail(const MailDraft &mail, Completion completion) override;
};
