#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"

#include <QByteArray>
#include <QSet>
#include <QStringList>

/// Writes the fields of one object into an archive.
class ArchiveEncoder {
public:
    virtual ~ArchiveEncoder() = default;
    /// Text, data, numbers, booleans, dates, addresses, lists, maps, the null marker and Archivable objects.
    virtual void encode(const QVariant &value, const QString &key) = 0;
    /// No archive is made then; this error tells why.
    virtual void fail(const Error &error) = 0;
};

/// Reads the fields of one object from an archive. A missing key answers an invalid value.
class ArchiveDecoder {
public:
    virtual ~ArchiveDecoder() = default;
    virtual bool contains(const QString &key) const = 0;
    virtual QVariant decode(const QString &key) = 0;
    /// Marks the archive as unreadable; the whole reading fails with this error.
    virtual void fail(const Error &error) = 0;
};

/// An object that can be kept in an archive. Its class is registered in the ClassRegistry for `purpose`.
class Archivable {
public:
    static const QString purpose;
    virtual ~Archivable() = default;
    /// The name under which the class is stored.
    virtual QString archivedClassName() const = 0;
    virtual void encodeWith(ArchiveEncoder &encoder) const = 0;
    virtual bool initWith(ArchiveDecoder &decoder) = 0;
    /// Asked after initWith(): the object that takes this one's place in what is read. Null for this one
    /// itself.
    virtual ObjectPointer replacement() { return nullptr; }
};

/// Keyed archives: binary property lists of objects that refer to each other. An object that is reached twice
/// is stored once. Archives that other programs wrote in this format are read.
namespace KeyedArchive {
inline const QString defaultRootKey = u"root"_s;

QByteArray archive(const QVariant &value, const QString &rootKey = defaultRootKey, Error *error = nullptr);
/// Builds only Archivable classes named in `allowedClasses`; any other class in the archive is an error, the
/// plain values (text, data, numbers, dates, addresses, collections) apart.
QVariant unarchive(const QByteArray &data, const QStringList &allowedClasses = {},
    const QString &rootKey = defaultRootKey, Error *error = nullptr);
} // namespace KeyedArchive
