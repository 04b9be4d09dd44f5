/*
 * Keeps the settings of a property list in a map and locks it at each access, so that threads can
 * share it.
 */
#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"

#include "Platform/Formats/PropertyList.h"
#include "Platform/Interface/DeviceIdiom.h"
#include "Platform/Settings/Bundle.h"

KTLibrarySettings &KTLibrarySettings::sharedSettings() {
    static auto &settings =
        *new KTLibrarySettings(Bundle::mainBundle()->pathForResource(u"KTLibrarySettings"_s, u"plist"_s));
    return settings;
}

KTLibrarySettings::KTLibrarySettings(const QString &path)
    : m_settings(path.isEmpty() ? QVariantMap() : PropertyList::readFile(path).toMap()) {}

QVariant KTLibrarySettings::objectForKey(const QString &key) const {
    std::lock_guard lock(m_mutex);
    // contains() decides, not the value: a variant that is present counts even when its value is
    // empty.
    if (deviceIdiom() == DeviceIdiom::Pad)
        for (const QString &variant : {key + u"~iPad"_s, key + u"~ipad"_s})
            if (m_settings.contains(variant))
                return m_settings.value(variant);
    return m_settings.value(key);
}

void KTLibrarySettings::setObject(const QVariant &value, const QString &key) {
    std::lock_guard lock(m_mutex);
    // Goes under exactly this key; a pad's variant is set by its full name, such as
    // "KTBundlePath~iPad".
    m_settings.insert(key, value);
}

QVariantMap KTLibrarySettings::dictionary() const {
    std::lock_guard lock(m_mutex);
    return m_settings;
}
