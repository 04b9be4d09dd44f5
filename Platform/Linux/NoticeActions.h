#pragma once

#include <QObject>

#include <functional>

/// Hears from the notification service which notice the user has opened, and which has gone. The bus can only
/// call a named slot, and Qt has none for such a number.
class NoticeActions : public QObject {
    Q_OBJECT
public:
    std::function<void(quint32 number)> opened;
    /// Comes first, from services that know what lets a window come to the front.
    std::function<void(quint32 number, const QString &token)> activated;
    std::function<void(quint32 number)> closed;

public Q_SLOTS:
    void actionInvoked(uint number) {
        if (opened)
            opened(number);
    }
    void activationToken(uint number, const QString &token) {
        if (activated)
            activated(number, token);
    }
    void notificationClosed(uint number, uint) {
        if (closed)
            closed(number);
    }
};
