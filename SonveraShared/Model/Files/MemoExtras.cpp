/*
 * Keeps memos' bookmarks, transcriptions and information in three stores: by file name, by name in
 * the trash, and for lost files, where entries expire. When a file is renamed or trashed its entry
 * follows, and a copy is made in the trash's store before the original is deleted. A step that a
 * store refuses is queued in entriesBehind(). keyFor() tries it again and tells under which name a
 * file's extras lie meanwhile, so that a new file doesn't get those of an earlier one. The main
 * store's monitor guards the queue, and Entry holds it during each use.
 */
#include "SonveraShared/Model/Files/MemoExtras.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Files/KTNSPropertiesManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerTrash.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/MemoBookmarks.h"

#include <algorithm>
#include <atomic>

const QString MemoExtras::informationKey = u"Information"_s;

namespace {

const QString bookmarksProperty = u"Bookmarks"_s;
const QString transcriptionProperty = u"Transcription"_s;
const QString editListKey = u"sourceFileDescriptions"_s;

void tellOfRepair(const Notification &notice) {
    const auto store = std::dynamic_pointer_cast<KTNSPropertiesManager>(notice.object);
    UserAlert{localizedText(u"DamagedExtrasTitle"_s),
        format(localizedText(u"DamagedExtrasMessage"_s), store ? store->filePath() : QString()), {}}
        .present();
}

KTNSPropertiesManager::Pointer storeNamed(const QString &name) {
    // Both statics are set up at the first request for any of the stores, before one is opened:
    // the bookmark classes have to be known before an archive with them is read, and a repair has
    // to find its observer. The observation is never destroyed, or else it would end.
    static const bool isRegistered = (registerBookmarkClasses(), true);
    Q_UNUSED(isRegistered);
    static const auto &repairs = *new Observation(
        NotificationCenter::defaultCenter().addObserver(KTNSPropertiesManager::wasRepaired, tellOfRepair));
    Q_UNUSED(repairs);
    return KTNSPropertiesManager::propertiesManagerWithFile(name);
}

/// By the names of memos' files.
KTNSPropertiesManager::Pointer store() {
    return storeNamed(u"Bookmarks.archive"_s);
}

/// By the names that deleted ones have in the trash.
KTNSPropertiesManager::Pointer trashStore() {
    return storeNamed(u"Trash.archive"_s);
}

/// By keyForLostFile().
KTNSPropertiesManager::Pointer lostFileStore() {
    return storeNamed(u"LostFiles.archive"_s);
}

/// Another file of that name has another key. The uid is empty where the file names none.
QString keyForLostFile(const QString &fileName, const QString &uid, quint64 fingerprint) {
    // "a.m4a" with the uid "U1" gives "a.m4a/U1"; without a uid and with the fingerprint 42 it
    // gives "a.m4a/42". The name is composed first, since the same name may also come decomposed.
    // mayBeLostFile() looks for the part before the slash.
    return fileName.normalized(QString::NormalizationForm_C) + u'/' +
           (uid.isEmpty() ? QString::number(fingerprint) : uid);
}

const QString expirationProperty = u"Expiration"_s, movesProperty = u"Moves"_s;

/// After as long as the trash keeps deleted memos.
QVariant expiration() {
    return QVariant::fromValue(
        Date::now().addingSeconds(KTNSFileManagerTrash::defaultManager()->itemExpirationTime()));
}

void removePictures(const QStringList &names) {
    for (const QString &name : names)
        FileManager::defaultManager().removeItem(Bookmark::absoluteImageFilePathFromFileName(name));
}

/// Nothing when the store can't be read now. A damaged value is left out, or else it would hold up the others
/// for ever.
std::optional<QVariantMap> entryIn(const KTNSPropertiesManager::Pointer &store, const QString &key) {
    Error error;
    const QVariantMap entry = store->propertiesForFile(key, &error);
    const bool isReadable = !error || error.is(CocoaErrorDomain, CocoaError::CoderReadCorrupt) ||
                            error.is(CocoaErrorDomain, CocoaError::CoderValueNotFound);
    return isReadable ? std::optional(entry) : std::nullopt;
}

QStringList picturesIn(const QVariantMap &entry) {
    const auto bookmarks = MemoExtras::bookmarksIn(entry);
    return bookmarks ? picturesOf(bookmarks->array()) : QStringList();
}

/// Whole, for another store: no file of its own is left that nobody would remove.
bool takePicturesIn(QVariantMap &extras) {
    const auto bookmarks = MemoExtras::bookmarksIn(extras);
    if (!bookmarks)
        return true;
    // When the pictures can't be had, `extras` stays as it was and the answer is false; callers
    // then give up the copy, and the original entry stays.
    const auto whole = withPictures(*bookmarks, nullptr);
    if (whole)
        extras.insert(bookmarksProperty, dictionaryOf(*whole));
    return bool(whole);
}

/// In place of what was there.
bool setAll(const KTNSPropertiesManager::Pointer &store, const QVariantMap &extras, const QString &name) {
    // Deleting first keeps properties that `extras` lacks from surviving out of an earlier entry.
    // The first failure ends the change and makes the answer false.
    return store->changeTogether([&] {
        bool areStored = store->deletePropertiesForFile(name);
        for (auto extra = extras.cbegin(); areStored && extra != extras.cend(); ++extra)
            areStored = store->setProperty(*extra, extra.key(), name);
        return areStored;
    });
}

/// For a deleted memo whose file is in the trash.
bool copyToTrash(const QString &key, const MemoExtras::RemovedFile &file) {
    auto extras = entryIn(store(), key);
    if (!extras || !takePicturesIn(*extras))
        return false;
    // It may have got them before a crash.
    if (extras->isEmpty() && file.wasInTrash)
        return true;
    // By this one, entries are found whose files have gone. Another file may have had that name there.
    if (!extras->isEmpty() && !extras->contains(MemoExtras::informationKey))
        extras->insert(MemoExtras::informationKey, QVariantMap());
    return setAll(trashStore(), *extras, file.trashed.lastPathComponent());
}

bool deleteEntry(const QString &key, bool deletePictures) {
    // The entry is read before it is deleted, as only it names the pictures. They go last, so an
    // entry that couldn't be deleted still has its pictures.
    const auto entry = entryIn(store(), key);
    if (!entry || !store()->deletePropertiesForFile(key))
        return false;
    if (deletePictures)
        removePictures(picturesIn(*entry));
    return true;
}

/// What the store refused to give to a file's new name, or to the trash. It's tried again, and meanwhile no
/// other file of the former name gets it.
struct EntryBehind {
    /// Where it is.
    QString key;
    /// The file that it belongs to: its name, or its place in the trash. Null when it's nobody's.
    QString owner;
    // Does the refused step again and says whether it worked; keyFor() then takes it off the
    // queue.
    std::function<bool()> follow;
};

/// Guarded by the store's monitor.
QList<EntryBehind> &entriesBehind() {
    static auto &entries = *new QList<EntryBehind>;
    return entries;
}

/// Rows are saved without a look at the store, which may be locked, until it has refused something.
std::atomic<bool> hasEverBeenBehind = false;

void noteBehind(const EntryBehind &entry) {
    // It is never set back: from the first refusal on, nameInStore() takes the lock to look.
    hasEverBeenBehind = true;
    entriesBehind().append(entry);
}

/// By which name the store has what belongs to the file; null when what it has there is another file's. For
/// whoever holds the store's monitor.
QString keyFor(const QString &file) {
    QList<EntryBehind> &entries = entriesBehind();
    const auto isKeyOfAny = [&](const QString &name) {
        return std::ranges::any_of(entries, [&](const EntryBehind &one) { return one.key == name; });
    };
    // Suppose B's extras wait to go to C, and A's to go to B. Asked for B, the first step is
    // tried, and once it's done B is free for the second. If the first fails, the second isn't
    // tried, as it would land on what still lies under B. After a removal the index stays, since
    // the next entry has moved up.
    for (qsizetype index = 0; index < entries.size();) {
        const EntryBehind &one = entries[index];
        const bool isWanted = one.owner == file || one.key == file;
        if (isWanted && !isKeyOfAny(one.owner) && one.follow())
            entries.removeAt(index);
        else
            ++index;
    }
    const auto own = std::ranges::find(entries, file, &EntryBehind::owner);
    // In that failed case the answer for B is A, where its extras still are. A file without any
    // waiting extras, whose name holds another's, gets null; otherwise the name itself is the key.
    return own != entries.end() ? own->key : isKeyOfAny(file) ? QString() : file;
}

/// Holds the store while the file's entry is used.
struct Entry {
    explicit Entry(const QString &fileName)
        : lock(store->monitor())
        , key(fileName.isEmpty() ? QString() : keyFor(fileName)) {}
    // With a null key, what lies under the name is another file's, or there is no name. Reading
    // then finds nothing, set() fails so as not to overwrite it, and remove() succeeds because
    // there is nothing of this file's to remove.
    QVariant value(const QString &property, Error *error) const {
        return key.isNull() ? QVariant() : store->propertyWithName(property, key, error);
    }
    bool set(const QVariant &value, const QString &property) const {
        return !key.isNull() && store->setProperty(value, property, key);
    }
    bool remove(const QString &property) const {
        return key.isNull() || store->deletePropertyWithName(property, key);
    }

    // Members are initialised in this order, and it matters: the lock needs the store, and
    // keyFor() needs the lock.
    const KTNSPropertiesManager::Pointer store = ::store();
    const std::lock_guard<std::recursive_mutex> lock;
    const QString key;
};

} // namespace

namespace MemoExtras {

BookmarkList::Pointer bookmarksForFileNamed(const QString &fileName, Error *error) {
    return bookmarksInDictionary(Entry(fileName).value(bookmarksProperty, error).toMap());
}

bool setBookmarks(const BookmarkList::Pointer &bookmarks, const QString &forFileNamed) {
    const Entry entry(forFileNamed);
    // No bookmarks means that the property is removed, and the picture files with it. Their names
    // are read beforehand, and the files go only after the store has let go of the property.
    if (!bookmarks || bookmarks->isEmpty()) {
        const auto former =
            entry.key.isNull() ? std::optional(QVariantMap()) : entryIn(entry.store, entry.key);
        if (!former || !entry.remove(bookmarksProperty))
            return false;
        removePictures(picturesIn(*former));
        return true;
    }
    // Other devices see these pictures in their folder. One that gets no file is stored all the same.
    writePicturesOf(*bookmarks);
    return entry.set(dictionaryOf(*bookmarks), bookmarksProperty);
}

bool deleteAllBookmarksForFileNamed(const QString &fileName, bool deletePictures) {
    const Entry entry(fileName);
    // It holds the key and not the file name, so that a later try deletes the entry where it lies
    // now, even if another file has the name by then.
    const auto remove = [key = entry.key, deletePictures] { return deleteEntry(key, deletePictures); };
    if (entry.key.isNull() || remove())
        return true;
    // What waited to follow this file needn't any more. The entry is noted without an owner
    // instead, so that a new file of that name doesn't get it before it is deleted.
    entriesBehind().removeIf([&](const EntryBehind &one) { return one.owner == fileName; });
    noteBehind({entry.key, {}, remove});
    return false;
}

bool move(const QString &fromFileNamed, const QString &toFileNamed) {
    // A memo that lets go of its file leaves them with it.
    if (toFileNamed.isEmpty())
        return true;
    const Entry entry(fromFileNamed);
    if (entry.key.isNull())
        return true;
    QList<EntryBehind> &entries = entriesBehind();
    // The new step replaces the waiting one. If extras still lie under "a" for the file "b", and
    // "b" becomes "c", they go from "a" to "c" directly.
    entries.removeIf([&](const EntryBehind &one) { return one.owner == fromFileNamed; });
    // It may have come back to where they are.
    if (entry.key == toFileNamed)
        return true;
    const auto follow = [key = entry.key, toFileNamed] { return store()->moveProperties(key, toFileNamed); };
    // While another file's extras still lie under the new name, moving there would put these in
    // their place, so the move has to wait as well.
    const bool isTaken =
        std::ranges::any_of(entries, [&](const EntryBehind &one) { return one.key == toFileNamed; });
    if (!isTaken && follow())
        return true;
    noteBehind({entry.key, toFileNamed, follow});
    return false;
}

QString nameInStore(const QString &fileName) {
    if (!hasEverBeenBehind || fileName.isEmpty())
        return fileName;
    const auto isOfFile = [&](const EntryBehind &one) { return one.owner == fileName; };
    const std::lock_guard lock(store()->monitor());
    return std::ranges::any_of(entriesBehind(), isOfFile) ? keyFor(fileName) : fileName;
}

// Kept as VTT text, which transcriptionIn() parses again; a null transcription removes the
// property.
bool storeTranscription(const SVTranscription &transcription, const QString &fileName) {
    const Entry entry(fileName);
    return transcription.isNull() ? entry.remove(transcriptionProperty)
                                  : entry.set(transcription.VTTString(), transcriptionProperty);
}

SVTranscription storedTranscription(const QString &fileName, Error *error) {
    return transcriptionIn({{transcriptionProperty, Entry(fileName).value(transcriptionProperty, error)}});
}

bool storeInformation(const QVariantMap &information, const QString &fileName) {
    const Entry entry(fileName);
    return information.isEmpty() ? entry.remove(informationKey) : entry.set(information, informationKey);
}

QVariantMap storedInformation(const QString &fileName, Error *error) {
    return Entry(fileName).value(informationKey, error).toMap();
}

BookmarkList::Pointer bookmarksIn(const QVariantMap &extras) {
    return bookmarksInDictionary(extras.value(bookmarksProperty).toMap());
}

SVTranscription transcriptionIn(const QVariantMap &extras) {
    const QVariant stored = extras.value(transcriptionProperty);
    return stored.isValid() ? SVTranscription::transcriptionForVTTString(stored.toString())
                            : SVTranscription();
}

// Unlike setAll(), this leaves properties alone that `extras` doesn't name. It fails, without
// writing, when the file's name still holds another's extras.
bool storeAll(const QVariantMap &extras, const QString &fileName) {
    const Entry entry(fileName);
    return !entry.key.isNull() && store()->changeTogether([&] {
        bool areStored = true;
        for (auto extra = extras.cbegin(); areStored && extra != extras.cend(); ++extra)
            areStored = entry.set(*extra, extra.key());
        return areStored;
    });
}

bool storeInformation(const QHash<QString, QVariantMap> &information) {
    return information.isEmpty() || store()->changeTogether([&] {
        return std::ranges::all_of(information.keys(),
            [&](const QString &name) { return storeInformation(information[name], name); });
    });
}

bool filesWereRemoved(const QList<RemovedFile> &files) {
    if (files.isEmpty())
        return true;
    const auto store = ::store();
    // Held to the end, so that nobody can look up one of these names between the copy to the trash
    // and the deletion.
    const std::lock_guard lock(store->monitor());
    struct Removed {
        QString key;
        RemovedFile file;
    };
    QList<Removed> all;
    // A file with a null key has nothing of its own in the store, so there is nothing to hand over
    // or delete.
    for (const RemovedFile &file : files)
        if (const QString key = keyFor(file.name); !key.isNull()) {
            entriesBehind().removeIf([&](const EntryBehind &one) { return one.owner == file.name; });
            all.append({key, file});
        }
    // The trash has them before the others lose them.
    const auto keep = [&] {
        return std::ranges::all_of(
            all, [](const Removed &one) { return !one.file.trashed || copyToTrash(one.key, one.file); });
    };
    bool areKept = false;
    // Only collected for now: if the change fails, the entries stay and still name these pictures.
    QStringList pictures;
    const bool areForgotten = store->changeTogether([&] {
        // Whether the trash has its copies is noted apart from the outer result, since the
        // deletions can fail after they were made.
        areKept = trashStore()->changeTogether(keep);
        return areKept && std::ranges::all_of(all, [&](const Removed &one) {
            const auto extras = entryIn(store, one.key);
            if (extras && one.file.wasAllOfMemo)
                pictures += picturesIn(*extras);
            return extras && store->deletePropertiesForFile(one.key);
        });
    });
    if (areForgotten) {
        removePictures(pictures);
        return true;
    }
    for (Removed one : std::as_const(all)) {
        // If the trash took the copies, a later try that finds the entry here empty must not
        // replace the trash's with nothing; copyToTrash() stops at this flag.
        one.file.wasInTrash |= areKept;
        // The owner is the place in the trash, by which extrasInTrash() asks. For a file that was
        // deleted outright it's null, and the entry only waits to be deleted.
        noteBehind({one.key, one.file.trashed ? one.file.trashed.path() : QString(), [one] {
                        return (!one.file.trashed || copyToTrash(one.key, one.file)) &&
                               deleteEntry(one.key, one.file.wasAllOfMemo);
                    }});
    }
    return false;
}

std::optional<QVariantMap> extrasInTrash(const Url &trashed) {
    const std::lock_guard lock(store()->monitor());
    const QString key = keyFor(trashed.path());
    // The path comes back unchanged when nothing waits for this file, and then the trash's store
    // has the entry. Otherwise the key is the name in the main store where the extras still are,
    // and their pictures have yet to be taken in.
    if (key == trashed.path())
        return entryIn(trashStore(), trashed.lastPathComponent());
    auto extras = entryIn(store(), key);
    return extras && takePicturesIn(*extras) ? extras : std::nullopt;
}

ReturningMemo returningMemo(const QList<std::pair<Url, Url>> &moves, const QVariantMap &extras) {
    // The key is made from the last move, so there must be at least one. The file is read at its
    // place before the move, but goes by its name after it.
    const auto &[from, to] = moves.last();
    const MemoFile file(from);
    return {moves, extras, keyForLostFile(to.lastPathComponent(), file.uid, file.fingerprint)};
}

bool keepReturning(const QList<ReturningMemo> &memos, Error *error) {
    const QVariant end = expiration();
    return lostFileStore()->changeTogether(
        [&] {
            return std::ranges::all_of(memos, [&](const ReturningMemo &memo) {
                QVariantMap extras = memo.extras;
                // A memo without extras leaves no note, so unfinishedReturns() won't name it
                // either.
                if (extras.isEmpty())
                    return true;
                extras.insert(expirationProperty, end);
                // The pairs are stored as one flat list: moves from a to b and from c to d become
                // a, b, c, d. unfinishedReturns() reads them two by two and passes over a single
                // path at the end.
                QVariantList moves;
                for (const auto &[from, to] : memo.moves)
                    moves << from.path() << to.path();
                extras.insert(movesProperty, moves);
                return setAll(lostFileStore(), extras, memo.key);
            });
        },
        error);
}

bool forgetReturning(const QList<ReturningMemo> &memos) {
    return lostFileStore()->changeTogether([&] {
        return std::ranges::all_of(memos,
            [](const ReturningMemo &memo) { return lostFileStore()->deletePropertiesForFile(memo.key); });
    });
}

QList<ReturningMemo> unfinishedReturns() {
    QList<ReturningMemo> memos;
    const QVariantMap entries = lostFileStore()->propertiesWithName(movesProperty);
    for (auto entry = entries.cbegin(); entry != entries.cend(); ++entry) {
        // Only the key and the moves are filled in; the extras stay in the store under that key.
        ReturningMemo memo{.key = entry.key()};
        const QStringList paths = entry->toStringList();
        for (qsizetype index = 0; index + 1 < paths.size(); index += 2)
            memo.moves.append(
                {Url::fromFilePath(paths[index], false), Url::fromFilePath(paths[index + 1], false)});
        memos.append(memo);
    }
    return memos;
}

bool returnsAreFinished(const QList<ReturningMemo> &memos) {
    return lostFileStore()->changeTogether([&] {
        return std::ranges::all_of(memos, [](const ReturningMemo &memo) {
            // Only the moves go. The extras and their expiration stay, so extrasOfLostFile() can
            // still find them, whereas forgetReturning() deletes the whole entry.
            return lostFileStore()->deletePropertyWithName(movesProperty, memo.key);
        });
    });
}

std::optional<EditList> editListOfTrashed(const Url &trashed) {
    const auto kept = entryIn(trashStore(), trashed.lastPathComponent());
    if (!kept)
        return {};
    QVariantMap information = kept->value(informationKey).toMap();
    // Where the kept information has no edit list, the trashed file itself is asked.
    if (!information.contains(editListKey)) {
        Error error;
        information = RecordingFile::recordingFileWithURL(trashed)->loadMetadataAndReturnError(&error);
        // A damaged file, or one with an error of the recording file's own domain, counts as
        // having no edit list. Other errors leave the question open, and the answer is nothing
        // instead of an empty list.
        if (error && !isDamage(error) && error.domain() != RecordingFileErrorDomain)
            return {};
    }
    return EditList::fromStored(information.value(editListKey)).value_or(EditList());
}

void forgetExtrasOutOfTrash() {
    const auto trash = trashStore();
    const Url folder = KTNSFileManagerTrash::defaultManager()->baseURL();
    for (const QString &name : trash->propertiesWithName(informationKey).keys())
        if (hasMemoFileGone(folder.appendingPathComponent(name)))
            trash->deletePropertiesForFile(name);
}

bool keepExtrasOfLostFile(const QString &fileName, const QString &uid, quint64 fingerprint) {
    const QVariant end = expiration();
    const Entry entry(fileName);
    if (entry.key.isNull())
        return true;
    auto extras = entryIn(entry.store, entry.key);
    if (!extras || !takePicturesIn(*extras))
        return false;
    if (extras->isEmpty())
        return true;
    extras->insert(expirationProperty, end);
    // A fingerprint other than 0 goes before the uid: with "U1" and 42 the key ends in "/42", with
    // "U1" and 0 in "/U1". This makes a copy; the entry under the file's name stays.
    return setAll(
        lostFileStore(), *extras, keyForLostFile(fileName, fingerprint ? QString() : uid, fingerprint));
}

QVariantMap extrasOfLostFile(const MemoFile &file, const QString &formerName, Error *error) {
    QVariantMap extras =
        lostFileStore()->propertiesForFile(keyForLostFile(formerName, file.uid, file.fingerprint), error);
    // These two belong to the store's own bookkeeping and mustn't get into the memo's entry with
    // the rest.
    extras.remove(movesProperty);
    extras.remove(expirationProperty);
    return extras;
}

void forgetLostFile(const MemoFile &file, const QString &formerName) {
    lostFileStore()->deletePropertiesForFile(keyForLostFile(formerName, file.uid, file.fingerprint));
}

bool mayBeLostFile(const QString &formerName) {
    Error error;
    const QString name = formerName.normalized(QString::NormalizationForm_C);
    // Only the name is compared, so true is no proof. A store that can't be read answers true as
    // well, so that a lost file isn't ruled out by mistake.
    return lostFileStore()->hasPropertiesBelow(name, &error) || error;
}

bool isLostFile(const MemoFile &file) {
    const QString key = keyForLostFile(file.url.lastPathComponent(), file.uid, file.fingerprint);
    // Entries get an expiration whenever they are put into this store, so its presence shows that
    // there is one for the file.
    return lostFileStore()->propertyWithName(expirationProperty, key).isValid();
}

void forgetExpiredLostFiles() {
    const auto lost = lostFileStore();
    const QVariantMap expirations = lost->propertiesWithName(expirationProperty);
    if (expirations.isEmpty())
        return;
    // As in the trash, a clock that is far ahead at one start must cost nothing.
    const Date now = KTNSFileManagerTrash::defaultManager()->recentList()->dateForExpiration();
    for (auto expiration = expirations.cbegin(); expiration != expirations.cend(); ++expiration)
        if (expiration->value<Date>() < now)
            lost->deletePropertiesForFile(expiration.key());
}

} // namespace MemoExtras
