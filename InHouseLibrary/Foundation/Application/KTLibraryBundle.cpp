/*
 * Finds the library's texts, data and pictures in a folder below the application's resources. The
 * base class chooses the language at init, and then the folder is opened, at a path that the
 * settings can change. Data and pictures are sought in the override bundle first and in the folder
 * second. Texts go the other way round: the folder, the application, then the override bundle with
 * the last word.
 */
#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "Platform/Kernel/SystemLog.h"

const std::shared_ptr<KTLibraryBundle> &KTLibraryBundle::mainBundle() {
    static const auto &bundle = *new std::shared_ptr<KTLibraryBundle>(make<KTLibraryBundle>());
    return bundle;
}

void KTLibraryBundle::init() {
    // This asks the virtual localizations(), so the language is chosen from the list below.
    KTNSLibraryBundle::init();
    m_bundle = Bundle::bundleWithPath(Bundle::mainBundle()->path() + u'/' + bundleRelativePath());
    if (!m_bundle)
        systemLog("KTLibrary: Error, could not find KTLibrary.bundle");
}

QStringList KTLibraryBundle::localizations() const {
    return {u"English"_s, u"French"_s, u"German"_s, u"Spanish"_s, u"Italian"_s, u"Portuguese"_s};
}

QString KTLibraryBundle::bundleRelativePath() const {
    const QString path = KTLibrarySettings::sharedSettings().objectForKey(u"KTBundlePath"_s).toString();
    return path.isEmpty() ? u"KTLibrary.bundle"_s : path;
}

QString KTLibraryBundle::relativePathForResource(const QString &name, const QString &type) const {
    // "Icon" and "png" give "KTLibrary.bundle/Icon.png" with the default folder; without a type
    // the dot is left out too.
    return bundleRelativePath() + u'/' + name + (type.isEmpty() ? QString() : u'.' + type);
}

QString KTLibraryBundle::localizedStringForKey(const QString &key, const QString &table) const {
    QString text = m_bundle ? m_bundle->localizedString(key, {}, table) : QString();
    // A text equal to its key counts as missing. The application is asked next, and the key itself
    // is the last resort.
    if (text.isEmpty() || text == key)
        text = Bundle::mainBundle()->localizedString(key, key, table);
    return overrideBundle() ? overrideBundle()->localizedString(key, text, table) : text;
}

MappedFile KTLibraryBundle::dataForResource(
    const QString &name, const QString &type, const QString &localization) const {
    for (const auto &bundle : {overrideBundle(), m_bundle}) {
        const QString path = bundle ? bundle->pathForResource(name, type, localization) : QString();
        if (path.isEmpty())
            continue;
        // A file that is found but can't be opened is passed over like a missing one, so the next
        // bundle gets its turn.
        if (const MappedFile data = MappedFile::open(path); !data.isNull())
            return data;
    }
    return {};
}

QImage KTLibraryBundle::loadImage(const QString &name) const {
    for (const auto &bundle : {overrideBundle(), m_bundle}) {
        if (!bundle)
            continue;
        const Lookup lookup = [&](const QString &resource, const QString &type) {
            const QString path = bundle->pathForResource(resource, type, currentLocalization());
            return path.isEmpty() ? MappedFile() : MappedFile::open(path);
        };
        for (const QString &variant : deviceVariants())
            if (const QImage image = densestImage(name, {variant}, lookup); !image.isNull())
                return image;
    }
    return {};
}

InterfaceImage KTLibraryBundle::KT_imageNamed(const QString &lightName, const QString &darkName) {
    return {KT_imageNamed(lightName), KT_imageNamed(darkName)};
}

InterfaceImage KTLibraryBundle::KT_stretchableImageNamed(
    const QString &lightName, const QString &darkName, int leftCapWidth, int topCapHeight) {
    return {KT_imageNamed(lightName), KT_imageNamed(darkName), leftCapWidth, topCapHeight};
}
