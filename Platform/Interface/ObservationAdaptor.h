#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Object.h"

#include <QObject>
#include <QPointer>

/// Lets a widget follow a key of `object`: `call` runs on the main thread after each change, at once when the
/// change is made there, for as long as `receiver` lives. Called on the main thread.
inline void observeFor(QObject *receiver, const ObjectPointer &object, const QString &key,
    std::function<void(const Change &)> call, unsigned options = ObserveNew | ObserveInitial) {
    auto deliver = [receiver = QPointer(receiver), call = std::move(call)](const Change &change) {
        if (MainLoop::shared().isMainThread()) {
            if (receiver)
                call(change);
            return;
        }
        MainLoop::shared().post([receiver, call, change] {
            if (receiver)
                call(change);
        });
    };
    auto observation = std::make_shared<Observation>(object->observe(key, std::move(deliver), options));
    QObject::connect(receiver, &QObject::destroyed, [observation] { observation->end(); });
}
