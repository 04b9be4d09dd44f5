#include "InHouseLibrary/Accounts/SendNote.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Storage/NoteStore.h"
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"
#include "Platform/Kernel/Format.h"

#include <QCryptographicHash>
#include <QFile>

namespace {
/// Where the note shows the file; null when it can't be read.
QString tagFor(const Url &file, Error *error) {
    QFile contents(file.path());
    QCryptographicHash hash(QCryptographicHash::Md5);
    if (!contents.open(QFile::ReadOnly) || !hash.addData(&contents)) {
        fail(error, Error::cocoa(CocoaError::FileReadUnknown, file.path()));
        return {};
    }
    return format("<en-media hash=\"%@\" type=\"%@\"/><br/>", QString::fromLatin1(hash.result().toHex()),
        mimeTypeOfResource(file.lastPathComponent()));
}

/// With identifiers in the place of names. What they name is made where it is missing.
Url withIdentifiers(KTNSFileManager &store, NoteStore &notes, const Url &folder, Error *error) {
    Url url = KT_URLReplacingPath(folder, {});
    for (const QString &name : folder.pathComponents().mid(1)) {
        const Url place = KT_URLByAppendingName(url, name, true);
        const Url found = notes.URLFindingGuidsInURL(place, error);
        Error reason;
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

Url makeNote(KTNSFileManager &store, NoteStore &notes, Url folder, bool hasNames, QString html,
    const QList<SendItem::Contents> &contents, const KTNSProgress::Pointer &progress, Error *error) {
    const qsizetype depth = folder.pathComponents().size();
    if (depth <= 1)
        folder = folder.appendingPathComponent(KTNSFileManagerEvernoteDefaultNotebookGUID, true);
    else if (hasNames)
        folder = withIdentifiers(store, notes, folder, error);
    if (!folder || depth > 2 || contents.isEmpty())
        return folder;
    for (const SendItem::Contents &one : contents)
        for (const SendItem::File &file : one.files) {
            const QString tag = tagFor(file.url, error);
            if (tag.isNull())
                return {};
            html.prepend(tag);
        }
    const QString note = notes.guidForCreatingFileAtURL(
        KT_URLByAppendingName(folder, contents.first().name), MappedFile(html.toUtf8()), error, progress);
    return note.isEmpty() ? Url() : folder.appendingPathComponent(note, true);
}
} // namespace

Url folderOfNewNote(KTNSFileManager &store, const Url &accountFolder, bool hasNames, QString html,
    const QList<SendItem::Contents> &contents, const KTNSProgress::Pointer &progress, Error *error) {
    auto *notes = dynamic_cast<NoteStore *>(&store);
    Error reason = Error::cocoa(CocoaError::FeatureUnsupported);
    const Url folder =
        notes ? makeNote(store, *notes, accountFolder, hasNames, std::move(html), contents, progress, &reason)
              : Url();
    if (!progress->isStopped())
        progress->setProgressFinishedWithError(folder ? Error() : reason);
    return folder || fail(error, reason) ? folder : Url();
}
