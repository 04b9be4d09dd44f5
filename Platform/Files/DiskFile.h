#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QString>

#include <memory>
#include <optional>
#include <utility>

/// An open file, read and written at any place by offset. Closed when it goes. Reading may be shared by
/// threads.
class DiskFile {
public:
    /// Writing reads as well. Creating is writing to a new file, or to an old one that is emptied first.
    enum class Mode { Reading, Writing, Creating };

    /// Keeps out everybody else who locks the same file, in this process or another, while it lives. Waits.
    /// Those who have opened the file for reading share the lock.
    class Lock {
    public:
        explicit Lock(const DiskFile &file)
            : m_descriptor(file.m_descriptor) {
            set(m_descriptor, true);
        }
        ~Lock() { set(m_descriptor, false); }
        Lock(const Lock &) = delete;
        Lock &operator=(const Lock &) = delete;

    private:
        friend DiskFile;
        static void set(int descriptor, bool locked);
        const int m_descriptor;
    };

    DiskFile() = default;
    DiskFile(DiskFile &&other) noexcept
        : m_descriptor(std::exchange(other.m_descriptor, -1))
        , m_path(std::move(other.m_path))
        , m_locked(std::move(other.m_locked)) {}
    DiskFile &operator=(DiskFile &&other) noexcept;
    ~DiskFile() { close(); }

    /// Opens a regular file.
    bool open(const QString &path, Mode mode, Error *error = nullptr);
    /// Locks it, too, until it's closed. Whoever had the lock may have put another file in its place; that
    /// one is opened then. Fails with a locking error where this thread would wait for a file that it has
    /// locked itself, since nobody would ever close that one.
    bool openLocked(const QString &path, Mode mode, Error *error = nullptr);
    /// From now on, it fails so for everybody who would wait longer than that, all calls together.
    static void limitWaits(double seconds);
    void close();
    /// Whether somebody who doesn't ask for locks has written the locked file since, put another in its
    /// place, or moved it. So does writing it through this object, up to noteOwnChanges().
    bool hasChangedSinceLocked() const;
    void noteOwnChanges();
    bool isOpen() const { return m_descriptor >= 0; }
    const QString &path() const { return m_path; }
    /// The name that the file has now, or had last: others may move it, or put another in its place.
    QString currentPath() const;
    /// A path that leads to this very file while it is open, whatever others put into its place.
    QString lastingPath() const { return u"/proc/self/fd/%1"_s.arg(m_descriptor); }
    /// Not when somebody has deleted it, or put another file or disk in its place; then it lasts until it's
    /// closed.
    bool hasName() const;
    int descriptor() const { return m_descriptor; }
    /// Nothing when it can't be told.
    std::optional<quint64> size(Error *error = nullptr) const;

    /// All `size` bytes or failure.
    bool readAt(quint64 offset, void *bytes, size_t size, Error *error = nullptr) const;
    /// Null when the file doesn't hold that many bytes there.
    QByteArray readAt(quint64 offset, quint64 size, Error *error = nullptr) const;
    bool writeAt(quint64 offset, QByteArrayView bytes, Error *error = nullptr);
    /// Overwrites a stretch with zeros, where it has anything else.
    bool clear(quint64 offset, quint64 size, Error *error = nullptr);
    /// Copies a stretch of another file, sharing its blocks where the file system can.
    bool copyFrom(const DiskFile &source, quint64 from, quint64 size, quint64 to, Error *error = nullptr);
    bool truncate(quint64 size, Error *error = nullptr);
    /// Has the disk keep room up to `end`, without making the file longer. Fails only when there is no room;
    /// a file system that can't promise any is no failure.
    bool reserve(quint64 end, Error *error = nullptr);
    /// Returns when everything written so far is on the disk.
    bool sync(Error *error = nullptr);
    /// Sets a stretch on its way to the disk, so that sync() has less to wait for. Only that tells of
    /// failures.
    void beginSync(quint64 offset, quint64 size) const;

    /// Whether anybody, this process included, has the file open for writing. False where the file system
    /// can't tell.
    static bool isOpenForWriting(const QString &path);

private:
    struct LockedFile;
    bool open(const QString &path, Mode mode, struct stat &status, Error *error);

    int m_descriptor = -1;
    QString m_path;
    std::shared_ptr<const LockedFile> m_locked;
};
