#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Url.h"
#include "Sonvera/ServiceClients/Evernote/ThriftType.h"

#include <QVariant>

/// Asks a store of the note service. Blocks; may be used from any thread.
class ThriftCaller {
public:
    struct Argument {
        const ThriftType *type;
        /// Left out when it is null.
        QVariant value;
    };
    explicit ThriftCaller(const Url &url)
        : m_url(url) {}

    /// Arguments are numbered from 1 on. Invalid, with an error of EDAMErrorDomain, on failure.
    QVariant call(const QString &name, const QList<Argument> &arguments, const ThriftType &resultType,
        Error *error, const std::shared_ptr<PlatformProgress> &progress) const;

private:
    const Url m_url;
};
