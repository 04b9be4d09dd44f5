#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/Containers.h"
#include "SonveraShared/Audio/AudioFileConverter.h"
#include "SonveraShared/Model/Recording.h"

namespace {

std::atomic<bool> useCloud = false;

/// Every file URL in a list of descriptions.
QList<Url> urlsOf(const QVariantList &descriptions) {
    QList<Url> urls;
    for (const QVariant &description : descriptions)
        if (const Url url = description.toMap().value(AudioFileConverterSourceDescriptionURL).value<Url>())
            urls.append(url);
    return urls;
}

QString comparablePath(const Url &url) {
    return url.path().normalized(QString::NormalizationForm_C);
}

} // namespace

QString Recording::documentsReferencePath() {
    return Containers::documents();
}

Url Recording::localReferenceURL() {
    return Url::fromFilePath(documentsReferencePath(), true);
}

Url Recording::ubiquitousReferenceURL() {
    const auto container = CloudContainer::shared();
    return container ? container->documentsURL() : Url();
}

QString Recording::absoluteFilePathFor(const QString &fileName) {
    return fileName.isNull() ? QString() : documentsReferencePath() + u'/' + fileName;
}

Url Recording::localURL() const {
    const QString name = fileName();
    return name.isEmpty() ? Url() : localReferenceURL().appendingPathComponent(name);
}

Url Recording::ubiquitousURL() const {
    const QString name = fileName();
    const Url folder = name.isEmpty() ? Url() : ubiquitousReferenceURL();
    return folder ? folder.appendingPathComponent(name) : Url();
}

Url Recording::currentURL() const {
    {
        const std::lock_guard lock(monitor());
        if (m_currentURL)
            return m_currentURL;
    }
    return isCurrentURLUbiquitous() ? ubiquitousURL() : localURL();
}

void Recording::setCurrentURL(const Url &url) {
    const bool isUbiquitous = url && KT_isUbiquitous(url);
    {
        const std::lock_guard lock(monitor());
        m_currentURL = url;
        m_row.ubiquitous = isUbiquitous ? 1 : -1;
        markChanged(Row);
    }
    identityDidChange();
}

bool Recording::isCurrentURLUbiquitous() const {
    const qint64 known = value(&RecordingRow::ubiquitous);
    if (known != 0)
        return known == 1;
    const Url inCloud = ubiquitousURL(), local = localURL();
    const qint64 found = inCloud && KT_fileExistsAtURLCoordinately(inCloud) ? 1
                         : local && KT_fileExistsAtURL(local)               ? -1
                                                                            : 0;
    if (found != 0)
        loading().setCurrentURLUbiquitous(found == 1);
    return found == 1;
}

void Recording::setCurrentURLUbiquitous(bool isUbiquitous) {
    const std::lock_guard lock(monitor());
    const qint64 state = isUbiquitous ? 1 : -1;
    if (std::exchange(m_row.ubiquitous, state) != state)
        markChanged(Row);
}

bool Recording::makeRecordingUbiquitous(Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}

bool Recording::makeRecordingUnubiquitous(Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}

bool Recording::useiCloud() {
    return useCloud;
}

void Recording::setUseiCloud(bool useiCloud) {
    useCloud = useiCloud;
}

ReservedFileName Recording::reserveUniqueFileName(const QString &, const QString &) {
    return nullptr;
}

QString Recording::uniqueFileNameWithExtension(const QString &extension, const QString &baseName) {
    const ReservedFileName name = reserveUniqueFileName(extension, baseName);
    return name ? *name : QString();
}

QStringList Recording::usedFileNames() const {
    QStringList names;
    for (const Url &url : usedURLs())
        names.append(url.lastPathComponent());
    const std::lock_guard lock(monitor());
    // Also while its folder can't be reached.
    if (!m_row.fileName.isEmpty())
        names.append(m_row.fileName);
    names.removeDuplicates();
    return names;
}

QList<Url> Recording::usedURLs() const {
    const std::lock_guard lock(monitor());
    QList<Url> urls = urlsOf(m_row.sourceFileDescriptions);
    if (m_currentURL)
        urls.append(m_currentURL);
    if (const auto &conversion = m_progresses[Conversion]) {
        const QVariantMap info = conversion->userInfo();
        urls += urlsOf(info.value(conversionSourceDescriptionsKey).toList());
        if (const Url destination = info.value(conversionDestinationURLKey).value<Url>())
            urls.append(destination);
    }
    return urls;
}

bool Recording::containsFileName(const QString &fileName) const {
    if (fileName.isEmpty())
        return false;
    if (fileName == this->fileName() || containsURL(localReferenceURL().appendingPathComponent(fileName)))
        return true;
    const Url folder = ubiquitousReferenceURL();
    return folder && containsURL(folder.appendingPathComponent(fileName));
}

bool Recording::containsURL(const Url &url) const {
    if (!url)
        return false;
    const QString path = comparablePath(url);
    const QList<Url> urls = usedURLs() + QList<Url>{currentURL()};
    return std::any_of(
        urls.begin(), urls.end(), [&](const Url &used) { return used && comparablePath(used) == path; });
}
