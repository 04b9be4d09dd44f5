#pragma once

#include <QByteArray>
#include <QVariant>

// The values of ours inside memo files: JSON texts, and keyed archives in files of old versions.

QByteArray storedFormOf(const QVariant &value);
/// `archiveKey` is the name of the root in an old archive; without one only JSON is read. Invalid for what
/// can't be read.
QVariant valueInStoredForm(const QByteArray &data, const QString &archiveKey = {});
