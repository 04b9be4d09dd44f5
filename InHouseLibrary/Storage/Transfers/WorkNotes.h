#pragma once

#include <QVariant>

/// What is under way, on record for the program's next start: a small file for each thing, in a folder of the
/// library. They outlive the program's sudden end. Nobody waits for the disk, so the machine's may take the
/// latest along. From any thread.
class WorkNotes {
public:
    explicit WorkNotes(const QString &folderName)
        : m_folderName(folderName) {}

    /// Replaces the values of one that is there already; it keeps its place among the others.
    void write(const QString &key, const QVariantMap &values) const;
    void remove(const QString &key) const;
    /// Empty when there is none.
    QVariantMap read(const QString &key) const;
    /// In the order in which they were first written.
    QStringList keys() const;

private:
    QString folder() const;
    QString pathOf(const QString &key) const;

    const QString m_folderName;
};
