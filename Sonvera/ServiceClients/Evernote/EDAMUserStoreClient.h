#pragma once

#include "Sonvera/ServiceClients/Evernote/ThriftCaller.h"

#include <optional>

/// What the note service tells before one knows where a user's notes are. Errors are of EDAMErrorDomain.
/// Blocks; may be used from any thread.
class EDAMUserStoreClient {
public:
    using Progress = std::shared_ptr<PlatformProgress>;
    explicit EDAMUserStoreClient(const Url &userStoreUrl)
        : m_caller(userStoreUrl) {}

    /// Whether the service still speaks this client's version of the interface.
    std::optional<bool> checkVersion(
        const QString &clientName, Error *error, const Progress &progress = {}) const;
    /// Null on failure.
    QString getNoteStoreUrl(
        const QString &authenticationToken, Error *error, const Progress &progress = {}) const;

private:
    const ThriftCaller m_caller;
};
