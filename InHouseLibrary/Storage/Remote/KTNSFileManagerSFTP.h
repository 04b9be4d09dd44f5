#pragma once

#include "InHouseLibrary/Storage/Remote/PlacingStore.h"

class KTNSLogger;
class SshSession;

// What the error of a server with another key than before tells of the two.
inline const QString KTNSFileManagerSFTPFormerKey = u"FormerFingerprint"_s;
inline const QString KTNSFileManagerSFTPPresentKey = u"PresentFingerprint"_s;

/// An SSH server as a store; sftp URLs with the login in them. May be used from any thread.
///
/// The key that a server shows first is remembered, and another one later is refused before it gets the
/// password. Servers whose only key is RSA, and signs in no way that is older than 2011, can't be reached.
class KTNSFileManagerSFTP : public PlacingStore {
public:
    /// One for each user and host.
    static std::shared_ptr<KTNSFileManagerSFTP> defaultManagerForHost(
        const QString &host, const QString &user);
    static std::shared_ptr<KTNSFileManagerSFTP> defaultManager() { return defaultManagerForHost({}, {}); }
    static const std::shared_ptr<KTNSLogger> &logger();

    // Kept in memory only.

    /// Under what name a server's key is remembered: the host, with the port unless it is 22.
    static QString keyHostOfURL(const Url &url);
    /// Null when none was seen.
    static QString fingerprintForHost(const QString &keyHost);
    /// Null forgets it, so that the next key is accepted.
    static void setFingerprint(const QString &fingerprint, const QString &forHost);

    /// Whether a server was refused because its key isn't the one that is remembered.
    static bool isOtherKey(const Error &error);

    /// Where the login begins, as a path from the server's root. Null on failure.
    QString homeOfURL(const Url &url, Error *error, const Progress &progress);

    KTNSFileManagerSFTP();
    ~KTNSFileManagerSFTP() override;

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;
    bool doFetchContents(
        const Url &url, const QString &toFile, Error *error, const Progress &progress) override;
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;

    std::optional<AttributesList> itemsIn(const Url &url, Error *error, const Progress &progress) override;
    bool renameItem(const Url &from, const Url &to, Error *error, const Progress &progress) override;
    bool removeFile(const Url &url, Error *error, const Progress &progress) override;
    bool removeEmptyFolder(const Url &url, Error *error, const Progress &progress) override;

private:
    using Command = std::function<bool(SshSession &session, const QByteArray &path, Error *error)>;
    /// On a session that was kept, or a new one; and once more on a new one when the kept one has gone.
    bool run(const Url &url, Error *error, const Progress &progress, const Command &command);
    std::unique_ptr<SshSession> takeSession(const Url &url);
    void saveSession(std::unique_ptr<SshSession> session);

    // Guarded by the monitor.
    /// All with the login that was used last.
    std::vector<std::unique_ptr<SshSession>> m_savedSessions;
};
