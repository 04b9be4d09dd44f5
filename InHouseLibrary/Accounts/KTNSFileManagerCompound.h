#pragma once

#include "InHouseLibrary/Accounts/KTACAccount.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"

inline const QString KTNSFileManagerCompoundErrorDomain = u"KTNSFileManagerCompoundErrorDomain"_s;

/// A store as a folder of a tree.
struct KTNSFileManagerCompoundItem {
    std::shared_ptr<KTNSFileManager> fileManager;
    /// What the folder stands for, in the store.
    Url baseURL;
    /// The folder's name.
    QString name;
    /// Null for the name.
    QString displayName = {};
    /// The account that the store was made from, if any.
    KTACAccount::Pointer account = nullptr;
};

/// Several stores as one: each is a folder at the root. Copies and moves lead from one to another, through
/// this device.
///
/// Only the path of its URLs counts. Stores come and go while nobody else uses the tree; all else may be used
/// from any thread.
class KTNSFileManagerCompound : public KTNSFileManager {
public:
    /// Whether paths show the names that users know, and the titles of accounts. Set before stores are added.
    bool useDisplayNameForName() const { return m_usesDisplayNames; }
    void setUseDisplayNameForName(bool usesDisplayNames) { m_usesDisplayNames = usesDisplayNames; }

    /// Where two have the same name, it leads to the later one.
    void addFileManager(const KTNSFileManagerCompoundItem &item) { m_items << item; }
    /// Leaves out accounts that no store serves.
    void addFileManagersForAccountList(const QList<KTACAccount::Pointer> &accounts);
    void removeFileManagerWithName(const QString &name);
    void removeAllFileManagers() { m_items.clear(); }
    /// In the order in which they were added.
    const QList<KTNSFileManagerCompoundItem> &fileManagerItemList() const { return m_items; }

    /// Null for the root, and for a name that no store has.
    const KTNSFileManagerCompoundItem *fileManagerItemForURL(const Url &url) const;
    KTACAccount::Pointer accountForURL(const Url &url) const;
    /// The item's URL in its store.
    Url fileManagerURLForURL(const Url &url) const;

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    /// Fails when the source can't be removed after the copy; both are there then.
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;
    QVariantMap doAttributesOfFileSystem(const Url &url, Error *error, const Progress &progress) override;

private:
    /// An item in its store.
    struct Place {
        const KTNSFileManagerCompoundItem *item = nullptr;
        Url url;
        KTNSFileManager *operator->() const { return item->fileManager.get(); }
        explicit operator bool() const { return item; }
    };
    /// False, with the error, for a path that leads to no store.
    Place placeOf(const Url &url, Error *error) const;
    /// Whether the store itself can copy from one to the other.
    static bool areInOneStore(const Place &one, const Place &other);
    /// The tree's URL for one that the store has answered.
    Url URLForFileManagerURL(const Url &url, const Place &place, const Url &creatingURL) const;

    QList<KTNSFileManagerCompoundItem> m_items;
    bool m_usesDisplayNames = false;
};
