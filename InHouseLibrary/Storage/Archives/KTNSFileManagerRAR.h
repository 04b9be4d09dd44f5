#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Optional/RarArchive.h"

inline const QString KTNSFileManagerRARErrorDomain = u"KTNSFileManagerRARErrorDomain"_s;
inline constexpr int KTNSFileManagerRARReadOnly = 101;

/// One RAR archive on disk as a store that can only be read. Where the program has no reader for such
/// archives the store is empty.
class KTNSFileManagerRAR : public KTNSFileManager {
public:
    /// Null: there is no store without an archive.
    static std::shared_ptr<KTNSFileManager> defaultManager() { return nullptr; }
    static std::shared_ptr<KTNSFileManagerRAR> managerForArchiveAtURL(const Url &url) {
        return make<KTNSFileManagerRAR>(url);
    }
    void init(const Url &archiveURL);

protected:
    Url doCreateDirectory(const Url &, bool, const QVariantMap &, Error *error, const Progress &) override;
    Url doCreateFileWithContents(
        const Url &, const MappedFile &, const QVariantMap &, Error *error, const Progress &) override;
    Url doCreateFileFromURL(
        const Url &, const Url &, const QVariantMap &, Error *error, const Progress &) override;
    Url doCopyItem(const Url &, const Url &, Error *error, const Progress &) override;
    Url doMoveItem(const Url &, const Url &, Error *error, const Progress &) override;
    bool doRemoveItem(const Url &, Error *error, const Progress &) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;
    Progress newProgress(Transfer transfer, const Url &url) const override;

private:
    static bool readonlyError(Error *error);

    std::shared_ptr<RarArchive> m_archive;
    QString m_archivePath;
};
