#include "SonveraShared/Model/Files/ReservedFileName.h"

#include <QHash>
#include <QSet>

#include <mutex>

namespace {

struct Names {
    std::mutex mutex;
    QSet<QString> taken;
    QHash<QString, int> ofMemos;
};

Names &names() {
    static auto &names = *new Names;
    return names;
}

QString keyFor(const QString &name) {
    return name.normalized(QString::NormalizationForm_C);
}

} // namespace

ReservedFileName reserveFileName(const QString &name) {
    const QString form = keyFor(name);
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

void noteFileNameOfMemo(const QString &name) {
    const std::lock_guard lock(names().mutex);
    ++names().ofMemos[keyFor(name)];
}

void forgetFileNameOfMemo(const QString &name) {
    const std::lock_guard lock(names().mutex);
    const auto count = names().ofMemos.find(keyFor(name));
    if (count != names().ofMemos.end() && --*count == 0)
        names().ofMemos.erase(count);
}

bool isFileNameOfMemo(const QString &name) {
    const std::lock_guard lock(names().mutex);
    return names().ofMemos.contains(keyFor(name));
}
