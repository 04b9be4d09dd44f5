#include "Quillar/QLArchive.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Quillar/QLBytes.h"
#include "Quillar/QLLog.h"

const QString QLArchive::errorDomain = u"QLErrorDomain"_s;

namespace {
constexpr qsizetype mostKnownFolders = 10000;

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
    const QString name = u".Quillar"_s;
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
        headers.join(u"\n\t\t"_s));
}

Error QLArchive::newErrorWithDescription(const QString &message, int line) {
    QLLog::sharedInstance().logFile(
        u"QLFileArchive"_s, static_cast<unsigned long>(line), QLLog::Error, message);
    return Error(errorDomain, 1, message);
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

QLCDTrailer QLArchive::trailerAt(quint64 offset, const std::shared_ptr<QLCDHeader> &added) const {
    QLCDTrailer trailer = m_cdTrailer;
    trailer.offsetOfStartOfCentralDirectory = offset;
    trailer.totalNumberOfCentralDirectoryEntries = m_centralDirectory.size();
    if (added) {
        trailer.sizeOfCentralDirectory += static_cast<quint64>(added->data().size());
        ++trailer.totalNumberOfCentralDirectoryEntries;
    }
    trailer.numberOfCentralDirectoryEntriesOnThisDisk = trailer.totalNumberOfCentralDirectoryEntries;
    return trailer;
}

QByteArray QLArchive::endAt(quint64 offset, const std::shared_ptr<QLCDHeader> &added) const {
    const QLCDTrailer trailer = trailerAt(offset, added);
    const QByteArray records = endRecords(trailer, added);
    QByteArray end;
    end.reserve(static_cast<qsizetype>(trailer.sizeOfCentralDirectory) + records.size());
    for (const auto &present : m_centralDirectory)
        end.append(present->data());
    if (added)
        end.append(added->data());
    return end.append(records);
}

QByteArray QLArchive::endRecords(const QLCDTrailer &trailer, const std::shared_ptr<QLCDHeader> &added) const {
    QByteArray end;
    if (m_useZip64Extensions || (added && added->useZip64Extensions()) || trailer.useZip64Extensions()) {
        QLCDTrailer64 trailer64;
        trailer64.offsetOfStartOfCentralDirectory = trailer.offsetOfStartOfCentralDirectory;
        trailer64.sizeOfCentralDirectory = trailer.sizeOfCentralDirectory;
        trailer64.totalNumberOfCentralDirectoryEntries = trailer.totalNumberOfCentralDirectoryEntries;
        trailer64.numberOfCentralDirectoryEntriesOnThisDisk = trailer.totalNumberOfCentralDirectoryEntries;
        QLCDTrailer64Locator locator;
        locator.offsetOfStartOfCentralDirectoryTrailer64 =
            trailer.offsetOfStartOfCentralDirectory + trailer.sizeOfCentralDirectory;
        end = trailer64.data() + locator.data();
    }
    return end + trailer.data();
}

void QLArchive::setDirectory(quint64 offset, const std::shared_ptr<QLCDHeader> &added) {
    m_cdTrailer = trailerAt(offset, added);
    if (added)
        m_centralDirectory.push_back(added);
    m_useZip64Extensions |= (added && added->useZip64Extensions()) || m_cdTrailer.useZip64Extensions();
}

bool QLArchive::overlaps(const QLCDHeader &header, quint64 end) const {
    if (m_localOffsets.size() < m_centralDirectory.size()) {
        while (m_localOffsets.size() < m_centralDirectory.size())
            m_localOffsets.push_back(m_centralDirectory[m_localOffsets.size()]->localHeaderOffset());
        std::sort(m_localOffsets.begin(), m_localOffsets.end());
    }
    const auto [own, next] =
        std::equal_range(m_localOffsets.begin(), m_localOffsets.end(), header.localHeaderOffset());
    return next - own > 1 || (next != m_localOffsets.end() && end > *next) ||
           end > m_cdTrailer.offsetOfStartOfCentralDirectory;
}

QString QLArchive::pathInFolder(
    const QString &folder, const QString &entryName, bool isFolder, QSet<QString> *knownFolders) {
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
    const QString path = Paths::appendingPathComponent(folder, parts.join(QLatin1Char('/')));
    // From the innermost one up to the first that is known. Only a folder that is there can't become a link.
    QStringList found;
    for (QString parent = path; parts.size() > 1; parts.removeLast()) {
        parent.truncate(parent.lastIndexOf(QLatin1Char('/')));
        if (knownFolders && knownFolders->contains(parent))
            break;
        const QVariant type =
            FileManager::defaultManager().attributesOfItem(parent).value(FileAttribute::type);
        if (type == FileAttribute::typeSymbolicLink)
            return {};
        if (type == FileAttribute::typeDirectory)
            found.append(parent);
    }
    if (knownFolders) {
        if (knownFolders->size() > mostKnownFolders)
            knownFolders->clear();
        knownFolders->unite({found.begin(), found.end()});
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
