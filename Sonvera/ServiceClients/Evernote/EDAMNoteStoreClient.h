#pragma once

#include "Platform/Optional/EDAMNoteStore.h"
#include "Sonvera/ServiceClients/Evernote/ThriftCaller.h"

class EDAMNoteStoreClient : public EDAMNoteStore {
public:
    std::optional<QList<Record>> listNotebooks(Error *error, const Progress &progress) override;
    std::optional<Record> getNotebook(const QString &guid, Error *error, const Progress &progress) override;
    std::optional<Record> getDefaultNotebook(Error *error, const Progress &progress) override;
    std::optional<Record> createNotebook(
        const Record &notebook, Error *error, const Progress &progress) override;
    std::optional<int> updateNotebook(
        const Record &notebook, Error *error, const Progress &progress) override;
    std::optional<int> expungeNotebook(const QString &guid, Error *error, const Progress &progress) override;

    std::optional<QList<Record>> listTags(Error *error, const Progress &progress) override;
    std::optional<Record> getTag(const QString &guid, Error *error, const Progress &progress) override;
    std::optional<Record> createTag(const Record &tag, Error *error, const Progress &progress) override;

    std::optional<Record> findNotesMetadata(const Record &filter, const Stretch &stretch,
        const Record &resultSpec, Error *error, const Progress &progress) override;
    std::optional<Record> getNote(
        const QString &guid, const NoteParts &parts, Error *error, const Progress &progress) override;
    QString getNoteContent(const QString &guid, Error *error, const Progress &progress) override;
    std::optional<Record> createNote(const Record &note, Error *error, const Progress &progress) override;
    std::optional<Record> updateNote(const Record &note, Error *error, const Progress &progress) override;
    std::optional<int> deleteNote(const QString &guid, Error *error, const Progress &progress) override;
    std::optional<Record> copyNote(const QString &noteGuid, const QString &toNotebookGuid, Error *error,
        const Progress &progress) override;

    std::optional<Record> getResource(
        const QString &guid, const ResourceParts &parts, Error *error, const Progress &progress) override;
    std::optional<int> updateResource(
        const Record &resource, Error *error, const Progress &progress) override;
    QByteArray getResourceData(const QString &guid, Error *error, const Progress &progress) override;
    std::optional<Record> getResourceByHash(const QString &noteGuid, const QByteArray &contentHash,
        const ResourceParts &parts, Error *error, const Progress &progress) override;

protected:
    void open(const Access &access) override { m_access = access; }

private:
    /// Adds the token, which every call begins with.
    QVariant call(const char *name, QList<ThriftCaller::Argument> arguments, const ThriftType &resultType,
        Error *error, const Progress &progress) const;

    Access m_access;
};
