#pragma once

#include "InHouseLibrary/Foundation/Files/KTNSFileAttributes.h"
#include "Platform/Files/MappedFile.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Optional/EDAMNoteStore.h"

// What a store's attributes and contents are as records of the note service. Only what the attributes have is
// in the records, and names are made to fit the service's limits. The GUID may be null.

/// From KTNSFileDisplayName.
EDAMNoteStore::Record notebookWithGuid(const QString &guid, const QVariantMap &attributes);
/// From KTNSFileDisplayName, the dates, and KTNSFileTags, which are GUIDs. Null contents give no "content";
/// others become a note document, unless they are one. Nothing, with an error, for contents that aren't
/// UTF-8.
std::optional<EDAMNoteStore::Record> noteWithGuid(
    const QString &guid, const MappedFile &contents, const QVariantMap &attributes, Error *error);
/// Null contents give no "data". Without a file name, KTNSFileDisplayName counts.
EDAMNoteStore::Record resourceWithGuid(
    const QString &guid, const MappedFile &contents, const QString &fileName, const QVariantMap &attributes);

// Composed, without control characters and blanks at the ends, and not too long. Names that are to be found
// again at the service have to be made so before they are compared.
QString fittedNotebookName(const QString &name);
QString fittedNoteTitle(const QString &title);
QString fittedResourceName(const QString &name);
QString fittedTagName(const QString &name);

/// Whether it can be one; else it is a name.
bool isEvernoteGuid(const QString &text);

// The service counts milliseconds since 1970. Dates from it have whole seconds.
qint64 serviceTimeFromDate(Date date);
Date dateFromServiceTime(qint64 time);

/// The type that the service is told, by the extension of the name.
QString mimeTypeOfResource(const QString &fileName);

// Tags have names for people and GUIDs for notes. Both answer what they have found before a failure, too.
QStringList tagsFromTagGUIDs(EDAMNoteStore &store, const QStringList &guids, Error *error);
/// Makes the tags that don't exist yet.
QStringList tagGUIDsFromTags(EDAMNoteStore &store, const QStringList &names, Error *error);
