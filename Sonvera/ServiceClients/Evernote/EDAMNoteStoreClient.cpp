#include "Sonvera/ServiceClients/Evernote/EDAMNoteStoreClient.h"

#include "Sonvera/ServiceClients/Evernote/EdamTypes.h"

namespace {
using Record = EDAMNoteStore::Record;

std::optional<Record> recordIn(const QVariant &result) {
    return result.isValid() ? std::optional(result.toMap()) : std::nullopt;
}

std::optional<int> numberIn(const QVariant &result) {
    return result.isValid() ? std::optional(result.toInt()) : std::nullopt;
}

std::optional<QList<Record>> recordsIn(const QVariant &result) {
    if (!result.isValid())
        return std::nullopt;
    QList<Record> records;
    for (const QVariant &record : result.toList())
        records.append(record.toMap());
    return records;
}
} // namespace

QVariant EDAMNoteStoreClient::call(const char *name, QList<ThriftCaller::Argument> arguments,
    const ThriftType &resultType, Error *error, const Progress &progress) const {
    arguments.prepend({&Edam::text, m_access.authenticationToken});
    return ThriftCaller(m_access.noteStoreUrl)
        .call(QString::fromLatin1(name), arguments, resultType, error, progress);
}

std::optional<QList<Record>> EDAMNoteStoreClient::listNotebooks(Error *error, const Progress &progress) {
    return recordsIn(call("listNotebooks", {}, Edam::notebooks, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::getNotebook(
    const QString &guid, Error *error, const Progress &progress) {
    return recordIn(call("getNotebook", {{&Edam::text, guid}}, Edam::notebook, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::getDefaultNotebook(Error *error, const Progress &progress) {
    return recordIn(call("getDefaultNotebook", {}, Edam::notebook, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::createNotebook(
    const Record &notebook, Error *error, const Progress &progress) {
    return recordIn(call("createNotebook", {{&Edam::notebook, notebook}}, Edam::notebook, error, progress));
}

std::optional<int> EDAMNoteStoreClient::updateNotebook(
    const Record &notebook, Error *error, const Progress &progress) {
    return numberIn(call("updateNotebook", {{&Edam::notebook, notebook}}, Edam::int32, error, progress));
}

std::optional<int> EDAMNoteStoreClient::expungeNotebook(
    const QString &guid, Error *error, const Progress &progress) {
    return numberIn(call("expungeNotebook", {{&Edam::text, guid}}, Edam::int32, error, progress));
}

std::optional<QList<Record>> EDAMNoteStoreClient::listTags(Error *error, const Progress &progress) {
    return recordsIn(call("listTags", {}, Edam::tags, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::getTag(
    const QString &guid, Error *error, const Progress &progress) {
    return recordIn(call("getTag", {{&Edam::text, guid}}, Edam::tag, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::createTag(
    const Record &tag, Error *error, const Progress &progress) {
    return recordIn(call("createTag", {{&Edam::tag, tag}}, Edam::tag, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::findNotesMetadata(const Record &filter, const Stretch &stretch,
    const Record &resultSpec, Error *error, const Progress &progress) {
    return recordIn(call("findNotesMetadata",
        {{&Edam::noteFilter, filter}, {&Edam::int32, stretch.offset}, {&Edam::int32, stretch.maxNotes},
            {&Edam::notesMetadataResultSpec, resultSpec}},
        Edam::notesMetadataList, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::getNote(
    const QString &guid, const NoteParts &parts, Error *error, const Progress &progress) {
    return recordIn(call("getNote",
        {{&Edam::text, guid}, {&Edam::boolean, parts.content}, {&Edam::boolean, parts.resourcesData},
            {&Edam::boolean, parts.resourcesRecognition}, {&Edam::boolean, parts.resourcesAlternateData}},
        Edam::note, error, progress));
}

QString EDAMNoteStoreClient::getNoteContent(const QString &guid, Error *error, const Progress &progress) {
    return call("getNoteContent", {{&Edam::text, guid}}, Edam::text, error, progress).toString();
}

std::optional<Record> EDAMNoteStoreClient::createNote(
    const Record &note, Error *error, const Progress &progress) {
    return recordIn(call("createNote", {{&Edam::note, note}}, Edam::note, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::updateNote(
    const Record &note, Error *error, const Progress &progress) {
    return recordIn(call("updateNote", {{&Edam::note, note}}, Edam::note, error, progress));
}

std::optional<int> EDAMNoteStoreClient::deleteNote(
    const QString &guid, Error *error, const Progress &progress) {
    return numberIn(call("deleteNote", {{&Edam::text, guid}}, Edam::int32, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::copyNote(
    const QString &noteGuid, const QString &toNotebookGuid, Error *error, const Progress &progress) {
    return recordIn(call(
        "copyNote", {{&Edam::text, noteGuid}, {&Edam::text, toNotebookGuid}}, Edam::note, error, progress));
}

std::optional<Record> EDAMNoteStoreClient::getResource(
    const QString &guid, const ResourceParts &parts, Error *error, const Progress &progress) {
    return recordIn(call("getResource",
        {{&Edam::text, guid}, {&Edam::boolean, parts.data}, {&Edam::boolean, parts.recognition},
            {&Edam::boolean, parts.attributes}, {&Edam::boolean, parts.alternateData}},
        Edam::resource, error, progress));
}

std::optional<int> EDAMNoteStoreClient::updateResource(
    const Record &resource, Error *error, const Progress &progress) {
    return numberIn(call("updateResource", {{&Edam::resource, resource}}, Edam::int32, error, progress));
}

QByteArray EDAMNoteStoreClient::getResourceData(const QString &guid, Error *error, const Progress &progress) {
    return call("getResourceData", {{&Edam::text, guid}}, Edam::data, error, progress).toByteArray();
}

std::optional<Record> EDAMNoteStoreClient::getResourceByHash(const QString &noteGuid,
    const QByteArray &contentHash, const ResourceParts &parts, Error *error, const Progress &progress) {
    return recordIn(call("getResourceByHash",
        {{&Edam::text, noteGuid}, {&Edam::data, contentHash}, {&Edam::boolean, parts.data},
            {&Edam::boolean, parts.recognition}, {&Edam::boolean, parts.alternateData}},
        Edam::resource, error, progress));
}
