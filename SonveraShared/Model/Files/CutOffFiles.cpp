/*
 * Holds one list of file names behind a mutex; set() replaces it whole, and contains() compares by
 * isSameFileName() instead of plain equality.
 */
#include "SonveraShared/Model/Files/CutOffFiles.h"

#include "SonveraShared/Model/Files/MemoFile.h"

#include <algorithm>
#include <mutex>

namespace {
std::mutex mutex;

// Callers hold the mutex for as long as they use the reference.
QStringList &files() {
    // Never destroyed: scans may still run at the very end.
    static auto &names = *new QStringList;
    return names;
}
} // namespace

void CutOffFiles::set(const QStringList &names) {
    const std::lock_guard lock(mutex);
    files() = names;
}

bool CutOffFiles::contains(const QString &name) {
    const std::lock_guard lock(mutex);
    return std::ranges::any_of(files(), [&](const QString &one) { return isSameFileName(one, name); });
}
