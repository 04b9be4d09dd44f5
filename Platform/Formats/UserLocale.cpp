#include "Platform/Formats/UserLocale.h"

#include <mutex>

namespace {
std::mutex mutex;
QString &language() {
    static auto &text = *new QString(u"en"_s);
    return text;
}
} // namespace

QString textLanguage() {
    const std::lock_guard lock(mutex);
    return language();
}

void setTextLanguage(const QString &name) {
    const std::lock_guard lock(mutex);
    language() = name;
}
