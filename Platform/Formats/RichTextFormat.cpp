#include "Platform/Formats/RichTextFormat.h"

#include <QHash>

#include <vector>

namespace {

// What Windows-1252 has in place of control characters.
constexpr char16_t WesternCharacters[] = {0x20ac, 0x81, 0x201a, 0x192, 0x201e, 0x2026, 0x2020, 0x2021, 0x2c6,
    0x2030, 0x160, 0x2039, 0x152, 0x8d, 0x17d, 0x8f, 0x90, 0x2018, 0x2019, 0x201c, 0x201d, 0x2022, 0x2013,
    0x2014, 0x2dc, 0x2122, 0x161, 0x203a, 0x153, 0x9d, 0x17e, 0x178};

QChar characterOf(uchar byte) {
    return byte >= 0x80 && byte < 0xa0 ? WesternCharacters[byte - 0x80] : char16_t(byte);
}

/// Groups that hold no text of the document.
bool isHidden(const QByteArray &word) {
    static const QByteArray words[] = {"fonttbl", "colortbl", "stylesheet", "info", "pict", "object",
        "header", "footer", "headerl", "headerr", "headerf", "footerl", "footerr", "footerf", "listtable",
        "listoverridetable", "generator", "fldinst"};
    return std::find(std::begin(words), std::end(words), word) != std::end(words);
}

struct Group {
    bool isHidden = false;
    /// Characters that stand in for a Unicode one, for old readers.
    int substitutes = 1;
};

} // namespace

QString textFromRichTextFormat(const QByteArray &data) {
    if (!data.startsWith("{\\rtf"))
        return {};
    static const QHash<QByteArray, QChar> characters{{"par", u'\n'}, {"line", u'\n'}, {"tab", u'\t'},
        {"cell", u'\t'}, {"row", u'\n'}, {"page", u'\n'}, {"sect", u'\n'}, {"emdash", char16_t(0x2014)},
        {"endash", char16_t(0x2013)}, {"bullet", char16_t(0x2022)}, {"lquote", char16_t(0x2018)},
        {"rquote", char16_t(0x2019)}, {"ldblquote", char16_t(0x201c)}, {"rdblquote", char16_t(0x201d)}};
    QString text = u""_s;
    std::vector<Group> groups{Group()};
    int skipped = 0;
    const auto append = [&](QChar character) {
        if (skipped > 0)
            --skipped;
        else if (!groups.back().isHidden)
            text += character;
    };
    const qsizetype size = data.size();
    for (qsizetype place = 0; place < size;) {
        const char byte = data[place++];
        if (byte == '{') {
            groups.push_back(groups.back());
        } else if (byte == '}') {
            if (groups.size() > 1)
                groups.pop_back();
            skipped = 0;
        } else if (byte != '\\') {
            if (byte != '\n' && byte != '\r')
                append(characterOf(uchar(byte)));
        } else if (place < size && !std::isalpha(uchar(data[place]))) {
            const char symbol = data[place++];
            if (symbol == '\'') {
                append(characterOf(uchar(data.mid(place, 2).toInt(nullptr, 16))));
                place += 2;
            } else if (symbol == '*') {
                groups.back().isHidden = true;
            } else if (symbol == '\n' || symbol == '\r') {
                append(u'\n');
            } else if (symbol == '~' || symbol == '_') {
                append(symbol == '~' ? QChar(QChar::Nbsp) : QChar(u'-'));
            } else if (symbol != '-') {
                append(QLatin1Char(symbol));
            }
        } else {
            const qsizetype start = place;
            while (place < size && std::isalpha(uchar(data[place])))
                ++place;
            const QByteArray word = data.mid(start, place - start);
            const qsizetype number = place;
            if (place < size && data[place] == '-')
                ++place;
            while (place < size && std::isdigit(uchar(data[place])))
                ++place;
            const int parameter = data.mid(number, place - number).toInt();
            if (place < size && data[place] == ' ')
                ++place;
            if (word == "u") {
                append(QChar(char16_t(parameter)));
                skipped = groups.back().substitutes;
            } else if (word == "uc") {
                groups.back().substitutes = std::clamp(parameter, 0, 16);
            } else if (word == "bin") {
                place += std::max(0, parameter);
            } else if (isHidden(word)) {
                groups.back().isHidden = true;
            } else if (const auto character = characters.constFind(word);
                       character != characters.constEnd()) {
                append(*character);
            }
        }
    }
    return text;
}
