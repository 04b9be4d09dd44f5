#include "SonveraShared/Model/Files/TrashedFiles.h"

#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Recording.h"

namespace {
/// In seconds. After a crash, the rest of a memo's files may go much later than the first.
constexpr double MostTimeToDelete = 600;

QString noteIn(const Url &file, const QString &key, Error *error = nullptr) {
    return RecordingFile::recordingFileWithURL(file)->loadMetadataAndReturnError(error).value(key).toString();
}

QString uidOf(const Url &file) {
    return noteIn(file, RecordingFileMetadataKeyUID);
}
} // namespace

TrashedFiles::TrashedFiles() {
    const auto trash = KTNSFileManagerTrash::defaultManager();
    trash->contentsOfDirectoryAtURL(KTNSFileManagerTrash::localURLForFileName({}), &m_error, &m_items);
    const Url folder = trash->baseURL();
    for (const QVariantMap &item : std::as_const(m_items)) {
        const File file{folder.appendingPathComponent(item.value(KTNSFileName).toString()),
            item.value(KTNSFileTrashedFrom).value<Url>().path(),
            item.value(KTNSFileExpirationDate).value<Date>().secondsSince2001()};
        m_files.insert(file.url, file);
        m_byFormerPath.insert(file.formerPath, file);
        if (file.formerPath.isEmpty())
            m_byNumber.insert(numberOfFile(file.url), file.url);
    }
}

Url TrashedFiles::placeOf(const FileRemoval &removed) const {
    const QString &uid = removed.uid;
    for (const File &file : uid.isEmpty() ? QList<File>() : m_byFormerPath.values(removed.path)) {
        const QString own = uidOf(file.url);
        // Of those that don't say it, only one whose memo has just gone still lacks what lay beside it.
        const auto extras = own.isEmpty() ? MemoExtras::extrasInTrash(file.url) : std::nullopt;
        if (own == uid || (extras && extras->isEmpty()))
            return file.url;
    }
    if (const Url known = removed.number == 0 ? Url() : m_byNumber.value(removed.number))
        return known;
    // What came from another disk got another number.
    if (m_byUid.isEmpty())
        for (const Url &file : m_byNumber)
            m_byUid.insert(uidOf(file), file);
    return uid.isEmpty() ? Url() : m_byUid.value(uid);
}

QHash<QString, Url> TrashedFiles::partsOf(const Url &trashed, const EditList &editList) const {
    const File own = m_files.value(trashed);
    QHash<QString, Url> parts;
    const EditList list =
        editList.isEmpty() ? MemoExtras::editListOfTrashed(trashed).value_or(EditList()) : editList;
    for (const SoundPart &part : list) {
        const QString path = part.file.path();
        // Other memos may have had files of that name; the memo's own went together.
        const auto distance = [&](const File &file) { return std::abs(file.date - own.date); };
        const QList<File> files = m_byFormerPath.values(path);
        const auto nearest = std::ranges::min_element(files, {}, distance);
        if (path == own.formerPath || nearest == files.cend())
            continue;
        // The memo may have lost its own.
        const QString uid = distance(*nearest) > MostTimeToDelete ? uidOf(nearest->url) : QString();
        if (uid.isEmpty() || uid == uidOf(trashed))
            parts.insert(path, nearest->url);
    }
    return parts;
}

std::optional<QSet<QString>> TrashedFiles::titles() const {
    auto titles = notesOf(RecordingFileMetadataKeyTitle);
    // Files that don't say it are named after it.
    for (const File &file : titles ? m_files : QHash<Url, File>())
        titles->insert(titleForFileName(Paths::lastPathComponent(file.formerPath)));
    return titles;
}

std::optional<QSet<QString>> TrashedFiles::notesOf(const QString &key) const {
    if (m_error)
        return {};
    QSet<QString> notes;
    for (const File &file : m_files) {
        Error error;
        notes << noteIn(file.url, key, &error);
        // Files of some formats can't say it, and others weren't saved.
        const auto extras = MemoExtras::extrasInTrash(file.url);
        if (!extras || (error && !isDamage(error) && error.domain() != RecordingFileErrorDomain))
            return {};
        notes << extras->value(MemoExtras::informationKey).toMap().value(key).toString();
    }
    return notes;
}
