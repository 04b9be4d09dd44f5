#pragma once

#include "Platform/Files/CloudContainer.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <QFile>
#include <QTemporaryDir>

#include <map>

/// A cloud container whose service and other devices the test plays. It is the shared one while it lives in a
/// CloudForTest.
class SimulatedCloud : public CloudContainer {
public:
    void init();

    QString identityToken() const override;
    CloudTransfer download(const Url &url) const override;
    CloudTransfer upload(const Url &url) const override;
    bool startDownloading(const Url &url, Error *error) override;
    QList<Url> unresolvedConflictVersions(const Url &url) const override;
    void setConflictsResolved(const Url &url) override;
    bool removeOtherVersions(const Url &url, Error *error) override;

    /// Null for signing out.
    void signIn(const QString &token);
    /// Another device has saved the file, by its path in Documents. Its content isn't here yet.
    Url save(const QString &path, const QByteArray &contents);
    /// Takes the content of a file away from this device.
    void evict(const Url &url);
    /// Where a download is. With `isDone`, the content comes.
    void setDownload(const Url &url, const CloudTransfer &transfer);
    void setUpload(const Url &url, const CloudTransfer &transfer);
    /// Another device has saved the file at the same time.
    Url saveConflict(const Url &url, const QByteArray &contents);

    /// Downloads end as soon as they have begun.
    std::atomic<bool> isFast = false;
    /// Signalled when a download is asked for.
    Semaphore asked;
    /// While somebody holds it, searches get no answer.
    mutable std::mutex index;

private:
    QTemporaryDir m_folder;
    mutable std::mutex m_mutex;
    QString m_identity = u"somebody"_s;
    // By the files' numbers.
    std::map<qint64, QByteArray> m_away;
    std::map<qint64, CloudTransfer> m_downloads, m_uploads;
    /// Kept open, so that no other file gets the number of one that has gone.
    std::vector<std::unique_ptr<QFile>> m_placeholders;
    // By their paths.
    std::map<QString, QList<Url>> m_conflicts, m_resolved;
};

/// Has a test work with a cloud container.
class CloudForTest {
public:
    CloudForTest() { CloudContainer::setShared(m_cloud); }
    ~CloudForTest() { CloudContainer::setShared(nullptr); }
    CloudForTest(const CloudForTest &) = delete;
    CloudForTest &operator=(const CloudForTest &) = delete;
    SimulatedCloud *operator->() const { return m_cloud.get(); }

private:
    const std::shared_ptr<SimulatedCloud> m_cloud = make<SimulatedCloud>();
};
