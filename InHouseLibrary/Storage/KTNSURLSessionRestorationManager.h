#pragma once

#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Url.h"

#include <optional>

inline const QString KTNSURLSessionRestorationManagerTemporaryFolderName =
    QStringLiteral("KTNSURLSessionRestorationManager");

/// Knows where transfers keep their files, and what it shares with the application's other programs.
class KTNSURLSessionRestorationManager {
public:
    /// Names the container that the programs of one application share; empty without one.
    static QString sharedContainerIdentifier();
    static void setSharedContainerIdentifier(const QString &identifier);
    static void setDefaultSharedContainerIdentifier();

    /// The folder for copies of files that are being sent. It exists when answered.
    static Url temporaryFolderURL() { return temporaryFolderURLInSharedContainer(false); }
    static Url temporaryFolderURLInSharedContainer(bool inSharedContainer);
    /// A new name there for a copy of the file.
    static Url temporaryURLForItemAtURL(const Url &url);
    /// Null when the copy fails.
    static Url temporaryCopyOfItemAtURL(const Url &url);
    /// Removes what is older, or everything without a date, in the background.
    static void removeAllTemporaryItemsSince(const std::optional<Date> &date);
};
