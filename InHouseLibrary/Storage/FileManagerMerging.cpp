#include "InHouseLibrary/Storage/FileManagerExtensions.h"

namespace {
FileManager &files() {
    return FileManager::defaultManager();
}

bool isFolder(const QVariantMap &attributes) {
    return attributes.value(FileAttribute::type) == FileAttribute::typeDirectory;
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
        if (isFolder(source) && (target.isEmpty() || isFolder(target)))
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
            if (isFolder(source) != isFolder(target))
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
        const Error before = std::exchange(error, {});
        const QStringList names = files().contentsOfFolder(from, &reason);
        if (reason)
            failed(reason);
        for (const QString &name : names)
            item(from + '/' + name, to + '/' + name);
        if (isNew)
            files().setAttributes(
                {{FileAttribute::modificationDate, source.value(FileAttribute::modificationDate)}}, to);
        const bool complete = !error;
        if (complete && moves && !files().removeItem(from, &reason))
            failed(reason);
        if (before)
            error = before;
        return complete;
    }
};

bool mergeOrCopy(bool moves, const Url &url, const Url &toURL, unsigned options, Error *error) {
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
    if (!files().createFolder(toDirectoryAtURL.path(), true, {}, &reason))
        return fail(error, reason);
    return mergeOrCopy(true, url, toDirectoryAtURL, options, error);
}
