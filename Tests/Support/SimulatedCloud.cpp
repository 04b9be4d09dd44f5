#include "Tests/Support/SimulatedCloud.h"

#include "Platform/Files/FileCoordinator.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/NotificationCenter.h"

#include <gtest/gtest.h>

namespace {
template <typename Key, typename Value>
Value valueFor(const std::map<Key, Value> &map, const Key &key) {
    const auto found = map.find(key);
    return found == map.end() ? Value() : found->second;
}

/// Stays with a file that is moved.
qint64 numberOf(const Url &url) {
    return FileManager::defaultManager()
        .attributesOfItem(url.path())
        .value(FileAttribute::fileNumber)
        .toLongLong();
}
} // namespace

void SimulatedCloud::init() {
    const Url folder = Url::fromFilePath(m_folder.filePath("container"), true);
    EXPECT_TRUE(FileManager::defaultManager().createFolder(folder.path() + "/Documents", true));
    CloudContainer::init(folder);
}

QString SimulatedCloud::identityToken() const {
    const std::lock_guard lock(m_mutex);
    return m_identity;
}

void SimulatedCloud::signIn(const QString &token) {
    {
        const std::lock_guard lock(m_mutex);
        m_identity = token;
    }
    NotificationCenter::defaultCenter().post(NSUbiquityIdentityDidChangeNotification);
}

CloudTransfer SimulatedCloud::download(const Url &url) const {
    const qint64 number = numberOf(url);
    const std::lock_guard lock(m_mutex);
    return valueFor(m_downloads, number);
}

CloudTransfer SimulatedCloud::upload(const Url &url) const {
    const std::lock_guard waiting(index);
    const qint64 number = numberOf(url);
    const std::lock_guard lock(m_mutex);
    return valueFor(m_uploads, number);
}

bool SimulatedCloud::startDownloading(const Url &url, Error *error) {
    if (!CloudContainer::startDownloading(url, error))
        return false;
    setDownload(url, {.isDone = isFast, .isRunning = true});
    asked.signal();
    return true;
}

Url SimulatedCloud::save(const QString &path, const QByteArray &contents) {
    const Url url = documentsURL().appendingPathComponent(path);
    EXPECT_TRUE(FileManager::defaultManager().writeFile({}, url.path()));
    auto file = std::make_unique<QFile>(url.path());
    EXPECT_TRUE(file->open(QFile::ReadWrite) && file->resize(contents.size()));
    const qint64 number = numberOf(url);
    {
        const std::lock_guard lock(m_mutex);
        m_placeholders.push_back(std::move(file));
        m_away[number] = contents;
        m_downloads[number] = {.isDone = false};
    }
    transfersDidChange();
    return url;
}

void SimulatedCloud::evict(const Url &url) {
    const QByteArray contents = FileManager::defaultManager().contentsOfFile(url.path());
    const QString name = url.path().mid(documentsURL().path().size() + 1);
    save(name, contents);
}

void SimulatedCloud::setDownload(const Url &url, const CloudTransfer &transfer) {
    const qint64 number = numberOf(url);
    {
        const std::lock_guard lock(m_mutex);
        m_downloads[number] = transfer;
        if (const auto away = m_away.find(number); transfer.isDone && away != m_away.end()) {
            EXPECT_TRUE(FileManager::defaultManager().writeFile(away->second, url.path()));
            m_away.erase(away);
        }
    }
    transfersDidChange();
}

void SimulatedCloud::setUpload(const Url &url, const CloudTransfer &transfer) {
    const qint64 number = numberOf(url);
    {
        const std::lock_guard lock(m_mutex);
        m_uploads[number] = transfer;
    }
    transfersDidChange();
}

Url SimulatedCloud::saveConflict(const Url &url, const QByteArray &contents) {
    Url version;
    {
        const std::lock_guard lock(m_mutex);
        QList<Url> &versions = m_conflicts[url.path()];
        version = Url::fromFilePath(
            m_folder.filePath(QString::number(versions.size()) + '.' + url.lastPathComponent()), false);
        versions.append(version);
    }
    EXPECT_TRUE(FileManager::defaultManager().writeFile(contents, version.path()));
    FileCoordinator::itemGainedVersion(url, version);
    return version;
}

QList<Url> SimulatedCloud::unresolvedConflictVersions(const Url &url) const {
    const std::lock_guard lock(m_mutex);
    return valueFor(m_conflicts, url.path());
}

void SimulatedCloud::setConflictsResolved(const Url &url) {
    const std::lock_guard lock(m_mutex);
    m_resolved[url.path()] += std::exchange(m_conflicts[url.path()], {});
}

bool SimulatedCloud::removeOtherVersions(const Url &url, Error *error) {
    setConflictsResolved(url);
    const std::lock_guard lock(m_mutex);
    const QList<Url> versions = std::exchange(m_resolved[url.path()], {});
    return std::all_of(versions.begin(), versions.end(),
        [&](const Url &version) { return FileManager::defaultManager().removeItem(version.path(), error); });
}
