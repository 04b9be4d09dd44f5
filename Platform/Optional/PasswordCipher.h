#pragma once

#include "Platform/Kernel/ClassRegistry.h"

/// Encrypts short data with a password. The class registry knows the one of this program as "PasswordCipher".
/// May be used from any thread; a call takes a moment.
class PasswordCipher {
public:
    virtual ~PasswordCipher() = default;
    /// Null when this program has none.
    static std::shared_ptr<PasswordCipher> create() {
        return ClassRegistry::shared().make<PasswordCipher>(u"PasswordCipher"_s);
    }
    /// Null when it fails.
    virtual QByteArray encrypt(const QByteArray &data, const QString &password) const = 0;
    /// Null when the data was changed or has another password.
    virtual QByteArray decrypt(const QByteArray &data, const QString &password) const = 0;
};
