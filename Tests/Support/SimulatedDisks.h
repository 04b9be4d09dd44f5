#pragma once

#include "Platform/Files/FileWrites.h"

#include <QString>

#include <mutex>

/// While it lives, a folder with all below it is a disk of its own, which may refuse what would change it.
/// Libraries that open files themselves, such as SQLite, don't notice.
class SimulatedDisk : public FileWrites {
public:
    int open(const char *path, int flags, mode_t mode) override;
    int makeFolder(const char *path, mode_t mode) override;
    int remove(const char *path) override;
    int rename(const char *from, const char *to, unsigned flags) override;
    ssize_t write(int file, const void *data, size_t size) override;
    ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override;
    ssize_t copy(int from, int to, size_t size) override;
    int truncate(int file, off_t size) override;
    int sync(int file) override;

protected:
    explicit SimulatedDisk(const QString &folder);
    /// The error number for a change that needs so many more bytes; 0 lets it happen.
    virtual int refusalOf(qint64 growth) const = 0;
    bool holds(const QByteArray &path) const;

    const QByteArray m_folder;

private:
    bool refuses(const QByteArray &path, qint64 growth = 0) const;
    /// For a file that is to reach as far as `end`.
    bool refuses(int file, qint64 end) const;

    /// Two writes don't get the same room.
    std::mutex m_writing;
};

/// Refuses every change with one error, as a disk does that is read-only or somebody else's.
class RefusingDisk final : public SimulatedDisk {
public:
    RefusingDisk(const QString &folder, int error);
    ~RefusingDisk() override { withdraw(); }
    int access(const char *path, int mode) override;

private:
    int refusalOf(qint64) const override { return m_error; }

    const int m_error;
};

/// Is full when its files have so many bytes. A removed file keeps its room while it's open.
class SmallDisk final : public SimulatedDisk {
public:
    SmallDisk(const QString &folder, qint64 bytes);
    ~SmallDisk() override { withdraw(); }
    int diskStatus(const char *path, struct statvfs *status) override;

private:
    int refusalOf(qint64 growth) const override;
    qint64 freeBytes() const;

    const qint64 m_bytes;
};
