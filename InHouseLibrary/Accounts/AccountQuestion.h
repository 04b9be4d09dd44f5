#pragma once

#include "Platform/Kernel/Error.h"

#include <optional>

/// What the check of an account leaves to the user, before the server gets a password. The check fails with
/// it; with the answer among the account's options, the next one goes on.
struct AccountQuestion {
    QString title, message, consent;
    /// What consent adds to the account's options.
    QVariantMap answer;

    /// The question that a check has failed with.
    static std::optional<AccountQuestion> ofError(const Error &error);
    /// Whether the account may be used without encryption, where its server offers none.
    static Error aboutPlainConnection(const QString &host);
};

/// The option of who agreed to that.
inline const QString KTACAccountOptionAllowsPlainConnection = u"AllowsPlainConnection"_s;
