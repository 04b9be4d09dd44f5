/*
 * Looks up the zip classes by name in the class registry, and hands out an archive only once it
 * has opened.
 */
#include "Platform/Optional/ZipArchive.h"

#include "Platform/Kernel/ClassRegistry.h"

std::shared_ptr<ZipEntry> ZipEntry::newEntry() {
    return ClassRegistry::shared().make<ZipEntry>(u"QLCDHeader"_s);
}

std::shared_ptr<ZipArchive> ZipArchive::archiveWithArchivePath(const QString &path, const QString &password) {
    auto archive = ClassRegistry::shared().make<ZipArchive>(u"QLFileArchive"_s);
    return archive && archive->openArchive(path, password) ? archive : nullptr;
}
