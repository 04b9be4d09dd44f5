#include "Platform/Settings/Bundle.h"

#include "Platform/Formats/StringTable.h"
#include "Platform/Formats/UserLocale.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Settings/ResourceFolder.h"

#include <QDir>
#include <QFile>
#include <QLocale>

namespace {
const QString languageFolder = u".lproj"_s;

// Some bundles name their languages by their English names.
QString languageCode(const QString &localization) {
    static const QHash<QString, QString> codes{{u"English"_s, u"en"_s}, {u"French"_s, u"fr"_s},
        {u"German"_s, u"de"_s}, {u"Spanish"_s, u"es"_s}, {u"Italian"_s, u"it"_s}, {u"Portuguese"_s, u"pt"_s},
        {u"Japanese"_s, u"ja"_s}};
    return codes.value(localization, localization);
}
} // namespace

const std::shared_ptr<Bundle> &Bundle::mainBundle() {
    static const std::shared_ptr<Bundle> bundle = [] {
        std::shared_ptr<Bundle> made(new Bundle(resourceFolder()));
        setTextLanguage(languageCode(made->m_localization));
        return made;
    }();
    return bundle;
}

std::shared_ptr<Bundle> Bundle::bundleWithPath(const QString &path) {
    return QFileInfo(path).isDir() ? std::shared_ptr<Bundle>(new Bundle(path)) : nullptr;
}

Bundle::Bundle(const QString &path)
    : m_path(path)
    , m_localization(preferredLocalizations(localizations()).value(0)) {}

QStringList Bundle::localizations() const {
    QStringList names;
    for (const QString &folder : QDir(m_path).entryList({u'*' + languageFolder}, QDir::Dirs, QDir::Name))
        names += folder.chopped(languageFolder.size());
    return names;
}

QStringList Bundle::preferredLocalizations(const QStringList &localizations) {
    QStringList preferred;
    const auto addMatches = [&](const QString &language) {
        for (const QString &localization : localizations)
            if (languageCode(localization) == language && !preferred.contains(localization))
                preferred += localization;
    };
    for (const QString &language : QLocale().uiLanguages()) {
        addMatches(language);
        addMatches(language.section(u'-', 0, 0));
    }
    if (preferred.isEmpty())
        addMatches(u"en"_s);
    return preferred.isEmpty() ? localizations.first(std::min<qsizetype>(1, localizations.size()))
                               : preferred;
}

const QHash<QString, QString> &Bundle::table(const QString &name) const {
    std::lock_guard lock(m_mutex);
    const auto known = m_tables.find(name);
    if (known != m_tables.end())
        return known->second;
    QFile file(pathForResource(name, u"strings"_s, m_localization));
    int errorLine = 0;
    QHash<QString, QString> texts;
    if (!file.fileName().isEmpty() && file.open(QFile::ReadOnly))
        texts = readStringTable(file.readAll(), &errorLine);
    if (errorLine)
        systemLog("%@ can't be read beyond line %d.", file.fileName(), errorLine);
    return m_tables.emplace(name, texts).first->second;
}

QString Bundle::localizedString(const QString &key, const QString &value, const QString &tableName) const {
    const auto &texts = table(tableName.isEmpty() ? u"Localizable"_s : tableName);
    const auto text = texts.constFind(key);
    if (text != texts.constEnd())
        return *text;
    return value.isEmpty() ? key : value;
}

QString Bundle::pathForResource(const QString &name, const QString &type, const QString &localization) const {
    const QString fileName = type.isEmpty() ? name : name + u'.' + type;
    const QString language = localization.isEmpty() ? m_localization : localization;
    for (const QString &path :
        {m_path + u'/' + fileName, m_path + u'/' + language + languageFolder + u'/' + fileName})
        if (QFileInfo(path).isFile())
            return path;
    return {};
}
