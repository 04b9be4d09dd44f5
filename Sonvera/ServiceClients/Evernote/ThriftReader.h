#pragma once

#include "Platform/Formats/BigEndian.h"
#include "Sonvera/ServiceClients/Evernote/ThriftType.h"

#include <QVariant>

/// Reads what a service has sent. Whatever that is, it takes no more memory than the bytes can account for.
class ThriftReader {
public:
    explicit ThriftReader(const QByteArray &bytes)
        : m_in(bytes) {}

    enum class Message { Call = 1, Reply = 2, Exception = 3 };
    /// The head of a message, of any version. Its name and number don't matter to who asks one thing at a
    /// time.
    Message readMessage();
    /// Fields that the type doesn't have, or has otherwise, are left out. Invalid when it isn't ok.
    QVariant read(const ThriftType &type);
    /// False once something was missing or made no sense.
    bool ok() const { return m_isSound && m_in.ok(); }

private:
    QVariant readRecord(const ThriftType &type);
    QVariant readList(const ThriftType &type);
    QVariantMap readTextMap();
    QByteArrayView readBytes();
    void skip(quint8 code, int depth = 0);
    void skip(quint8 code, quint32 count, int depth);
    void fail() { m_isSound = false; }

    BigEndianReader m_in;
    bool m_isSound = true;
    int m_valuesLeft = 1'000'000;
};
