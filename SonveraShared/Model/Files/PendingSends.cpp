/*
 * Keeps a note for each memo that is being sent to a destination, and looks after the sent files,
 * which lie in the temporary folder for transfers. Memo and destination together make the key of a
 * note, so finding it again needs just these two. keepCopy() gives a sent file a second name under
 * which it can outlive the first, and copyOf() later looks for it under both.
 */
#include "SonveraShared/Model/Files/PendingSends.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"
#include "Platform/Files/FileManager.h"

#include <filesystem>

namespace {
const WorkNotes notes(u"Sends"_s);
// Earlier runs may have left notes with these texts; a value whose text is changed here would be
// read from them as empty.
const QString memoKey = u"Memo"_s, destinationKey = u"Destination"_s, nameKey = u"Name"_s,
              copyKey = u"Copy"_s, archiveKey = u"IsInArchive"_s, stateKey = u"State"_s,
              arrivedKey = u"HasArrived"_s, toldKey = u"IsToldOf"_s;

/// A memo can be on its way to several places.
QString keyOf(const PendingSends::Entry &entry) {
    // The line break keeps the pairs apart: without it, "a" with "bc" and "ab" with "c" would
    // share a key.
    return entry.memo + u'\n' + entry.destination;
}

/// Earlier versions have only noted whether the user knows.
QString reasonFrom(const QVariant &told) {
    // A noted true stays as the text "true", a reason that isn't empty; false becomes none.
    const QString reason = told.toString();
    return reason == u"false" ? QString() : reason;
}

const QString keptPrefix = u"Sent-"_s;

/// An archive that was kept is sent as it is, and kept again: two names take turns.
Url placeOfCopy(const QString &name, bool isKept) {
    // "A.zip" is kept as "Sent-A.zip"; when that one is sent, its kept name is "A.zip" again.
    const QString other = name.startsWith(keptPrefix) ? name.mid(keptPrefix.size()) : keptPrefix + name;
    return KTNSURLSessionRestorationManager::temporaryFolderURL().appendingPathComponent(
        isKept ? other : name);
}
} // namespace

bool PendingSends::write(const Entry &entry, Error *error) {
    // Later ones only say how far it is. Nobody waits for the disk for that.
    const bool isFirst = entry.name.isEmpty();
    return notes.write(keyOf(entry),
        {{memoKey, entry.memo}, {destinationKey, entry.destination}, {nameKey, entry.name},
            {copyKey, entry.copyName}, {archiveKey, entry.isInArchive}, {stateKey, entry.state},
            {arrivedKey, entry.hasArrived}, {toldKey, entry.toldReason}},
        isFirst ? WorkNotes::Outlives::PowerLoss : WorkNotes::Outlives::Program, error);
}

void PendingSends::remove(const Entry &entry) {
    notes.remove(keyOf(entry));
    removeKeptCopy(entry);
}

bool PendingSends::contains(const Entry &entry) {
    return notes.read(keyOf(entry)).has_value();
}

void PendingSends::removeMemo(const QString &memo) {
    for (const Entry &entry : all())
        if (entry.memo == memo)
            remove(entry);
}

QList<PendingSends::Entry> PendingSends::all() {
    QList<Entry> entries;
    for (const QString &key : notes.keys()) {
        const QVariantMap values = notes.read(key).value_or(QVariantMap());
        entries << Entry{values[memoKey].toString(), values[destinationKey].toString(),
            values[nameKey].toString(), values[copyKey].toString(), values[archiveKey].toBool(),
            values[stateKey].toByteArray(), values[arrivedKey].toBool(), reasonFrom(values[toldKey])};
    }
    return entries;
}

QSet<QString> PendingSends::awaitedMemos() {
    QSet<QString> memos;
    for (const Entry &entry : all())
        if (!entry.hasArrived)
            memos << entry.memo;
    return memos;
}

QString PendingSends::archiveOf(const Entry &entry) {
    if (!entry.isInArchive)
        return {};
    // "A.zip" and "Sent-A.zip" both give "A.zip", so memos of one archive stay together whichever
    // name it was sent under.
    return entry.copyName.startsWith(keptPrefix) ? entry.copyName.mid(keptPrefix.size()) : entry.copyName;
}

bool PendingSends::keepCopy(const QString &copyName) {
    if (copyName.isEmpty())
        return false;
    std::error_code error;
    // A hard link needs no second copy of the data, and the file lasts until both names are gone.
    // Making it fails if the second name is taken already.
    std::filesystem::create_hard_link(placeOfCopy(copyName, false).path().toStdString(),
        placeOfCopy(copyName, true).path().toStdString(), error);
    return !error;
}

void PendingSends::removeKeptCopy(const Entry &entry) {
    if (!entry.isInArchive && !entry.copyName.isEmpty())
        FileManager::defaultManager().removeItem(placeOfCopy(entry.copyName, true).path());
}

Url PendingSends::copyOf(const Entry &entry) {
    for (const bool isKept : {true, false}) {
        const Url copy = placeOfCopy(entry.copyName, isKept);
        // An empty name stands for no file, but its path might be that of the folder, which
        // exists.
        if (!entry.copyName.isEmpty() && FileManager::defaultManager().fileExists(copy.path()))
            return copy;
    }
    return {};
}

void PendingSends::keepFromCleaning(const Entry &entry) {
    // What is older than this start goes.
    if (const Url copy = copyOf(entry))
        FileManager::defaultManager().setAttributes(
            {{FileAttribute::modificationDate, QVariant::fromValue(Date::now())}}, copy.path());
}
