#include "Platform/Files/FileWrites.h"

#include <atomic>
#include <cerrno>

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

namespace {
FileWrites systemWrites;
std::atomic<FileWrites *> currentWrites = &systemWrites;

template <typename Call>
bool writeWhole(const void *data, size_t size, const Call &call) {
    auto bytes = static_cast<const char *>(data);
    while (size > 0) {
        ssize_t written = call(bytes, size);
        if (written < 0 && errno == EINTR)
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

ssize_t FileWrites::write(int file, const void *data, size_t size) {
    return ::write(file, data, size);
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
    return ::fsync(file);
}

int FileWrites::rename(const char *from, const char *to, unsigned flags) {
    return ::renameat2(AT_FDCWD, from, AT_FDCWD, to, flags);
}

FileWrites &FileWrites::current() {
    return *currentWrites.load(std::memory_order_acquire);
}

void FileWrites::replace(FileWrites *other) {
    currentWrites.store(other ? other : &systemWrites, std::memory_order_release);
}

bool writeAll(int file, const void *data, size_t size) {
    return writeWhole(data, size,
        [&](const char *bytes, size_t rest) { return FileWrites::current().write(file, bytes, rest); });
}

bool writeAllAt(int file, const void *data, size_t size, off_t offset) {
    return writeWhole(data, size, [&](const char *bytes, size_t rest) {
        ssize_t written = FileWrites::current().writeAt(file, bytes, rest, offset);
        if (written > 0)
            offset += written;
        return written;
    });
}
