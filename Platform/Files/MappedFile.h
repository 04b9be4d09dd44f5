#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>

#include <memory>

/// Read-only bytes, mostly those that a file had when it was opened.
///
/// A value: copies and slices share the bytes and keep them. They are read into memory, or, if they are many,
/// into a file that nobody else knows and that is mapped: a mapped file that anyone cuts short, as saving a
/// memo does, would end the program.
class MappedFile {
public:
    /// Null: not even empty.
    MappedFile() = default;
    MappedFile(const QByteArray &bytes);
    /// The bytes from `offset` on, to the end or `length` of them. Null when they aren't all there.
    static MappedFile open(
        const QString &path, Error *error = nullptr, qint64 offset = 0, qint64 length = -1);

    /// All bytes of a file that no other program knows, without copying many of them. While they are held, it
    /// may be moved, replaced or removed, but not written.
    static MappedFile openOwn(const QString &path, Error *error = nullptr);
    /// The same, and the file goes.
    static MappedFile takeOver(const QString &path, Error *error = nullptr);

    bool isNull() const { return !m_owner; }
    bool isEmpty() const { return m_size == 0; }
    qint64 size() const { return m_size; }
    const char *data() const { return m_data; }
    const char *begin() const { return m_data; }
    const char *end() const { return m_data + m_size; }
    /// Null when it doesn't lie inside.
    MappedFile slice(qint64 offset, qint64 length) const;

    /// The same memory in Qt's form, for as long as this or a copy of it lives.
    QByteArray view() const;
    /// Bytes that stay by themselves. Copied, unless this was made of them.
    QByteArray toByteArray() const;

    bool operator==(const MappedFile &other) const;

private:
    enum class Known { ToOthers, ToNobodyElse };
    static MappedFile open(const QString &path, Error *error, qint64 offset, qint64 length, Known known);
    MappedFile(const std::shared_ptr<const void> &owner, const char *data, qint64 size)
        : m_owner(owner)
        , m_data(data)
        , m_size(size) {}

    std::shared_ptr<const void> m_owner;
    const char *m_data = nullptr;
    qint64 m_size = 0;
    /// What this was made of, if it is all of it.
    QByteArray m_bytes;
};
