#pragma once

#include <QString>

#include <functional>

/// Reads a text piece by piece. White space and line ends before each piece are skipped, and letters match in
/// either case, unless said otherwise. A scan that fails leaves its place unchanged.
class Scanner {
public:
    explicit Scanner(const QString &text)
        : m_text(text) {}

    const QString &text() const { return m_text; }
    qsizetype location() const { return m_location; }
    void setLocation(qsizetype location) { m_location = location; }
    bool skipsSpace() const { return m_skipsSpace; }
    void setSkipsSpace(bool skipsSpace) { m_skipsSpace = skipsSpace; }
    void setCaseSensitive(bool isSensitive) {
        m_case = isSensitive ? Qt::CaseSensitive : Qt::CaseInsensitive;
    }

    /// Whether nothing but what is skipped remains.
    bool isAtEnd() const { return start() == m_text.size(); }
    /// The character that comes next, after what is skipped; null at the end.
    QChar next() const { return isAtEnd() ? QChar() : m_text[start()]; }

    bool scanString(QStringView text);
    bool scanCharacter(QChar character);
    /// Takes what comes before `text`, or the rest when it doesn't occur. False when that is nothing.
    bool scanUpToString(QStringView text, QString *piece = nullptr);
    /// Takes the characters that belong. False when there is none.
    bool scanCharacters(const std::function<bool(QChar)> &belongs, QString *piece = nullptr);
    bool scanDouble(double *number);

private:
    qsizetype start() const;
    bool take(qsizetype from, qsizetype end, QString *piece);

    const QString m_text;
    qsizetype m_location = 0;
    bool m_skipsSpace = true;
    Qt::CaseSensitivity m_case = Qt::CaseInsensitive;
};
