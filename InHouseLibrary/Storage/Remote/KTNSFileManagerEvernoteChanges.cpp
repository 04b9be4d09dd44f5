/*
 * Makes the changes to an Evernote account: creating, replacing, copying, moving and renaming. The
 * number of path components decides what an address means: one is a notebook, two a note, three a
 * resource within a note. After checking that depth, methods hand a lambda to run, which supplies
 * an EvernoteNotes and an Error; setting that Error is how the lambda reports failure. Names in
 * the requested path are replaced with GUIDs on the way, so a returned address may differ from the
 * one asked for.
 */
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/Remote/EvernoteContent.h"
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerEvernote.h"
#include "Platform/Kernel/Identity.h"

namespace {
using Record = EvernoteNotes::Record;

/// In the place of the address's path.
Url urlOf(const Url &url, const QStringList &components, bool isFolder) {
    // Emptying the path first keeps the rest of the address. Every component but the last is
    // appended as a folder, and isFolder decides on the last alone: {"a", "b"} with false gives a
    // folder "a" holding a file "b".
    Url result = KT_URLReplacingPath(url, {});
    for (qsizetype index = 0; index < components.size(); ++index)
        result =
            KT_URLByAppendingName(result, components.at(index), isFolder || index + 1 < components.size());
    return result;
}

// The map is taken by value, so the caller's attributes stay as they were. A display name already
// among them is overwritten.
QVariantMap named(QVariantMap attributes, const QString &name) {
    attributes[KTNSFileDisplayName] = name;
    return attributes;
}

bool isDefaultNotebook(const QString &component) {
    return component.isEmpty() || component == KTNSFileManagerEvernoteDefaultNotebookGUID;
}

Error alreadyExists(const Url &url) {
    return Error::cocoa(CocoaError::FileWriteFileExists, url.path());
}

/// Sends a note's changes, which must have its title.
void updateNote(EvernoteNotes &notes, Record changes, Error *error) {
    // The additional request is made only when the title is missing. If the note can't be fetched,
    // nothing is sent.
    if (!changes.contains("title")) {
        const auto note = notes.noteWithGuid(guidOf(changes), error);
        if (!note)
            return;
        changes["title"] = (*note)["title"];
    }
    notes.service.updateNote(changes, error, notes.progress);
}

// Goes through updateNote because a change of text alone may come without a title. When no record
// can be made of the contents, nothing is sent.
void replaceText(EvernoteNotes &notes, const QString &guid, const MappedFile &contents,
    const QVariantMap &attributes, Error *error) {
    if (const auto note = noteWithGuid(guid, contentsWithoutHTMLFrame(contents), attributes, error))
        updateNote(notes, *note, error);
}

void updateResource(EvernoteNotes &notes, const QString &guid, const QVariantMap &attributes, Error *error) {
    const auto resource = notes.resourceWithGuid(guid, error);
    if (!resource)
        return;
    Record changes = resourceWithGuid(guid, {}, {}, attributes);
    // The attributes sent replace all that the resource has.
    Record ofResource = attributesOf(*resource);
    // The new attributes are laid over the current ones, so they win where both have a key: {a: 1,
    // b: 2} changed by {b: 3} is sent as {a: 1, b: 3}. The other way round, the change would be
    // lost.
    ofResource.insert(attributesOf(changes));
    changes["attributes"] = ofResource;
    notes.service.updateResource(changes, error, notes.progress);
}
} // namespace

// The GUID alone forms the claimed path, without the notebook, so a note gets the same claim
// whichever notebook component the address was written with.
RemoteStore::Claim KTNSFileManagerEvernote::claimOfNote(
    const Url &url, const QString &noteGuid, const Progress &progress) {
    return Claim(urlOf(url, {noteGuid}, false), progress);
}

// Dropping the first path component leaves just notebook, note and resource. findGuids then
// replaces names with GUIDs in that list, and the address is rebuilt from it; a failed run gives
// an empty address.
Url KTNSFileManagerEvernote::URLFindingGuidsInURL(const Url &url, Error *error) {
    QStringList components = url.pathComponents().mid(1);
    const auto progress = newProgress(Transfer::None, url);
    const bool isAnswered = run(url, error, progress,
        [&](EvernoteNotes &notes, Error *reason) { notes.findGuids(&components, reason); });
    progress->setProgressFinishedWithError();
    return isAnswered ? urlOf(url, components, url.hasFolderPath()) : Url();
}

QString KTNSFileManagerEvernote::guidForCreatingDirectoryAtURL(const Url &url, Error *error) {
    // The created address consists of GUIDs, so its last component is the GUID of the new item.
    const Url created = urlForCreatingDirectoryAtURL(url, false, {}, error);
    return created ? created.lastPathComponent() : QString();
}

QString KTNSFileManagerEvernote::guidForCreatingFileAtURL(
    const Url &url, const MappedFile &contents, Error *error, const Progress &progress) {
    // The reason is gathered locally because the progress needs it as well as the caller. Below,
    // fail runs only when nothing was created; it stores the reason and yields false, which
    // selects the empty string.
    Error reason;
    const Url created = createNote(url, contents, {}, Title::MayBeTaken, &reason, progress);
    progress->setProgressFinishedWithError(reason);
    return created || fail(error, reason) ? created.lastPathComponent() : QString();
}

Url KTNSFileManagerEvernote::doCreateDirectory(
    const Url &url, bool, const QVariantMap &attributes, Error *error, const Progress &progress) {
    const QStringList components = url.pathComponents().mid(1);
    // A note acts as the folder of its resources. The null contents tell createNote to make an
    // empty note and to address it as a folder.
    if (components.size() == 2)
        return createNote(url, {}, attributes, Title::MayBeTaken, error, progress);
    if (components.size() != 1) {
        failForLevel("Can only create notebooks or notes (1 or 2 path components)", error);
        return {};
    }
    QString guid;
    const bool isMade = run(url, error, progress, [&](EvernoteNotes &notes, Error *reason) {
        const auto notebook =
            notes.createNotebook(notebookWithGuid({}, named(attributes, components.first())), reason);
        // A conflict reported by the service becomes the usual error for an existing file, with
        // the service's own kept beneath it. Other errors pass through unchanged.
        if (notebook)
            guid = guidOf(*notebook);
        else if (reason->is(EDAMErrorDomain, EDAMError::DataConflict))
            *reason = alreadyExists(url).withUnderlying(*reason);
    });
    return isMade ? made(url, {guid}, true, progress) : Url();
}

Url KTNSFileManagerEvernote::doCreateFileFromURL(const Url &url, const Url &contentsFromURL,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    return KTNSFileManager::doCreateFileFromURL(url, contentsFromURL, attributes, error, progress);
}

Url KTNSFileManagerEvernote::doCreateFileWithContents(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    const QStringList components = url.pathComponents().mid(1);
    // Such an entry stands for the text of the note in the second component, and counts as
    // existing. Writing to it is therefore refused unless the attributes contain KTNSFileVersion,
    // and its address doesn't change by being written.
    if (isContentEntry(url)) {
        const bool isReplaced = run(url, error, progress, [&](EvernoteNotes &notes, Error *reason) {
            if (attributes.contains(KTNSFileVersion))
                replaceText(notes, components.at(1), contents, {}, reason);
            else
                *reason = alreadyExists(url);
        });
        return isReplaced ? url : Url();
    }
    // Without contents, there would be a folder.
    const MappedFile given = contents.isNull() ? MappedFile(QByteArray("")) : contents;
    // Unlike a note made as a folder, one written as a file must not get a second note of the same
    // title beside it, hence the search that Title::IsItsOwn brings about.
    if (components.size() == 2)
        return createNote(url, given, attributes, Title::IsItsOwn, error, progress);
    if (components.size() == 3)
        return createResource(url, given, attributes, error, progress);
    failForLevel("Can only create notes or resources (min 2 and max 3 path components)", error);
    return {};
}

// Also leaves the new item's GUID in the progress for whoever watches it. The components must not
// be empty, as the last one is read.
Url KTNSFileManagerEvernote::made(
    const Url &url, const QStringList &components, bool isFolder, const Progress &progress) {
    progress->appendUserInfo({{u"GUID"_s, components.last()}});
    return urlOf(url, components, isFolder);
}

// Ends in one of three ways: an existing note of that title gets new text, it is reported as
// existing, or a new note is created. The lambda rewrites components as it learns the GUIDs, and
// the returned address is built from them after run.
Url KTNSFileManagerEvernote::createNote(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Title use, Error *error, const Progress &progress) {
    QStringList components = url.pathComponents().mid(1);
    const QString title = components.last();
    const bool replaces = attributes.contains(KTNSFileVersion);
    const auto make = [&](EvernoteNotes &notes, Error *reason) {
        QString notebook, existing;
        // With Title::MayBeTaken both strings stay empty, so no search takes place and a new note
        // is created even where the title is in use.
        if (use == Title::IsItsOwn)
            notebook = notes.findNotebook(components.first(), reason);
        if (!notebook.isEmpty())
            existing = notes.findNote(notebook, title, reason);
        // An empty string can mean "not found" as well as "failed", so the error has to be checked
        // before an empty one is read as leave to create.
        if (*reason)
            return;
        if (!existing.isEmpty()) {
            components = {notebook, existing};
            if (replaces)
                replaceText(notes, existing, contents, attributes, reason);
            else
                *reason = alreadyExists(url);
            return;
        }
        auto note = noteWithGuid({}, contents, named(attributes, title), reason);
        // Reached without a notebook when none was searched for or found. For the default notebook
        // none is asked for, and the new note is then sent without a notebookGuid.
        if (note && notebook.isEmpty() && !isDefaultNotebook(components.first()))
            notebook = notes.notebookForNewNote(components.first(), reason);
        if (*reason)
            return;
        // The one assignment serves both the request and the address returned later.
        if (!notebook.isEmpty())
            (*note)["notebookGuid"] = components.first() = notebook;
        // Null contents, not merely empty ones, mark a note made as a folder; it still gets a
        // document as its content.
        if (contents.isNull())
            (*note)["content"] = noteDocument({});
        // Times that came with the attributes are kept, and only missing ones become the present.
        for (const char *time : {"created", "updated"})
            if (!note->contains(time))
                (*note)[time] = serviceTimeFromDate(Date::now());
        (*note)["attributes"] = Record{{"sourceApplication", Identity::name}};
        if (const auto created = notes.createNote(*note, reason))
            components.last() = guidOf(*created);
    };
    return run(url, error, progress, make)
               ? made(url, components, contents.isNull() || url.hasFolderPath(), progress)
               : Url();
}

Url KTNSFileManagerEvernote::createResource(const Url &url, const MappedFile &contents,
    const QVariantMap &attributes, Error *error, const Progress &progress) {
    QStringList components = url.pathComponents().mid(1);
    const QString name = components.takeLast();
    // The note's component is first tried as a GUID, which spares a lookup when it is one. Only a
    // missing note whose component doesn't look like a GUID leads to the search by name. The error
    // is read here, so it must not be null.
    QString guid = addResource(url, components.last(), name, contents, attributes, error, progress);
    if (guid.isEmpty() && error->isNoSuchFile() && !isEvernoteGuid(components.last())) {
        // The note has been named.
        *error = {};
        qsizetype count = 0;
        if (!run(url, error, progress,
                [&](EvernoteNotes &notes, Error *reason) { count = notes.findGuids(&components, reason); }))
            return {};
        // A count below the number of components means that part of the path wasn't found: with
        // {notebook, note} and a count of 1, the note is missing. It is created as a folder, and
        // its address supplies the GUIDs for the second try.
        if (count < components.size()) {
            const Url note =
                createNote(urlOf(url, components, true), {}, attributes, Title::MayBeTaken, error, progress);
            if (!note)
                return {};
            components = note.pathComponents().mid(1);
        }
        guid = addResource(url, components.last(), name, contents, attributes, error, progress);
    }
    return guid.isEmpty() ? Url() : made(url, components + QStringList{guid}, false, progress);
}

QString KTNSFileManagerEvernote::addResource(const Url &url, const QString &noteGuid, const QString &name,
    const MappedFile &contents, const QVariantMap &attributes, Error *error, const Progress &progress) {
    // The claim lives until the method returns, and so spans both reading the note's resources and
    // sending the changed ones.
    const Claim claim = claimOfNote(url, noteGuid, progress);
    QString guid;
    run(url, error, progress, [&](EvernoteNotes &notes, Error *reason) {
        const bool replaces = attributes.contains(KTNSFileVersion);
        // The note's content is requested only for a replacement. An empty existing tells
        // changeResources that there is nothing to replace.
        const auto note = notes.noteWithGuid(noteGuid, reason, {.content = replaces});
        const QString existing = note ? EvernoteNotes::findResource(*note, name) : QString();
        if (!existing.isEmpty() && !replaces)
            *reason = alreadyExists(url);
        else if (note)
            guid = notes.changeResources(
                *note, resourceWithGuid({}, contents, name, attributes), existing, reason);
    });
    return guid;
}

Url KTNSFileManagerEvernote::doCopyItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QStringList source = url.pathComponents().mid(1);
    QStringList target = toURL.pathComponents().mid(1);
    // Resources are copied by the general method, notes by the service itself further down.
    if (source.size() == 3)
        return urlForCopyingItemAtURLCreatingItemAtURL(url, toURL, error, progress);
    if (source.size() != 2 || target.size() != 2) {
        failForLevel(source.size() == 2
                         ? "Can only copy notes to a notebook"
                         : "Can only copy notes or resources (min 2 and max 3 path components)",
            error);
        return {};
    }
    const auto copy = [&](EvernoteNotes &notes, Error *reason) {
        const QString notebook = notes.existingNotebook(target.first(), reason);
        if (*reason || !EvernoteNotes::isGuid(source.last(), reason))
            return;
        const auto note = notes.service.copyNote(source.last(), notebook, reason, notes.progress);
        if (!note)
            return;
        // The service's copy is renamed only if its title differs from the wanted one and a title
        // is left after fitting, which saves a request otherwise.
        const QString title = fittedNoteTitle(target.last());
        target = {notebook, guidOf(*note)};
        if ((*note)["title"] == title || title.isEmpty())
            return;
        // If renaming fails, the copy is deleted again so that a failed call leaves none behind.
        // The deletion has its own error, which keeps the reason for the failed renaming intact.
        notes.service.updateNote({{"guid", guidOf(*note)}, {"title", title}}, reason, notes.progress);
        Error ignored;
        if (*reason)
            notes.service.deleteNote(guidOf(*note), &ignored, notes.progress);
    };
    return run(url, error, progress, copy) ? made(toURL, target, toURL.hasFolderPath(), progress) : Url();
}

Url KTNSFileManagerEvernote::doMoveItem(
    const Url &url, const Url &toURL, Error *error, const Progress &progress) {
    const QStringList source = url.pathComponents().mid(1);
    QStringList target = toURL.pathComponents().mid(1);
    if (source.isEmpty() || target.isEmpty()) {
        failForLevel("Can only copy notes or resources (min 2 and max 3 path components)", error);
        return {};
    }
    const QString name = target.last();
    // Within the same parent, a move is just a new display name. The GUID stays, so the address
    // returned is made from the source's components, and an unchanged name needs no request.
    if (url.deletingLastPathComponent() == toURL.deletingLastPathComponent()) {
        const bool isNamed =
            name == source.last() || doSetAttributes({{KTNSFileDisplayName, name}}, url, error, progress);
        return isNamed ? made(url, source, url.hasFolderPath(), progress) : Url();
    }
    // Whatever isn't a note going to a note's place is copied first and removed only once the copy
    // exists. Unsuitable depths are refused by doCopyItem.
    if (source.size() != 2 || target.size() != 2) {
        const Url copy = doCopyItem(url, toURL, error, progress);
        // Both stay when the source can't be removed, and the error tells of it.
        return copy && doRemoveItem(url, error, progress) ? copy : Url();
    }
    const auto move = [&](EvernoteNotes &notes, Error *reason) {
        const QString notebook = notes.existingNotebook(target.first(), reason);
        if (*reason || !EvernoteNotes::isGuid(source.last(), reason))
            return;
        // The note keeps its GUID and only changes notebooks. When the target's name equals the
        // source's GUID, no new title is meant, and updateNote fetches the present one to send
        // along.
        Record changes = {{"guid", source.last()}, {"notebookGuid", notebook}};
        if (const QString title = fittedNoteTitle(name); name != source.last() && !title.isEmpty())
            changes["title"] = title;
        updateNote(notes, changes, reason);
        target = {notebook, source.last()};
    };
    return run(url, error, progress, move) ? made(toURL, target, url.hasFolderPath(), progress) : Url();
}

bool KTNSFileManagerEvernote::doSetAttributes(
    const QVariantMap &attributes, const Url &ofItemAtURL, Error *error, const Progress &progress) {
    const QStringList components = componentsOf(ofItemAtURL);
    if (components.isEmpty() || components.size() > 3)
        return failForLevel("Can only get attributes of notebooks, notes or resources (min 1 and max 3 path "
                            "components)",
            error);
    return run(ofItemAtURL, error, progress, [&](EvernoteNotes &notes, Error *reason) {
        const QString guid = components.last();
        // A notebook is looked up through guidOfItem, whereas a note's component has to be a GUID
        // already, or isGuid sets the reason and nothing is sent.
        if (components.size() == 1) {
            const QString notebook = notes.guidOfItem(components, reason);
            if (!notebook.isEmpty())
                notes.service.updateNotebook(notebookWithGuid(notebook, attributes), reason, notes.progress);
        } else if (components.size() == 2) {
            if (EvernoteNotes::isGuid(guid, reason))
                updateNote(notes, *noteWithGuid(guid, {}, attributes, reason), reason);
        } else {
            updateResource(notes, guid, attributes, reason);
        }
    });
}
