#pragma once

#include "Sonvera/ServiceClients/ServiceConnection.h"

struct DropboxAddresses {
    QString api = u"https://api.dropboxapi.com"_s;
    QString content = u"https://content.dropboxapi.com"_s;
    QString web = u"https://www.dropbox.com"_s;
};

/// Dropbox, API version 2. Items are named by their paths; the root's is empty.
class DropboxClient : public CloudClient {
public:
    /// Larger files go up in pieces.
    static constexpr qint64 largestSingleUpload = 149999999;

    explicit DropboxClient(const DropboxAddresses &addresses = {})
        : m_addresses(addresses) {}

    CloudSignIn signIn(const QVariantMap &addresses) const override;
    QVariantMap information(const QString &item, Error *error, const Progress &progress) override;
    std::optional<Items> children(const QString &folder, Error *error, const Progress &progress) override;
    QVariantMap createFolder(const CloudItem &folder, Error *error, const Progress &progress) override;
    QVariantMap copy(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    /// Dates can't be changed.
    QVariantMap change(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    bool remove(const QString &item, Error *error, const Progress &progress) override;
    QVariantMap upload(const CloudUpload &upload, Error *error, const Progress &progress) override;
    bool download(const QString &item, const QString &toFile, const QString &mimeType, Error *error,
        const Progress &progress) override;
    /// The query is what "search_v2" takes. A match that is no item is an empty one.
    std::optional<Page> search(
        const QVariantMap &query, const QString &next, Error *error, const Progress &progress) override;

protected:
    void open(const CloudAccess &access) override;

private:
    /// The route's answer; nothing after a failure.
    std::optional<QVariantMap> ask(
        const QString &route, const QVariantMap &arguments, Error *error, const Progress &progress);
    ServiceRequest contentRequest(const QString &route, const QVariantMap &arguments) const;
    QVariantMap uploadAtOnce(
        const QVariantMap &commit, const QString &file, qint64 size, Error *error, const Progress &progress);
    QVariantMap uploadInPieces(
        const QVariantMap &commit, const QString &file, qint64 size, Error *error, const Progress &progress);

    const DropboxAddresses m_addresses;
    std::unique_ptr<ServiceConnection> m_connection;
};
