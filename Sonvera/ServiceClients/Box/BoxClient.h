#pragma once

#include "Sonvera/ServiceClients/Box/BoxCalls.h"

/// Box. An item is named by its kind and number: "files/7", "folders/7"; where only a folder can be meant, by
/// the number. The dates in answered items are Dates.
class BoxClient : public CloudClient {
public:
    /// Larger files go up in pieces.
    static constexpr quint64 largestSingleUpload = 50'000'000;

    explicit BoxClient(const BoxAddresses &addresses = {})
        : m_addresses(addresses) {}

    CloudSignIn signIn(const QVariantMap &addresses) const override;
    QVariantMap information(const QString &item, Error *error, const Progress &progress) override;
    std::optional<Items> children(const QString &folder, Error *error, const Progress &progress) override;
    /// The service takes no dates for folders.
    QVariantMap createFolder(const CloudItem &folder, Error *error, const Progress &progress) override;
    QVariantMap copy(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    /// Nor with changes.
    QVariantMap change(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) override;
    bool remove(const QString &item, Error *error, const Progress &progress) override;
    /// `replacing` is a file's number.
    QVariantMap upload(const CloudUpload &upload, Error *error, const Progress &progress) override;
    bool download(const QString &item, const QString &toFile, const QString &mimeType, Error *error,
        const Progress &progress) override;
    /// Looks for "text", which must not be empty, below "folder", if that is there: in names and contents, or
    /// with "onlyNames" only there, and with one of the "extensions", if there are any.
    std::optional<Page> search(
        const QVariantMap &query, const QString &next, Error *error, const Progress &progress) override;

protected:
    void open(const CloudAccess &access) override {
        m_calls = std::make_unique<BoxCalls>(access, m_addresses);
    }

private:
    /// By the kind in its name.
    const BoxItemsResourceManager &managerOf(const QString &item) const;
    QVariantMap send(const CloudUpload &upload, const DiskFile &source, const BoxFilesRequestBuilder &builder,
        Error *error, const Progress &progress);
    /// What stands at the upload's place, if it has the same contents.
    QVariantMap arrivedFile(const CloudUpload &upload, const DiskFile &source, const Progress &progress);

    const BoxAddresses m_addresses;
    std::unique_ptr<BoxCalls> m_calls;
};
