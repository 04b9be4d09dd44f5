#include "Platform/Linux/DesktopMail.h"

#include "Platform/Linux/PortalFile.h"
#include "Platform/Linux/PortalRequest.h"

namespace {
const QString portal = QStringLiteral("Email");
}

void DesktopMail::askPortal() {
    PortalRequest::ask(portal, [](bool isThere) {
        if (isThere)
            ClassRegistry::shared().add(QStringLiteral("MailComposer"), [] { return make<DesktopMail>(); });
    });
}

void DesktopMail::composeMail(const MailDraft &mail, Completion completion) {
    QVariantMap options;
    // Some portals refuse what is empty.
    if (!mail.recipients.isEmpty())
        options.insert(QStringLiteral("addresses"), mail.recipients);
    if (!mail.subject.isEmpty())
        options.insert(QStringLiteral("subject"), mail.subject);
    if (!mail.text.isEmpty())
        options.insert(QStringLiteral("body"), mail.text);
    if (const auto files = portalFiles(mail.attachedPaths); !files.isEmpty())
        options.insert(QStringLiteral("attachment_fds"), QVariant::fromValue(files));
    PortalRequest::send(portal, QStringLiteral("ComposeEmail"), {}, options, std::move(completion));
}
