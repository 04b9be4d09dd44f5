#pragma once

#include "InHouseLibrary/Storage/Remote/PlacingStore.h"
#include "InHouseLibrary/Storage/Remote/ServerNames.h"
#include "Platform/Network/FtpTransfer.h"

struct FtpOptions : PathOptions {
    /// Whether the server connects to us for data: -1. Else, we do.
    qint64 passiveMode = 0;

    static FtpOptions fromOptions(const QVariantMap &options);
    QString key() const;
};

/// An FTP server as a store; ftp URLs, or ftps for TLS from the first byte, with the login in them. May be
/// used from any thread. No server lets attributes be set.
class KTNSFileManagerFTP : public PlacingStore {
public:
    /// One for each FTPPassiveMode, FileNameEncoding and UnicodeNormalization.
    static std::shared_ptr<KTNSFileManagerFTP> defaultManagerWithOptions(const QVariantMap &options);
    static std::shared_ptr<KTNSFileManagerFTP> defaultManager() { return defaultManagerWithOptions({}); }

    void init(const FtpOptions &options = {}) { m_options = options; }
    /// In the wanted Unicode form.
    Url URLForNewItem(const Url &url, Error *error = nullptr) const override;

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;
    bool doFetchContents(
        const Url &url, const QString &toFile, Error *error, const Progress &progress) override;
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;

    std::optional<QStringList> listFolder(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    std::optional<AttributesList> itemsIn(const Url &url, Error *error, const Progress &progress) override;
    AttributesList hiddenItemsIn(const Url &url, const Progress &progress) override;
    std::function<Error(const Url &mark)> markMaker() override;
    bool renameItem(const Url &from, const Url &to, Error *error, const Progress &progress) override;
    bool removeFile(const Url &url, Error *error, const Progress &progress) override;
    bool removeEmptyFolder(const Url &url, Error *error, const Progress &progress) override;

private:
    /// The address as the server knows it, in its encoding. Null, with an error, for one that it can't know.
    Url wireUrl(const Url &url, Error *error) const;
    FtpAnswer run(FtpRequest request, const Progress &progress) const;
    Error runCommands(const Url &url, const QByteArrayList &commands, const Progress &progress) const;
    QVariantMap factsOf(const Url &wireUrl, Error *error, const Progress &progress);
    QVariantMap sizeAndDateOf(const Url &wireUrl, Error *error, const Progress &progress);
    std::optional<AttributesList> itemsByCommand(
        const QByteArray &command, const Url &url, Error *error, const Progress &progress) const;
    bool leadsToFolder(const Url &link, const Progress &progress);
    bool remove(const QByteArray &command, const Url &url, Error *error, const Progress &progress) const;

    FtpOptions m_options;
};
