/*
 * Keeps a memo's bookmarks in step between its row, its file and the list that screens show.
 * takeNotes() and load() bring them in, change() puts a new list into m_elements and marks it
 * unsaved, and note() and wereSaved() follow them out again. m_inFile remembers what the file last
 * had, so that takeChangesOfOthers() can tell foreign changes from own ones. show() carries
 * m_elements to the screens' list and takeShown() brings back what was changed there, with
 * m_isShownBehind telling whether the two have parted. Threads share the state under m_mutex, but
 * for m_shown, which belongs to the main thread.
 */
#include "SonveraShared/Model/MemoBookmarks.h"

#include "Platform/Kernel/ThreadRules.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/Model/Files/KeptPictures.h"

#include <QSet>

#include <algorithm>

namespace {

// Objects are told apart by address, so an equal bookmark in another object counts as a different
// one. The addresses hold as long as the list that they come from.
QSet<const Object *> objectsIn(const QVariantList &elements) {
    QSet<const Object *> objects;
    for (const QVariant &element : elements)
        objects.insert(objectOf(element).get());
    return objects;
}

/// Elements of the first list that aren't in the second.
QVariantList difference(const QVariantList &one, const QVariantList &other) {
    QVariantList rest = one;
    // The capture builds the set once, so that long lists aren't searched again for each element.
    rest.removeIf([others = objectsIn(other)](
                      const QVariant &element) { return others.contains(objectOf(element).get()); });
    return rest;
}

/// A picture that has a file keeps it.
Bookmark::Pointer movedTo(const Bookmark &bookmark, double position) {
    const bool hasFile = !bookmark.imageFileName().isEmpty();
    // Bookmarks are replaced rather than altered, since other lists may hold the same object. The
    // uid stays, which lets the new one be matched with the old.
    const auto moved = Bookmark::bookmarkWithPosition(
        position, bookmark.text(), hasFile ? QByteArray() : bookmark.imageData(), bookmark.uid());
    if (hasFile)
        moved->setImageFileName(bookmark.imageFileName());
    return moved;
}

QString uidOf(const QVariant &element) {
    const auto bookmark = objectOf<Bookmark>(element);
    return bookmark ? bookmark->uid() : QString();
}

/// Whether the list has such a bookmark, with the same uid if that counts. There may be thousands, and
/// somebody waits for the lock meanwhile.
bool hasSame(const QList<Bookmark::Pointer> &sorted, const Bookmark &bookmark, bool withSameUid = false) {
    // Files keep milliseconds, or frames.
    constexpr double sameMoment = 0.002;
    const double position = bookmark.position();
    // The list must be sorted by position. For a bookmark at 10.000, the search starts at the
    // first one from 9.998 on and ends before 10.002, so it looks at a few neighbours instead of
    // thousands.
    for (auto near = std::ranges::lower_bound(sorted, position - sameMoment, {}, &Bookmark::position);
         near != sorted.end() && (*near)->position() < position + sameMoment; ++near)
        if ((*near)->text() == bookmark.text() && (!withSameUid || (*near)->uid() == bookmark.uid()))
            return true;
    return false;
}

/// Bookmarks of the first list that the second one lacks. Other programs don't keep their uids.
QList<Bookmark::Pointer> without(const QList<Bookmark::Pointer> &one, const QList<Bookmark::Pointer> &other) {
    QList<Bookmark::Pointer> rest = one;
    // The second list must be sorted, as hasSame() searches it by halves; the first may have any
    // order. One match is enough to drop several equal bookmarks.
    rest.removeIf([&](const auto &bookmark) { return hasSame(other, *bookmark); });
    return rest;
}

} // namespace

QStringList picturesOf(const QVariantList &bookmarks) {
    QStringList names;
    // A name comes once for each bookmark that uses it, so shared pictures appear repeatedly.
    for (const QVariant &element : bookmarks)
        if (const auto bookmark = objectOf<Bookmark>(element);
            bookmark && !bookmark->imageFileName().isEmpty())
            names.append(bookmark->imageFileName());
    return names;
}

void keepBookmarks(const BookmarkList &list, RecordingRow &row) {
    QList<Bookmark::Pointer> bookmarks = list.bookmarks();
    row.keptPictures.clear();
    // Thousands of chapters may show one picture.
    QHash<QByteArray, QString> names;
    for (auto &bookmark : bookmarks) {
        QString picture = bookmark->imageFileName();
        if (picture.isEmpty() && bookmark->isImageAvailable()) {
            const QByteArray data = bookmark->imageData();
            // The picture's bytes are the key. The first bookmark that shows it lends its uid to
            // the name, and later ones with equal bytes find that name already there.
            QString &name = names[data];
            if (name.isEmpty())
                name = KeptPictures::nameFor(bookmark->uid(), data);
            picture = name;
            row.keptPictures.insert(picture, data);
        }
        // The row's copy is a new object without image data, so the archive carries just the
        // picture's name while the bytes go into keptPictures. The caller's bookmarks keep theirs.
        bookmark = Bookmark::bookmarkWithTime(bookmark->time(), bookmark->text(), {}, bookmark->uid());
        if (!picture.isEmpty())
            bookmark->setImageFileName(picture);
    }
    // An empty list gives a value that is empty but not null, so it can be told from one that was
    // never set.
    row.keptBookmarks =
        bookmarks.isEmpty() ? QByteArray("") : archiveOf(*BookmarkList::listWithBookmarks(bookmarks));
}

MemoBookmarks::State MemoBookmarks::state() const {
    const std::lock_guard lock(m_mutex);
    return {m_elements, m_areLoaded, m_changes.areThere(), m_changes.current()};
}

// The row

void MemoBookmarks::takeNotes(RecordingRow &row) {
    // Moved out of the row, so that the notes have one owner from here on. A null value means that
    // the row had no unsaved bookmarks; edits may be there all the same.
    const QByteArray unsaved = std::exchange(row.unsavedBookmarks, {}),
                     inFile = std::exchange(row.fileBookmarks, {}),
                     fileState = std::exchange(row.fileState, {});
    const std::lock_guard lock(m_mutex);
    m_edits = std::exchange(row.bookmarkEdits, {});
    m_movedPositions = std::exchange(row.movedBookmarks, {});
    m_hasRowEdits = !m_edits.isEmpty();
    if (unsaved.isNull())
        return;
    // If the archive can't be read, the bookmarks count as not loaded, and load() may still get
    // them from the file.
    if (const auto bookmarks = bookmarksInArchive(unsaved)) {
        m_elements = bookmarks->array();
        m_areLoaded = m_areKeptInRow = true;
        m_changes.mark();
    }
    // The unsaved ones also go into savedPerhaps: should they turn up in the file,
    // takeChangesOfOthers() won't mistake them for additions by others.
    if (const auto bookmarks = bookmarksInArchive(inFile))
        m_inFile = {fileState, bookmarks->array(), m_elements};
}

QString MemoBookmarks::note(RecordingRow &row) const {
    QVariantList elements;
    InFile inFile;
    bool areLoaded = false, areKept = false;
    {
        // Only copies are made under the lock; building the archives may take long and comes after
        // it.
        const std::lock_guard lock(m_mutex);
        row.bookmarkEdits = m_edits;
        row.movedBookmarks = m_movedPositions;
        elements = m_elements;
        inFile = m_inFile;
        areLoaded = m_areLoaded;
        areKept = m_areKeptInRow;
    }
    // The edits and moved positions are in the row by now, which is all that can be noted before
    // loading.
    if (!areLoaded)
        return {};
    const auto bookmarks = bookmarkListOf(elements);
    keepBookmarks(*bookmarks, row);
    if (areKept) {
        row.unsavedBookmarks = archiveOf(*withoutWrittenPictures(*bookmarks));
        // Compared by their places and texts.
        QList<Bookmark::Pointer> known = bookmarkListOf(inFile.elements)->bookmarks();
        for (auto &bookmark : known)
            bookmark = Bookmark::bookmarkWithTime(bookmark->time(), bookmark->text(), {}, bookmark->uid());
        row.fileBookmarks = archiveOf(*BookmarkList::listWithBookmarks(known));
        row.fileState = inFile.state;
    }
    // Appending to an empty literal keeps the result from being null even without any text, since
    // null stands for not known.
    return u""_s.append(bookmarks->joinedText());
}

void MemoBookmarks::wereNoted(const RecordingRow &row) {
    const std::lock_guard lock(m_mutex);
    m_hasRowEdits = !row.bookmarkEdits.isEmpty();
}

bool MemoBookmarks::keepInRow() {
    const std::lock_guard lock(m_mutex);
    if (!m_changes.areThere() || !m_areLoaded)
        return false;
    // An assignment, not a comparison: it sets the flag and answers true.
    return m_areKeptInRow = true;
}

bool MemoBookmarks::isRowBehind() const {
    const std::lock_guard lock(m_mutex);
    return m_changes.areThere() && (m_hasRowEdits || m_areKeptInRow);
}

// The file

bool MemoBookmarks::canLoad() const {
    const std::lock_guard lock(m_mutex);
    return !m_areLoaded && !m_areUnreadHeldBack;
}

bool MemoBookmarks::load(const Stored &stored, const QByteArray &fileState) {
    const std::lock_guard lock(m_mutex);
    // Asked again under the lock, because another thread may have loaded them since canLoad().
    if (m_areLoaded || m_areUnreadHeldBack)
        return false;
    QVariantList elements = stored.elements;
    // Noted before anything is moved, since this is to tell what the file has. Bookmarks from
    // beside the file leave the list empty.
    m_inFile = {fileState, stored.areInFile ? elements : QVariantList()};
    const QList<RecordingEdit> edits = std::exchange(m_edits, {});
    bool areMoved = false;
    for (QVariant &element : elements) {
        const auto bookmark = objectOf<Bookmark>(element);
        if (!bookmark)
            continue;
        // A place that is known holds, also when the file has it already.
        const QVariant known = m_movedPositions.value(bookmark->uid());
        // Edits apply in their order, each to the result of the one before. With 2 inserted at 5
        // and then 3 at 8, a bookmark at 6.5 goes to 8.5 and on to 11.5, while one at exactly 5
        // stays.
        double position = known.isValid() ? known.toDouble() : bookmark->position();
        for (const RecordingEdit &edit : known.isValid() ? QList<RecordingEdit>() : edits)
            position += position > edit.position ? edit.insertedLength : 0;
        if (position == bookmark->position())
            continue;
        element = variantOf(movedTo(*bookmark, position));
        // The edits are used up now. Should the file be read again before it has the new places,
        // this entry puts the bookmark there without them.
        m_movedPositions.insert(bookmark->uid(), position);
        areMoved = true;
    }
    if (m_changes.areThere()) {
        // The user was faster.
        QSet<QString> changed;
        // Whatever has the same uid in m_elements replaces the version that was read.
        for (const QVariant &element : std::as_const(m_elements))
            changed.insert(uidOf(element));
        elements.removeIf([&](const QVariant &element) { return changed.contains(uidOf(element)); });
        elements = bookmarkListOf(elements + m_elements)->array();
    }
    m_elements = elements;
    m_areInFile = stored.areInFile;
    m_areLoaded = m_isShownBehind = true;
    // Edits count even if they moved no bookmark.
    const bool isFileBehind = areMoved || stored.isFileBehind || !edits.isEmpty();
    if (isFileBehind)
        m_changes.mark();
    return isFileBehind;
}

void MemoBookmarks::loadAnew() {
    const std::lock_guard lock(m_mutex);
    // With nothing unsaved, canLoad() allows another reading. The old elements stay in place until
    // load() replaces them.
    m_areLoaded = m_areLoaded && m_changes.areThere();
}

void MemoBookmarks::release() {
    // Declared before the lock, hence destroyed after it is released: the list and its observation
    // mustn't be taken down under the lock.
    Shown former;
    const std::lock_guard lock(m_mutex);
    // A use count above one means that somebody besides m_shown still holds the list.
    if (!m_areLoaded || m_changes.areThere() || m_shown.list.use_count() > 1)
        return;
    std::swap(former, m_shown);
    m_elements.clear();
    m_inFile = {};
    m_areLoaded = m_isShown = false;
}

bool MemoBookmarks::mayFileHaveOthers(const QByteArray &fileState) const {
    const std::lock_guard lock(m_mutex);
    // An empty state means that nobody knows what the file had, so there is nothing to compare
    // with.
    return m_areLoaded && !m_inFile.state.isEmpty() && m_inFile.state != fileState;
}

bool MemoBookmarks::takeChangesOfOthers(const BookmarkList &present, const QByteArray &fileState) {
    const std::lock_guard lock(m_mutex);
    // A merge of three lists: what the file had, what it has now, and the own one. If it had A and
    // B and now has A and C, then B was removed and C added by others. Both differences must be
    // taken before m_inFile is replaced below.
    const auto former = bookmarkListOf(m_inFile.elements)->bookmarks();
    const auto removed = without(former, present.bookmarks());
    QList<Bookmark::Pointer> own = bookmarkListOf(m_elements)->bookmarks();
    const auto unknown = without(present.bookmarks(), former);
    const auto added = without(without(unknown, bookmarkListOf(m_inFile.savedPerhaps)->bookmarks()), own);
    m_inFile = {fileState, present.array()};
    // A bookmark that was changed here, too, stays.
    const qsizetype removedCount =
        own.removeIf([&](const auto &bookmark) { return hasSame(removed, *bookmark, true); });
    if (removedCount == 0 && added.isEmpty())
        return false;
    QSet<QString> uids;
    // If both sides changed the same bookmark, both versions stay. The own one keeps the uid, and
    // the added one gets a new uid so that no two share it.
    for (const auto &bookmark : std::as_const(own))
        uids.insert(bookmark->uid());
    for (const auto &bookmark : added)
        own.append(uids.contains(bookmark->uid()) ? bookmark->bookmarkByChangingUID(Bookmark::generateUID())
                                                  : bookmark);
    change(BookmarkList::listWithBookmarks(own)->array());
    m_isShownBehind = true;
    return true;
}

// Changes

void MemoBookmarks::change(const QVariantList &elements) {
    // The comparison goes by object, so a picture lands here even if a replaced bookmark passed it
    // on to its successor. wereSaved() takes out those still in use.
    const QVariantList before = std::exchange(m_elements, elements);
    m_unusedPictures += picturesOf(difference(before, elements));
    m_changes.mark();
}

void MemoBookmarks::set(const BookmarkList &bookmarks) {
    const std::lock_guard lock(m_mutex);
    // An equal list keeps the present objects, so that show() needn't refill the screens. It is
    // marked unsaved nevertheless.
    const bool isOther = !bookmarkListOf(m_elements)->isEqual(bookmarks);
    m_isShownBehind |= isOther;
    m_areLoaded = true;
    change(isOther ? bookmarks.array() : m_elements);
}

void MemoBookmarks::replace(
    const QHash<const Object *, Bookmark::Pointer> &changed, const QVariantList &added) {
    const std::lock_guard lock(m_mutex);
    QVariantList elements = m_elements;
    // The keys are objects that the caller got earlier. Elements without an entry stay, and
    // entries whose object has left the list meanwhile have no effect.
    for (QVariant &element : elements)
        if (const auto bookmark = changed.value(objectOf(element).get()))
            element = variantOf(bookmark);
    change(bookmarkListOf(elements + added)->array());
    m_isShownBehind = true;
}

void MemoBookmarks::markUnsaved() {
    const std::lock_guard lock(m_mutex);
    m_changes.mark();
}

bool MemoBookmarks::holdBackUnread() {
    const std::lock_guard lock(m_mutex);
    return m_areUnreadHeldBack = !m_areLoaded;
}

bool MemoBookmarks::move(const QStringList &uids, const RecordingEdit &insertion) {
    const std::lock_guard lock(m_mutex);
    // Lifted even if nothing was inserted, or else load() would refuse for good.
    m_areUnreadHeldBack = false;
    if (insertion.insertedLength == 0)
        return false;
    // load() will apply the edit to the bookmarks it reads, but not to those with a known
    // position, so these are shifted here.
    if (!m_areLoaded) {
        m_edits.append(insertion);
        for (QVariant &position : m_movedPositions)
            if (position.toDouble() > insertion.position)
                position = position.toDouble() + insertion.insertedLength;
    }
    for (QVariant &element : m_elements) {
        const auto bookmark = objectOf<Bookmark>(element);
        const bool isMoved = uids.contains(bookmark->uid());
        const double position = bookmark->position() + (isMoved ? insertion.insertedLength : 0);
        if (isMoved)
            element = variantOf(movedTo(*bookmark, position));
        // Unmoved ones are noted too while the file isn't loaded, or load() would shift them by
        // the edit. The entry overwrites what the loop above made of it, so the length isn't added
        // twice.
        if (isMoved || !m_areLoaded)
            m_movedPositions.insert(bookmark->uid(), position);
    }
    // A moved bookmark may have passed others, so the list is put in order again.
    m_elements = bookmarkListOf(m_elements)->array();
    m_isShownBehind = true;
    if (!uids.isEmpty())
        m_changes.mark();
    return !m_areLoaded;
}

// Saving

MemoBookmarks::Leftovers MemoBookmarks::wereSaved(const Saved &saved) {
    const std::lock_guard lock(m_mutex);
    // Changes made since that number was handed out remain unsaved, and the steps below depend on
    // this answer.
    m_changes.wereSaved(saved.changes);
    m_areKeptInRow = m_areKeptInRow && m_changes.areThere();
    // The file that the memo has now still needs them.
    if (saved.isOwnFile && !m_changes.areThere())
        m_movedPositions.clear();
    if (saved.isOwnFile && saved.areInFile)
        m_inFile = {saved.fileState, saved.elements};
    // Bookmarks beside the file are left over just when they went into it this time, so this must
    // be read before m_areInFile is overwritten.
    Leftovers leftovers{std::exchange(m_unusedPictures, {}), saved.areInFile && !m_areInFile};
    m_areInFile = saved.areInFile;
    for (const QString &picture : picturesOf(m_elements))
        leftovers.pictures.removeAll(picture);
    return leftovers;
}

void MemoBookmarks::fileWasWritten(const QByteArray &stateBefore, const QByteArray &stateAfter) {
    const std::lock_guard lock(m_mutex);
    // If the states differ, others wrote in between. The old state then stays, so that
    // mayFileHaveOthers() still notices.
    if (m_inFile.state == stateBefore)
        m_inFile.state = stateAfter;
}

void MemoBookmarks::tookFile(const QVariantList &inFile, const QByteArray &fileState) {
    const std::lock_guard lock(m_mutex);
    m_inFile = {fileState, inFile};
    // Edits and positions refer to the former file and would shift the new one's bookmarks
    // wrongly.
    m_edits.clear();
    m_movedPositions.clear();
}

bool MemoBookmarks::moveToFile(const QVariantList &moved, quint64 changes) {
    const std::lock_guard lock(m_mutex);
    // A change since the caller took its copy would be lost by the assignment.
    if (changes != m_changes.current())
        return false;
    m_elements = moved;
    m_isShownBehind = true;
    return true;
}

// The list for screens

const BookmarkList::Pointer &MemoBookmarks::beginShowing(const std::function<void()> &didChange) {
    m_shown.list = make<BookmarkList>();
    m_shown.observation =
        m_shown.list->observe(KTNSSortedArrayArrayKey, [didChange](const Change &) { didChange(); });
    const std::lock_guard lock(m_mutex);
    // The new list is empty, so it counts as behind until show() fills it.
    m_isShown = m_isShownBehind = true;
    return m_shown.list;
}

bool MemoBookmarks::isShownBehind() const {
    const std::lock_guard lock(m_mutex);
    return m_isShown && m_isShownBehind;
}

void MemoBookmarks::show() {
    expectMainThread();
    {
        const std::lock_guard lock(m_mutex);
        // The flag is cleared in the same locked step that copies the elements, so a change that
        // comes later sets it again and isn't missed.
        if (!m_isShown || !std::exchange(m_isShownBehind, false))
            return;
        m_shown.elements = m_elements;
    }
    if (objectsIn(m_shown.list->array()) == objectsIn(m_shown.elements))
        return;
    // Filling the list may call the observer. The flag makes takeShown() return at once, so that
    // the memo's own elements don't come back as a user's change.
    m_shown.isBeingFilled = true;
    m_shown.list->setPreSortedArray(m_shown.elements);
    m_shown.isBeingFilled = false;
}

bool MemoBookmarks::takeShown() {
    expectMainThread();
    if (!m_shown.list || m_shown.isBeingFilled)
        return false;
    const QVariantList now = m_shown.list->array();
    const QVariantList before = std::exchange(m_shown.elements, now);
    const QVariantList removed = difference(before, now), added = difference(now, before);
    if (removed.isEmpty() && added.isEmpty())
        return false;
    const std::lock_guard lock(m_mutex);
    // If nothing else has changed, the list as shown is the whole truth. Otherwise just the user's
    // additions and removals are laid over m_elements.
    if (!m_isShownBehind) {
        change(now);
        return true;
    }
    // Other threads have loaded or set bookmarks that aren't shown yet, the same ones among them.
    QSet<QString> uids;
    // load() may have made a new object for a bookmark that was removed on screen, so the uid has
    // to find it where the address can't.
    for (const QVariant &element : removed)
        uids.insert(uidOf(element));
    // Without this, removing one element that has no uid would remove all such elements.
    uids.remove(QString());
    QVariantList rest = difference(m_elements, removed);
    rest.removeIf([&](const QVariant &element) { return uids.contains(uidOf(element)); });
    change(bookmarkListOf(rest + added)->array());
    return true;
}
