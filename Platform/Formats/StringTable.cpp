#include "Platform/Formats/StringTable.h"

#include "Platform/Formats/Scanner.h"

namespace {
void skipComments(Scanner &scanner) {
    for (;;) {
        if (scanner.scanString(u"/*")) {
            scanner.scanUpToString(u"*/");
            scanner.scanString(u"*/");
        } else if (scanner.scanString(u"//")) {
            const qsizetype end = scanner.text().indexOf(u'\n', scanner.location());
            scanner.setLocation(end < 0 ? scanner.text().size() : end);
        } else {
            return;
        }
    }
}

bool take(Scanner &scanner, QChar character) {
    skipComments(scanner);
    return scanner.scanCharacter(character);
}

bool takeText(Scanner &scanner, QString *result) {
    if (!take(scanner, u'"'))
        return false;
    result->clear();
    const QString &text = scanner.text();
    for (qsizetype place = scanner.location(); place < text.size(); ++place) {
        if (text[place] == u'"') {
            scanner.setLocation(place + 1);
            return true;
        }
        if (text[place] != u'\\' || place + 1 == text.size()) {
            result->append(text[place]);
            continue;
        }
        switch (text[++place].unicode()) {
        case 'n':
            result->append(u'\n');
            break;
        case 't':
            result->append(u'\t');
            break;
        case 'r':
            result->append(u'\r');
            break;
        case 'U':
            result->append(QChar(QStringView(text).mid(place + 1, 4).toUShort(nullptr, 16)));
            place += 4;
            break;
        default:
            result->append(text[place]);
        }
    }
    scanner.setLocation(text.size());
    return false;
}
} // namespace

QHash<QString, QString> readStringTable(const QByteArray &contents, int *errorLine) {
    Scanner scanner(QString::fromUtf8(contents));
    QHash<QString, QString> table;
    QString key, value;
    bool isGood = true;
    for (skipComments(scanner); isGood && !scanner.isAtEnd(); skipComments(scanner)) {
        isGood = takeText(scanner, &key) && take(scanner, u'=') && takeText(scanner, &value) &&
                 take(scanner, u';');
        if (isGood)
            table.insert(key, value);
    }
    if (errorLine) {
        const QStringView unread = QStringView(scanner.text()).sliced(scanner.location()).trimmed();
        const qsizetype place =
            unread.isEmpty() ? scanner.text().size() : unread.begin() - scanner.text().begin();
        *errorLine = isGood ? 0 : 1 + int(QStringView(scanner.text()).first(place).count(u'\n'));
    }
    return table;
}
