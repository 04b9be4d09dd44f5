#include "InHouseLibrary/Storage/FileManagerExtensions.h"

#include "Platform/Files/FileTree.h"

#include <cerrno>

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

struct Merge {
    const unsigned options;
    const bool moves;
    /// The first one; the others are tried all the same.
    Error error;

    bool failed(const Error &reason) {
        if (!error)
            error = reason;
        return false;
    }

    /// Answers whether the item was taken over.
    bool item(const QString &from, const QString &to) {
        Error reason;
        const QVariantMap source = files().attributesOfItem(from, &reason);
        if (reason)
            return failed(reason);
        const QVariantMap target = files().attributesOfItem(to);
        if (FileAttribute::isFolder(source) && (target.isEmpty() || FileAttribute::isFolder(target)))
            return folder(from, to, source, target.isEmpty());
        if (target.isEmpty())
            return place(from, to, source);

        const auto date = [](const QVariantMap &attributes) {
            return attributes.value(FileAttribute::modificationDate).value<Date>();
        };
        if (!(options & KTMergeReplacesExisting)) {
            if ((options & KTMergeKeepsExisting) || date(source) <= date(target))
                return false;
            // To be newer is no reason to wipe out a whole folder, or to hide a file behind one.
            if (FileAttribute::isFolder(source) != FileAttribute::isFolder(target))
                return failed(Error::cocoa(CocoaError::FileWriteFileExists, to));
        }
        const bool done =
            moves ? files().replaceItem(to, from, &reason) : files().copyItemReplacing(from, to, &reason);
        return done || failed(reason);
    }

    bool place(const QString &from, const QString &to, const QVariantMap &source) {
        Error reason;
        // A file that has other names stays with them.
        const bool isShared = source.value(FileAttribute::referenceCount).toLongLong() > 1;
        if (moves && !isShared)
            return files().moveItem(from, to, &reason) || failed(reason);
        if (!files().copyItem(from, to, &reason))
            return failed(reason);
        return !moves || files().removeItem(from, &reason) || failed(reason);
    }

    bool folder(const QString &from, const QString &to, const QVariantMap &source, bool isNew) {
        Error reason;
        if (isNew && !files().createFolder(to, false, {}, &reason))
            return failed(reason);
        const QStringList names = files().contentsOfFolder(from, &reason);
        bool isComplete = !reason || failed(reason);
        for (const QString &name : names)
            isComplete &= item(from + '/' + name, to + '/' + name);
        if (isNew)
            files().setAttributes(
                {{FileAttribute::modificationDate, source.value(FileAttribute::modificationDate)}}, to);
        if (!isComplete || !moves)
            return isComplete;
        return files().removeItem(from, &reason) || failed(reason);
    }
};

bool mergeOrCopy(bool moves, const Url &url, const Url &toURL, unsigned options, Error *error) {
    const QByteArray from = canonicalPath(url.path());
    const QByteArray to = canonicalPath(toURL.path());
    if (from == to || isBelow(to, from))
        return fail(error, Error::fromErrno(EINVAL, toURL.path(), true));
    Merge merge{options, moves, {}};
    const bool done = merge.item(url.path(), toURL.path());
    return merge.error ? fail(error, merge.error) : done;
}
} // namespace

bool KT_mergeFileAtURL(const Url &url, const Url &toURL, unsigned options, Error *error) {
    return mergeOrCopy(true, url, toURL, options, error);
}

bool KT_copyFileAtURL(const Url &url, const Url &toURL, unsigned options, Error *error) {
    return mergeOrCopy(false, url, toURL, options, error);
}

bool KT_mergeDirectoryAtURL(const Url &url, const Url &toDirectoryAtURL, unsigned options, Error *error) {
    Error reason;
    if (files().createFolder(toDirectoryAtURL.path(), true, {}, &reason))
        mergeOrCopy(true, url, toDirectoryAtURL, options, &reason);
    if (reason)
        return fail(error, reason);
    files().removeItem(url.path());
    return true;
}
