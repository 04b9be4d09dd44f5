/*
 * Keeps two users from taking the same file name at once: a name is taken until the pointer from
 * reserveFileName() is destroyed, whose deleter removes it from a set behind a mutex.
 */
#include "SonveraShared/Model/ReservedFileName.h"

#include <QSet>

#include <mutex>

namespace {

struct Names {
    std::mutex mutex;
    QSet<QString> taken;
};

Names &names() {
    static auto &names = *new Names;
    return names;
}

} // namespace

ReservedFileName reserveFileName(const QString &name) {
    // An "é" written as one character or as "e" with an accent is the same name here.
    const QString form = name.normalized(QString::NormalizationForm_C);
    const std::lock_guard lock(names().mutex);
    if (names().taken.contains(form))
        return nullptr;
    names().taken.insert(form);
    return ReservedFileName(new QString(name), [form](const QString *reserved) {
        delete reserved;
        const std::lock_guard lock(names().mutex);
        names().taken.remove(form);
    });
}
