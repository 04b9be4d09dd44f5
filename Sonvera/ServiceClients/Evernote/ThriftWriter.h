#pragma once

#include "Platform/Formats/BigEndian.h"
#include "Sonvera/ServiceClients/Evernote/ThriftType.h"

#include <QVariant>

/// Writes one call.
class ThriftWriter {
public:
    explicit ThriftWriter(const QString &callName);
    /// What is invalid or null is left out.
    void writeArgument(qint16 id, const ThriftType &type, const QVariant &value);
    /// The first field that a record doesn't have or that can't hold its value; null when all fit.
    const QString &misfit() const { return m_misfit; }
    /// The whole call, in pieces. Long data is the caller's own, not a copy.
    QList<QByteArray> finish();

private:
    void writeField(const ThriftField &field, const QVariant &value);
    void write(const ThriftType &type, const QVariant &value);
    void writeWholeNumber(const ThriftType &type, const QVariant &value);
    void writeRecord(const ThriftType &type, const QVariantMap &record);
    void writeTextMap(const QVariantMap &map);
    void writeBytes(const QByteArray &bytes);
    void finishPiece();
    void noteMisfit(const QString &name);

    BigEndianWriter m_out;
    QList<QByteArray> m_pieces;
    /// The field that is being written.
    QString m_field;
    QString m_misfit;
};
