#pragma once

#include "Platform/Kernel/Date.h"
#include "SonveraShared/Model/Editing/EditList.h"
#include "SonveraShared/Transcription/RecordingEdit.h"

#include <QHash>

#include <optional>

/// What the database keeps of a memo, and the memo in memory. Null texts and dates are absent.
struct RecordingRow {
    /// 0 for a memo without a row. A new one gets it when it's saved first.
    qint64 primaryKey = 0;
    QString uid;
    QString title;
    /// Inside the recordings folder; empty while there is no file.
    QString fileName;
    std::optional<Date> date;
    /// Seconds.
    double duration = 0;
    quint32 numberOfChannels = 0;
    double sampleRate = 0;
    quint64 fileSize = 0;
    /// Whether it was sent.
    bool downloaded = false;
    qint32 star = 0;
    /// As TagList writes them.
    QString tags;
    /// Where the file is: 1 in the cloud folder, -1 in the local one, 0 not known yet.
    qint64 ubiquitous = -1;
    /// 0 for no boost, else the smaller the louder.
    double volume = 0;
    /// In frames.
    quint64 volumeBoostPosition = 0;
    /// Empty for a memo of one whole file. In the database, parts of the memo's own file name it, too.
    EditList editList;
    /// How many seconds the memo's own file had when the list was made, or last read. What it has beyond
    /// them, others have added. 0 when it isn't known.
    double ownFileDuration = 0;
    /// The file's date when it was last read or written.
    std::optional<Date> fileModified;
    /// The file system's number of it at that time; 0 when it isn't known.
    quint64 fileNumber = 0;
    /// Of a file that doesn't name its memo, so that it's known again under another name; else 0.
    quint64 fingerprint = 0;
    /// 0 none, 1 automatic, 2 edited, 3 automatic and then edited.
    qint64 transcriptionType = 0;
    /// In whole seconds.
    std::optional<Date> reminderDate;
    bool reminderActive = false;
    /// Where playing stopped, in seconds.
    double lastPosition = 0;
    /// Which values the file's metadata don't have yet: 1 for all, else a bit for each. After a crash, these
    /// win over the file's.
    quint32 valuesBehind = 0;
    /// The file is still to be renamed after the title.
    bool isNameBehind = false;
    /// The transcript that the file doesn't have yet, as WebVTT; null when the file has the latest one, empty
    /// when it was taken away.
    QString unsavedTranscription;
    /// What the sound went through since the file got its transcript, which couldn't be read then. Its words
    /// still have to follow, in this order.
    QList<RecordingEdit> transcriptionEdits;
    /// The same for its bookmarks.
    QList<RecordingEdit> bookmarkEdits;
    /// All bookmarks, as an archive, while the file can't get them; null when it has them.
    QByteArray unsavedBookmarks;
    /// With them, those that the file had, and its state then, so that what others make of it can be told.
    QByteArray fileBookmarks, fileState;
    /// What the memo had when it was sent, as Recording::setSent() has got it. Null when
    /// this program hasn't sent it.
    QByteArray sentState;
    /// Where bookmarks are that have moved since the file got them, by their uids.
    QVariantMap movedBookmarks;
    /// The latest bookmarks, as an archive, and words, packed, whether or not the file has them: other
    /// programs write it without. Null where the database is to keep those that it has; read on demand alone.
    QByteArray keptBookmarks, keptWords;
    /// With the bookmarks, the pictures that only the file has. Not in the database: KeptPictures has them.
    QHash<QString, QByteArray> keptPictures;
};
