#pragma once

#include "Platform/Kernel/Error.h"

#include <QVariantMap>

#include <memory>
#include <optional>

class DispatchQueue;

/// Notes on disk of what the program is at, so that its next start can go on when it ended before that was
/// done. Each is a file of its own. Not for the main thread.
class NoteFolder {
public:
    /// On which notes about memos and their takes are written, in order.
    static const std::shared_ptr<DispatchQueue> &queue();

    explicit NoteFolder(const QString &name)
        : m_name(name) {}

    /// Replaces the note of that identifier.
    bool write(const QString &identifier, const QVariantMap &note, Error *error = nullptr) const;
    void remove(const QString &identifier) const;
    QStringList identifiers() const;
    /// Nothing when it can't be read, which is logged.
    std::optional<QVariantMap> read(const QString &identifier) const;

private:
    QString path() const;
    QString pathOf(const QString &identifier) const;

    QString m_name;
};
