/*
 * Keeps a note for each file being fetched, in one folder with the files themselves, and tells by
 * the note's name how far the entry has come. add() writes it under the bare identifier, and
 * didFetch() renames it to the one with the suffix. all() reads both kinds back into entries. What
 * belongs to an entry shares its name up to the first dot, by which removeLeftovers() finds files
 * without a note.
 */
#include "Sonvera/Import/PendingImports.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/Values.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUuid>

#include <cstdio>

namespace {
/// What comes to the end of an entry's name, once its file is whole.
const QString fetchedSuffix = u".whole"_s;
/// Of the same folder, in which the files themselves arrive as well.
const WorkNotes begun(u"Imports"_s, u""_s), fetched(u"Imports"_s, fetchedSuffix);

/// Else it is the name of something that belongs to an entry.
bool isIdentifier(const QString &name) {
    // The notes without a suffix share the folder with everything else, so their keys may be names
    // such as "ab.whole" or "ab.file.mp3". A UUID has no dot.
    return !name.contains(u'.');
}

// `notes` has to be one of the two objects above, not a copy: its address decides whether the
// entry counts as fetched.
PendingImports::Entry entryFrom(
    const QVariantMap &values, const QString &identifier, const WorkNotes &notes) {
    PendingImports::Entry entry{identifier,
        KTACAccount::accountWithDictionary(values.value(u"Account"_s).toMap()),
        {Url::fromString(values.value(u"Address"_s).toString()), values.value(u"Name"_s).toString()},
        &notes == &fetched, QFileInfo(notes.pathOf(identifier)).lastModified()};
    if (const QVariant size = values.value(u"Size"_s); size.isValid())
        entry.file.sizeInBytes = size.toULongLong();
    if (const QVariant date = values.value(u"Date"_s); isDate(date))
        entry.file.modificationDate = date.value<Date>();
    return entry;
}
} // namespace

PendingImports::Entry PendingImports::newEntry(const KTACAccount::Pointer &account, const RemoteFile &file) {
    return {QUuid::createUuid().toString(QUuid::WithoutBraces), account, file};
}

void PendingImports::add(const Entry &entry) {
    const RemoteFile &file = entry.file;
    QVariantMap values = {
        {u"Account"_s, entry.account->dictionaryForValuesWithCredential(false)},
        {u"Address"_s, KT_URLSettingUser(file.url, {}, {}).toString()},
        {u"Name"_s, file.name},
    };
    if (file.sizeInBytes)
        values.insert(u"Size"_s, *file.sizeInBytes);
    if (file.modificationDate)
        values.insert(u"Date"_s, QVariant::fromValue(*file.modificationDate));
    begun.write(entry.identifier, values, WorkNotes::Outlives::Program);
}

QString PendingImports::placeForFile(const Entry &entry) {
    // For the identifier "ab" and a name with the extension "mp3", the file is "ab.file.mp3".
    return begun.pathOf(entry.identifier) + u".file."_s +
           Paths::pathExtension(fittingFileName(entry.file.name));
}

// An entry that was fetched before has no note under the bare name: the rename fails then, and
// leaves the other note as it is.
void PendingImports::didFetch(const Entry &entry) {
    // Needs no room, which may be short by now.
    std::rename(begun.pathOf(entry.identifier).toUtf8().constData(),
        fetched.pathOf(entry.identifier).toUtf8().constData());
}

void PendingImports::remove(const Entry &entry) {
    QFile::remove(placeForFile(entry));
    begun.remove(entry.identifier);
    fetched.remove(entry.identifier);
}

QList<PendingImports::Entry> PendingImports::all() {
    QList<Entry> entries;
    for (const WorkNotes *const notes : {&begun, &fetched})
        for (const QString &identifier : notes->keys())
            if (const auto values = isIdentifier(identifier) ? notes->read(identifier) : std::nullopt)
                entries << entryFrom(*values, identifier, *notes);
    // The time is that of the note's last writing, which the rename in didFetch() doesn't change,
    // so a fetched entry keeps its turn.
    std::ranges::stable_sort(entries, {}, &Entry::recordedAt);
    return entries;
}

void PendingImports::removeLeftovers(const QSet<QString> &keptIdentifiers) {
    QDir imports(Containers::library() + u"/Imports"_s);
    const QStringList list = imports.entryList(QDir::Files, QDir::NoSort);
    const QSet<QString> names(list.begin(), list.end());
    // "ab.file.mp3" stays while "ab" or "ab.whole" is there, and a note stays by its own name. The
    // caller's identifiers cover entries that have no note yet.
    for (const QString &name : names)
        if (const QString identifier = name.section(u'.', 0, 0); !keptIdentifiers.contains(identifier) &&
                                                                 !names.contains(identifier) &&
                                                                 !names.contains(identifier + fetchedSuffix))
            imports.remove(name);
}
