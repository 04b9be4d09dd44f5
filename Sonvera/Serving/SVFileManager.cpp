#include "Sonvera/Serving/SVFileManager.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/DiskRoom.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Sonvera/Coordinator/GoneMemos.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Import/MemoImport.h"
#include "Sonvera/Navigation/RootScreens.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Bookmarks/Bookmark.h"
#include "SonveraShared/Model/Editing/RecordingDescriptions.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoReaders.h"
#include "SonveraShared/Model/Files/PendingSends.h"
#include "SonveraShared/Model/RecognizedWords.h"

namespace {
/// As long as a client may hold a lock without saying so again.
constexpr double placeholderSeconds = 600;

/// By the memo's identifier.
const WorkNotes notesOfNames(u"Given Names"_s);
const QString nameKey = u"Name"_s, fileKey = u"File"_s;

FileManager &files() {
    return FileManager::defaultManager();
}

/// The names below the root: none for the root itself.
QStringList partsOf(const Url &url) {
    return url.path().split(u'/', Qt::SkipEmptyParts);
}

bool isPictures(const QStringList &parts) {
    return !parts.isEmpty() && parts.first() == Bookmark::relativeImageFilePath();
}

/// The name of a memo's file; null for what can't be one.
QString nameOf(const Url &url) {
    const QStringList parts = partsOf(url);
    return parts.size() == 1 && !isPictures(parts) ? parts.first() : QString();
}

/// Accents take less room where they aren't characters of their own.
QString fittedName(const QString &name) {
    return fittingFileName(name) == name ? name
                                         : fittingFileName(name.normalized(QString::NormalizationForm_C));
}

QVariantMap placeholderAttributes() {
    return {{FileAttribute::type, FileAttribute::typeRegular}, {FileAttribute::size, 0}};
}

/// Attributes as stores give them.
QVariantMap named(QVariantMap attributes, const QString &name) {
    if (!attributes.isEmpty())
        attributes.insert(KTNSFileName, name);
    return attributes;
}

bool isServed(const Recording &recording) {
    return !recording.isDeleted() && !recording.fileName().isEmpty();
}

/// File names have "_" for the colons of a title, such as the time's.
QString withColonsOf(const QString &former, QString title) {
    for (qsizetype at = former.indexOf(u':'); at >= 0; at = former.indexOf(u':', at + 1)) {
        // Only between the same neighbours, so that other ones stay what they are.
        const QString known = former.mid(at - 1, 3);
        title.replace(QString(known).replace(u':', u'_'), known);
    }
    return title;
}

/// What a memo has beside its sound, for the file that takes its place. Most sound editors save only the
/// sound, and others all that an MP3 file says.
class NotesForFile {
public:
    NotesForFile(const Recording::Pointer &memo, const Url &url) {
        const auto file = RecordingFile::recordingFileWithURL(url);
        Error problem;
        const QVariantMap own = file->loadMetadataAndReturnError(&problem);
        // It may be another memo.
        if (own.value(RecordingFileMetadataKeyUID, memo->uid()) != memo->uid())
            return;
        m_bookmarks = bookmarksForRecordingDescriptions({{memo}}, 1);
        // A name may have been cut out.
        if (!hasWordsOfOtherSound(
                *memo, file->loadAudioPropertiesAndReturnError().value(Recording::durationKey).toDouble()))
            m_words = transcriptionForRecordingDescriptions({{memo}}, 1, &m_origin);
        for (const PendingSends::Entry &entry : PendingSends::all())
            if (entry.memo == memo->uid() && !entry.hasArrived)
                m_sends << entry;
        // Some formats have no room for more.
        if (problem)
            return;
        QVariantMap values = memo->infoDictionary();
        // This sound is another memo's, and an editor may have made it louder.
        for (const QString &key :
            {RecordingFileMetadataKeyUID, Recording::volumeKey, Recording::volumeBoostPositionKey})
            values.remove(key);
        values.insert(own);
        // Nobody has it yet.
        values.insert(Recording::downloadedKey, false);
        values.insert(Recording::transcriptionTypeKey, m_origin);
        file->saveMetadata(values);
    }
    void giveTo(Recording &memo) const {
        if (m_bookmarks && memo.bookmarks()->isEmpty())
            memo.setBookmarks(m_bookmarks);
        if (!m_words.isNull() && memo.transcription().isNull()) {
            memo.setTranscription(m_words);
            memo.setTranscriptionType(m_origin);
        }
        memo.commit();
        // Their server may be off until tomorrow.
        for (const PendingSends::Entry &send : m_sends)
            if (const PendingSends::Entry own{
                    .memo = memo.uid(), .destination = send.destination, .toldReason = send.toldReason};
                !PendingSends::contains(own))
                PendingSends::write(own);
    }

private:
    BookmarkList::Pointer m_bookmarks;
    SVTranscription m_words;
    qint64 m_origin = 0;
    QList<PendingSends::Entry> m_sends;
};
} // namespace

// What there is

Recording::Pointer SVFileManager::recordingForURL(const Url &url) const {
    return recordingNamed(nameOf(url));
}

Recording::Pointer SVFileManager::recordingNamed(const QString &name) const {
    if (name.isEmpty())
        return nullptr;
    for (const QString &form : {name, name.normalized(QString::NormalizationForm_D),
             name.normalized(QString::NormalizationForm_C)}) {
        const auto recording = m_list->recordingForFileName(form);
        // A name may also be that of a part.
        if (recording && recording->fileName() == form && isServed(*recording))
            return recording;
    }
    const std::lock_guard lock(monitor());
    const auto recording =
        namesByClients().value(name.normalized(QString::NormalizationForm_C)).ownerIn(*m_list);
    return recording && isServed(*recording) ? recording : nullptr;
}

Recording::Pointer SVFileManager::GivenName::ownerIn(const RecordingList &list) const {
    // After a damaged database, memos whose files name none have other identifiers.
    const auto known = list.recordingForUid(uid), owner = known ? known : list.recordingForFileName(fileName);
    return owner && !owner->isDeleted() && owner->fileName() == fileName ? owner : nullptr;
}

QHash<QString, SVFileManager::GivenName> &SVFileManager::namesByClients() const {
    if (m_areGivenNamesRead || !m_list->knowsItsRecordings())
        return m_givenNames;
    m_areGivenNamesRead = true;
    for (const QString &uid : notesOfNames.keys()) {
        const QVariantMap note = notesOfNames.read(uid).value_or(QVariantMap());
        m_givenNames.insert(note[nameKey].toString(), {uid, note[fileKey].toString()});
    }
    return m_givenNames;
}

void SVFileManager::dropUnknownNames(const RecordingList::Pointer &list) {
    findGoneMemos(list, [list](const auto &) {
        for (const QString &uid : notesOfNames.keys())
            if (const auto note = notesOfNames.read(uid);
                note && !GivenName{uid, note->value(fileKey).toString()}.ownerIn(*list))
                notesOfNames.remove(uid);
    });
}

void SVFileManager::noteGivenName(const QString &name, const Recording::Pointer &recording) {
    const QString key = name.normalized(QString::NormalizationForm_C), fileName = recording->fileName();
    const std::lock_guard lock(monitor());
    auto &names = namesByClients();
    names.removeIf([&](std::pair<const QString &, GivenName &> one) {
        const bool isFormer = one.first == key || one.second.ownerIn(*m_list) == recording;
        if (isFormer)
            notesOfNames.remove(one.second.uid);
        return isFormer;
    });
    if (fileName.normalized(QString::NormalizationForm_C) == key)
        return;
    names.insert(key, {recording->uid(), fileName});
    notesOfNames.write(recording->uid(), {{nameKey, key}, {fileKey, fileName}}, WorkNotes::Outlives::Program);
}

QHash<const Recording *, QString> SVFileManager::givenNames() const {
    QHash<const Recording *, QString> names;
    const std::lock_guard lock(monitor());
    for (const auto &[name, given] : namesByClients().asKeyValueRange())
        names.insert(given.ownerIn(*m_list).get(), name);
    return names;
}

bool SVFileManager::isBeingRecorded(const Recording::Pointer &recording) {
    if (recording->containsSourceFileDescriptions())
        return true;
    if (recording->fileLock()->takeIfFree())
        return false;
    bool isRecorded = false;
    MainLoop::shared().runNow([&] {
        isRecorded = RecordingAudioManager::sharedRecordingAudioManager()->isOpenForRecording(*recording);
    });
    return isRecorded;
}

bool SVFileManager::isBeingWritten(const Recording::Pointer &recording) {
    return recording->convertionProgress() || recording->repairProgress() || isBeingRecorded(recording);
}

void SVFileManager::saveIfUnused(const Recording::Pointer &recording) {
    if (!hasMemoReaders(recording->uid()) && !isBeingWritten(recording))
        recording->commitSynchronously(true);
}

KTNSData64 SVFileManager::dataWithContentsOfURL(const Url &url) const {
    const QStringList parts = partsOf(url);
    if (isPictures(parts) && parts.size() == 2)
        return KTNSData64::dataWithContentsOfMappedFile(
            Bookmark::absoluteImageFilePathFromFileName(parts.last()));
    const auto recording = recordingForURL(url);
    if (!recording)
        return hasPlaceholder(nameOf(url)) ? KTNSData64::data() : KTNSData64();
    // Saves that can wait do so until the client has all of it.
    const auto reading = readMemo(recording->uid());
    KTNSData64 data;
    // A conversion keeps it to itself for minutes, but leaves it as it is until the new file is there.
    if (recording->convertionProgress())
        data = KTNSData64::dataWithContentsOfMappedFile(recording->currentURL().path());
    if (data.isNull())
        if (const MemoFileAccess access = recording->coordinateReadingURLError())
            data = KTNSData64::dataWithContentsOfMappedFile(access.url().path());
    data.keep(reading);
    return data;
}

void SVFileManager::noteFetched(const Recording::Pointer &recording) {
    const std::lock_guard lock(monitor());
    std::erase_if(m_fetched, [](const auto &one) { return one.expired(); });
    m_fetched.insert(recording);
}

bool SVFileManager::wasFetched(const Recording::Pointer &recording) const {
    const std::lock_guard lock(monitor());
    return m_fetched.contains(recording);
}

QVariantMap SVFileManager::doAttributesOfItem(const Url &url, Error *error, const Progress &) {
    const QStringList parts = partsOf(url);
    QVariantMap attributes;
    if (parts.isEmpty())
        // Wherever the memos are, and whether they're in reach or not.
        attributes = {{FileAttribute::type, FileAttribute::typeDirectory}};
    else if (isPictures(parts) && parts.size() == 1)
        attributes = files().attributesOfItem(Bookmark::absoluteImagesFilePath());
    else if (isPictures(parts) && parts.size() == 2)
        attributes = files().attributesOfItem(Bookmark::absoluteImageFilePathFromFileName(parts.last()));
    else if (const auto recording = recordingForURL(url)) {
        saveIfUnused(recording);
        attributes = files().attributesOfItem(recording->currentURL().path());
    } else if (hasPlaceholder(nameOf(url)))
        attributes = placeholderAttributes();
    if (attributes.isEmpty())
        *error = Error::cocoa(CocoaError::FileReadNoSuchFile, url.path());
    return named(attributes, url.lastPathComponent());
}

std::optional<QStringList> SVFileManager::doContentsOfDirectory(
    const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &) {
    const QStringList parts = partsOf(url);
    QStringList names;
    AttributesList all;
    const auto add = [&](const QString &name, const QVariantMap &attributes) {
        if (attributes.isEmpty())
            return;
        names.append(name);
        all.append(named(attributes, name));
    };
    if (parts.isEmpty()) {
        if (!m_list->knowsItsRecordings())
            *error = Error::cocoa(CocoaError::FileReadUnknown, url.path());
        // Who mirrors a folder here deletes what has another name than there. Only our own files have names
        // whose accents are characters of their own.
        const auto given = givenNames();
        for (const auto &recording : m_list->arrayCopy()) {
            if (!isServed(*recording))
                continue;
            saveIfUnused(recording);
            const Url file = recording->currentURL();
            const QVariantMap attributes = files().attributesOfItem(file.path());
            // A memo whose folder is out of reach is still there.
            if (attributes.isEmpty() && !hasMemoFileGone(file))
                *error = Error::cocoa(CocoaError::FileReadUnknown, file.path());
            const QString name =
                given.value(recording.get(), recording->fileName()).normalized(QString::NormalizationForm_C);
            add(recordingNamed(name) == recording ? name : recording->fileName(), attributes);
        }
        // Macs take names that begin so for what they keep beside files, and never send it.
        for (const QString &name : placeholders())
            if (!name.startsWith(u'.'))
                add(name, placeholderAttributes());
        add(Bookmark::relativeImageFilePath(), files().attributesOfItem(Bookmark::absoluteImagesFilePath()));
    } else if (isPictures(parts) && parts.size() == 1) {
        const QString folder = Bookmark::absoluteImagesFilePath();
        for (const QString &name : files().contentsOfFolder(folder, error))
            add(name, files().attributesOfItem(folder + u'/' + name));
    } else {
        *error = Error::cocoa(CocoaError::FileReadNoSuchFile, url.path());
    }
    if (*error)
        return std::nullopt;
    if (contentsAttributes)
        *contentsAttributes = all;
    return names;
}

QVariantMap SVFileManager::doAttributesOfFileSystem(const Url &, Error *error, const Progress &) {
    return files().attributesOfFileSystem(Containers::documents(), error);
}

// Names that are taken for a file to come

QStringList SVFileManager::placeholders() const {
    const std::lock_guard lock(monitor());
    m_placeholders.removeIf([](std::pair<const QString &, Date &> one) {
        return one.second.secondsSinceNow() < -placeholderSeconds;
    });
    return m_placeholders.keys();
}

bool SVFileManager::hasPlaceholder(const QString &name) const {
    return placeholders().contains(name.normalized(QString::NormalizationForm_C));
}

void SVFileManager::removePlaceholder(const QString &name) {
    const std::lock_guard lock(monitor());
    m_placeholders.remove(name.normalized(QString::NormalizationForm_C));
}

SVFileManager::Result SVFileManager::createPlaceholder(const Url &url) {
    // Their files come soon.
    constexpr qsizetype mostPlaceholders = 1000;
    const Result result = canCreateFile(url, ExistingItem::IsReplaced);
    if (result == Result::Done && !recordingForURL(url)) {
        if (placeholders().size() >= mostPlaceholders)
            return Result::Failed;
        const std::lock_guard lock(monitor());
        m_placeholders.insert(nameOf(url).normalized(QString::NormalizationForm_C), Date::now());
    }
    return result;
}

// Changes

SVFileManager::Result SVFileManager::canCreateFile(const Url &url, ExistingItem existing) const {
    const QString name = nameOf(url);
    if (name.isEmpty())
        return Result::Refused;
    if (!MemoFormats::fileExtensionIsRecognized(Paths::pathExtension(name)))
        return Result::NoSound;
    const auto present = existing == ExistingItem::IsKept ? nullptr : recordingForURL(url);
    return present && isInUse(present) ? Result::InUse : Result::Done;
}

bool SVFileManager::isInUse(const Recording::Pointer &recording) {
    if (recording->containsSourceFileDescriptions())
        return true;
    bool isInUse = false;
    MainLoop::shared().runNow([&] {
        const auto *screens = RootScreens::shared();
        isInUse = RecordingAudioManager::sharedRecordingAudioManager()->recording() == recording &&
                  !(screens && screens->isPresentedRecordingUnasked());
    });
    return isInUse;
}

SVFileManager::Result SVFileManager::erase(const Recording::Pointer &recording) {
    Result result = Result::Done;
    Semaphore ended;
    // The user may load the memo at any moment: on the main thread.
    MainLoop::shared().runNow([&] {
        if (isInUse(recording)) {
            result = Result::InUse;
            ended.signal();
            return;
        }
        if (RecordingAudioManager::sharedRecordingAudioManager()->recording() == recording)
            RootScreens::shared()->dismissPresentedRecording();
        m_list->eraseAndRemoveRecording(recording, [&](const RecordingList::Remaining &remaining) {
            if (!remaining.recordings.isEmpty())
                result = Result::Failed;
            ended.signal();
        });
    });
    ended.wait();
    return result;
}

SVFileManager::Result SVFileManager::makeWay(const Recording::Pointer &present, ExistingItem existing) {
    if (!present || existing == ExistingItem::IsKept)
        return Result::Done;
    return existing == ExistingItem::IsReplaced ? erase(present) : Result::Exists;
}

SVFileManager::Result SVFileManager::takeFile(const QString &path, const Url &url, ExistingItem existing) {
    const QVariant size = files().attributesOfItem(path).value(FileAttribute::size);
    if (!size.isValid())
        return Result::Failed;
    // A form's file is there as a whole.
    if (size.toULongLong() == 0)
        return existing == ExistingItem::IsKept ? Result::NoSound : createPlaceholder(url);
    Result result = canCreateFile(url, existing);
    if (result != Result::Done)
        return result;
    result = Result::Failed;
    const QString name = nameOf(url);
    bool isDated = false;
    std::optional<NotesForFile> notes;
    Error error;
    const auto memo = MemoImport::takeFile(
        m_list, path, fittedName(name),
        [&](const Url &file) {
            const auto present = recordingForURL(url);
            // Else it's another sound of the same name, such as a recorder's next "REC001".
            if (present && existing == ExistingItem::IsReplaced && wasFetched(present))
                notes.emplace(present, file);
            isDated = RecordingFile::recordingFileWithURL(file)->loadMetadataAndReturnError().contains(
                Recording::dateKey);
            result = makeWay(present, existing);
            return result == Result::Done;
        },
        &error);
    if (memo) {
        if (notes) {
            notes->giveTo(*memo);
            noteFetched(memo);
        }
        if (existing != ExistingItem::IsKept) {
            removePlaceholder(name);
            noteGivenName(name, memo);
        }
        const std::lock_guard lock(monitor());
        std::erase_if(m_undated, [](const auto &one) { return one.expired(); });
        if (!isDated)
            m_undated.insert(memo);
    } else if (error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile))
        return Result::NoSound;
    return memo || result != Result::Done ? result : Result::Failed;
}

SVFileManager::Result SVFileManager::copyRecording(const Url &from, const Url &to, ExistingItem existing) {
    const auto recording = recordingForURL(from);
    if (const Result result = !recording                  ? Result::Refused
                              : isBeingWritten(recording) ? Result::InUse
                                                          : canCreateFile(to, existing);
        result != Result::Done)
        return result;
    const QString path = recording->currentURL().path();
    if (!leavesRoomForRecordings(
            path, files().attributesOfItem(path).value(FileAttribute::size).toULongLong()))
        return Result::NoRoom;
    const QString copy = files().createTemporaryFolder(path);
    // The copy should say what the memo says.
    const bool isSaved = recording->commitSynchronously(true);
    const MemoFileAccess access = isSaved ? recording->coordinateReadingURLError() : MemoFileAccess();
    const bool isCopied = access && files().copyItem(access.url().path(), copy + u"/copy"_s);
    const Result result = isCopied ? takeFile(copy + u"/copy"_s, to, existing) : Result::Failed;
    files().removeItem(copy);
    return result;
}

SVFileManager::Result SVFileManager::renameRecording(const Url &from, const Url &to, ExistingItem existing) {
    const auto recording = recordingForURL(from);
    const QString name = nameOf(to);
    // The file is still to come, under the new name.
    if (!recording && hasPlaceholder(nameOf(from))) {
        const Result result = createPlaceholder(to);
        if (result == Result::Done)
            removePlaceholder(nameOf(from));
        return result;
    }
    // The sound stays what it is.
    if (!recording || Paths::pathExtension(name).compare(recording->format(), Qt::CaseInsensitive) != 0)
        return Result::Refused;
    if (isBeingWritten(recording))
        return Result::InUse;
    auto replaced = recordingForURL(to);
    if (replaced == recording)
        replaced = nullptr;
    if (replaced && existing != ExistingItem::IsReplaced)
        return Result::Exists;
    if (replaced && isInUse(replaced))
        return Result::InUse;
    const QString former = recording->title(),
                  title = withColonsOf(former, Paths::deletingPathExtension(name));
    // While the other one has the name, the file gets a similar one.
    recording->setTitle(title);
    Result result = recording->commitSynchronously(true) ? Result::Done : Result::Failed;
    if (result == Result::Done && replaced)
        result = erase(replaced);
    if (result != Result::Done || replaced) {
        recording->setTitle(former);
        // The name is free now.
        if (result == Result::Done)
            recording->setTitle(title);
        recording->commitSynchronously(true);
    }
    if (result == Result::Done)
        noteGivenName(name, recording);
    return result;
}

bool SVFileManager::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &) {
    const auto recording = recordingForURL(ofItemAtURL);
    if (!recording)
        return ::fail(error, Error::cocoa(CocoaError::FileNoSuchFile, ofItemAtURL.path()));
    const QVariant date = attributes.value(FileAttribute::modificationDate);
    bool isUndated = false;
    {
        const std::lock_guard lock(monitor());
        isUndated = m_undated.contains(recording);
    }
    if (isUndated && isDate(date)) {
        recording->setDate(date.value<Date>());
        recording->commit();
    }
    return true;
}

SVFileManager::Result SVFileManager::removeRecording(const Url &url) {
    if (const auto recording = recordingForURL(url))
        return erase(recording);
    if (!hasPlaceholder(nameOf(url)))
        return Result::Refused;
    removePlaceholder(nameOf(url));
    return Result::Done;
}

bool SVFileManager::doRemoveItem(const Url &url, Error *error, const Progress &) {
    return removeRecording(url) == Result::Done ||
           ::fail(error, Error::cocoa(CocoaError::FileWriteNoPermission, url.path()));
}
