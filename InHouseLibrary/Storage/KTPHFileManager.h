#pragma once

#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Optional/PhotoLibrary.h"

#include <QCache>

/// The device's photo library as a store: albums are folders, and each file of a picture or film is a file.
///
/// Items have readable names beside the identifiers that address them. Without a library, or without leave to
/// use it, every operation fails. May be used from any thread but the main one.
class KTPHFileManager : public KTNSFileManager {
public:
    static std::shared_ptr<KTPHFileManager> defaultManager();
    /// Where new pictures belong. Null without a library.
    static Url URLForCameraRoll();

    // Both are set before the store is used.

    /// Leaves out the other files of a picture: its other form, and the film that belongs to it.
    bool hideAssociatedRepresentations() const { return m_hidesAssociated; }
    void setHideAssociatedRepresentations(bool hides) { m_hidesAssociated = hides; }
    /// Shows each picture or film as a folder "….phasset" that holds its files.
    bool groupRepresentationsInDirectories() const { return m_groups; }
    void setGroupRepresentationsInDirectories(bool groups) { m_groups = groups; }

    QImage thumbnailForURL(const Url &url, const QSizeF &preferredSize, Error *error = nullptr,
        const Progress &progress = nullptr);

protected:
    /// An album at the root, a folder inside a folder.
    Url doCreateDirectory(const Url &url, bool withIntermediateDirectories, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileWithContents(const Url &url, const MappedFile &contents, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCreateFileFromURL(const Url &url, const Url &contentsFromURL, const QVariantMap &attributes,
        Error *error, const Progress &progress) override;
    Url doCopyItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    Url doMoveItem(const Url &url, const Url &toURL, Error *error, const Progress &progress) override;
    /// From an album that permits it, a picture only leaves this album. What is deleted within half a second
    /// is deleted in one step, as the user may be asked each time.
    bool doRemoveItem(const Url &url, Error *error, const Progress &progress) override;
    std::optional<QStringList> doContentsOfDirectory(
        const Url &url, Error *error, AttributesList *contentsAttributes, const Progress &progress) override;
    QVariantMap doAttributesOfItem(const Url &url, Error *error, const Progress &progress) override;
    MappedFile doContents(
        const Url &url, Error *error, QString *cacheAbsolutePath, const Progress &progress) override;
    bool doFileExists(const Url &url, Error *error, const Progress &progress) override;

private:
    using Library = std::shared_ptr<PhotoLibrary>;
    struct Deletion;

    Url createAsset(const Url &url, QList<PhotoContents> files, const QVariantMap &attributes, Error *error);
    Url copyOrMoveAsset(
        bool copies, const Url &url, const Url &toURL, Error *error, const Progress &progress);
    Url moveCollection(const Library &library, const Url &url, const Url &toURL, Error *error);
    /// As its folder shows it, where equal names are numbered. Null when it isn't there.
    QString displayName(const Url &url, Error *error);
    bool removeFromLibrary(
        const QString &asset, const QString &collection, Error *error, const Progress &progress);
    void removePending();

    bool m_hidesAssociated = false;
    bool m_groups = false;
    // Guarded by the monitor.
    QCache<QString, AttributesList> m_listings{10};
    QList<std::shared_ptr<Deletion>> m_pendingDeletions;
    Timer m_deleteTimer;
};
