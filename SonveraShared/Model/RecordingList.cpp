/*
 * Holds the memos twice: m_index knows for any thread who belongs to the list, and the sorted
 * array of the base class shows them on the main thread. Adding and removing change the index at
 * once, then settle() brings the array in line on the main thread. A memo's m_listedKeys are set
 * while it stands in the array and hold the keys it was placed by, so searches work even when its
 * title or date has changed since. Erasing ends with the undeletable memos in the list, whether
 * they stayed or were put back.
 */
#include "SonveraShared/Model/RecordingList.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/SystemLog.h"
#include "SonveraShared/Model/Editing/RunningMerge.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Settings/TitleFormat.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <algorithm>

namespace {

using Keys = RecordingSortKeys;

// A comparison, together with the changes that can affect it; others move no memo.
struct Order {
    int (*compare)(const Keys &, const Keys &);
    /// The keys of a memo that decide its place.
    QStringList keys;
};

/// Null for an unknown number.
const Order *orderWithNumber(qint64 number) {
    // The position is the number kept in the settings, 0 for dates and 6 for duration, so
    // inserting or reordering would change what users have chosen.
    static const QList<Order> orders{
        {Keys::compareDates, {Recording::dateKey, Recording::titleKey}},
        {Keys::compareNames, {Recording::titleKey}},
        {Keys::compareReminderDates, {Recording::reminderDateKey, Recording::dateKey, Recording::titleKey}},
        {Keys::compareStarsAndDates, {Recording::starKey, Recording::dateKey, Recording::titleKey}},
        {Keys::compareDatesOlderFirst, {Recording::dateKey, Recording::titleKey}},
        {Keys::compareNamesZA, {Recording::titleKey}},
        {Keys::compareDuration, {Recording::durationKey, Recording::dateKey, Recording::titleKey}},
    };
    return number >= 0 && number < orders.size() ? &orders[number] : nullptr;
}

struct SharedList {
    std::mutex mutex;
    RecordingList::Pointer list;
};

SharedList &sharedList() {
    // Never destroyed, so threads that still run at exit find the mutex and the list.
    static auto &shared = *new SharedList;
    return shared;
}

} // namespace

RecordingList::Pointer RecordingList::sharedRecordingList() {
    const std::lock_guard lock(sharedList().mutex);
    // The list is made with the mutex held, so nothing that runs meanwhile may ask for the shared
    // list: it would wait for itself.
    if (!sharedList().list)
        sharedList().list = make<RecordingList>();
    return sharedList().list;
}

void RecordingList::setSharedRecordingList(const Pointer &list) {
    // The old one goes after the lock.
    Pointer old = list;
    const std::lock_guard lock(sharedList().mutex);
    old.swap(sharedList().list);
}

const std::shared_ptr<DispatchQueue> &RecordingList::listOperationQueue() {
    // Serial, so that presenters are added and removed in the order in which the program became
    // active and inactive.
    static const auto queue = DispatchQueue::serial(u"Memo list"_s);
    return queue;
}

QString RecordingList::descriptionForRecordings(const QList<Recording::Pointer> &recordings) {
    QStringList texts;
    for (const auto &recording : recordings)
        texts.append(format("\"%@\" (%@)", recording->title(), recording->uid()));
    return texts.join(u", "_s);
}

void RecordingList::init() {
    KTNSSortedArray::init();
    setObjectsClass(u"Recording"_s);
    setRecordingsSortingType(0);
    m_presentedItemQueue = DispatchQueue::serial(u"Memo list's files"_s);

    NotificationCenter &center = NotificationCenter::defaultCenter();
    m_settingsObservation =
        UserDefaults::follow({UserDefaults::recordingsSortingType}, whileAlive(this, [](RecordingList &self) {
            self.setRecordingsSortingType(UserDefaults::recordingsSortingType());
        }));
    m_activeObservation = center.addObserver(
        AppLifecycle::didBecomeActive, whileAlive(this, &RecordingList::applicationDidBecomeActiveAgain));
    m_inactiveObservation = center.addObserver(
        AppLifecycle::willResignActive, whileAlive(this, &RecordingList::applicationWillResignActive));
    // When the program is active already, its notice went out before anybody listened here. The
    // rescan of applicationDidBecomeActiveAgain() isn't part of this.
    if (AppLifecycle::shared()->state() == AppLifecycle::State::Active)
        applicationDidBecomeActive();
}

RecordingList::~RecordingList() {
    // Tasks in the queue hold weak pointers and do nothing once the list is gone, so a presenter
    // that is still registered has to leave here.
    FileCoordinator::removePresenter(this);
}

void RecordingList::applicationDidBecomeActive() {
    m_isActive = true;
    // Before the next scan, and without the main thread: a disk may take its time.
    listOperationQueue()->async([weak = std::weak_ptr(sharedFrom(this))] {
        const auto self = weak.lock();
        // Asked again, as the program may have become inactive while this waited; a later task
        // then does the opposite.
        if (self && self->m_isActive)
            FileCoordinator::addPresenter(self);
    });
}

void RecordingList::applicationDidBecomeActiveAgain() {
    applicationDidBecomeActive();
    // What happened in the meantime nobody has told.
    updateAndAddRecordingsForReferenceLocations();
}

void RecordingList::applicationWillResignActive() {
    m_isActive = false;
    listOperationQueue()->async([weak = std::weak_ptr(sharedFrom(this))] {
        const auto self = weak.lock();
        if (self && !self->m_isActive)
            FileCoordinator::removePresenter(self.get());
    });
}

void RecordingList::setRecordingsSortingType(qint64 type) {
    if (m_recordingsSortingType.exchange(type) == type)
        return;
    const Order *order = orderWithNumber(type);
    // An unknown number is remembered, but the array keeps its comparator.
    if (!order)
        return;
    // Under the former order, changes to keys it didn't use were passed over. Sorted by name, a
    // memo may have got longer with its old duration still listed, so all keys are read anew
    // before the new comparator sees them.
    for (const QVariant &element : array()) {
        const auto recording = objectOf<Recording>(element);
        recording->m_listedKeys = recording->sortKeys();
    }
    // Compares the listed keys, not the present values: these may change on other threads before
    // the memo is moved, and a search in an array out of order would miss.
    setComparator([compare = order->compare](const QVariant &one, const QVariant &other) {
        // Without a copy of the pointer: this runs for every step of a search.
        const auto keysOf = [](const QVariant &element) -> const Keys & {
            static const Keys none;
            if (element.metaType() != QMetaType::fromType<ObjectPointer>())
                return none;
            const auto &recording =
                static_cast<const Recording &>(**static_cast<const ObjectPointer *>(element.constData()));
            return recording.m_listedKeys ? *recording.m_listedKeys : none;
        };
        return compare(keysOf(one), keysOf(other));
    });
}

qint64 RecordingList::indexOfObject(const Recording::Pointer &recording) const {
    // A memo without listed keys isn't in the array yet, and one that has left the index counts as
    // gone although the array may still show it.
    return recording && recording->m_listedKeys && m_index.contains(*recording)
               ? KTNSSortedArray::indexOfObject(variantOf(recording))
               : NotFound;
}

QList<Recording::Pointer> RecordingList::arrayCopy() const {
    // The array belongs to the main thread. Others take the members from the index and sort them
    // by their present keys, so the two answers may differ until settle() has run.
    if (MainLoop::shared().isMainThread()) {
        QList<Recording::Pointer> recordings;
        recordings.reserve(count());
        for (const QVariant &element : *this)
            recordings.append(objectOf<Recording>(element));
        return recordings;
    }
    QList<Recording::Pointer> recordings = m_index.recordings();
    const Order *order = orderWithNumber(m_recordingsSortingType);
    // Keys are read once, before sorting: if they changed in between, the comparisons could
    // contradict each other.
    std::vector<std::pair<Keys, Recording::Pointer>> sorted;
    sorted.reserve(size_t(recordings.size()));
    for (const auto &recording : recordings)
        sorted.emplace_back(recording->sortKeys(), recording);
    std::stable_sort(sorted.begin(), sorted.end(), [&](const auto &one, const auto &other) {
        return (order ? order->compare : Keys::compareDates)(one.first, other.first) < 0;
    });
    std::transform(
        sorted.begin(), sorted.end(), recordings.begin(), [](const auto &pair) { return pair.second; });
    return recordings;
}

// The index ignores case and Unicode form, so its finds are checked again. A memo whose own file
// has exactly this name ends the search; the first that merely contains it is the reserve.
Recording::Pointer RecordingList::recordingForFileName(const QString &fileName) const {
    Recording::Pointer found;
    for (const auto &recording : m_index.recordingsForFileName(fileName)) {
        // A segment is also its memo's, unless the file is a memo itself.
        if (recording->fileName() == fileName)
            return recording;
        if (!found && recording->containsFileName(fileName))
            found = recording;
    }
    return found;
}

Recording::Pointer RecordingList::recordingForURL(const Url &url) const {
    Recording::Pointer found;
    // Files of one name may lie in different folders, so the index only narrows the choice and the
    // whole URL decides.
    for (const auto &recording : m_index.recordingsForFileName(url.lastPathComponent())) {
        // Of a name in two Unicode forms, each is its own memo's.
        if (recording->currentURL() == url)
            return recording;
        if (!found && recording->containsURL(url))
            found = recording;
    }
    return found;
}

// With `besides` null, every memo counts as a user. One that is marked as deleted but still has
// its database counts too.
bool RecordingList::isFileUsed(const Url &url, const Recording *besides) const {
    const auto users = m_index.recordingsForFileName(url.lastPathComponent());
    return std::any_of(users.begin(), users.end(), [&](const auto &recording) {
        // Of memos that are deleted together, none keeps a file for another.
        const bool hasGone = recording->isDeleted() && !recording->database();
        return recording.get() != besides && !hasGone && recording->containsURL(url);
    });
}

void RecordingList::recordingDidChangeOrder(const Recording::Pointer &recording, const QString &key) {
    const Order *order = orderWithNumber(m_recordingsSortingType);
    // A key that this order doesn't use is ignored here; setRecordingsSortingType() catches up on
    // it.
    if (order && order->keys.contains(key) && m_index.contains(*recording))
        settle({recording});
}

void RecordingList::contentChangedForObject(const Recording::Pointer &recording) {
    settle({recording});
}

// The memo knows this list but belongs to it only after addRecordings().
Recording::Pointer RecordingList::recordingCreatingRecordingWithTitle(const QString &title, Date date) {
    auto recording = make<Recording>(sharedFrom(this));
    recording->setTitle(title);
    recording->setDate(date);
    return recording;
}

Recording::Pointer RecordingList::recordingCreatingRecording() {
    return recordingCreatingRecordingWithTitle(defaultTitle(), Date::now());
}

Recording::Pointer RecordingList::addRecording() {
    auto recording = recordingCreatingRecording();
    if (recording)
        addRecording(recording);
    return recording;
}

void RecordingList::addRecordings(const QList<Recording::Pointer> &recordings) {
    for (const auto &recording : recordings) {
        Recording::Pointer owner;
        // Ends when the memo is in, or was in before, which leaves `owner` null. A clash gives it
        // a random uid and another try, with `owner` emptied for the next round.
        while (!m_index.add(recording, &owner) && owner) {
            recording->setUidWithRandomValue();
            // Reminders are known by their uid, so that of the new memo took its place.
            std::exchange(owner, nullptr)->scheduleNotificationOrDueIfNeeded();
        }
    }
    settle(recordings);
}

void RecordingList::removeRecordings(const QList<Recording::Pointer> &recordings) {
    QList<Recording::Pointer> removed;
    for (const auto &recording : recordings) {
        // Passes over null and strangers, and also a memo given twice, since the index gives it up
        // only once.
        if (!recording || !m_index.remove(*recording))
            continue;
        MemoWork::memosLogger()->debug(
            "Removing memo from list \"%@\" (%@)", recording->title(), recording->uid());
        removed.append(recording);
    }
    if (!removed.isEmpty())
        settle(removed);
}

IndexSet RecordingList::placesOf(const QSet<Recording::Pointer> &recordings) const {
    if (recordings.isEmpty())
        return {};
    // A search for each would cost more than one walk when there are many.
    if (recordings.size() == 1)
        return {KTNSSortedArray::indexOfObject(variantOf(*recordings.begin()))};
    IndexSet places;
    for (qint64 index = 0; index < count(); ++index)
        if (recordings.contains(recordingAtIndex(index)))
            places.insert(index);
    return places;
}

// Goes by where each memo stands now, not by what was called, so late or repeated calls do no
// harm. One that was added and removed before the main thread got here is neither a member nor
// listed, and nothing happens.
void RecordingList::settle(const QList<Recording::Pointer> &recordings) {
    if (!MainLoop::shared().isMainThread()) {
        onMainWhileAlive(this, [recordings](RecordingList &self) { self.settle(recordings); });
        return;
    }
    QSet<Recording::Pointer> gone;
    QVariantList added;
    QList<Recording::Pointer> kept;
    for (const auto &recording : recordings) {
        const bool isMember = m_index.contains(*recording);
        if (isMember && recording->m_listedKeys) {
            kept.append(recording);
        } else if (isMember) {
            // Set at once, so the same memo further on in `recordings` counts as kept and isn't
            // added twice.
            recording->m_listedKeys = recording->sortKeys();
            added.append(variantOf(recording));
        } else if (recording->m_listedKeys) {
            gone.insert(recording);
        }
    }
    removeObjectsAtIndexes(placesOf(gone));
    for (const auto &recording : std::as_const(gone))
        recording->m_listedKeys.reset();
    // An empty array takes all in one call, instead of one insertion for each.
    if (isEmpty() && !added.isEmpty())
        setArray(added);
    else
        for (const QVariant &element : std::as_const(added))
            KTNSSortedArray::addObject(element);
    // Comes last, so that neighbours are compared in an array that has its new members and no
    // longer the old ones.
    for (const auto &recording : kept)
        moveToItsPlace(recording);
}

void RecordingList::moveToItsPlace(const Recording::Pointer &recording) {
    const Keys keys = recording->sortKeys();
    if (recording->m_listedKeys == keys)
        return;
    const QVariant element = variantOf(recording);
    // Its place in the array, although another thread may be removing it.
    const qint64 index = KTNSSortedArray::indexOfObject(element);
    // Only after the search, which goes by the old keys, and before the comparisons below, which
    // need the new ones.
    recording->m_listedKeys = keys;
    // Comparing with both neighbours is enough, and the ends have only one. In A, C, E by name, C
    // renamed to D stays, as A ≤ D ≤ E; renamed to F it fails against E and moves.
    const bool isInPlace = (index == 0 || comparator()(objectAtIndex(index - 1), element) <= 0) &&
                           (index == count() - 1 || comparator()(element, objectAtIndex(index + 1)) <= 0);
    if (isInPlace)
        return;
    // By index, since with its new keys a search might not find the memo where it still stands.
    removeObjectsAtIndexes({index});
    KTNSSortedArray::addObject(element);
}

void RecordingList::eraseAndRemoveRecording(
    const Recording::Pointer &recording, const ErasureCompletion &completion) {
    {
        // Noted before the memo leaves the list, and struck off only after it's back if it
        // couldn't be deleted, so such a memo is at no moment in neither.
        const std::lock_guard lock(monitor());
        m_deletedRecordings.insert(recording);
    }
    removeRecording(recording);
    recording->deleteFromDatabase([self = sharedFrom(this), recording, completion](const Error &error) {
        if (!recording->isDeleted())
            self->addRecording(recording);
        {
            const std::lock_guard lock(self->monitor());
            self->m_deletedRecordings.remove(recording);
        }
        if (completion)
            MainLoop::shared().post([recording, completion, error] {
                completion(recording->isDeleted() ? Remaining() : Remaining{{recording}, error});
            });
    });
}

// Unlike the single way, the memos stay in the list until the deletion is through, and those that
// are gone then leave together.
void RecordingList::eraseAndRemoveRecordings(
    const QList<Recording::Pointer> &recordings, const ErasureCompletion &completion) {
    // Through a set, so that a memo given twice is deleted and reported once.
    const QSet<Recording::Pointer> different(recordings.begin(), recordings.end());
    const QList<Recording::Pointer> each(different.begin(), different.end());
    bool hasRows = false, areNeeded = false;
    for (const auto &recording : each) {
        // All are marked before the deletion begins, since isFileUsed() looks at this mark to see
        // who still needs a shared file.
        recording->setDeleted(true);
        hasRows |= bool(recording->database());
        areNeeded |= !RunningMerge::runningWith(*recording).isEmpty();
    }
    const auto erase = [self = sharedFrom(this), each, completion] {
        Recording::deleteFromDatabase(each, [self, each, completion](const Error &error) {
            QList<Recording::Pointer> deleted, kept;
            // The mark set above is asked again: a memo that no longer has it stays and is
            // reported as kept.
            for (const auto &recording : each)
                (recording->isDeleted() ? deleted : kept).append(recording);
            self->removeRecordings(deleted);
            if (completion)
                MainLoop::shared().post([kept, completion, error] { completion({kept, error}); });
        });
    };
    // Thousands take a while. But a merge that needs some of them may have failed by then, and nobody would
    // know that they have to stay.
    if (hasRows && !areNeeded && MainLoop::shared().isMainThread())
        DispatchQueue::global()->async(erase);
    else
        erase();
}

KTNSProgress::Pointer RecordingList::forceCommitRecordings() {
    // Taken on the calling thread, so memos added later aren't counted and the maximum fits.
    const auto recordings = arrayCopy();
    auto progress = KTNSProgress::progress();
    progress->setName(localizedText(u"SynchronizingFiles"_s));
    progress->setMaxProgress(float(recordings.size()));
    MemoWork::fileOperationQueue()->async([progress, recordings] {
        float done = 0;
        bool areAllSaved = true;
        for (const auto &recording : recordings) {
            // The assignment doesn't stop at the first failure as && would: the other memos are
            // still saved, and the progress ends with one error for all.
            areAllSaved &= recording->forceCommitToFile();
            progress->setCurrentProgress(++done);
        }
        progress->setProgressFinishedWithError(
            areAllSaved ? Error() : Error::cocoa(CocoaError::FileWriteUnknown));
    });
    return progress;
}

void RecordingList::noteChangesNow() {
    MemoWork::fileOperationQueue()->async([recordings = m_index.recordings()] {
        // Asked only on the queue, so a memo whose changes were noted while this waited is passed
        // over.
        for (const auto &recording : recordings)
            if (recording->m_isNoteWaiting)
                recording->noteChanges();
    });
}

void RecordingList::memoryWarning() {
    for (const auto &recording : m_index.recordings())
        recording->dehydrate();
}

// The array must not change without the index, so this goes the usual way. Off the main thread the
// answer is NotFound for a new memo, as settle() has yet to place it.
qint64 RecordingList::addObject(const QVariant &object) {
    systemLog("addObject should not be called on RecordingList, call addRecording instead");
    const auto recording = objectOf<Recording>(object);
    if (!recording)
        return NotFound;
    addRecording(recording);
    return indexOfObject(recording);
}

void RecordingList::removeObjectAtIndex(qint64 index) {
    systemLog(
        "removeObjectAtIndex: should not be called on RecordingList, call removeRecordingAtIndex: instead");
    removeRecording(recordingAtIndex(index));
}

qint64 RecordingList::removeObject(const QVariant &object) {
    systemLog("removeObject: should not be called on RecordingList, call removeRecording: instead");
    const auto recording = objectOf<Recording>(object);
    // Asked before the removal, after which it would be NotFound. A null memo gives NotFound as
    // well and removes nothing.
    const qint64 index = indexOfObject(recording);
    removeRecording(recording);
    return index;
}
