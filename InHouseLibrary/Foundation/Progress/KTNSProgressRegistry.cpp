#include "InHouseLibrary/Foundation/Progress/KTNSProgressRegistry.h"

#include "Platform/Kernel/MainLoop.h"

namespace {

const QString allProgressesKey = u"allProgresses"_s;

void onMainThread(const std::function<void()> &call) {
    if (MainLoop::shared().isMainThread())
        call();
    else
        MainLoop::shared().post(call);
}

} // namespace

const std::shared_ptr<KTNSProgressRegistry> &KTNSProgressRegistry::shared() {
    static const auto &registry = *new std::shared_ptr<KTNSProgressRegistry>(::make<KTNSProgressRegistry>());
    return registry;
}

quint64 KTNSProgressRegistry::add(const KTNSProgress::Pointer &progress) {
    const quint64 number = ++m_lastNumber;
    onMainThread([this, number, progress = WeakObject(progress)] {
        if (progress.isExpired())
            return;
        ChangeScope change(this, allProgressesKey, Change::Kind::Insertion, {m_entries.size()});
        std::lock_guard lock(monitor());
        m_entries.append({number, progress});
    });
    return number;
}

void KTNSProgressRegistry::remove(quint64 number) {
    onMainThread([this, number] {
        for (qsizetype index = 0; index < m_entries.size(); ++index) {
            if (m_entries[index].number != number)
                continue;
            ChangeScope change(this, allProgressesKey, Change::Kind::Removal, {index});
            std::lock_guard lock(monitor());
            m_entries.removeAt(index);
            return;
        }
    });
}

QList<KTNSProgressRegistry::Entry> KTNSProgressRegistry::entries() const {
    std::lock_guard lock(monitor());
    return m_entries;
}

QList<KTNSProgress::Pointer> KTNSProgressRegistry::progresses() const {
    QList<KTNSProgress::Pointer> living;
    for (const Entry &entry : entries()) {
        if (const auto progress = entry.progress.lock())
            living.append(std::static_pointer_cast<KTNSProgress>(progress));
    }
    return living;
}

QVariant KTNSProgressRegistry::valueForKey(const QString &key) const {
    if (key != allProgressesKey)
        return Object::valueForKey(key);
    QVariantList list;
    for (const Entry &entry : entries())
        list.append(QVariant::fromValue(entry.progress));
    return list;
}
