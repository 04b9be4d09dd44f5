#pragma once

#include "Platform/Settings/Secrets.h"

#include <mutex>

/// Secrets in one encrypted file, with its key in a second one; for machines without a Secret Service. Both
/// are readable by this user only. Damaged ones are set aside.
class FileSecrets : public Secrets {
public:
    explicit FileSecrets(const QString &folder)
        : m_folder(folder) {}

    Result add(const Attributes &attributes, const QByteArray &secret, const QString &label) override;
    Result find(const Attributes &attributes, QList<Item> *items) override;
    Result update(const Attributes &attributes, const QByteArray &secret, const Attributes &changed) override;
    Result remove(const Attributes &attributes) override;

private:
    struct Entry : Item {
        QString label;
    };
    /// False when there are items that can't be read now, also because their key is missing.
    bool load(QList<Entry> *entries) const;
    Result save(const QList<Entry> &entries) const;
    /// Made on first use. Null when it can't be read or written.
    QByteArray keyForWriting() const;

    QString itemsPath() const { return m_folder + u"/items"_s; }
    QString keyPath() const { return m_folder + u"/key"_s; }

    const QString m_folder;
    std::mutex m_mutex;
};
