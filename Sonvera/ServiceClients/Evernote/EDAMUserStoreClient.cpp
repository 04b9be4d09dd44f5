#include "Sonvera/ServiceClients/Evernote/EDAMUserStoreClient.h"

#include "Sonvera/ServiceClients/Evernote/EdamTypes.h"

std::optional<bool> EDAMUserStoreClient::checkVersion(
    const QString &clientName, Error *error, const Progress &progress) const {
    const QVariant result = m_caller.call(u"checkVersion"_s,
        {{&Edam::text, clientName}, {&Edam::int16, Edam::majorVersion}, {&Edam::int16, Edam::minorVersion}},
        Edam::boolean, error, progress);
    return result.isValid() ? std::optional(result.toBool()) : std::nullopt;
}

QString EDAMUserStoreClient::getNoteStoreUrl(
    const QString &authenticationToken, Error *error, const Progress &progress) const {
    return m_caller
        .call(u"getNoteStoreUrl"_s, {{&Edam::text, authenticationToken}}, Edam::text, error, progress)
        .toString();
}
