#include "SonveraShared/Model/TextSearch.h"

#include "Platform/Kernel/Predicate.h"

#include <QRegularExpression>

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr char32_t anyCharacter = 0;

QString withPlainApostrophes(QString text) {
    return text.replace(u'’', u'\'');
}

/// As searchable() does it, but composed again, as "?" stands for one letter in all scripts.
std::u32string comparable(const QString &text) {
    const auto isAscii = [](QChar character) { return character.unicode() < 0x80; };
    std::u32string characters;
    characters.reserve(size_t(text.size()));
    for (auto begin = text.begin(); begin != text.end();) {
        // Most are ASCII in many languages, and folding the others takes much longer.
        const auto other = std::find_if_not(begin, text.end(), isAscii);
        std::transform(begin, other, std::back_inserter(characters),
            [](QChar character) { return character.toLower().unicode(); });
        begin = std::find_if(other, text.end(), isAscii);
        characters += searchable(QString(other, begin - other))
                          .normalized(QString::NormalizationForm_C)
                          .toStdU32String();
    }
    return characters;
}

/// Answers false for a text with other characters. Most have none, so that this decides how long a search
/// takes.
bool lowerAscii(QByteArrayView text, std::string &lower) {
    lower.resize(size_t(text.size()));
    unsigned char all = 0;
    for (size_t i = 0; i < lower.size(); ++i) {
        const auto character = static_cast<unsigned char>(text[qsizetype(i)]);
        all |= character;
        lower[i] = char(character + (static_cast<unsigned char>(character - 'A') < 26 ? 'a' - 'A' : 0));
    }
    return all < 0x80;
}

/// Whether all parts are there, one behind the other.
bool containsAll(const std::vector<std::u32string> &parts, const auto &text) {
    auto begin = text.begin();
    return std::all_of(parts.begin(), parts.end(), [&](const std::u32string &part) {
        const auto found =
            std::search(begin, text.end(), part.begin(), part.end(), [](auto character, char32_t expected) {
                return expected == anyCharacter || char32_t(character) == expected;
            });
        if (found == text.end())
            return part.empty();
        begin = found + std::ptrdiff_t(part.size());
        return true;
    });
}

} // namespace

QStringList wordsToFind(const QString &text) {
    // Quotation marks, brackets and dashes of all languages.
    static const QRegularExpression marks(
        uR"(^[\p{Pi}\p{Pf}\p{Ps}\p{Pe}\p{Pd}"',.;:!…¡¿]+|[\p{Pi}\p{Pf}\p{Ps}\p{Pe}\p{Pd}"',.;:!…]+$)"_s);
    const QStringList all = text.simplified().split(u' ', Qt::SkipEmptyParts);
    QStringList words = all;
    words.replaceInStrings(marks, QString()).removeAll(QString());
    // Whoever looks for a mark alone finds that.
    return words.isEmpty() ? all : words;
}

QString searchable(const QString &text) {
    return withPlainApostrophes(foldedText(text, IgnoreCase | IgnoreDiacritics));
}

TextSearch::TextSearch(const QString &text) {
    bool isPlain = true;
    for (const QString &part : text.split(u'*', Qt::SkipEmptyParts)) {
        std::u32string characters = comparable(part);
        for (char32_t &character : characters) {
            if (character == '?' || character == '%' || character == '_')
                character = anyCharacter;
            isPlain = isPlain && character != anyCharacter;
            m_isAscii = m_isAscii && character < 0x80;
        }
        m_plainParts.emplace_back(characters.begin(), characters.end());
        m_parts.push_back(std::move(characters));
    }
    if (!isPlain)
        m_plainParts.clear();
}

bool TextSearch::isIn(QByteArrayView utf8) const {
    std::string lower;
    if (!lowerAscii(utf8, lower))
        return containsAll(m_parts, comparable(QString::fromUtf8(utf8)));
    if (!m_isAscii || m_plainParts.empty())
        return m_isAscii && containsAll(m_parts, lower);
    const char *begin = lower.data();
    return std::all_of(m_plainParts.begin(), m_plainParts.end(), [&](const std::string &part) {
        const void *found =
            ::memmem(begin, size_t(lower.data() + lower.size() - begin), part.data(), part.size());
        if (found)
            begin = static_cast<const char *>(found) + part.size();
        return found != nullptr;
    });
}
