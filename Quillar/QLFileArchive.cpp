#include "Quillar/QLFileArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Settings/Bundle.h"
#include "Quillar/QLLog.h"

namespace {
constexpr quint64 directoryReadAhead = 1 << 16;
constexpr qsizetype emptyEnd = 512;
} // namespace

std::shared_ptr<QLFileArchive> QLFileArchive::archiveWithArchivePath(
    const QString &path, const QString &password) {
    auto archive = make<QLFileArchive>();
    return archive->openArchive(path, password) ? archive : nullptr;
}

bool QLFileArchive::openArchive(const QString &path, const QString &password) {
    m_archivePath = path;
    m_generalPassword = password;
    if (!FileManager::defaultManager().fileExists(path))
        return true;
    DiskFile file;
    const auto size = file.open(path, DiskFile::Mode::Reading) ? file.size() : std::nullopt;
    if (!size)
        return false;
    m_fileSize = *size;
    if (m_fileSize > 0 && !readCentralDirectory({file, directoryReadAhead}))
        return false;
    m_end = endOfEntries(file);
    return true;
}

/// Where the directory is, or before what an interrupted addition has left there, which ends in zeros.
quint64 QLFileArchive::endOfEntries(const DiskFile &file) const {
    const quint64 directory = cdTrailer().offsetOfStartOfCentralDirectory;
    const QByteArray before =
        directory < emptyEnd ? QByteArray() : file.readAt(directory - emptyEnd, emptyEnd);
    if (centralDirectory().empty() || before != QByteArray(emptyEnd, '\0'))
        return directory;
    quint64 end = 0;
    for (const auto &header : centralDirectory()) {
        auto local = QLLFHeader::recordWithData(file, header->localHeaderOffset());
        if (!local)
            return directory;
        const quint64 sizesBehind = header->generalPurposeBitFlag() & QLEntryHeader::SizesFollowData ? 24 : 0;
        end = std::max(
            end, header->localHeaderOffset() + local->length() + header->compressedSize() + sizesBehind);
    }
    return std::min(end, directory);
}

QList<std::shared_ptr<ZipEntry>> QLFileArchive::entries(qsizetype first) const {
    const std::lock_guard lock(monitor());
    return {centralDirectory().begin() + first, centralDirectory().end()};
}

ZipArchive::Result QLFileArchive::deflateFileRelativeToPath(
    const QString &path, const QString &base, bool usingResourceFork) {
    return deflateFile(path, entryNameForPath(path, base), usingResourceFork);
}

ZipArchive::Result QLFileArchive::deflateDirectory(
    const QString &path, const QString &pathInArchive, bool usingResourceFork) {
    return forEachItem(path, [&](const QString &below) {
        return below.isEmpty() ? deflateFile(path, pathInArchive, usingResourceFork)
                               : deflateFile(Paths::appendingPathComponent(path, below),
                                     Paths::appendingPathComponent(pathInArchive, below), usingResourceFork);
    });
}

std::shared_ptr<QLFileArchive> QLFileArchive::process(const QVariant &pathOrPaths, bool usingResourceFork,
    const std::weak_ptr<QLInvoker> &invoker, const std::weak_ptr<QLArchiveDelegate> &delegate) {
    const QStringList paths = pathOrPaths.toStringList();
    if (paths.isEmpty() || paths.contains(QString())) {
        QLLog::sharedInstance().logFile(u"QLFileArchive"_s, __LINE__, QLLog::Error,
            format("Skipping %@ - not a NSString or NSArray", pathOrPaths));
        return nullptr;
    }
    const QString first = paths.first();
    const QString folder = Paths::deletingLastPathComponent(first);
    const bool unzips = paths.size() == 1 && validArchiveAtPath(first);
    const QString archivePath = unzips ? first
                                : paths.size() == 1
                                    ? uniquify(Paths::deletingPathExtension(first) + u".zip"_s)
                                    : uniquify(Paths::appendingPathComponent(folder,
                                          Bundle::mainBundle()->localizedString(u"Archive"_s) + u".zip"_s));

    const auto archive = archiveWithArchivePath(archivePath);
    if (!archive)
        return nullptr;
    archive->setInvoker(invoker);
    archive->setDelegate(delegate);
    Result result;
    if (unzips) {
        if (archive->delegateWantsSizes()) {
            quint64 size = 0;
            for (const auto &header : archive->centralDirectory())
                size += header->uncompressedSize();
            archive->didUpdateTotalSize(size);
            archive->didUpdateTotalCount(archive->centralDirectory().size());
        }
        archive->didBeginUnzip();
        result = archive->inflateToDiskUsingResourceFork(usingResourceFork);
    } else {
        if (!delegate.expired())
            DispatchQueue::global()->async([archive, paths, usingResourceFork] {
                archive->calculateSizeAndItemCount(paths, usingResourceFork);
            });
        archive->didBeginZip();
        result = archive->deflateFilesRelativeToPath(paths, folder, usingResourceFork);
        if (result != Done && FileManager::defaultManager().fileExists(archivePath))
            FileManager::defaultManager().removeItem(archivePath);
    }
    if (result == Done)
        unzips ? archive->didEndUnzip() : archive->didEndZip();
    else if (result == Cancelled)
        archive->didCancel();
    else
        archive->didFail();
    return archive;
}
