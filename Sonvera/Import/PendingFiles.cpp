/*
 * Keeps a note on disk for each file to be imported, and in memory the identifiers that this run
 * has taken on. Adding, reading what is left and letting go run as blocks on the notes' queue,
 * which guards the set. takeLeft() passes over what is in the set until leave() takes it out.
 */
#include "Sonvera/Import/PendingFiles.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <QSet>
#include <QUuid>

namespace {
const QString fileKey = u"File"_s;

WorkNotes notes() {
    return WorkNotes(u"File Imports"_s);
}

/// Of this run. The queue's own.
QSet<QString> &ownIdentifiers() {
    // Never destroyed, so that a block still running at the program's end finds it.
    static auto &identifiers = *new QSet<QString>;
    return identifiers;
}
} // namespace

QStringList PendingFiles::add(const QList<Url> &files) {
    QStringList identifiers;
    for (qsizetype i = 0; i < files.size(); ++i)
        identifiers << QUuid::createUuid().toString(QUuid::WithoutBraces);
    WorkNotes::queue()->async([files, identifiers] {
        for (qsizetype i = 0; i < files.size(); ++i) {
            ownIdentifiers() << identifiers[i];
            notes().write(identifiers[i], {{fileKey, files[i].toString()}}, WorkNotes::Outlives::Program);
        }
    });
    return identifiers;
}

void PendingFiles::waitUntilAdded() {
    WorkNotes::queue()->sync([] {});
}

void PendingFiles::remove(const QString &identifier) {
    notes().remove(identifier);
}

QList<PendingFiles::Entry> PendingFiles::takeLeft() {
    QList<Entry> entries;
    WorkNotes::queue()->sync([&] {
        for (const QString &identifier : notes().keys())
            if (const auto note = notes().read(identifier); note && !ownIdentifiers().contains(identifier)) {
                // A second call passes it over now. A note that couldn't be read isn't marked, and
                // can still come later.
                ownIdentifiers() << identifier;
                entries << Entry{identifier, Url::fromString(note->value(fileKey).toString())};
            }
    });
    return entries;
}

void PendingFiles::leave(const QString &identifier) {
    WorkNotes::queue()->async([identifier] { ownIdentifiers().remove(identifier); });
}
