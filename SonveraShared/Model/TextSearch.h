#pragma once

#include <QByteArray>
#include <QStringList>

#include <string>
#include <vector>

/// What a search for the text looks for. Marks around words, such as those of a pasted quote, don't count.
QStringList wordsToFind(const QString &text);
/// A title or tag, and a word to be found in it, whatever their case and accents.
QString searchable(const QString &text);

/// Looks for a text inside others, whatever their case and accents. "*" in it stands for any characters, "?",
/// "%" and "_" for one.
class TextSearch {
public:
    explicit TextSearch(const QString &text);
    bool isIn(QByteArrayView utf8) const;

private:
    /// What stands between the "*", in the form that is compared.
    std::vector<std::u32string> m_parts;
    /// The same for plain texts, when there is no more to it than bytes.
    std::vector<std::string> m_plainParts;
    bool m_isAscii = true;
};
