/*
 * Keeps one note for each pair of memo and account. write() and remove() reach it through keyOf(),
 * and all() turns the notes back into entries.
 */
#include "Sonvera/Sending/PendingSends.h"

#include "InHouseLibrary/Storage/Transfers/WorkNotes.h"

namespace {
const WorkNotes notes(QStringLiteral("Sends"));

/// A memo can be on its way to several accounts.
QString keyOf(const PendingSends::Entry &entry) {
    // The line break keeps the parts apart: without it, "a" with "bc" and "ab" with "c" would
    // share a key.
    return entry.memo + u'\n' + entry.account;
}
} // namespace

void PendingSends::write(const Entry &entry) {
    notes.write(
        keyOf(entry), {{QStringLiteral("Memo"), entry.memo}, {QStringLiteral("Account"), entry.account},
                          {QStringLiteral("Name"), entry.name}, {QStringLiteral("Copy"), entry.copyName},
                          {QStringLiteral("Note"), entry.note}});
}

void PendingSends::remove(const Entry &entry) {
    notes.remove(keyOf(entry));
}

QList<PendingSends::Entry> PendingSends::all() {
    QList<Entry> entries;
    for (const QString &key : notes.keys()) {
        const QVariantMap values = notes.read(key);
        // The values stand in the order of Entry's fields, which has to stay the same in both
        // places.
        entries << Entry{values[QStringLiteral("Memo")].toString(),
            values[QStringLiteral("Account")].toString(), values[QStringLiteral("Name")].toString(),
            values[QStringLiteral("Copy")].toString(), values[QStringLiteral("Note")].toString()};
    }
    return entries;
}
