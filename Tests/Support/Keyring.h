#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Settings/Secrets.h"

#include <algorithm>
#include <map>

/// Can be locked, and can keep callers waiting.
class Keyring : public Secrets {
public:
    std::map<std::map<QString, QString>, QByteArray> items;
    std::atomic<bool> isLocked = false;
    /// Another one was deleted: what isn't here may have been there.
    std::atomic<bool> isNew = false;
    /// Whoever calls waits for it, if there is one.
    std::atomic<Semaphore *> gate = nullptr;
    std::atomic<int> calls = 0;

    Result add(const Attributes &attributes, const QByteArray &secret, const QString &) override {
        if (!enter())
            return Result::Unreachable;
        items[attributes.toStdMap()] = secret;
        return Result::Done;
    }
    Result find(const Attributes &attributes, QList<Item> *found) override {
        if (!enter())
            return Result::Unreachable;
        found->clear();
        for (const auto &[stored, secret] : items)
            if (has(stored, attributes))
                found->append({Attributes(stored), secret});
        return !found->isEmpty() ? Result::Done : isNew ? Result::NotInSight : Result::NotFound;
    }
    Result update(const Attributes &attributes, const QByteArray &secret, const Attributes &) override {
        if (!enter())
            return Result::Unreachable;
        if (!items.contains(attributes.toStdMap()))
            return Result::NotFound;
        items[attributes.toStdMap()] = secret;
        return Result::Done;
    }
    Result remove(const Attributes &attributes) override {
        if (!enter())
            return Result::Unreachable;
        return std::erase_if(items, [&](const auto &item) { return has(item.first, attributes); })
                   ? Result::Done
                   : Result::NotFound;
    }

private:
    static bool has(const std::map<QString, QString> &stored, const Attributes &attributes) {
        const auto wanted = attributes.toStdMap();
        return std::includes(stored.begin(), stored.end(), wanted.begin(), wanted.end());
    }
    bool enter() {
        ++calls;
        if (Semaphore *waited = gate)
            waited->wait();
        return !isLocked;
    }
};
