#include "SonveraShared/Model/Files/MemoFile.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemPath.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/CoveredFiles.h"
#include "SonveraShared/Model/Files/MemoFolders.h"

#include <QRegularExpression>
#include <QtEndian>

#include <algorithm>
#include <array>
#include <cerrno>

#include <openssl/evp.h>

namespace {

/// Also behind a link: people keep their memos on other disks.
bool isFolder(const QByteArray &path) {
    struct stat status;
    return ::stat(path.constData(), &status) == 0 && S_ISDIR(status.st_mode);
}

/// Names of files have "_" for the colons of titles, but others have it for blanks. So it's a colon only in a
/// time, as in "Talk 10_30", and before a blank.
QString withColons(QString name) {
    static const QRegularExpression colon(
        uR"((?<=\b\d|\b\d\d)_(?=\d\d(_\d\d)?\b)|(?<=\b\d_\d\d|\b\d\d_\d\d)_(?=\d\d\b)|_(?=\s))"_s,
        QRegularExpression::UseUnicodePropertiesOption);
    return name.replace(colon, u":"_s);
}

} // namespace

quint64 numberOfFile(const Url &url) {
    struct stat status;
    return url && isThere(systemPath(url.path()), &status) ? status.st_ino : 0;
}

QByteArray stateOfFile(const Url &url) {
    struct stat status;
    if (!url || !isThere(systemPath(url.path()), &status))
        return {};
    const auto &[seconds, nanoseconds] = status.st_mtim;
    return QByteArray::number(quint64(status.st_ino)) + ' ' + QByteArray::number(qint64(status.st_size)) +
           ' ' + QByteArray::number(qint64(seconds)) + ' ' + QByteArray::number(qint64(nanoseconds));
}

quint64 fingerprintOfFile(const Url &url) {
    constexpr quint64 partCount = 16, partSize = 4096;
    DiskFile file;
    const auto whole = file.open(url.path(), DiskFile::Mode::Reading) ? file.size() : std::nullopt;
    if (!whole)
        return 0;
    const quint64 size = *whole;
    QByteArray parts = QByteArray::number(size);
    const quint64 length = std::min(size, partSize);
    parts.resize(parts.size() + qsizetype(partCount * length));
    char *const bytes = parts.end() - partCount * length;
    // Of a small file, all is read at once.
    const bool isSmall = size > 0 && size <= 2 * partCount * partSize;
    const QByteArray all = isSmall ? file.readAt(0, size) : QByteArray();
    if (isSmall && all.isNull())
        return 0;
    for (quint64 part = 0; part < partCount; ++part) {
        const quint64 start = part + 1 < partCount ? (size - length) / (partCount - 1) * part : size - length;
        if (isSmall)
            std::copy_n(all.constData() + start, length, bytes + part * length);
        else if (!file.readAt(start, bytes + part * length, length))
            return 0;
    }
    // Five times as fast as Qt's.
    std::array<uchar, EVP_MAX_MD_SIZE> hash;
    if (!EVP_Digest(parts.constData(), size_t(parts.size()), hash.data(), nullptr, EVP_sha256(), nullptr))
        return 0;
    return qFromLittleEndian<quint64>(hash.data()) | 1;
}

bool haveSameContent(const Url &one, const Url &other, const std::function<bool()> &goesOn) {
    constexpr quint64 step = 1 << 20;
    DiskFile first, second;
    if (!first.open(one.path(), DiskFile::Mode::Reading) ||
        !second.open(other.path(), DiskFile::Mode::Reading))
        return false;
    const auto size = first.size();
    if (!size || second.size() != size)
        return false;
    for (quint64 place = 0; place < *size; place += step) {
        const quint64 length = std::min(step, *size - place);
        const QByteArray bytes = goesOn && !goesOn() ? QByteArray() : first.readAt(place, length);
        if (bytes.isNull() || bytes != second.readAt(place, length))
            return false;
    }
    return true;
}

MemoFile::MemoFile(const Url &url)
    : url(url)
    , uid(RecordingFile::recordingFileWithURL(url)
              ->loadMetadataAndReturnError()
              .value(RecordingFileMetadataKeyUID)
              .toString())
    , number(numberOfFile(url))
    , fingerprint(uid.isEmpty() ? fingerprintOfFile(url) : 0) {}

bool isSameFileName(const QString &one, const QString &other) {
    return one == other ||
           one.normalized(QString::NormalizationForm_C) == other.normalized(QString::NormalizationForm_C);
}

bool isSameFile(const Url &one, const Url &other) {
    const QString path = one.path(), otherPath = other.path();
    return path == otherPath ||
           (isSameFileName(path, otherPath) && numberOfFile(one) == numberOfFile(other)) ||
           wasRespelled(one, other) || wasRespelled(other, one);
}

bool wasRespelled(const Url &former, const Url &present) {
    const QString name = former.lastPathComponent(), presentName = present.lastPathComponent();
    const QByteArray path = systemPath(former.path());
    if (isSameFileName(name, presentName) ||
        !isSameFileName(name.toCaseFolded(), presentName.toCaseFolded()) ||
        former.deletingLastPathComponent() != present.deletingLastPathComponent() || !isThere(path))
        return false;
    // Where cases count, a file that is there is listed, too.
    QList<QByteArray> names;
    return readNames(parentOf(path), names) && std::ranges::none_of(names, [&](const QByteArray &one) {
        return isSameFileName(textOf(one), name);
    });
}

QString titleForFileName(const QString &name) {
    return withColons(Paths::deletingPathExtension(name));
}

bool hasMemoFileGone(const Url &url) {
    const QByteArray path = systemPath(url.path());
    if (isThere(path) || errno != ENOENT)
        return false;
    if (KT_isUbiquitous(url))
        return MemoFolders::isCloudFolderInReach();
    const bool isMemo = url.deletingLastPathComponent().path() == MemoFolders::localReferenceURL().path();
    return isFolder(parentOf(path)) &&
           (!isMemo || (MemoFolders::isLocalFolderInReach() && !CoveredFiles::find(url.lastPathComponent())));
}

bool isMemoFileName(const QString &name) {
    const qsizetype dot = name.lastIndexOf(u'.');
    return dot > 0 && !name.startsWith(u'.') && MemoFormats::fileExtensionIsRecognized(name.sliced(dot + 1));
}

QString distinctTitle(const QString &title, const QString &fileName) {
    static const QRegularExpression conflict(
        u"conflict.*[0-9]{4}"_s, QRegularExpression::CaseInsensitiveOption);
    const QString name = Paths::deletingPathExtension(fileName);
    const bool isConflictCopy = !title.isEmpty() && name.startsWith(QString(title).replace(u':', u'_')) &&
                                conflict.match(name.sliced(title.size())).hasMatch();
    return isConflictCopy ? title + withColons(name.sliced(title.size())) : title;
}

bool isInTrash(const Url &url) {
    const QString path = url.path();
    const QStringList folders = path.split(u'/');
    return Paths::leadsInside(path, KTNSFileManagerTrash::defaultManager()->baseURL().path()) ||
           // What desktops and other programs call it, in the home folder and on other volumes.
           std::any_of(folders.begin(), folders.end(),
               [](const QString &name) { return name == u".Trash" || name.startsWith(u".Trash-"); }) ||
           path.contains(u"/Trash/files/"_s);
}
