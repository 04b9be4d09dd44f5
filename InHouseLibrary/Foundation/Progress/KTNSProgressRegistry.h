#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/WeakObject.h"

/// The living progresses. The list changes on the main thread only, so that observers get every index in its
/// turn.
class KTNSProgressRegistry : public Object {
public:
    static const std::shared_ptr<KTNSProgressRegistry> &shared();

    /// Answers the number to remove it by.
    quint64 add(const KTNSProgress::Pointer &progress);
    void remove(quint64 number);
    QList<KTNSProgress::Pointer> progresses() const;
    /// The members as WeakObject: one that is dying keeps its place until its removal is told.
    QVariant valueForKey(const QString &key) const override;

private:
    struct Entry {
        quint64 number;
        WeakObject progress;
    };
    QList<Entry> entries() const;

    std::atomic<quint64> m_lastNumber = 0;
    QList<Entry> m_entries;
};
