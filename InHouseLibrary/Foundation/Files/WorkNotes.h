#pragma once

#include "Platform/Kernel/Error.h"

#include <QVariantMap>

#include <memory>
#include <optional>

class DispatchQueue;

/// Notes on disk of unfinished work, so that the next start can go on when the program ends before it is
/// done: a small file for each, in a folder of the library. Every failure is logged as well as told. From any
/// thread.
class WorkNotes {
public:
    /// A note that is to outlive a power loss waits for the disk.
    enum class Outlives { Program, PowerLoss };

    /// The key may be any text, and the notes keep the order in which they were begun.
    explicit WorkNotes(const QString &folderName)
        : m_folderName(folderName) {}
    /// The key names the note's file, with this ending, which may be empty.
    WorkNotes(const QString &folderName, const QString &ending)
        : m_folderName(folderName)
        , m_ending(ending) {}

    /// Replaces the note of that key, which stays as it is on failure.
    bool write(const QString &key, const QVariantMap &note, Outlives outlives, Error *error = nullptr) const;
    /// True also when there is none.
    bool remove(const QString &key, Error *error = nullptr) const;
    /// Nothing when there is none, or when it can't be read, which is an error.
    std::optional<QVariantMap> read(const QString &key, Error *error = nullptr) const;
    /// Those that can't be read may be missing, and stay on disk.
    QStringList keys(Error *error = nullptr) const;
    /// Of the note's file.
    QString pathOf(const QString &key) const;

    /// On which notes that have to be written in order are, where nobody may wait.
    static const std::shared_ptr<DispatchQueue> &queue();

private:
    QString folder() const;

    const QString m_folderName;
    const std::optional<QString> m_ending;
};
