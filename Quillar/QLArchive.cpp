#include "Quillar/QLArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Quillar/QLBytes.h"
#include "Quillar/QLLog.h"

namespace {
/// A dangling link counts too.
bool isTaken(const QString &path) {
    return !FileManager::defaultManager().attributesOfItem(path).isEmpty();
}

QString numberedPath(const QString &folder, const QString &base, const QString &extension, quint64 first) {
    for (quint64 number = first;; ++number) {
        const QString path =
            Paths::appendingPathComponent(folder, format("%@ %lu", base, number) + extension);
        if (!isTaken(path))
            return path;
    }
}

/// The name that an item gets in a folder where its own may be taken.
QString freePath(const QString &folder, const QString &name) {
    const QString path = Paths::appendingPathComponent(folder, name);
    if (!isTaken(path))
        return path;
    const QString base = Paths::deletingPathExtension(name);
    return numberedPath(folder, base, name.mid(base.size()), 2);
}
} // namespace

bool QLArchive::validArchiveAtPath(const QString &path) {
    DiskFile file;
    qsizetype cursor = 0;
    return file.open(path, DiskFile::Mode::Reading) &&
           ql_hostInt32(file.readAt(0, 4), cursor) == QLLFHeader::magicNumber;
}

QString QLArchive::uniquify(const QString &path) {
    return isTaken(path) ? freePath(Paths::deletingLastPathComponent(path), Paths::lastPathComponent(path))
                         : path;
}

QString QLArchive::uniqueExpansionDirectoryIn(const QString &folder) {
    const QString name = QStringLiteral(".Quillar");
    const QString path = Paths::appendingPathComponent(folder, name);
    return isTaken(path) ? numberedPath(folder, name, {}, 1) : path;
}

bool QLArchive::cleanUpExpansionDirectory(const QString &folder) {
    FileManager &manager = FileManager::defaultManager();
    const QString parent = Paths::deletingLastPathComponent(folder);
    for (const QString &name : manager.contentsOfFolder(folder)) {
        if (name == QLatin1String("__MACOSX"))
            continue;
        const QString path = Paths::appendingPathComponent(folder, name);
        const QString target = freePath(parent, name);
        // A folder that can't be written can't be moved either.
        const QVariantMap attributes = manager.attributesOfItem(path);
        const bool isLocked = FileAttribute::isFolder(attributes) &&
                              !(attributes.value(FileAttribute::permissions).toUInt() & 0200);
        if (isLocked)
            manager.setAttributes({{FileAttribute::permissions, 0700}}, path);
        if (!manager.moveItem(path, target))
            return false;
        if (isLocked)
            manager.setAttributes(attributes, target);
    }
    if (isTaken(folder))
        manager.removeItem(folder);
    return true;
}

ZipArchive::Result QLArchive::forEachItem(
    const QString &folder, const std::function<ZipArchive::Result(const QString &below)> &add) {
    ZipArchive::Result result = add({});
    for (const QString &item : FileManager::defaultManager().subpaths(folder)) {
        if (result != ZipArchive::Done)
            break;
        result = add(item);
    }
    return result;
}

ZipArchive::Result QLArchive::deflateDirectoryRelativeToPath(
    const QString &path, const QString &base, bool usingResourceFork) {
    return forEachItem(path, [&](const QString &below) {
        const QString item = below.isEmpty() ? path : Paths::appendingPathComponent(path, below);
        // The base folder itself has no name in the archive.
        return entryNameForPath(item, base).isEmpty()
                   ? ZipArchive::Done
                   : deflateFileRelativeToPath(item, base, usingResourceFork);
    });
}

ZipArchive::Result QLArchive::deflateFilesRelativeToPath(
    const QStringList &paths, const QString &base, bool usingResourceFork) {
    for (const QString &path : paths) {
        const bool isFolder = ql_isDirAtPath(path) && !ql_isSymLinkAtPath(path);
        const ZipArchive::Result result = isFolder
                                              ? deflateDirectoryRelativeToPath(path, base, usingResourceFork)
                                              : deflateFileRelativeToPath(path, base, usingResourceFork);
        if (result != ZipArchive::Done)
            return result;
    }
    return ZipArchive::Done;
}

void QLArchive::calculateSizeAndItemCount(const QStringList &paths, bool usingResourceFork) {
    quint64 size = 0;
    quint64 count = 0;
    for (const QString &path : paths) {
        const QVariantMap sizeAndCount = qlTotalSizeAndItemCountAtPath(path, usingResourceFork);
        size += ql_totalFileSize(sizeAndCount);
        count += ql_itemCount(sizeAndCount);
    }
    didUpdateTotalSize(size);
    didUpdateTotalCount(count);
}

void QLArchive::notify(std::function<void(QLArchiveDelegate &)> message) {
    if (m_delegate.expired())
        return;
    auto send = [archive = shared_from_this(), delegate = m_delegate, message = std::move(message)] {
        if (const auto receiver = delegate.lock())
            message(*receiver);
    };
    if (MainLoop::shared().isMainThread())
        send();
    else
        MainLoop::shared().post(std::move(send));
}

void QLArchive::didBeginZip() {
    notify([this](QLArchiveDelegate &delegate) { delegate.onQLArchiveDidBeginZip(*this); });
}
void QLArchive::didBeginUnzip() {
    notify([this](QLArchiveDelegate &delegate) { delegate.onQLArchiveDidBeginUnzip(*this); });
}
void QLArchive::willZipPath(const QString &path) {
    notify([this, path](QLArchiveDelegate &delegate) { delegate.onQLArchiveWillZipPath(*this, path); });
}
void QLArchive::willUnzipPath(const QString &path) {
    notify([this, path](QLArchiveDelegate &delegate) { delegate.onQLArchiveWillUnzipPath(*this, path); });
}
void QLArchive::didEndZip() {
    notify([this](QLArchiveDelegate &delegate) { delegate.onQLArchiveDidEndZip(*this); });
}
void QLArchive::didEndUnzip() {
    notify([this](QLArchiveDelegate &delegate) { delegate.onQLArchiveDidEndUnzip(*this); });
}
void QLArchive::didCancel() {
    notify([this](QLArchiveDelegate &delegate) { delegate.onQLArchiveDidCancel(*this); });
}
void QLArchive::didFail() {
    notify([this](QLArchiveDelegate &delegate) { delegate.onQLArchiveDidFail(*this); });
}
void QLArchive::didUpdateTotalSize(quint64 size) {
    notify(
        [this, size](QLArchiveDelegate &delegate) { delegate.onQLArchiveDidUpdateTotalSize(*this, size); });
}
void QLArchive::didUpdateTotalCount(quint64 count) {
    notify([this, count](
               QLArchiveDelegate &delegate) { delegate.onQLArchiveDidUpdateTotalCount(*this, count); });
}
void QLArchive::didUpdateBytesWritten(quint64 bytes) {
    notify([this, bytes](
               QLArchiveDelegate &delegate) { delegate.onQLArchiveDidUpdateBytesWritten(*this, bytes); });
}

bool QLArchive::delegateWantsSizes() const {
    const auto delegate = m_delegate.lock();
    return delegate && delegate->qlDelegateWantsSizes();
}

bool QLArchive::isCancelled() const {
    const auto invoker = m_invoker.lock();
    return invoker && invoker->isCancelled();
}

QString QLArchive::description() const {
    QStringList headers;
    for (const auto &header : m_centralDirectory)
        headers.append(header->description());
    return format("%@\n\ttrailer:%@\n\tcentral directory:%@", m_archivePath, m_cdTrailer.description(),
        headers.join(QStringLiteral("\n\t\t")));
}

Error QLArchive::newErrorWithDescription(const QString &message, int line) {
    QLLog::sharedInstance().logFile(
        QStringLiteral("QLFileArchive"), static_cast<unsigned long>(line), QLLog::Error, message);
    return Error(QStringLiteral("QLErrorDomain"), 1, message);
}

bool QLArchive::readCentralDirectory(const QLSource &source) {
    const auto trailerOffset = QLCDTrailer::offsetInData(source);
    if (!trailerOffset)
        return false;
    QLCDTrailer trailer = *QLCDTrailer::recordWithData(source, *trailerOffset);
    const auto locator =
        QLCDTrailer64Locator::recordWithData(source, *trailerOffset - QLCDTrailer64Locator().length());
    const auto trailer64 =
        locator ? QLCDTrailer64::recordWithData(source, locator->offsetOfStartOfCentralDirectoryTrailer64)
                : std::nullopt;
    if (trailer64) {
        trailer.offsetOfStartOfCentralDirectory = trailer64->offsetOfStartOfCentralDirectory;
        trailer.sizeOfCentralDirectory = trailer64->sizeOfCentralDirectory;
        if (trailer.totalNumberOfCentralDirectoryEntries == 0xFFFF) {
            trailer.totalNumberOfCentralDirectoryEntries = trailer64->totalNumberOfCentralDirectoryEntries;
            trailer.numberOfCentralDirectoryEntriesOnThisDisk =
                trailer64->numberOfCentralDirectoryEntriesOnThisDisk;
        }
    }

    quint64 offset = trailer.offsetOfStartOfCentralDirectory;
    for (quint64 index = 0; index < trailer.totalNumberOfCentralDirectoryEntries; ++index) {
        const auto header = QLCDHeader::recordWithData(source, offset);
        if (!header)
            return false;
        offset += header->length();
        m_centralDirectory.push_back(header);
        m_useZip64Extensions |= header->useZip64Extensions();
    }
    // Counted, not believed: room is made for it.
    trailer.sizeOfCentralDirectory = offset - trailer.offsetOfStartOfCentralDirectory;
    m_cdTrailer = trailer;
    return true;
}

QByteArray QLArchive::endWithHeader(
    const std::shared_ptr<QLCDHeader> &header, quint64 offset, QLCDTrailer &trailer) const {
    QByteArray end;
    end.reserve(static_cast<qsizetype>(trailer.sizeOfCentralDirectory + header->length() + 256));
    for (const auto &present : m_centralDirectory)
        end.append(present->data());
    end.append(header->data());
    trailer.offsetOfStartOfCentralDirectory = offset;
    trailer.sizeOfCentralDirectory = static_cast<quint64>(end.size());
    trailer.totalNumberOfCentralDirectoryEntries = m_centralDirectory.size() + 1;
    trailer.numberOfCentralDirectoryEntriesOnThisDisk = trailer.totalNumberOfCentralDirectoryEntries;
    if (m_useZip64Extensions || header->useZip64Extensions() || trailer.useZip64Extensions()) {
        QLCDTrailer64Locator locator;
        locator.offsetOfStartOfCentralDirectoryTrailer64 = offset + trailer.sizeOfCentralDirectory;
        QLCDTrailer64 trailer64;
        trailer64.offsetOfStartOfCentralDirectory = offset;
        trailer64.sizeOfCentralDirectory = trailer.sizeOfCentralDirectory;
        trailer64.totalNumberOfCentralDirectoryEntries = trailer.totalNumberOfCentralDirectoryEntries;
        trailer64.numberOfCentralDirectoryEntriesOnThisDisk = trailer.totalNumberOfCentralDirectoryEntries;
        end.append(trailer64.data());
        end.append(locator.data());
    }
    end.append(trailer.data());
    return end;
}

void QLArchive::addHeader(const std::shared_ptr<QLCDHeader> &header, const QLCDTrailer &trailer) {
    m_centralDirectory.push_back(header);
    m_cdTrailer = trailer;
    m_useZip64Extensions |= header->useZip64Extensions() || trailer.useZip64Extensions();
}

QString QLArchive::pathInFolder(const QString &folder, const QString &entryName, bool isFolder) {
    // The system would end the path at a null character, be it in the middle of a name.
    if (entryName.contains(QChar::Null))
        return {};
    QStringList parts;
    for (const QString &part : entryName.split(QLatin1Char('/'), Qt::SkipEmptyParts)) {
        if (part == QLatin1String(".."))
            if (parts.isEmpty())
                return {};
            else
                parts.removeLast();
        else if (part != QLatin1String("."))
            parts.append(part);
    }
    if (parts.isEmpty() && !isFolder)
        return {};
    QString path = folder;
    for (qsizetype index = 0; index < parts.size(); ++index) {
        if (index > 0 && ql_isSymLinkAtPath(path))
            return {};
        path = Paths::appendingPathComponent(path, parts[index]);
    }
    return path;
}

QString QLArchive::entryNameForPath(const QString &path, const QString &base) {
    if (base.isEmpty())
        return path;
    const QString start = base.endsWith(QLatin1Char('/')) ? base : base + QLatin1Char('/');
    return path.startsWith(start)             ? path.mid(start.size())
           : path + QLatin1Char('/') == start ? QString()
                                              : path;
}
