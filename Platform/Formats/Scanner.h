#pragma once

#include <QString>

/// Reads a text piece by piece. White space and line ends before each piece are skipped, and letters match in
/// either case. A scan that fails leaves its place unchanged.
class Scanner {
public:
    explicit Scanner(const QString &text)
        : m_text(text) {}

    const QString &text() const { return m_text; }
    qsizetype location() const { return m_location; }
    void setLocation(qsizetype location) { m_location = location; }

    /// Whether nothing but what is skipped remains.
    bool isAtEnd() const { return start() == m_text.size(); }
    /// The character that comes next, after what is skipped; null at the end.
    QChar next() const { return isAtEnd() ? QChar() : m_text[start()]; }

    bool scanString(QStringView text);
    bool scanCharacter(QChar character);
    /// Takes what comes before `text`, or the rest when it doesn't occur. False when that is nothing.
    bool scanUpToString(QStringView text, QString *piece = nullptr);
    bool scanDouble(double *number);

private:
    qsizetype start() const;
    bool take(qsizetype from, qsizetype end, QString *piece);

    const QString m_text;
    qsizetype m_location = 0;
};
