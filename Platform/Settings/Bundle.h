#pragma once

#include <QHash>
#include <QString>
#include <QStringList>
#include <QVariantMap>

#include <memory>
#include <mutex>

/// A folder of resources, some of them in folders named after a language ("en.lproj").
///
/// The language is chosen when the bundle is made, by the user's preference. Lookups may come from any
/// thread.
class Bundle {
public:
    /// The application's own.
    static const std::shared_ptr<Bundle> &mainBundle();
    /// Null when there is no such folder.
    static std::shared_ptr<Bundle> bundleWithPath(const QString &path);

    const QString &path() const { return m_path; }
    QStringList localizations() const;
    /// Those of `localizations` that the user prefers, best first; never empty unless the list is.
    static QStringList preferredLocalizations(const QStringList &localizations);

    /// The key's text; `value` when the table lacks it, or the key itself when that is empty.
    QString localizedString(const QString &key, const QString &value = {}, const QString &table = {}) const;
    /// Null when there is none. Looks in the folder itself, then in that of the language.
    QString pathForResource(const QString &name, const QString &type, const QString &localization = {}) const;

private:
    explicit Bundle(const QString &path);
    const QHash<QString, QString> &table(const QString &name) const;

    QString m_path;
    QString m_localization;
    mutable std::mutex m_mutex;
    mutable std::map<QString, QHash<QString, QString>> m_tables;
};
