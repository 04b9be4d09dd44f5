#pragma once

#include "Platform/Kernel/Object.h"

#include <QVariantMap>

/// One notice: its name, who posted it, and what it says.
struct Notification {
    QString name;
    ObjectPointer object;
    QVariantMap userInfo;
};

/// Hands notices by name to whoever asked for them, on the posting thread, before post() returns.
class NotificationCenter {
public:
    static NotificationCenter &defaultCenter();

    void post(const QString &name, const ObjectPointer &object = nullptr, const QVariantMap &userInfo = {});
    /// The block is called until the Observation goes. With an object, only for that object's notices.
    [[nodiscard]] Observation addObserver(const QString &name,
        std::function<void(const Notification &)> block, const ObjectPointer &object = nullptr);

private:
    struct Private;
    NotificationCenter();
    ~NotificationCenter();
    std::unique_ptr<Private> d;
};
