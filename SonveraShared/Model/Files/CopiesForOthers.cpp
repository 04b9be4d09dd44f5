/*
 * Tags a handed-out copy with its memo's uid in an extended attribute, and later deletes the
 * copies in the shared temporary directory whose uid the caller's predicate accepts. The sweep
 * goes through the folders there one by one and looks at what lies directly in them.
 */
#include "SonveraShared/Model/Files/CopiesForOthers.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/SystemPath.h"
#include "Platform/Kernel/ThreadRules.h"

#include <sys/xattr.h>

namespace {
constexpr const char *memoAttribute = "user.sonvera.memo";

QString memoOfCopy(const Url &copy) {
    char uid[256];
    // A value of more than 256 bytes makes the call fail, as a missing attribute does. Both give
    // an empty string, and such a copy stays.
    const ssize_t length = ::lgetxattr(systemPath(copy.path()).constData(), memoAttribute, uid, sizeof uid);
    return length > 0 ? QString::fromUtf8(uid, length) : QString();
}
} // namespace

void noteMemoOfCopy(const Url &copy, const QString &uid) {
    const QByteArray path = systemPath(copy.path()), text = uid.toUtf8();
    ::lsetxattr(path.constData(), memoAttribute, text.constData(), size_t(text.size()), 0);
}

void removeCopiesForOthers(const std::function<bool(const QString &uid)> &isOfGone) {
    expectOtherThread();
    FileManager &files = FileManager::defaultManager();
    const Url all = KT_sharedTemporaryDirectoryURL();
    for (const QString &folderName : files.contentsOfFolder(all.path())) {
        const Url folder = all.appendingPathComponent(folderName, true);
        bool isRemoved = false;
        for (const QString &name : files.contentsOfFolder(folder.path())) {
            const Url copy = folder.appendingPathComponent(name);
            const QString uid = memoOfCopy(copy);
            if (!uid.isEmpty() && isOfGone(uid))
                isRemoved |= files.removeItem(copy.path());
        }
        // A folder that was empty before this pass stays.
        if (isRemoved && files.contentsOfFolder(folder.path()).isEmpty())
            files.removeItem(folder.path());
    }
}
