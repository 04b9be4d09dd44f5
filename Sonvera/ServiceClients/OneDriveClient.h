#pragma once

#include "Sonvera/ServiceClients/ServiceConnection.h"

struct OneDriveAddresses {
    /// With the version; an account's own "api" replaces it.
    QString api = u"https://graph.microsoft.com/v1.0"_s;
    /// Where users sign in; an account's own "authority" replaces it.
    QString authority = u"https://login.microsoftonline.com/common"_s;
};

/// OneDrive, and the files of SharePoint sites. An item is named by its address below the service's:
/// "me/drive/items/7". A list of children is named by its own: "me/drive/items/7/children", "me/drives".
class OneDriveClient : public CloudClient {
public:
    /// Larger files go up in pieces.
    static constexpr qint64 largestSingleUpload = 250 << 20;

    explicit OneDriveClient(const OneDriveAddresses &addresses = {})
        : m_addresses(addresses) {}

    CloudSignIn signIn(const QVariantMap &addresses) const override;
    QVariantMap information(const QString &item, Error *error, const Progress &progress) override;
    std::optional<Items> children(const QString &folder, Error *error, const Progress &progress) override;
    QVariantMap createFolder(const CloudItem &folder, Error *error, const Progress &progress) override;
    /// Answers the copy's "id" only.
    QVariantMap copy(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    QVariantMap change(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    bool remove(const QString &item, Error *error, const Progress &progress) override;
    /// Dates are left to change(), as not every way takes them.
    QVariantMap upload(const CloudUpload &upload, Error *error, const Progress &progress) override;
    bool download(const QString &item, const QString &toFile, const QString &mimeType, Error *error,
        const Progress &progress) override;
    /// Looks for the query's "text" in its "folder".
    std::optional<Page> search(
        const QVariantMap &query, const QString &next, Error *error, const Progress &progress) override;

    QString lastingUploadAddress(const CloudUpload &upload, qint64 size) const override;
    std::optional<Authorization> authorizationForUpload(
        const QString &address, Error *error, const Progress &progress) override;

protected:
    void open(const CloudAccess &access) override;

private:
    QString address(const QString &item) const { return m_addresses.api + u'/' + item; }
    /// Of an item by its name, whether or not it's there.
    QString address(const CloudItem &item) const;
    /// A site's own actions have a prefix.
    QString action(const QString &name) const { return m_isSite ? u"oneDrive."_s + name : name; }
    QString conflictOption() const;

    /// The service's answer; nothing after a failure.
    std::optional<QVariantMap> ask(const QString &method, const QString &address, const QVariant &body,
        Error *error, const Progress &progress);
    std::optional<Page> page(const QString &address, Error *error, const Progress &progress);
    /// What names a folder as a new place; empty after a failure.
    QVariantMap referenceTo(const QString &folder, Error *error, const Progress &progress);
    QVariantMap waitForCopy(const QString &monitor, Error *error, const Progress &progress);
    QVariantMap uploadAtOnce(
        const CloudUpload &upload, const QString &file, qint64 size, Error *error, const Progress &progress);
    QVariantMap uploadInPieces(
        const CloudUpload &upload, const QString &file, qint64 size, Error *error, const Progress &progress);

    OneDriveAddresses m_addresses;
    bool m_isSite = false;
    std::unique_ptr<ServiceConnection> m_connection;
};
