#pragma once

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <optional>

/// Reads one RAR archive on disk. The class registry knows the one of this program as "RarArchive".
class RarArchive {
public:
    virtual ~RarArchive() = default;
    /// Null when this program can't read any.
    static std::shared_ptr<RarArchive> archiveAtURL(const Url &url) {
        const auto archive = ClassRegistry::shared().make<RarArchive>(u"RarArchive"_s);
        if (archive)
            archive->open(url);
        return archive;
    }

    /// Where the attributes of a listed entry carry its name.
    virtual void setFileNameKey(const QString &key) = 0;
    /// The attributes of the entries right inside a folder, whose path ends in "/", or of those that have the
    /// path itself. Nothing on failure.
    virtual std::optional<QList<QVariantMap>> entriesAtPath(
        const QString &path, bool includingHidden, Error *error) = 0;
    /// Writes an entry's contents into a new file, and never makes a link.
    virtual bool extractEntry(const QString &path, const Url &toURL, Error *error) = 0;

protected:
    virtual void open(const Url &url) = 0;
};
