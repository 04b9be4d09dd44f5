#pragma once

#include "SonveraShared/Model/UnsavedChanges.h"

#include <QHash>
#include <QString>

/// Which of a memo's values its file lacks. The memo guards it.
class UnsavedValues : public UnsavedChanges {
public:
    /// A null key stands for all of them.
    void mark(const QString &key);
    /// Whether it was changed after so many changes.
    bool haveChangedSince(quint64 changes, const QString &key) const;
    bool isUnsaved(const QString &key) const { return haveChangedSince(saved(), key); }

    // As RecordingRow keeps them: 1 for all, else a bit for each.
    void markStored(quint32 values);
    quint32 toStored() const;

private:
    /// When each one was changed last.
    QHash<QString, quint64> m_changes;
};
