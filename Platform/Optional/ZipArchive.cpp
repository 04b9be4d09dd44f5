#include "Platform/Optional/ZipArchive.h"

#include "Platform/Kernel/ClassRegistry.h"

std::shared_ptr<ZipEntry> ZipEntry::newEntry() {
    return ClassRegistry::shared().make<ZipEntry>(QStringLiteral("QLCDHeader"));
}

std::shared_ptr<ZipArchive> ZipArchive::archiveWithArchivePath(const QString &path, const QString &password) {
    auto archive = ClassRegistry::shared().make<ZipArchive>(QStringLiteral("QLFileArchive"));
    return archive && archive->openArchive(path, password) ? archive : nullptr;
}
