#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"

class KTNSFileManagerObservable;

/// Decides what an observable store may do, and hears of what it did. Called on the threads that use the
/// store.
class KTNSFileManagerObservableDelegate {
public:
    using Manager = KTNSFileManagerObservable;
    virtual ~KTNSFileManagerObservableDelegate() = default;

    /// Whether the item may be touched at all.
    virtual bool canAccessItemAtURL(Manager *, const Url &, Error *) { return true; }
    virtual bool shouldCopyItemAtURL(Manager *, const Url &, const Url &) { return true; }
    virtual void didCopyItemAtURL(Manager *, const Url &, const Url &) {}
    virtual bool shouldMoveItemAtURL(Manager *, const Url &, const Url &) { return true; }
    virtual void didMoveItemAtURL(Manager *, const Url &, const Url &) {}
    /// Either the file or the data is null.
    virtual bool shouldCreateFileAtURL(
        Manager *, const Url &, const Url &, const MappedFile &, const QVariantMap &) {
        return true;
    }
    virtual void didCreateFileAtURL(
        Manager *, const Url &, const Url &, const MappedFile &, const QVariantMap &) {}
    virtual bool shouldCreateDirectoryAtURL(Manager *, const Url &, bool, const QVariantMap &) {
        return true;
    }
    virtual void didCreateDirectoryAtURL(Manager *, const Url &, bool, const QVariantMap &) {}
    virtual bool shouldRemoveItemAtURL(Manager *, const Url &) { return true; }
    virtual void didRemoveItemAtURL(Manager *, const Url &) {}
    virtual bool shouldSetAttributes(Manager *, const QVariantMap &, const Url &) { return true; }
    virtual void didSetAttributes(Manager *, const QVariantMap &, const Url &) {}
};

/// Puts a delegate's policy in front of another store.
class KTNSFileManagerObservable : public KTNSFileManager {
public:
    void init(const std::shared_ptr<KTNSFileManager> &fileManager,
        const std::weak_ptr<KTNSFileManagerObservableDelegate> &delegate);
    static std::shared_ptr<KTNSFileManagerObservable> fileManagerWithFileManager(
        const std::shared_ptr<KTNSFileManager> &fileManager,
        const std::weak_ptr<KTNSFileManagerObservableDelegate> &delegate);

    const std::shared_ptr<KTNSFileManager> &fileManager() const { return m_fileManager; }
    /// Once it is gone, everything is allowed.
    std::shared_ptr<KTNSFileManagerObservableDelegate> delegate() const { return m_delegate.lock(); }

protected:
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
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
    using Delegate = KTNSFileManagerObservableDelegate;

    bool canAccess(const QList<Url> &urls, Error *error);
    Url createFile(const Url &url, const Url &contentsFromURL, const MappedFile &contents,
        const QVariantMap &attributes, Error *error, const Progress &progress);
    /// Asks, runs the operation, and tells of its success.
    template <typename Answer>
    Answer change(const QList<Url> &urls, const std::function<bool(Delegate &)> &should,
        const std::function<Answer()> &operation, const std::function<void(Delegate &)> &did, Error *error,
        const Progress &progress);

    std::shared_ptr<KTNSFileManager> m_fileManager;
    std::weak_ptr<KTNSFileManagerObservableDelegate> m_delegate;
};
