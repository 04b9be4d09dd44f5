#pragma once

#include "Platform/Kernel/Url.h"

#include <functional>

// What tells a memo's file. One that isn't there differs from one that can't be reached: a memo must not go
// with a volume that isn't mounted.

/// The file system's number of it, which a file keeps under another name; 0 when there is none.
quint64 numberOfFile(const Url &url);
/// Another one after each change of the file, or when another file has taken its place. Empty when there is
/// none.
QByteArray stateOfFile(const Url &url);
/// The same for files of the same content, of which only parts are read. 0 when it can't be read.
quint64 fingerprintOfFile(const Url &url);
/// To the last byte. False when one can't be read, or `goesOn` says so.
bool haveSameContent(const Url &one, const Url &other, const std::function<bool()> &goesOn = {});
/// By what a file is known that has another name now.
struct MemoFile {
    /// Reads it.
    explicit MemoFile(const Url &url);
    /// Whether it's the file of the memo with this uid, or, where it names none, the one of this fingerprint.
    bool isOf(const QString &memoUid, quint64 knownFingerprint) const {
        return uid.isEmpty() ? fingerprint != 0 && fingerprint == knownFingerprint : uid == memoUid;
    }
    Url url;
    /// The memo's, where the file names it; else empty, and there is a fingerprint.
    QString uid;
    quint64 number = 0, fingerprint = 0;
};
/// In either Unicode form: programs and file systems change one into the other.
bool isSameFileName(const QString &one, const QString &other);
/// Whether both places are one: files that other programs have made may have both forms of a name, and some
/// disks, such as exFAT's, don't tell cases apart.
bool isSameFile(const Url &one, const Url &other);
/// Whether the file's name has other cases now, on such a disk. It's found by the former one all the same.
bool wasRespelled(const Url &former, const Url &present);
/// What a memo is called whose file says nothing.
QString titleForFileName(const QString &name);
/// Programs that keep folders in sync call what two devices have changed "Memo (conflicted copy 2026-01-05)"
/// or alike. Such a memo is called so, too: by the title in both files, nobody could tell them apart.
QString distinctTitle(const QString &title, const QString &fileName);

/// False when the file can't be looked for.
bool hasMemoFileGone(const Url &url);
/// Sound of a kind that memos can be. Hidden files are other files' unfinished forms.
bool isMemoFileName(const QString &name);
/// Whether somebody has thrown it away.
bool isInTrash(const Url &url);
