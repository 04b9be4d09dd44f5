#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

/// What all stores beyond the network do alike.
class RemoteStore : public KTNSFileManager {
protected:
    enum class Place { Free, File, Folder };
    /// What stands at the address. Nothing, with an error, when the server can't tell: only its definite "not
    /// found" makes a place free.
    std::optional<Place> placeAt(const Url &url, Error *error, const Progress &progress);
    /// Whether something may be made or put there. Fails with FileWriteFileExists where something stands.
    bool isFree(const Url &url, Error *error, const Progress &progress);

    // What a refusal means that doesn't say it. Each answers the refusal itself if it finds nothing clearer.

    /// That the item is missing.
    Error reasonOfRefusedAccess(const Url &url, const Error &refusal, const Progress &progress);
    /// That something stands there, or that the folder is missing in which it should come to lie.
    Error reasonOfRefusedCreation(const Url &url, const Error &refusal, const Progress &progress);
    /// Only the latter: a part of the file may have come.
    Error reasonOfRefusedFile(const Url &url, const Error &refusal, const Progress &progress);
    /// An item's attributes as its folder lists them. Looks upwards until a folder answers.
    QVariantMap attributesInFolder(const Url &url, Error *error, const Progress &progress);
    /// A folder's items, without going into why that fails.
    virtual std::optional<QStringList> listFolder(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) {
        return doContentsOfDirectory(url, error, contentsAttributes, progress);
    }

    /// False, with an error, for a name with a "/": it would be taken for a place in another folder.
    static bool hasUsableName(const Url &url, Error *error);
    /// False for names that servers list and that would lead elsewhere.
    static bool isItemName(const QString &name);
    /// KTNSFileName without the "/" with which some stores list folders.
    static QString addressedName(const QVariantMap &attributes);
    static Url withoutEndSlash(const Url &url);

    /// Has a file written to a new one of this device. If its path is wanted, that one then is the item's
    /// copy in the web cache.
    MappedFile fetch(const Url &url, QString *cacheAbsolutePath, Error *error,
        const std::function<bool(const QString &file)> &write) const;
    /// By way of a file of this device.
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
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
