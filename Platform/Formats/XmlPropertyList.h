#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QVariant>

/// The XML form of property lists. Dates lose what is below a second.
namespace XmlPropertyList {
QByteArray write(const QVariant &value, Error *error);
QVariant read(const QByteArray &data, Error *error);
} // namespace XmlPropertyList
