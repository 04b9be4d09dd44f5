#include "Platform/Files/FileWrites.h"

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <utility>

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace {
FileWrites systemWrites;
thread_local RoomMaker *roomMaker = nullptr;
thread_local bool waitsForDisk = true;
std::atomic<FileWrites *> currentWrites = &systemWrites;

/// Of those that stand in the system's place.
struct Uses {
    std::mutex mutex;
    std::condition_variable ended;
};

Uses &uses() {
    // Never destroyed: the settings are written at the program's very end.
    static Uses &uses = *new Uses;
    return uses;
}

/// Whether there is room now where that error was for want of it.
bool findsRoomAfter(int error) {
    const bool isSolved = (error == ENOSPC || error == EDQUOT) && RoomMaker::hasMadeRoom();
    errno = error;
    return isSolved;
}

template <typename Call>
bool writeWhole(const void *data, size_t size, const Call &call) {
    auto bytes = static_cast<const char *>(data);
    while (size > 0) {
        ssize_t written = call(bytes, size);
        if (written < 0 && (errno == EINTR || findsRoomAfter(errno)))
            continue;
        if (written <= 0) {
            if (written == 0)
                errno = EIO;
            return false;
        }
        bytes += written;
        size -= static_cast<size_t>(written);
    }
    return true;
}
} // namespace

int FileWrites::open(const char *path, int flags, mode_t mode) {
    return ::open(path, flags, mode);
}

int FileWrites::makeFolder(const char *path, mode_t mode) {
    return ::mkdir(path, mode);
}

int FileWrites::remove(const char *path) {
    std::error_code code;
    std::filesystem::remove_all(path, code);
    if (!code)
        return 0;
    errno = code.value();
    return -1;
}

ssize_t FileWrites::write(int file, const void *data, size_t size) {
    return ::write(file, data, size);
}

ssize_t FileWrites::readAt(int file, void *data, size_t size, off_t offset) {
    return ::pread(file, data, size, offset);
}

int FileWrites::status(int file, struct stat *status) {
    return ::fstat(file, status);
}

ssize_t FileWrites::writeAt(int file, const void *data, size_t size, off_t offset) {
    return ::pwrite(file, data, size, offset);
}

ssize_t FileWrites::copy(int from, int to, size_t size) {
    return ::copy_file_range(from, nullptr, to, nullptr, size, 0);
}

int FileWrites::truncate(int file, off_t size) {
    return ::ftruncate(file, size);
}

int FileWrites::sync(int file) {
    return waitsForDisk ? ::fsync(file) : 0;
}

int FileWrites::rename(const char *from, const char *to, unsigned flags) {
    return ::renameat2(AT_FDCWD, from, AT_FDCWD, to, flags);
}

int FileWrites::access(const char *path, int mode) {
    return ::access(path, mode);
}

int FileWrites::diskStatus(const char *path, struct statvfs *status) {
    return ::statvfs(path, status);
}

UnsyncedWrites::UnsyncedWrites()
    : m_didWait(std::exchange(waitsForDisk, false)) {}

UnsyncedWrites::~UnsyncedWrites() {
    waitsForDisk = m_didWait;
}

RoomMaker::RoomMaker(std::function<bool()> make)
    : m_make(std::move(make))
    , m_outer(std::exchange(roomMaker, this)) {}

RoomMaker::~RoomMaker() {
    roomMaker = m_outer;
}

bool RoomMaker::hasMadeRoom() {
    // What it writes itself can't wait for it.
    RoomMaker *const maker = std::exchange(roomMaker, nullptr);
    const bool hasMade = maker && maker->m_make && maker->m_make();
    roomMaker = maker;
    return hasMade;
}

FileWrites::Use FileWrites::current() {
    if (currentWrites == &systemWrites)
        return Use(&systemWrites);
    const std::lock_guard lock(uses().mutex);
    FileWrites *const writes = currentWrites;
    if (writes != &systemWrites)
        ++writes->m_uses;
    return Use(writes);
}

void FileWrites::EndOfUse::operator()(FileWrites *writes) const {
    if (writes == &systemWrites)
        return;
    const std::lock_guard lock(uses().mutex);
    if (--writes->m_uses == 0)
        uses().ended.notify_all();
}

void FileWrites::withdraw() {
    std::unique_lock lock(uses().mutex);
    replace(nullptr);
    uses().ended.wait(lock, [this] { return m_uses == 0; });
}

void FileWrites::replace(FileWrites *other) {
    currentWrites.store(other ? other : &systemWrites, std::memory_order_release);
}

bool writeAll(int file, const void *data, size_t size) {
    return writeWhole(data, size,
        [&](const char *bytes, size_t rest) { return FileWrites::current()->write(file, bytes, rest); });
}

bool writeAllAt(int file, const void *data, size_t size, off_t offset) {
    return writeWhole(data, size, [&](const char *bytes, size_t rest) {
        ssize_t written = FileWrites::current()->writeAt(file, bytes, rest, offset);
        if (written > 0)
            offset += written;
        return written;
    });
}
