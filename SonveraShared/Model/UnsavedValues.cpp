#include "SonveraShared/Model/UnsavedValues.h"

#include "SonveraShared/Model/MemoValues.h"

namespace {
constexpr quint32 all = 1;

quint32 bitOf(const QString &key) {
    return 2U << infoKeys().indexOf(key);
}
} // namespace

void UnsavedValues::mark(const QString &key) {
    UnsavedChanges::mark();
    m_changes.insert(key, current());
}

bool UnsavedValues::haveChangedSince(quint64 changes, const QString &key) const {
    return m_changes.value(key) > changes;
}

void UnsavedValues::markStored(quint32 values) {
    if (values & all)
        mark({});
    for (const QString &key : values ? infoKeys() : QStringList())
        if (values & bitOf(key))
            mark(key);
}

quint32 UnsavedValues::toStored() const {
    quint32 values = isUnsaved({}) ? all : 0;
    for (const QString &key : infoKeys())
        if (isUnsaved(key))
            values |= bitOf(key);
    return values;
}
