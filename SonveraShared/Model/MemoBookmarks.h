#pragma once

#include "SonveraShared/Bookmarks/BookmarkList.h"
#include "SonveraShared/Model/MemoMutex.h"
#include "SonveraShared/Model/RecordingRow.h"
#include "SonveraShared/Model/UnsavedChanges.h"

/// The files that their pictures have.
QStringList picturesOf(const QVariantList &bookmarks);
/// Writes them, with their pictures, into a row that is to keep them whether or not the file has them.
void keepBookmarks(const BookmarkList &list, RecordingRow &row);

/// A memo's bookmarks: those that its file has, what has changed since, and the list that screens show.
///
/// For any thread. Its lock is its own, and nothing is called under it. It reads and writes no file: the memo
/// does, and saves its row after each call that changes something.
class MemoBookmarks {
public:
    /// What is known at one moment.
    struct State {
        /// In order.
        QVariantList elements;
        /// Whether those of the file are among them.
        bool areLoaded = false;
        bool areUnsaved = false;
        /// To be given to wereSaved().
        quint64 changes = 0;
    };
    State state() const;

    // The row keeps what a crash must not cost.

    /// Takes it over, so that it's noted here alone.
    void takeNotes(RecordingRow &row);
    /// Writes it into the row that is saved next. Answers the text to be searched; null while it isn't known.
    QString note(RecordingRow &row) const;
    void wereNoted(const RecordingRow &row);
    /// Has the row keep all of them until the file has them. False when that isn't needed, or not possible
    /// yet.
    bool keepInRow();
    /// Whether the row, as it is, must not outlast a save into the file: after a crash it would be taken for
    /// newer.
    bool isRowBehind() const;

    // What the memo's file has

    /// As they were read from the file or from beside it.
    struct Stored {
        QVariantList elements;
        bool areInFile = true;
        /// The bookmarks lie beside a file that has room for them: it couldn't get them when it was recorded.
        bool isFileBehind = false;
    };
    /// Whether the file's are wanted now.
    bool canLoad() const;
    /// Lays over them what has changed meanwhile. `fileState` is what stateOfFile() told before they were
    /// read. Answers whether the file now lacks something.
    bool load(const Stored &stored, const QByteArray &fileState);
    /// The file has others now. Unsaved ones stay.
    void loadAnew();
    /// Lets go of what the file has, unless somebody needs it. Main thread.
    void release();
    /// Whether others have written the file since it was read.
    bool mayFileHaveOthers(const QByteArray &fileState) const;
    /// Lays unsaved changes over what others have made of those in the file. Answers whether there was any.
    bool takeChangesOfOthers(const BookmarkList &present, const QByteArray &fileState);

    // Changes

    void set(const BookmarkList &bookmarks);
    /// By their identity.
    void replace(const QHash<const Object *, Bookmark::Pointer> &changed, const QVariantList &added);
    void markUnsaved();
    /// For sound that is about to be put in: those that aren't loaded won't be until move() is called.
    /// Answers whether there may be any.
    bool holdBackUnread();
    /// Sound was put in. Answers whether some are still to follow, since they aren't loaded.
    bool move(const QStringList &uids, const RecordingEdit &insertion);

    // Saving

    struct Saved {
        QVariantList elements;
        quint64 changes = 0;
        /// Else beside it.
        bool areInFile = true;
        /// Else one that the memo is still to get.
        bool isOwnFile = true;
        QByteArray fileState;
    };
    /// What nobody uses any more.
    struct Leftovers {
        QStringList pictures;
        /// The bookmarks beside the file, which has them now.
        bool areBesideFile = false;
    };
    Leftovers wereSaved(const Saved &saved);
    /// The file was written without them.
    void fileWasWritten(const QByteArray &stateBefore, const QByteArray &stateAfter);
    /// The memo has another file, which has these.
    void tookFile(const QVariantList &inFile, const QByteArray &fileState);
    /// As they belong to a new file. False when they aren't those of that time any more.
    bool moveToFile(const QVariantList &moved, quint64 changes);

    // The list for screens. Main thread.

    /// Null before beginShowing().
    const BookmarkList::Pointer &shown() const { return m_shown.list; }
    /// The call comes when somebody changes the list.
    const BookmarkList::Pointer &beginShowing(const std::function<void()> &didChange);
    /// Whether others have changed what a list shows. Any thread.
    bool isShownBehind() const;
    /// Brings the list in line.
    void show();
    /// Takes what was changed in the list. Answers whether there was anything.
    bool takeShown();

private:
    /// With the lock held. Notes what is to be saved, and the pictures that nobody uses then.
    void change(const QVariantList &elements);

    mutable MemoMutex<MemoLock::Notes> m_mutex;
    QVariantList m_elements;
    UnsavedChanges m_changes;
    bool m_areLoaded = false, m_areUnreadHeldBack = false;
    /// As the file had them when its state was this one. No state: nobody knows.
    struct InFile {
        QByteArray state;
        QVariantList elements;
        /// A former run was about to save these, and may have done so.
        QVariantList savedPerhaps = {};
    } m_inFile;
    bool m_areInFile = true;
    /// The file couldn't get the latest ones when it should, so the row keeps them, too.
    bool m_areKeptInRow = false;
    // As RecordingRow has them.
    QList<RecordingEdit> m_edits;
    QVariantMap m_movedPositions;
    /// Whether the row has edits of what is in the file.
    bool m_hasRowEdits = false;
    /// Pictures that no bookmark uses once the list is saved.
    QStringList m_unusedPictures;
    bool m_isShown = false, m_isShownBehind = false;

    // The main thread's.
    struct Shown {
        BookmarkList::Pointer list;
        /// What it held at the last look.
        QVariantList elements;
        bool isBeingFilled = false;
        Observation observation;
    } m_shown;
};
