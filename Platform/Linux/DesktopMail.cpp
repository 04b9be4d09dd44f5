/*
 * Hands a mail draft to the desktop's portal as a request with named options. The class is
 * registered as a mail composer only after the portal has confirmed its mail interface, so
 * composing is offered only where it can be answered.
 */
#include "Platform/Linux/DesktopMail.h"

#include "Platform/Linux/PortalFile.h"
#include "Platform/Linux/PortalRequest.h"

namespace {
const QString portal = u"Email"_s;
}

void DesktopMail::askPortal() {
    PortalRequest::ask(portal, [](bool isThere) {
        if (isThere)
            ClassRegistry::shared().add(u"MailComposer"_s, [] { return make<DesktopMail>(); });
    });
}

void DesktopMail::composeMail(const MailDraft &mail, Completion completion) {
    QVariantMap options;
    // Some portals refuse what is empty.
    if (!mail.recipients.isEmpty())
        options.insert(u"addresses"_s, mail.recipients);
    if (!mail.subject.isEmpty())
        options.insert(u"subject"_s, mail.subject);
    if (!mail.text.isEmpty())
        options.insert(u"body"_s, mail.text);
    if (const auto files = portalFiles(mail.attachedPaths); !files.isEmpty())
        options.insert(u"attachment_fds"_s, QVariant::fromValue(files));
    // The completion goes along with the request; nothing here waits for the mail program.
    PortalRequest::send(portal, u"ComposeEmail"_s, {}, options, std::move(completion));
}
