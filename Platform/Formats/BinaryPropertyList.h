#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QVariant>

/// A value of a binary list that names another object of the same archive.
struct ArchiveReference {
    quint64 index = 0;
    bool operator==(const ArchiveReference &) const = default;
};
Q_DECLARE_METATYPE(ArchiveReference)

/// The binary form of property lists. It comes with imported memos, so the reader trusts no offset or count,
/// and what it answers is never much larger than the data.
namespace BinaryPropertyList {
/// How deeply lists and maps may be nested, in every form.
inline constexpr int maximumDepth = 512;

/// Values that a list has when each shared one is counted where it appears. More than `maximumValues` is
/// refused: a few hundred bytes of lists of lists could otherwise keep every later walk busy for ever.
inline constexpr quint64 maximumValues = 1 << 24;

bool isBinary(const QByteArray &data);
QByteArray write(const QVariant &value, Error *error);
QVariant read(const QByteArray &data, Error *error);
} // namespace BinaryPropertyList
