#pragma once

#include "Platform/Settings/Secrets.h"

/// Secrets in the desktop's Secret Service.
class ServiceSecrets : public Secrets {
public:
    enum class Availability { Present, Absent, Failing };
    /// Absent when there is no session bus, or nobody on it offers the service; failing when one can't be
    /// reached.
    static Availability availability();

    Result add(const Attributes &attributes, const QByteArray &secret, const QString &label) override;
    Result find(const Attributes &attributes, QList<Item> *items) override;
    Result update(const Attributes &attributes, const QByteArray &secret, const Attributes &changed) override;
    Result remove(const Attributes &attributes) override;
};
