#include "SonveraShared/Model/TextSearch.h"

#include <algorithm>

namespace {

constexpr char32_t anyCharacter = 0;

std::u32string comparable(const QString &text) {
    return text.normalized(QString::NormalizationForm_C).toCaseFolded().toStdU32String();
}

bool isAscii(const auto &text) {
    return std::all_of(text.begin(), text.end(), [](auto character) { return char32_t(character) < 0x80; });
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

TextSearch::TextSearch(const QString &text) {
    for (const QString &part : text.split(u'*', Qt::SkipEmptyParts)) {
        std::u32string characters = comparable(part);
        std::replace_if(
            characters.begin(), characters.end(),
            [](char32_t character) { return character == '?' || character == '%' || character == '_'; },
            anyCharacter);
        m_isAscii = m_isAscii && isAscii(characters);
        m_parts.push_back(std::move(characters));
    }
}

bool TextSearch::isIn(QByteArrayView utf8) const {
    // Most texts are plain; the full comparison takes ten times as long.
    if (isAscii(utf8))
        return m_isAscii && containsAll(m_parts, utf8.toByteArray().toLower());
    return containsAll(m_parts, comparable(QString::fromUtf8(utf8)));
}
