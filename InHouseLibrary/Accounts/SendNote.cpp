/*
 * Finds the place in a store of notes where sent files go, and makes a note for them if the
 * account's path doesn't lead to one. folderOfNote() settles the account's folder first. A path
 * that leads deeper than a notebook is turned into identifiers step by step; otherwise a note is
 * written whose text refers to the files by their hashes. The outcome also ends the progress of
 * the note.
 */
#include "InHouseLibrary/Accounts/SendNote.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Storage/NoteStore.h"
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Identity.h"

#include <QCryptographicHash>
#include <QFile>

namespace {
/// What notes know a file by; null when it can't be read.
QByteArray hashOf(const Url &file) {
    QFile contents(file.path());
    QCryptographicHash hash(QCryptographicHash::Md5);
    // An empty file has a hash, too, so null means just that reading has failed.
    return contents.open(QFile::ReadOnly) && hash.addData(&contents) ? hash.result() : QByteArray();
}

/// Where the note shows the file; null when it can't be read.
QString tagFor(const Url &file, Error *error) {
    const QByteArray hash = hashOf(file);
    if (hash.isNull()) {
        fail(error, Error::cocoa(CocoaError::FileReadUnknown, file.path()));
        return {};
    }
    // The hash ties the tag to the bytes as they are now: a file that changes before it is sent
    // would no longer belong to it.
    return format("<en-media hash=\"%@\" type=\"%@\"/><br/>", QString::fromLatin1(hash.toHex()),
        mimeTypeOfResource(file.lastPathComponent()));
}

/// With identifiers in the place of names. What they name is made where it is missing.
Url withIdentifiers(KTNSFileManager &store, NoteStore &notes, const Url &folder, Error *error) {
    // Starts at the account's root and grows by one identifier at a time, so each name is looked
    // up within a parent that is known already.
    Url url = KT_URLReplacingPath(folder, {});
    for (const QString &name : folder.pathComponents().mid(1)) {
        const Url place = KT_URLByAppendingName(url, name, true);
        const Url found = notes.URLFindingGuidsInURL(place, error);
        Error reason;
        // Another URL than the one asked for means that the name was found. The same one proves
        // nothing, as the name may be an identifier already, so the store is asked.
        const bool isThere = found && (found != place || store.fileExistsAtURL(found, &reason));
        // What can't be looked up may be there.
        if (!found || reason) {
            if (reason)
                fail(error, reason);
            return {};
        }
        const QString identifier =
            isThere ? found.lastPathComponent() : notes.guidForCreatingDirectoryAtURL(place, error);
        if (identifier.isEmpty())
            return {};
        url = url.appendingPathComponent(identifier, true);
    }
    return url;
}

Url makeNote(NoteStore &notes, const Url &folder, const SentNote &note, const KTNSProgress::Pointer &progress,
    Error *error) {
    QString html = note.text;
    for (const SendItem::Contents &one : note.contents)
        for (const SendItem::File &file : one.files) {
            const QString tag = tagFor(file.url, error);
            // Nothing has been written to the store yet, so an unreadable file leaves no half-made
            // note behind.
            if (tag.isNull())
                return {};
            html.prepend(tag);
        }
    // There has to be at least one item; findOrMakeNote() sees to that.
    const QString title = note.contents.first().name;
    // Blanks alone are none.
    const Url place =
        KT_URLByAppendingName(folder, fittedNoteTitle(title).isEmpty() ? Identity::name : title);
    const QString made = notes.guidForCreatingFileAtURL(place, MappedFile(html.toUtf8()), error, progress);
    return made.isEmpty() ? Url() : folder.appendingPathComponent(made, true);
}

bool hasNames(const KTACAccount &account) {
    // The path is made of names already, so there is no other one to fall back on.
    return account.realPath().isEmpty() || account.realPath() == account.displayedPath();
}

/// Where what the user has once chosen is gone, its name counts.
Url folderOfAccount(KTNSFileManager &store, const KTACAccount::Pointer &account, Error *error) {
    const Url folder = account->serviceURL();
    // A store that couldn't answer isn't taken for a missing folder: the caller sees the error and
    // stops.
    if (hasNames(*account) || store.fileExistsAtURL(folder, error) || *error)
        return folder;
    // A copy, so that the path in the user's account stays as it was chosen.
    const auto named = account->copy();
    named->setRealPath(account->displayedPath());
    return named->serviceURL();
}

Url findOrMakeNote(KTNSFileManager &store, const KTACAccount::Pointer &account, const SentNote &note,
    const KTNSProgress::Pointer &progress, Error *error) {
    auto *notes = dynamic_cast<NoteStore *>(&store);
    if (!notes) {
        fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
        return {};
    }
    const Url folder = folderOfAccount(store, account, error);
    if (*error)
        return {};
    // The path leads into a note, and the files go there. No new one is made.
    if (!hasNotesOfItsOwn(account))
        return withIdentifiers(store, *notes, folder, error);
    const bool hasNotebook = folder.pathComponents().size() > 1;
    const Url notebook =
        hasNotebook ? folder
                    : folder.appendingPathComponent(KTNSFileManagerEvernoteDefaultNotebookGUID, true);
    // Without items there is nothing to write a note about, and the notebook itself is the answer.
    return note.contents.isEmpty() ? notebook : makeNote(*notes, notebook, note, progress, error);
}
} // namespace

Url folderOfNote(KTNSFileManager &store, const KTACAccount::Pointer &account, const SentNote &note,
    const KTNSProgress::Pointer &progress, Error *error) {
    // The steps below read the error they are given, so it has to exist even if the caller passes
    // none.
    Error reason;
    const Url folder = findOrMakeNote(store, account, note, progress, &reason);
    // Without a reason, the progress below would end as if all had gone well.
    if (!folder && !reason)
        reason = Error::cocoa(CocoaError::FileWriteUnknown);
    // A progress that was stopped meanwhile, as by a cancel, keeps the end it has.
    if (!progress->isStopped())
        progress->setProgressFinishedWithError(folder ? Error() : reason);
    // fail() is reached just where there is no folder, and the answer is an empty URL then.
    return folder || fail(error, reason) ? folder : Url();
}

bool hasNotesOfItsOwn(const KTACAccount::Pointer &account) {
    // The root counts as one: "/" has 1 component and "/Work" has 2, so both need a new note,
    // while "/Work/Trip" has 3 and names its place.
    return account->serviceURL().pathComponents().size() <= 2;
}
