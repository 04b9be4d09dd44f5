#include "Platform/Formats/Scanner.h"

qsizetype Scanner::start() const {
    qsizetype place = m_location;
    while (place < m_text.size() && m_text[place].isSpace())
        ++place;
    return place;
}

bool Scanner::take(qsizetype from, qsizetype end, QString *piece) {
    if (end == from)
        return false;
    if (piece)
        *piece = m_text.mid(from, end - from);
    m_location = end;
    return true;
}

bool Scanner::scanString(QStringView text) {
    const qsizetype from = start();
    return QStringView(m_text).mid(from).startsWith(text, Qt::CaseInsensitive) &&
           take(from, from + text.size(), nullptr);
}

bool Scanner::scanCharacter(QChar character) {
    return scanString(QStringView(&character, 1));
}

bool Scanner::scanUpToString(QStringView text, QString *piece) {
    const qsizetype from = start();
    const qsizetype found = m_text.indexOf(text, from, Qt::CaseInsensitive);
    return take(from, found < 0 ? m_text.size() : found, piece);
}

bool Scanner::scanDouble(double *number) {
    const qsizetype from = start();
    qsizetype end = from;
    const auto skipOneOf = [&](QStringView characters) {
        const bool isThere = end < m_text.size() && characters.contains(m_text[end]);
        end += isThere;
        return isThere;
    };
    const auto skipDigits = [&] {
        const qsizetype first = end;
        while (skipOneOf(u"0123456789"))
            ;
        return end - first;
    };
    skipOneOf(u"+-");
    qsizetype digits = skipDigits();
    if (skipOneOf(u"."))
        digits += skipDigits();
    if (digits == 0)
        return false;
    const qsizetype mantissaEnd = end;
    if (skipOneOf(u"eE")) {
        skipOneOf(u"+-");
        if (skipDigits() == 0)
            end = mantissaEnd;
    }
    *number = QStringView(m_text).mid(from, end - from).toDouble();
    return take(from, end, nullptr);
}
