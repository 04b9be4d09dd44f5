#include "Sonvera/Import/PendingFiles.h"

#include "InHouseLibrary/Foundation/Files/WorkNotes.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <QHash>
#include <QSet>
#include <QUuid>

#include <memory>
#include <mutex>

namespace {
const QString filesKey = u"Files"_s, identifiersKey = u"Identifiers"_s, statesKey = u"States"_s;
/// Of a note for one file, whose identifier is the note's key.
const QString fileKey = u"File"_s;
constexpr char Left = 1, Done = 0;

WorkNotes notes() {
    return WorkNotes(u"File Imports"_s);
}

QString newIdentifier() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces);
}

/// The note of files that are imported together: making and removing one for each takes as long as copying a
/// small file. It ends with a byte for each file, which is changed in its place.
class Note {
public:
    explicit Note(const QString &key)
        : m_key(key) {}

    void write(const QList<Url> &files, const QStringList &identifiers) {
        QStringList addresses;
        for (const Url &file : files)
            addresses << file.toString();
        const QByteArray states = mark() + QByteArray(files.size(), Left);
        if (notes().write(m_key, {{filesKey, addresses}, {identifiersKey, identifiers}, {statesKey, states}},
                WorkNotes::Outlives::Program))
            open();
    }

    /// Finds the files' bytes.
    void open() {
        const quint64 size =
            m_file.open(notes().pathOf(m_key), DiskFile::Mode::Writing) ? m_file.size().value_or(0) : 0;
        const qsizetype place = m_file.readAt(0, size).indexOf(mark());
        if (place < 0)
            m_file.close();
        m_states = quint64(place + mark().size());
    }

    QByteArray statesIn(const QVariantMap &note) const {
        return note.value(statesKey).toByteArray().mid(mark().size());
    }

    void setDone(qsizetype index) {
        if (m_file.isOpen())
            m_file.writeAt(m_states + quint64(index), QByteArrayView(&Done, 1));
    }

    void remove() { notes().remove(m_key); }

private:
    /// Stands before them, and nowhere else.
    QByteArray mark() const { return QUuid::fromString(m_key).toRfc4122(); }

    const QString m_key;
    DiskFile m_file;
    quint64 m_states = 0;
};

struct Place {
    std::shared_ptr<Note> note;
    qsizetype index = 0;
};

struct Pending {
    std::mutex mutex;
    /// By their identifiers. Who takes a note's last file removes the note.
    QHash<QString, Place> files;
    /// Of this run.
    QSet<QString> noteKeys;
};

Pending &pending() {
    static auto &pending = *new Pending;
    return pending;
}
} // namespace

QStringList PendingFiles::add(const QList<Url> &files) {
    QStringList identifiers;
    for (qsizetype i = 0; i < files.size(); ++i)
        identifiers << newIdentifier();
    if (!files.isEmpty())
        WorkNotes::queue()->async([files, identifiers] {
            const std::lock_guard lock(pending().mutex);
            const QString key = newIdentifier();
            const auto note = std::make_shared<Note>(key);
            pending().noteKeys << key;
            note->write(files, identifiers);
            for (qsizetype i = 0; i < files.size(); ++i)
                pending().files.insert(identifiers[i], {note, i});
        });
    return identifiers;
}

void PendingFiles::waitUntilAdded() {
    WorkNotes::queue()->sync([] {});
}

void PendingFiles::remove(const QString &identifier) {
    const std::lock_guard lock(pending().mutex);
    const auto [note, index] = pending().files.take(identifier);
    if (!note)
        return;
    if (note.use_count() == 1)
        note->remove();
    else
        note->setDone(index);
}

QList<PendingFiles::Entry> PendingFiles::takeLeft() {
    QList<Entry> entries;
    WorkNotes::queue()->sync([&] {
        const std::lock_guard lock(pending().mutex);
        for (const QString &key : notes().keys()) {
            const auto values = pending().noteKeys.contains(key) ? std::nullopt : notes().read(key);
            if (!values)
                continue;
            pending().noteKeys << key;
            const auto note = std::make_shared<Note>(key);
            const auto take = [&](const QString &identifier, const QString &address, qsizetype index) {
                pending().files.insert(identifier, {note, index});
                entries << Entry{identifier, Url::fromString(address)};
            };
            if (values->contains(fileKey)) {
                take(key, values->value(fileKey).toString(), 0);
                continue;
            }
            note->open();
            const QStringList files = values->value(filesKey).toStringList(),
                              identifiers = values->value(identifiersKey).toStringList();
            const QByteArray states = note->statesIn(*values);
            for (qsizetype i = 0; i < std::min({files.size(), identifiers.size(), states.size()}); ++i)
                if (states[i] == Left)
                    take(identifiers[i], files[i], i);
            if (note.use_count() == 1)
                note->remove();
        }
    });
    return entries;
}
