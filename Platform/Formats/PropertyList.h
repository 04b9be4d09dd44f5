#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QVariant>

/// Property lists: text, data, numbers, booleans, dates, lists and maps, in the binary and the XML form.
namespace PropertyList {
enum class Format { Binary, Xml };

/// Empty, with an error, when a value has a kind that property lists don't know.
QByteArray write(const QVariant &value, Format format, Error *error = nullptr);
/// Reads either form. Invalid, with an error, for damaged or too deeply nested data.
QVariant read(const QByteArray &data, Error *error = nullptr);

/// Atomic: the file holds the old or the new list, whatever happens.
bool writeFile(const QVariant &value, const QString &path, Format format, Error *error = nullptr);
QVariant readFile(const QString &path, Error *error = nullptr);
} // namespace PropertyList
