#pragma once

#include <QObject>

#include <functional>

/// Hears what the fingerprint service says of a finger. The bus can only call a named slot, and Qt has none
/// for such a message.
class FingerprintStatus : public QObject {
    Q_OBJECT
public:
    std::function<void(const QString &result, bool isDone)> changed;

public Q_SLOTS:
    void verifyStatus(const QString &result, bool isDone) {
        if (changed)
            changed(result, isDone);
    }
};
