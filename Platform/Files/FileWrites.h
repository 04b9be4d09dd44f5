#pragma once

#include <sys/types.h>

#include <cstddef>
#include <functional>
#include <memory>

struct stat;
struct statvfs;

/// The system calls through which our files change, those that tell whether they can, and those that read
/// open ones. A test puts another one in their place, to fail as a full or locked disk or a failed sync does.
///
/// Every function answers as its system call does: -1, with errno set, on failure.
class FileWrites {
public:
    virtual ~FileWrites() = default;
    virtual int open(const char *path, int flags, mode_t mode);
    virtual int makeFolder(const char *path, mode_t mode);
    /// A folder goes with all below it.
    virtual int remove(const char *path);
    virtual ssize_t write(int file, const void *data, size_t size);
    virtual ssize_t writeAt(int file, const void *data, size_t size, off_t offset);
    virtual ssize_t readAt(int file, void *data, size_t size, off_t offset);
    virtual int status(int file, struct stat *status);
    /// Copies from the current place of one file to that of another; 0 at the end.
    virtual ssize_t copy(int from, int to, size_t size);
    virtual int truncate(int file, off_t size);
    virtual int sync(int file);
    /// `flags` are those of renameat2().
    virtual int rename(const char *from, const char *to, unsigned flags = 0);
    virtual int access(const char *path, int mode);
    virtual int diskStatus(const char *path, struct statvfs *status);

    struct EndOfUse {
        void operator()(FileWrites *writes) const;
    };
    using Use = std::unique_ptr<FileWrites, EndOfUse>;
    static Use current();
    /// Null brings the system's own back. The other one must outlive its use.
    static void replace(FileWrites *other);

protected:
    /// Brings the system's own back, and waits until no thread uses this one. For the destructor of one that
    /// has replaced it.
    void withdraw();

private:
    int m_uses = 0;
};

/// While it lives, writes of its thread that find the disk full ask it for room, and are tried again as long
/// as it has made some.
class RoomMaker {
public:
    explicit RoomMaker(std::function<bool()> make);
    ~RoomMaker();
    RoomMaker(const RoomMaker &) = delete;
    RoomMaker &operator=(const RoomMaker &) = delete;
    /// Asks this thread's own; false without one.
    static bool hasMadeRoom();

private:
    const std::function<bool()> m_make;
    RoomMaker *const m_outer;
};

/// While it lives, its thread doesn't wait for the disk: it writes only what a power cut may take.
class UnsyncedWrites {
public:
    UnsyncedWrites();
    ~UnsyncedWrites();
    UnsyncedWrites(const UnsyncedWrites &) = delete;
    UnsyncedWrites &operator=(const UnsyncedWrites &) = delete;

private:
    const bool m_didWait;
};

/// Write everything, however many calls it takes. False, with errno set, on failure.
bool writeAll(int file, const void *data, size_t size);
bool writeAllAt(int file, const void *data, size_t size, off_t offset);
