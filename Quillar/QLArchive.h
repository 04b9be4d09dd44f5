#pragma once

#include "Quillar/QLCDHeader.h"
#include "Quillar/QLCDTrailer.h"
#include "Quillar/QLFiles.h"

#include <QSet>

#include <vector>

class QLArchive;

/// Hears of work on an archive, on the main thread.
class QLArchiveDelegate {
public:
    virtual ~QLArchiveDelegate() = default;
    virtual void onQLArchiveDidBeginZip(QLArchive &) {}
    virtual void onQLArchiveDidBeginUnzip(QLArchive &) {}
    virtual void onQLArchiveWillZipPath(QLArchive &, const QString &) {}
    virtual void onQLArchiveWillUnzipPath(QLArchive &, const QString &) {}
    virtual void onQLArchiveDidEndZip(QLArchive &) {}
    virtual void onQLArchiveDidEndUnzip(QLArchive &) {}
    virtual void onQLArchiveDidCancel(QLArchive &) {}
    virtual void onQLArchiveDidFail(QLArchive &) {}
    virtual void onQLArchiveDidUpdateTotalSize(QLArchive &, quint64) {}
    virtual void onQLArchiveDidUpdateTotalCount(QLArchive &, quint64) {}
    /// The bytes since the last report.
    virtual void onQLArchiveDidUpdateBytesWritten(QLArchive &, quint64) {}
    /// Whether the reports of sizes shall come. Asked on the working thread.
    virtual bool qlDelegateWantsSizes() { return false; }
};

/// What archives on disk and in memory share: the directory, the delegate, and the folders that archives are
/// expanded in.
///
/// Not safe for use from two threads at once; whoever shares an archive holds its monitor().
class QLArchive : public Object {
public:
    static const QString errorDomain;

    void setInvoker(const std::weak_ptr<QLInvoker> &invoker) { m_invoker = invoker; }
    void setDelegate(const std::weak_ptr<QLArchiveDelegate> &delegate) { m_delegate = delegate; }
    const QString &archivePath() const { return m_archivePath; }
    const std::vector<std::shared_ptr<QLCDHeader>> &centralDirectory() const { return m_centralDirectory; }
    const QLCDTrailer &cdTrailer() const { return m_cdTrailer; }
    double throttleThreadSleepTime() const { return m_throttleThreadSleepTime; }
    /// Sleeps so long after each chunk of work.
    void setThrottleThreadSleepTime(double seconds) { m_throttleThreadSleepTime = seconds; }
    QString comment() const { return m_cdTrailer.comment(); }
    /// Written with the next addition.
    void setComment(const QString &comment) { m_cdTrailer.setComment(comment); }
    /// Whether Zip64 records are written; once needed, always.
    bool useZip64Extensions() const { return m_useZip64Extensions; }

    static bool validArchiveAtPath(const QString &path);
    /// The path, or else the first free one of the kind "name 2.zip".
    static QString uniquify(const QString &path);
    /// ".Quillar" in the folder, or else the first free one of the kind ".Quillar 1".
    static QString uniqueExpansionDirectoryIn(const QString &folder);
    /// Moves everything but "__MACOSX" into the folder above, beside what has the same name there, and
    /// removes the folder. One that can't be emptied stays.
    static bool cleanUpExpansionDirectory(const QString &folder);
    /// Adds one item, named by its path below the base folder, or by its whole path if it isn't there.
    virtual ZipArchive::Result deflateFileRelativeToPath(
        const QString &path, const QString &base, bool usingResourceFork) = 0;
    /// The folder and everything below it, named in the same way. Ends with the first that fails.
    ZipArchive::Result deflateDirectoryRelativeToPath(
        const QString &path, const QString &base, bool usingResourceFork);
    ZipArchive::Result deflateFilesRelativeToPath(
        const QStringList &paths, const QString &base, bool usingResourceFork);
    /// Adds up what zipping the paths will take and tells the delegate.
    void calculateSizeAndItemCount(const QStringList &paths, bool usingResourceFork);

    void didBeginZip();
    void didBeginUnzip();
    void willZipPath(const QString &path);
    void willUnzipPath(const QString &path);
    void didEndZip();
    void didEndUnzip();
    void didCancel();
    void didFail();
    void didUpdateTotalSize(quint64 size);
    void didUpdateTotalCount(quint64 count);
    void didUpdateBytesWritten(quint64 bytes);
    bool delegateWantsSizes() const;
    bool isCancelled() const;

    QString description() const override;
    /// Also written to the log.
    static Error newErrorWithDescription(const QString &message, int line = __builtin_LINE());

protected:
    bool readCentralDirectory(const QLSource &source);
    /// The end record for a directory at the offset, with one more header if one is given.
    QLCDTrailer trailerAt(quint64 offset, const std::shared_ptr<QLCDHeader> &added = nullptr) const;
    /// That directory, and what follows it in the file.
    QByteArray endAt(quint64 offset, const std::shared_ptr<QLCDHeader> &added = nullptr) const;
    /// Only what follows it.
    QByteArray endRecords(const QLCDTrailer &trailer, const std::shared_ptr<QLCDHeader> &added) const;
    /// The directory stands at the offset now, with one more header if one is given.
    void setDirectory(quint64 offset, const std::shared_ptr<QLCDHeader> &added = nullptr);
    /// Whether an entry whose data end there shares bytes with another one or with the directory, as only
    /// archives do that were made to fill disks.
    bool overlaps(const QLCDHeader &header, quint64 end) const;
    /// Where an entry of this name belongs in the folder. Null when the name leads out of it, be it through a
    /// link that was extracted before. The folder itself is the place for another folder only. Who asks for
    /// many entries keeps the folders that were found to be no links.
    static QString pathInFolder(const QString &folder, const QString &entryName, bool isFolder,
        QSet<QString> *knownFolders = nullptr);

    /// The name of a source below the base folder; the whole path of one that isn't. Empty for the base
    /// itself.
    static QString entryNameForPath(const QString &path, const QString &base);
    /// Calls for a folder, by an empty path, and for everything below it until one fails.
    static ZipArchive::Result forEachItem(
        const QString &folder, const std::function<ZipArchive::Result(const QString &below)> &add);

    QString m_archivePath;

private:
    void notify(std::function<void(QLArchiveDelegate &)> message);

    std::weak_ptr<QLInvoker> m_invoker;
    std::weak_ptr<QLArchiveDelegate> m_delegate;
    std::vector<std::shared_ptr<QLCDHeader>> m_centralDirectory;
    /// Where the local headers are, sorted; as many as were needed so far.
    mutable std::vector<quint64> m_localOffsets;
    QLCDTrailer m_cdTrailer;
    double m_throttleThreadSleepTime = 0;
    bool m_useZip64Extensions = false;
};
