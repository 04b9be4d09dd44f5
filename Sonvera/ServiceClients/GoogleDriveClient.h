#pragma once

#include "Sonvera/ServiceClients/ServiceConnection.h"

struct GoogleDriveAddresses {
    QString api = u"https://www.googleapis.com"_s;
    QString login = u"https://oauth2.googleapis.com"_s;
    QString accounts = u"https://accounts.google.com"_s;
};

/// Google Drive, API version 3. Items are named by their identifiers; "root" stands for the root's.
class GoogleDriveClient : public CloudClient {
public:
    /// Larger files go up in several. The service takes multiples of 256 KiB.
    static constexpr qint64 pieceSize = 149946368;

    explicit GoogleDriveClient(const GoogleDriveAddresses &addresses = {})
        : m_addresses(addresses) {}

    CloudSignIn signIn(const QVariantMap &addresses) const override;
    QVariantMap information(const QString &item, Error *error, const Progress &progress) override;
    /// By name.
    std::optional<Items> children(const QString &folder, Error *error, const Progress &progress) override;
    QVariantMap createFolder(const CloudItem &folder, Error *error, const Progress &progress) override;
    /// The service copies no folders.
    QVariantMap copy(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    /// The date of creation stays.
    QVariantMap change(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    /// For good: nothing goes to the trash.
    bool remove(const QString &item, Error *error, const Progress &progress) override;
    QVariantMap upload(const CloudUpload &upload, Error *error, const Progress &progress) override;
    bool download(const QString &item, const QString &toFile, const QString &mimeType, Error *error,
        const Progress &progress) override;
    /// The query's "q" is the service's condition.
    std::optional<Page> search(
        const QVariantMap &query, const QString &next, Error *error, const Progress &progress) override;

protected:
    void open(const CloudAccess &access) override;

private:
    using Parameters = TokenRequest::Fields;
    QString address(const QString &item, const Parameters &parameters) const;
    /// An item; empty after a failure.
    QVariantMap ask(const QString &method, const QString &address, const QVariant &body, Error *error,
        const Progress &progress);
    std::optional<Page> page(
        Parameters parameters, const QString &next, Error *error, const Progress &progress);
    /// Sends the file to the address that an upload was given.
    QVariantMap sendPieces(
        const Url &session, const QString &file, qint64 size, Error *error, const Progress &progress);

    const GoogleDriveAddresses m_addresses;
    std::unique_ptr<ServiceConnection> m_connection;
};
