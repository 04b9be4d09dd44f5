#pragma once

#include "Platform/Files/MappedFile.h"
#include "Platform/Interface/InterfaceImage.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Settings/Bundle.h"

/// A resource that ships as code: a table of texts, or bytes.
class KTNSCompiledResource : public Object {
public:
    virtual QHash<QString, QString> dictionary() const { return {}; }
    virtual QByteArray data() const { return {}; }
};

/// The resources of a library. Those that ship as code are classes in the registry, named after the bundle,
/// the language, the resource and its type, in this order. The override bundle's texts and pictures win over
/// them.
class KTNSLibraryBundle : public Object {
public:
    void init();

    virtual QString bundleIdentifier() const { return u"KTNSLibraryBundle"_s; }
    virtual QStringList localizations() const;
    QString currentLocalization() const { return m_currentLocalization; }
    void setCurrentLocalization(const QString &localization);
    std::shared_ptr<Bundle> overrideBundle() const { return m_overrideBundle; }
    /// To be set once, at launch.
    void setOverrideBundle(const std::shared_ptr<Bundle> &bundle) { m_overrideBundle = bundle; }

    /// Never empty for a key that isn't: a missing text is answered with its key.
    virtual QString localizedStringForKey(const QString &key, const QString &table = {}) const;
    virtual MappedFile dataForResource(
        const QString &name, const QString &type, const QString &localization) const;
    MappedFile dataForResource(const QString &name, const QString &type) const {
        return dataForResource(name, type, m_currentLocalization);
    }
    /// Of the variants for this device and for denser screens, the best. Null when there is none. Main
    /// thread.
    QImage imageNamed(const QString &name);
    void clearImageCache() { m_imageCache.clear(); }

    /// The one bundle of a registered class; null, with a line in the system log, for an unknown one.
    static std::shared_ptr<KTNSLibraryBundle> bundleWithIdentifier(const QString &className);
    static QList<std::shared_ptr<KTNSLibraryBundle>> allBundles();

    // "en" and "English". Null for an unknown one; "Chinese" is "zh-Hans".
    static QString shortToLongLocalizationCode(const QString &code);
    static QString longToShortLocalizationCode(const QString &name);
    static QString otherLocalizationCode(const QString &code);

protected:
    /// Finds a resource by name and type.
    using Lookup = std::function<MappedFile(const QString &name, const QString &type)>;
    /// Past the cache.
    virtual QImage loadImage(const QString &name) const;
    /// What stands behind a picture's name in its variants for this device, the best first.
    static QStringList deviceVariants();
    /// Of the variants for denser screens, the best.
    static QImage densestImage(const QString &name, const QStringList &variants, const Lookup &lookup);

private:
    QString classNameForResource(const QString &name, const QString &type, const QString &localization) const;
    QHash<QString, QString> dictionaryForTable(const QString &table) const;

    QString m_currentLocalization;
    std::shared_ptr<Bundle> m_overrideBundle;
    mutable std::optional<QHash<QString, QString>> m_localizableStrings;
    QHash<QString, QImage> m_imageCache;
};
