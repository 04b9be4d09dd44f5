#pragma once

#include <QByteArray>
#include <QString>
#include <QVariant>

#include <ostream>

// How Qt's values read in a failed expectation.
QT_BEGIN_NAMESPACE
inline void PrintTo(const QString &text, std::ostream *out) {
    *out << '"' << text.toStdString() << '"';
}
inline void PrintTo(const QByteArray &data, std::ostream *out) {
    *out << '"' << data.toPercentEncoding(" !\"#$&'()*+,/:;<=>?@[\\]^`{|}").toStdString() << '"';
}
QT_END_NAMESPACE
