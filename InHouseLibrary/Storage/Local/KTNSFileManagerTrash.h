#pragma once

#include "InHouseLibrary/Foundation/Collections/KTNSRecentItemList.h"
#include "InHouseLibrary/Storage/Local/KTNSFileManagerLocal.h"

/// The attribute that says where an item lay before (address); only of what was moved into the trash, or was
/// registered there.
inline const QString KTNSFileTrashedFrom = u"KTNSFileTrashedFrom"_s;

/// The trash: a folder whose items stay for 30 days and remember where they came from.
///
/// Its item URLs have the scheme "trash". What an entry of the list loses, loses its file: that is how items
/// expire. Items that others put into the folder, or take out of it, are noticed at the next listing of the
/// root.
class KTNSFileManagerTrash : public KTNSFileManagerLocal, public KTNSRecentItemListDelegate {
public:
    static std::shared_ptr<KTNSFileManagerTrash> defaultManager();
    static void setupDefaultManagerWithBaseURL(const Url &baseURL, const Url &archiveURL = {});

    void init(const Url &baseURL = {}, const Url &archiveURL = {});
    ~KTNSFileManagerTrash() override;

    /// The folder exists when answered.
    Url baseURL() const override;
    void setBaseURL(const Url &url) override;
    /// Where the list is kept: beside the folder, unless set otherwise.
    Url archiveURL() const;
    void setArchiveURL(const Url &url);
    /// While false, trashing removes.
    bool trashEnabled() const { return m_trashEnabled; }
    void setTrashEnabled(bool enabled) { m_trashEnabled = enabled; }
    double itemExpirationTime() { return recentList()->itemExpirationTime(); }
    void setItemExpirationTime(double seconds) { recentList()->setItemExpirationTime(seconds); }
    /// In bytes; 0 for none.
    quint64 sizeLimit() { return recentList()->weightLimit(); }
    void setSizeLimit(quint64 bytes) { recentList()->setWeightLimit(bytes); }
    /// One entry for each item in the folder: its name, its size, and the identifier of where it came from.
    std::shared_ptr<KTNSRecentItemList> recentList();

    /// Moves an item into the trash, unless it is there, and answers its file URL. Null, without an error,
    /// when trashing is off and the item was removed.
    Url urlForTrashingItemAtFileURL(
        const Url &url, const Url &overrideOriginalURL = {}, Error *error = nullptr);
    /// Whether trashing is on or off. Null only on failure.
    Url urlForMovingItemIntoTrash(
        const Url &url, const Url &overrideOriginalURL = {}, Error *error = nullptr);
    bool registerItemAtFileURL(const Url &url, const Url &originalURL = {}, Error *error = nullptr) {
        return bool(urlForTrashingItemAtFileURL(url, originalURL, error));
    }
    Url originalURLForItemAtURL(const Url &url, Error *error = nullptr);
    /// What is still being written stays.
    bool emptyTrashAndReturnError(Error *error = nullptr);
    void updateItemsRemovingNonCompliantIfNeeded() {
        recentList()->updateItemsRemovingNonCompliantIfNeeded();
    }
    /// Where files came from outlives a crash once this has answered true. Without it, it does so soon.
    bool saveRecentListToFile();
    static Url localURLForFileName(const QString &name);

    void recentItemListDidAddItem(
        KTNSRecentItemList *, const std::shared_ptr<KTNSRecentItemListItem> &, qint64) override {
        saveSoon();
    }
    void recentItemListDidRemoveItems(
        KTNSRecentItemList *list, const QVariantList &items, const IndexSet &indexes) override;
    void recentItemListDidMoveItem(
        KTNSRecentItemList *, const std::shared_ptr<KTNSRecentItemListItem> &, qint64, qint64) override {
        saveSoon();
    }

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    // Items are neither copied nor moved inside the trash.
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    bool doSetAttributes(const QVariantMap &attributes, const Url &ofItemAtURL, Error *error,
        const Progress &progress) override;

private:
    class Arrival;
    void loadRecentList();
    /// Null when there is none, or when it can't be read now.
    std::shared_ptr<KTNSRecentItemList> readArchive();
    /// Gives files their former places and dates once they can be read.
    void catchUpOnArchive();
    bool isArriving(const QString &name) const;
    /// For a program that runs for weeks and is then killed: files would lose their former places, and new
    /// ones inherit the dates of old ones.
    void saveSoon();
    bool writeRecentList();
    /// Runs the block while nobody else changes the list.
    void query(const std::function<void(KTNSRecentItemList &)> &block);
    /// After an item of `size` bytes was made at the URL.
    void noteCreation(const Url &url, qint64 size, const QVariant &origin);
    void changeWeight(const Url &url, qint64 difference);

    /// Taken before the list's own lock; m_mutex, which guards the plain values, after it.
    std::recursive_mutex m_loading;
    mutable std::mutex m_mutex;
    Url m_folder;
    Url m_archiveURL;
    QStringList m_arriving;
    std::shared_ptr<KTNSRecentItemList> m_recentList;
    /// Guarded by m_loading.
    bool m_isArchiveUnread = false;
    std::atomic<bool> m_trashEnabled = true;
    quint64 m_backgroundHandler = 0;
    Timer m_saving;
};
