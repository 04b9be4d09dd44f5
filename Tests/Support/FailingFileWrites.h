#pragma once

#include "Platform/Files/FileWrites.h"

#include <atomic>
#include <cerrno>

/// While it lives, the n-th write to disk fails, and, as on a full disk, every later one too unless `once`.
/// An n of 0 fails nothing and only counts.
class FailingFileWrites : public FileWrites {
public:
    explicit FailingFileWrites(int n, int error = ENOSPC, bool once = false)
        : m_n(n)
        , m_error(error)
        , m_once(once) {
        replace(this);
    }
    ~FailingFileWrites() override { withdraw(); }
    int count() const { return m_count; }

    ssize_t write(int file, const void *data, size_t size) override {
        return fails() ? -1 : FileWrites::write(file, data, size);
    }
    ssize_t writeAt(int file, const void *data, size_t size, off_t offset) override {
        return fails() ? -1 : FileWrites::writeAt(file, data, size, offset);
    }
    ssize_t copy(int from, int to, size_t size) override {
        return fails() ? -1 : FileWrites::copy(from, to, size);
    }
    int truncate(int file, off_t size) override { return fails() ? -1 : FileWrites::truncate(file, size); }
    int sync(int file) override { return fails() ? -1 : FileWrites::sync(file); }
    int rename(const char *from, const char *to, unsigned flags) override {
        return fails() ? -1 : FileWrites::rename(from, to, flags);
    }

private:
    bool fails() {
        int count = ++m_count;
        if (m_n == 0 || (m_once ? count != m_n : count < m_n))
            return false;
        errno = m_error;
        return true;
    }

    const int m_n;
    const int m_error;
    const bool m_once;
    std::atomic<int> m_count = 0;
};

/// While it lives, the n-th look into an open file fails, as in a folder that is out of reach for a moment.
/// An n of 0 fails nothing and only counts.
class FailingFileReads : public FileWrites {
public:
    explicit FailingFileReads(int n)
        : m_n(n) {
        replace(this);
    }
    ~FailingFileReads() override { withdraw(); }
    int count() const { return m_count; }

    ssize_t readAt(int file, void *data, size_t size, off_t offset) override {
        return fails() ? -1 : FileWrites::readAt(file, data, size, offset);
    }
    int status(int file, struct stat *status) override {
        return fails() ? -1 : FileWrites::status(file, status);
    }

private:
    bool fails() {
        errno = EIO;
        return ++m_count == m_n;
    }

    const int m_n;
    std::atomic<int> m_count = 0;
};
