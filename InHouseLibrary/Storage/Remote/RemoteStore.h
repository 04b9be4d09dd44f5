#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

#include <QHash>

#include <mutex>

/// What all stores beyond the network do alike.
class RemoteStore : public KTNSFileManager {
protected:
    enum class Place { Free, File, Folder };
    /// What stands at the address. Nothing, with an error, when the server can't tell: only its definite "not
    /// found" makes a place free.
    std::optional<Place> placeAt(const Url &url, Error *error, const Progress &progress);
    /// Whether something may be made or put there. Fails with FileWriteFileExists where something stands.
    bool isFree(const Url &url, Error *error, const Progress &progress);
    // For servers whose refusal doesn't say whether an item is missing.

    /// The item's attributes as its folder lists them. Looks upwards until a folder answers.
    QVariantMap attributesInFolder(const Url &url, Error *error, const Progress &progress);
    /// That it's missing, or the refusal itself.
    Error reasonOfRefusedAccess(const Url &url, const Error &refusal, const Progress &progress);
    /// The folder's items, without going into why that fails.
    virtual std::optional<QStringList> listFolder(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
        return doContentsOfDirectory(url, error, contentsAttributes, progress);
    }
    /// For a creation that the server has refused without a clear word: whether something stands there, or
    /// the folder is missing that it should come to lie in. Else, the refusal itself.
    Error reasonOfRefusedCreation(const Url &url, const Error &refusal, const Progress &progress);
    /// A name with a "/" would be taken for a place in another folder.
    static bool hasUsableName(const Url &url, Error *error);
    /// For a new file that the server doesn't take: that the folder is missing, or the refusal itself.
    Error reasonOfRefusedFile(const Url &url, const Error &refusal, const Progress &progress);
    /// Of a folder, some stores list the name with a "/".
    static QString addressedName(const QVariantMap &attributes);
    static Url withoutEndSlash(const Url &url);
    /// Names that a server lists but that can't be an item's, or would lead elsewhere.
    static bool isItemName(const QString &name);

    /// Has a file written to a new one of this device. If its path is wanted, that one then is the item's
    /// copy in the web cache.
    MappedFile fetch(const Url &url, QString *cacheAbsolutePath, Error *error,
        const std::function<bool(const QString &file)> &write) const;

    /// Named after the file that it moves.
    Progress newProgress(Transfer transfer, const Url &url) const override;

    /// Lets only one operation at a time make something at an address: servers don't tell two of them apart.
    class Claim {
    public:
        /// Waits for the others; cancelling the progress ends that.
        Claim(const Url &url, const Progress &progress);
        ~Claim();
        Claim(const Claim &) = delete;
        Claim &operator=(const Claim &) = delete;

    private:
        QString m_address;
    };
};

/// The one manager for each set of options or account, made at first request. Itself never to be destroyed:
/// managers may have connections, and threads that use them, until the program has ended.
template <typename Manager>
class SharedManagers {
public:
    template <typename Make>
    std::shared_ptr<Manager> get(const QString &key, const Make &makeManager) {
        const std::lock_guard lock(m_mutex);
        auto &manager = m_managers[key];
        if (!manager)
            manager = makeManager();
        return manager;
    }

private:
    std::mutex m_mutex;
    QHash<QString, std::shared_ptr<Manager>> m_managers;
};

/// Sets KTNSFileName, by which an item can be addressed, from the bytes that a server knows it by; and a
/// readable name where they aren't text in the account's encoding.
void setNameFromBytes(QVariantMap *attributes, const QByteArray &name, quint32 encoding = 4);

/// How an account's server wants the names that it is given.
struct PathOptions {
    /// A number of TextEncoding.
    quint32 fileNameEncoding = 4;
    /// 1 to 4, as for KT_stringByChangingUnicodeNormalization(); 0 keeps names as they are.
    qint64 unicodeNormalization = 2;

    static PathOptions fromOptions(const QVariantMap &options);
    QString key() const;
    /// Null, with an error, when the encoding lacks a character.
    Url convert(const Url &url, Error *error) const;
};
