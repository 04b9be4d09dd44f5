#include "Platform/Kernel/StringTable.h"

namespace {
class Reader {
public:
    explicit Reader(const QString &text)
        : m_text(text) {}

    bool atEnd() {
        skipBlanks();
        return m_place >= m_text.size();
    }
    bool take(QChar expected) {
        skipBlanks();
        if (m_place >= m_text.size() || m_text[m_place] != expected)
            return false;
        ++m_place;
        return true;
    }
    bool takeText(QString *result) {
        if (!take(u'"'))
            return false;
        result->clear();
        while (m_place < m_text.size()) {
            const QChar character = m_text[m_place++];
            if (character == u'"')
                return true;
            result->append(character == u'\\' ? escaped() : character);
        }
        return false;
    }
    int line() const { return 1 + int(QStringView(m_text).first(m_place).count(u'\n')); }

private:
    QChar escaped() {
        if (m_place >= m_text.size())
            return u'\\';
        const QChar character = m_text[m_place++];
        switch (character.unicode()) {
        case 'n':
            return u'\n';
        case 't':
            return u'\t';
        case 'r':
            return u'\r';
        case 'U': {
            const QStringView digits = QStringView(m_text).mid(m_place, 4);
            m_place += digits.size();
            return QChar(digits.toUShort(nullptr, 16));
        }
        default:
            return character;
        }
    }

    void skipBlanks() {
        while (m_place < m_text.size()) {
            const QStringView rest = QStringView(m_text).sliced(m_place);
            if (rest[0].isSpace())
                ++m_place;
            else if (rest.startsWith(u"/*"))
                skipPast(u"*/", 2);
            else if (rest.startsWith(u"//"))
                skipPast(u"\n", 0);
            else
                return;
        }
    }
    void skipPast(QStringView mark, qsizetype from) {
        const qsizetype end = m_text.indexOf(mark, m_place + from);
        m_place = end < 0 ? m_text.size() : end + mark.size();
    }

    const QString &m_text;
    qsizetype m_place = 0;
};
} // namespace

QHash<QString, QString> readStringTable(const QByteArray &contents, int *errorLine) {
    const QString text = QString::fromUtf8(contents);
    Reader reader(text);
    QHash<QString, QString> table;
    QString key, value;
    bool isGood = true;
    while (isGood && !reader.atEnd()) {
        isGood = reader.takeText(&key) && reader.take(u'=') && reader.takeText(&value) && reader.take(u';');
        if (isGood)
            table.insert(key, value);
    }
    if (errorLine)
        *errorLine = isGood ? 0 : reader.line();
    return table;
}
