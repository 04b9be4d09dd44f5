/*
 * Finds, lists, makes and changes notes, notebooks and their files through a note service, where
 * one request isn't enough. Paths of up to three components, notebook, note and file, are resolved
 * from left to right by findGuids(), which turns names into GUIDs for the next step to use.
 * Lookups answer null without an error for "not there" and null with one for "can't tell", and
 * callers here rely on that difference, so the error must be clear on entry. Where the answer to a
 * change gets lost, the methods that make or change something look at what the service has now
 * before they report a failure.
 */
#include "InHouseLibrary/Storage/Remote/EvernoteNotes.h"

#include "InHouseLibrary/Storage/NoteStore.h"
#include "InHouseLibrary/Storage/Remote/EvernoteRecords.h"

#include <QSet>

#include <algorithm>

namespace {
using Record = EvernoteNotes::Record;
using Records = EvernoteNotes::Records;

constexpr int mostNotesAtOnce = 250;
constexpr qsizetype longestQuery = 1024;
/// By the time of their last change.
constexpr int updated = 2;
/// By the number of their last change.
constexpr int updateSequenceNumber = 4;

// These are the bytes of the hash; the content of a note has the same hash in hex.
QByteArray hashOf(const Record &resource) {
    return resource["data"].toMap()["bodyHash"].toByteArray();
}

/// Of the first that has just that name, else of the first with another case.
QString guidNamed(const QString &name, const Records &records, const QString &key) {
    // Two rounds over all the records: with "Work" before "work", a search for "work" answers the
    // second, and the first only if there is no exact one. The records' names are normalized here
    // because the name asked for already is, by the fitted...() functions.
    for (const Qt::CaseSensitivity sensitivity : {Qt::CaseSensitive, Qt::CaseInsensitive})
        for (const Record &record : records)
            if (record.value(key)
                    .toString()
                    .normalized(QString::NormalizationForm_C)
                    .compare(name, sensitivity) == 0)
                return guidOf(record);
    return {};
}
} // namespace

QString guidOf(const Record &record) {
    return record["guid"].toString();
}

Records resourcesOf(const Record &note) {
    Records resources;
    for (const QVariant &resource : note["resources"].toList())
        resources.append(resource.toMap());
    return resources;
}

Record attributesOf(const Record &record) {
    return record["attributes"].toMap();
}

bool EvernoteNotes::isGuid(const QString &component, Error *error) {
    return isEvernoteGuid(component) || fail(error, Error(EDAMErrorDomain, EDAMError::NotFound));
}

QString EvernoteNotes::guidOfItem(QStringList components, Error *error) {
    // A GUID at the end cuts the lookup short. Otherwise the list, which is this method's own
    // copy, has a GUID in its last place once all components are found. It must not be empty.
    const bool isThere =
        isEvernoteGuid(components.last()) || findGuids(&components, error) == components.size();
    if (!isThere && !*error)
        *error = Error(EDAMErrorDomain, EDAMError::NotFound);
    return isThere ? components.last() : QString();
}

QString EvernoteNotes::existingNotebook(const QString &component, Error *error) {
    const QString guid = findNotebook(component, error);
    if (guid.isEmpty() && !*error)
        *error = Error(EDAMErrorDomain, EDAMError::NotFound);
    return guid;
}

QString EvernoteNotes::findNotebook(const QString &component, Error *error) {
    if (component.isEmpty() || component == KTNSFileManagerEvernoteDefaultNotebookGUID) {
        const auto notebook = service.getDefaultNotebook(error, progress);
        return notebook ? guidOf(*notebook) : QString();
    }
    // What looks like a GUID may also be somebody's name for a notebook. So NotFound is cleared
    // and the search by name follows, while another error ends it: nothing is known then.
    if (isEvernoteGuid(component)) {
        if (service.getNotebook(component, error, progress))
            return component;
        if (!error->is(EDAMErrorDomain, EDAMError::NotFound))
            return {};
        *error = {};
    }
    const auto notebooks = service.listNotebooks(error, progress);
    return notebooks ? guidNamed(fittedNotebookName(component), *notebooks, "name") : QString();
}

QString EvernoteNotes::findNote(const QString &notebookGuid, const QString &component, Error *error) {
    if (isEvernoteGuid(component)) {
        if (noteWithGuid(component, error))
            return component;
        if (!error->is(EDAMErrorDomain, EDAMError::NotFound))
            return {};
        *error = {};
    }
    // The service searches for words and may answer more than the one title, so guidNamed()
    // compares the whole titles afterwards. Of several notes with the same title, the one whose
    // last change is the oldest wins, as the list is in that order.
    const QString title = fittedNoteTitle(component);
    // As one phrase: the query has signs of its own.
    const QString words = u'"' + QString(title).replace(u'"', u' ').left(longestQuery - 2) + u'"';
    const auto notes = notesInNotebook(notebookGuid, words, error);
    return notes ? guidNamed(title, *notes, "title") : QString();
}

QString EvernoteNotes::findResource(const Record &note, const QString &component) {
    const QString name = fittedResourceName(component);
    Records resources = resourcesOf(note);
    // guidNamed() answers the first that fits, so turning the order round makes it the last one of
    // the note.
    std::reverse(resources.begin(), resources.end());
    Records names;
    for (const Record &resource : std::as_const(resources)) {
        if (guidOf(resource) == component)
            return component;
        // The file name lies one level down, in the attributes, but guidNamed() reads only the top
        // level of a record.
        names.append({{"guid", guidOf(resource)}, {"fileName", attributesOf(resource)["fileName"]}});
    }
    return guidNamed(name, names, "fileName");
}

qsizetype EvernoteNotes::findGuids(QStringList *components, Error *error) {
    const auto find = [&](qsizetype index) {
        const QString component = components->at(index);
        if (index == 0)
            return findNotebook(component, error);
        if (index == 1)
            return findNote(components->first(), component, error);
        // A fourth component finds nothing, so a longer path is never answered as complete.
        const auto note = index == 2 ? noteWithGuid(components->at(1), error) : std::nullopt;
        return note ? findResource(*note, component) : QString();
    };
    for (qsizetype index = 0; index < components->size(); ++index) {
        const QString guid = find(index);
        // A note's own GUID is enough to find it, wherever it lies now.
        const bool isNeeded = index > 0 || components->size() == 1 || !isEvernoteGuid(components->at(1));
        // For a notebook name that is gone and a GUID of a note after it, the first step finds
        // nothing and is passed over, and the answer can still be 2. The same name alone answers
        // 0. An error stops the walk in either case.
        if (*error || (guid.isEmpty() && isNeeded))
            return index;
        if (!guid.isEmpty())
            (*components)[index] = guid;
    }
    return components->size();
}

std::optional<Records> EvernoteNotes::notesInNotebook(
    const QString &guid, const QString &words, Error *error) {
    Record filter = {
        {"notebookGuid", guid}, {"ascending", true}, {"inactive", false}, {"order", qint64(updated)}};
    if (!words.isEmpty())
        filter["words"] = words;
    const Record wanted = {{"includeTitle", true}, {"includeContentLength", true}, {"includeCreated", true},
        {"includeUpdated", true}, {"includeTagGuids", true}};
    Records notes;
    // A note that is changed meanwhile comes again at the end.
    QSet<QString> guids;
    // With at most 600 notes wanted, the requests ask for 250, 250 and 100.
    for (int offset = 0; offset < m_maxNotesPerDirectory;) {
        const auto page = service.findNotesMetadata(filter,
            {offset, std::min(mostNotesAtOnce, m_maxNotesPerDirectory - offset)}, wanted, error, progress);
        if (!page)
            return std::nullopt;
        const QVariantList items = page->value("notes").toList();
        for (const QVariant &item : items) {
            const Record note = item.toMap();
            if (!note.contains("deleted") && !guids.contains(guidOf(note)))
                notes.append(note);
            guids.insert(guidOf(note));
        }
        // Counts what the service sent, also the notes left out above, because the offset is a
        // place in its list and not in ours. An empty page ends the loop, which would otherwise
        // ask for the same offset again and again.
        offset += static_cast<int>(items.size());
        if (items.isEmpty() || offset >= page->value("totalNotes").toInt())
            break;
    }
    return notes;
}

std::optional<Record> EvernoteNotes::noteWithGuid(
    const QString &guid, Error *error, const EDAMNoteStore::NoteParts &parts) {
    if (!isGuid(guid, error))
        return std::nullopt;
    auto note = service.getNote(guid, parts, error, progress);
    // The service also answers for notes in the trash; they are the ones with "deleted".
    if (!note || !note->contains("deleted"))
        return note;
    *error = Error(EDAMErrorDomain, EDAMError::NotFound);
    return std::nullopt;
}

std::optional<Record> EvernoteNotes::resourceWithGuid(const QString &guid, Error *error) {
    return isGuid(guid, error) ? service.getResource(guid, {.attributes = true}, error, progress)
                               : std::nullopt;
}

bool EvernoteNotes::mayBeDone(const Error &error) const {
    // Without an answer, the request may have arrived all the same. After cancelling, no further
    // requests are made to find out.
    return error.is(EDAMErrorDomain, EDAMError::NoAnswer) && !progress->isCancelled();
}

std::optional<Record> EvernoteNotes::createNotebook(const Record &notebook, Error *error) {
    const auto created = service.createNotebook(notebook, error, progress);
    if (created || !mayBeDone(*error))
        return created;
    // The lookup has an error of its own: if it fails or finds nothing, the caller still gets the
    // NoAnswer of the first request. If it finds the name, the record has the GUID and nothing
    // else.
    Error unknown;
    const QString guid = findNotebook(notebook["name"].toString(), &unknown);
    if (guid.isEmpty())
        return std::nullopt;
    *error = {};
    return Record{{"guid", guid}};
}

QString EvernoteNotes::notebookForNewNote(const QString &component, Error *error) {
    const QString found = findNotebook(component, error);
    // A notebook that has gone can't be made anew: its name isn't known.
    if (found.isEmpty() && !*error && isEvernoteGuid(component))
        *error = Error(EDAMErrorDomain, EDAMError::NotFound);
    if (!found.isEmpty() || *error)
        return found;
    const auto notebook = createNotebook({{"name", fittedNotebookName(component)}}, error);
    if (notebook)
        return guidOf(*notebook);
    if (!error->is(EDAMErrorDomain, EDAMError::DataConflict))
        return {};
    // Somebody else has made it just now.
    const Error refusal = std::exchange(*error, {});
    const QString other = findNotebook(component, error);
    if (other.isEmpty() && !*error)
        *error = refusal;
    return other;
}

std::optional<Record> EvernoteNotes::createNote(const Record &note, Error *error) {
    auto created = service.createNote(note, error, progress);
    if (created || !mayBeDone(*error))
        return created;
    constexpr int lastOnes = 20;
    // Newest changes first, so a note made a moment ago is among the first few even in a large
    // account.
    Record filter = {{"ascending", false}, {"inactive", false}, {"order", qint64(updateSequenceNumber)}};
    if (note.contains("notebookGuid"))
        filter["notebookGuid"] = note["notebookGuid"];
    Error unknown;
    const auto page = service.findNotesMetadata(
        filter, {0, lastOnes}, {{"includeTitle", true}, {"includeCreated", true}}, &unknown, progress);
    for (const QVariant &item : page.value_or(Record())["notes"].toList()) {
        const Record other = item.toMap();
        // Times may come back as whole seconds.
        if (other["title"] != note["title"] ||
            other["created"].toLongLong() / 1000 != note["created"].toLongLong() / 1000)
            continue;
        *error = {};
        return other;
    }
    return std::nullopt;
}

QString EvernoteNotes::changeResources(
    const Record &note, const Record &added, const QString &removedGuid, Error *error) {
    Record changed = {{"guid", guidOf(note)}, {"title", note["title"]}};
    QVariantList resources;
    QSet<QString> guids;
    QSet<QByteArray> hashes;
    QByteArray removedHash;
    // The update carries the whole list of resources, so one is removed by being left out and the
    // others have to be sent along.
    for (const Record &resource : resourcesOf(note)) {
        guids.insert(guidOf(resource));
        if (guidOf(resource) == removedGuid) {
            removedHash = hashOf(resource);
            continue;
        }
        hashes.insert(hashOf(resource));
        resources.append(resource);
    }
    if (!added.isEmpty())
        resources.append(added);
    changed["resources"] = resources;
    // The note shows its files by their hashes.
    const QString content = note["content"].toString();
    const QString shown = QString::fromLatin1(removedHash.toHex());
    // The content is rewritten only if one file replaces another and no remaining file has the
    // same bytes as the old one. Otherwise the hash in the text still belongs to that other file.
    // The note must have been fetched with its content for this.
    if (!added.isEmpty() && !shown.isEmpty() && !hashes.contains(removedHash) && content.contains(shown))
        changed["content"] = QString(content).replace(shown, QString::fromLatin1(hashOf(added).toHex()));
    auto after = service.updateNote(changed, error, progress);
    const bool isAnswered = bool(after);
    // Reading the note again shows whether the change was made. If that fails too, the error of
    // the update stays.
    if (!isAnswered && mayBeDone(*error)) {
        Error unknown;
        after = noteWithGuid(guidOf(note), &unknown);
    }
    if (!after)
        return {};
    const Records present = resourcesOf(*after);
    // Nothing new means no GUID to answer, so the result is null on success as well and the caller
    // has to look at the error.
    if (added.isEmpty()) {
        const bool isGone = std::none_of(present.begin(), present.end(),
            [&](const Record &resource) { return guidOf(resource) == removedGuid; });
        if (isGone)
            *error = {};
        return {};
    }
    QString guid;
    for (const Record &resource : present) {
        const bool isNew = !guids.contains(guidOf(resource));
        // The service may keep the same bytes only once.
        if (hashOf(resource) == hashOf(added) && (isNew || (isAnswered && guid.isEmpty())))
            guid = guidOf(resource);
    }
    if (!guid.isEmpty())
        *error = {};
    else if (isAnswered)
        *error = Error::url(UrlError::CannotParseResponse);
    return guid;
}
