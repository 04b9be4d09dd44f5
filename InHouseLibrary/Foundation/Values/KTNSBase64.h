#pragma once

#include <QByteArray>
#include <QString>

/// Base64 with "+", "/" and padding, without line breaks.
class KTNSBase64 {
public:
    static QString encode(const QByteArray &data);
    /// White space is skipped, and padding may be missing. Null, not just empty, for text that isn't Base64.
    static QByteArray decode(const QString &text);
    /// 0 to 63, or 255 for a character that isn't one of the 64.
    static quint8 readBase64(QChar character);
};
