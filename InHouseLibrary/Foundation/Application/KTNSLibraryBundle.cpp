/*
 * Serves texts, data and pictures that are compiled in as classes, in the language chosen at init.
 * A resource's class name is put together from its parts and the class registry makes the object;
 * the override bundle and the application's main bundle are asked around that. The default text
 * table and the pictures found are kept in each bundle. Subclasses can replace the steps that load
 * data and pictures and still use the search by density. Bundles asked for by class name are made
 * once and shared.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLibraryBundle.h"

#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/SystemLog.h"

#include <QFileInfo>

namespace {
constexpr int densestScreen = 3;

// Searches take the first match, so the order counts: "Chinese" stands twice, and its way back
// leads to the earlier "zh-Hans".
const QList<std::pair<QString, QString>> &localizationCodes() {
    static const QList<std::pair<QString, QString>> codes{{u"en"_s, u"English"_s}, {u"fr"_s, u"French"_s},
        {u"de"_s, u"German"_s}, {u"es"_s, u"Spanish"_s}, {u"zh-Hans"_s, u"Chinese"_s},
        {u"ja"_s, u"Japanese"_s}, {u"it"_s, u"Italian"_s}, {u"pt"_s, u"Portuguese"_s},
        {u"ru"_s, u"Russian"_s}, {u"zh-Hant"_s, u"Chinese"_s}};
    return codes;
}

struct Registry {
    std::mutex mutex;
    std::map<QString, std::shared_ptr<KTNSLibraryBundle>> bundles;
};

Registry &registry() {
    static auto &registry = *new Registry;
    return registry;
}
} // namespace

QString KTNSLibraryBundle::shortToLongLocalizationCode(const QString &code) {
    for (const auto &[shortCode, longName] : localizationCodes())
        if (shortCode == code)
            return longName;
    return {};
}

QString KTNSLibraryBundle::longToShortLocalizationCode(const QString &name) {
    for (const auto &[shortCode, longName] : localizationCodes())
        if (longName == name)
            return shortCode;
    return {};
}

QString KTNSLibraryBundle::otherLocalizationCode(const QString &code) {
    const QString name = shortToLongLocalizationCode(code);
    // Works in both directions: "en" gives "English", "German" gives "de", and a name in neither
    // column gives null.
    return name.isNull() ? longToShortLocalizationCode(code) : name;
}

void KTNSLibraryBundle::init() {
    const QStringList own = localizations();
    QStringList common;
    // The application may write a language either way, so both forms are compared with the
    // library's own. "fr" and "nl" against "English" and "French" leave "French"; the null that
    // "nl" yields matches nothing.
    for (const QString &localization : Bundle::mainBundle()->localizations())
        for (const QString &candidate : {localization, otherLocalizationCode(localization)})
            if (own.contains(candidate))
                common += candidate;
    // Without a common language the choice is among all of the library's own. value(0) gives an
    // empty string when there is no choice at all.
    m_currentLocalization = Bundle::preferredLocalizations(common.isEmpty() ? own : common).value(0);
    if (common.isEmpty())
        systemLog("KT: App bundle current localization not found in library localization (using %@ library "
                  "localization).",
            m_currentLocalization);
}

QStringList KTNSLibraryBundle::localizations() const {
    systemLog(
        "KT: Calling default implementation for localizations in KTNSLibraryBundle simply querries app main "
        "bundle.");
    return Bundle::mainBundle()->localizations();
}

void KTNSLibraryBundle::setCurrentLocalization(const QString &localization) {
    m_currentLocalization = localization;
    // The kept table is in the former language; the next lookup loads the new one.
    m_localizableStrings.reset();
}

QString KTNSLibraryBundle::classNameForResource(
    const QString &name, const QString &type, const QString &localization) const {
    // For example "KTLibraryBundleEnglishLocalizablestrings". Classes must be registered under
    // exactly this spelling, without separators.
    return bundleIdentifier() + localization + name + type;
}

QHash<QString, QString> KTNSLibraryBundle::dictionaryForTable(const QString &table) const {
    const QString defaultTable = u"Localizable"_s;
    const bool isDefault = table.isEmpty() || table == defaultTable;
    if (isDefault && m_localizableStrings)
        return *m_localizableStrings;
    const auto resource = ClassRegistry::shared().make<KTNSCompiledResource>(
        classNameForResource(isDefault ? defaultTable : table, u"strings"_s, m_currentLocalization));
    const auto texts = resource ? resource->dictionary() : QHash<QString, QString>();
    // An empty result is kept as well, so a language without a default table costs only one search
    // in the registry.
    if (isDefault)
        m_localizableStrings = texts;
    return texts;
}

QString KTNSLibraryBundle::localizedStringForKey(const QString &key, const QString &table) const {
    const auto texts = dictionaryForTable(table);
    // Looks for the entry rather than its value: a key with an empty text counts as found, and
    // only an absent one goes on to the main bundle.
    const auto text = texts.constFind(key);
    const QString found =
        text != texts.constEnd() ? *text : Bundle::mainBundle()->localizedString(key, {}, table);
    return m_overrideBundle ? m_overrideBundle->localizedString(key, found, table) : found;
}

MappedFile KTNSLibraryBundle::dataForResource(
    const QString &name, const QString &type, const QString &localization) const {
    if (m_overrideBundle) {
        const QString path = m_overrideBundle->pathForResource(name, type, localization);
        if (const MappedFile data = path.isEmpty() ? MappedFile() : MappedFile::open(path); !data.isNull())
            return data;
    }
    // The class for the language comes first, then the one named without any language. The first
    // class that exists ends the search, even if its data is empty.
    for (const QString &language : {localization, QString()})
        if (const auto resource = ClassRegistry::shared().make<KTNSCompiledResource>(
                classNameForResource(name, type, language)))
            return MappedFile(resource->data());
    return {};
}

QImage KTNSLibraryBundle::imageNamed(const QString &name) {
    if (name.isEmpty())
        return {};
    if (const auto known = m_imageCache.constFind(name); known != m_imageCache.constEnd())
        return *known;
    // Only pictures that were found are kept. A missing one is searched for, and logged, at every
    // call.
    const QImage image = loadImage(name);
    if (image.isNull())
        systemLog("KT: Image named %@ not found in bundle.", name);
    else
        m_imageCache.insert(name, image);
    return image;
}

QImage KTNSLibraryBundle::loadImage(const QString &name) const {
    // All variants go in together, so density decides first here: on a pad "Icon@3x" comes before
    // "Icon~iPad@2x".
    return densestImage(name, deviceVariants(),
        [this](const QString &resource, const QString &type) { return dataForResource(resource, type); });
}

QStringList KTNSLibraryBundle::deviceVariants() {
    return deviceIdiom() == DeviceIdiom::Pad ? QStringList{u"~iPad"_s, QString()} : QStringList{QString()};
}

QImage KTNSLibraryBundle::densestImage(
    const QString &name, const QStringList &variants, const Lookup &lookup) {
    const QFileInfo parts(name);
    // For "Icon.png" on a pad the order is "Icon~iPad@3x", "Icon@3x", "Icon~iPad@2x", "Icon@2x",
    // "Icon~iPad", "Icon". Only the last dot separates the type, and folders in the name are
    // dropped.
    for (int scale = densestScreen; scale >= 1; --scale) {
        const QString suffix = scale == 1 ? QString() : u"@%1x"_s.arg(scale);
        for (const QString &variant : variants) {
            const MappedFile data = lookup(parts.completeBaseName() + variant + suffix, parts.suffix());
            if (data.isEmpty())
                continue;
            // The first variant with any bytes ends the search. If they can't be decoded, the
            // answer is a null image and no other variant is tried.
            QImage image = QImage::fromData(data.view());
            // Makes the size independent of density: 40 pixels at "@2x" are laid out as 20.
            image.setDevicePixelRatio(scale);
            return image;
        }
    }
    return {};
}

std::shared_ptr<KTNSLibraryBundle> KTNSLibraryBundle::bundleWithIdentifier(const QString &className) {
    // Held while the bundle is made, so two threads can't make two of a class. The mutex isn't
    // recursive, so making a bundle must not lead back here.
    std::lock_guard lock(registry().mutex);
    const auto known = registry().bundles.find(className);
    if (known != registry().bundles.end())
        return known->second;
    const auto bundle = ClassRegistry::shared().make<KTNSLibraryBundle>(className);
    // An unknown class leaves no entry, so a later call asks the registry again.
    if (bundle)
        registry().bundles.emplace(className, bundle);
    else
        systemLog("KT: No class matching bundle identifier %@.", className);
    return bundle;
}

QList<std::shared_ptr<KTNSLibraryBundle>> KTNSLibraryBundle::allBundles() {
    std::lock_guard lock(registry().mutex);
    QList<std::shared_ptr<KTNSLibraryBundle>> bundles;
    // Holds only what bundleWithIdentifier() has made so far, in the order of the class names.
    for (const auto &entry : registry().bundles)
        bundles += entry.second;
    return bundles;
}
