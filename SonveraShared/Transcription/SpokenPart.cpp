#include "SonveraShared/Transcription/SpokenPart.h"

#include <QRegularExpression>

#include <algorithm>
#include <numeric>
#include <utility>

namespace {
struct Piece {
    qsizetype inText = 0, inSaid = 0, length = 0;
};

/// Of letters or words.
template <typename Text>
Piece longestCommonPiece(const Text &text, const Text &said, Occurrence occurrence) {
    Piece longest;
    // How long the common piece is that ends with this letter of the text and each one that was said.
    QList<qsizetype> lengths(said.size());
    for (qsizetype i = 0; i < text.size(); ++i) {
        qsizetype before = 0;
        for (qsizetype j = 0; j < said.size(); ++j) {
            const qsizetype length = text[i] == said[j] ? before + 1 : 0;
            before = std::exchange(lengths[j], length);
            if (length > longest.length || (length == longest.length && occurrence == Occurrence::Last))
                longest = {i + 1 - length, j + 1 - length, length};
        }
    }
    return longest;
}

/// Only other programs put so much into one segment. Comparing would take seconds.
bool isTooMuch(QStringView text, QStringView said) {
    constexpr qsizetype mostComparisons = 50'000'000;
    return said.size() * text.size() > mostComparisons;
}

QList<QStringView> wordsOf(QStringView text) {
    static const QRegularExpression blanks(u"\\s+"_s, QRegularExpression::UseUnicodePropertiesOption);
    return text.split(blanks, Qt::SkipEmptyParts);
}

/// Those that stand in both, in the order of the text.
QList<Piece> commonPieces(const QList<QStringView> &text, const QList<QStringView> &said) {
    const Piece longest = longestCommonPiece(text, said, Occurrence::First);
    if (longest.length == 0)
        return {};
    const qsizetype end = longest.inText + longest.length, saidEnd = longest.inSaid + longest.length;
    QList<Piece> pieces = commonPieces(text.first(longest.inText), said.first(longest.inSaid));
    pieces.append(longest);
    for (const Piece &piece : commonPieces(text.sliced(end), said.sliced(saidEnd)))
        pieces.append({piece.inText + end, piece.inSaid + saidEnd, piece.length});
    return pieces;
}

QString spokenTextIn(QString text) {
    return text.remove(unspokenText());
}

/// Whether a piece of the text belongs to the one found before. Any two texts have some letters in common.
/// Who speaks next may stand between them.
bool isNear(
    const Piece &piece, QStringView text, QStringView textBetween, QStringView said, qsizetype lostBetween) {
    const qsizetype typedBetween = spokenTextIn(textBetween.toString()).size();
    if (piece.length <= std::max<qsizetype>(std::abs(typedBetween - lostBetween), 1))
        return false;
    if (!textBetween.contains(u'\n'))
        return true;
    // Headings and notes have lines of their own, most of which nobody has said.
    const qsizetype start = text.first(piece.inText).lastIndexOf(u'\n') + 1;
    const qsizetype end = text.indexOf(u'\n', piece.inText + piece.length);
    const QString line =
        spokenTextIn(u'\n' + text.sliced(start, (end < 0 ? text.size() : end) - start).toString());
    // What was corrected there falls into several pieces.
    return spokenPartOf(line, said).size() * 2 >= line.size();
}
} // namespace

SpokenPart spokenPartOf(QStringView text, QStringView said, Occurrence occurrence) {
    const qsizetype whole = occurrence == Occurrence::First ? text.indexOf(said) : text.lastIndexOf(said);
    if (whole >= 0)
        return {whole, whole + said.size()};
    if (isTooMuch(text, said))
        return {0, text.size()};
    // Something was typed between the words, and they are all there.
    const QList<QStringView> words = wordsOf(text), spoken = wordsOf(said);
    if (const QList<Piece> pieces = commonPieces(words, spoken);
        !pieces.isEmpty() &&
        std::accumulate(pieces.begin(), pieces.end(), qsizetype(0),
            [](qsizetype sum, const Piece &piece) { return sum + piece.length; }) == spoken.size())
        return {words[pieces.first().inText].begin() - text.begin(),
            words[pieces.last().inText + pieces.last().length - 1].end() - text.begin()};
    const Piece longest = longestCommonPiece(text, said, occurrence);
    qsizetype start = longest.inText, end = start + longest.length, common = longest.length;
    qsizetype saidStart = longest.inSaid, saidEnd = saidStart + longest.length;
    while (true) {
        const Piece piece = longestCommonPiece(text.first(start), said.first(saidStart), Occurrence::Last);
        if (!isNear(piece, text.first(start), text.first(start).sliced(piece.inText + piece.length),
                said.first(saidStart), saidStart - piece.inSaid - piece.length))
            break;
        start = piece.inText;
        saidStart = piece.inSaid;
        common += piece.length;
    }
    while (true) {
        const Piece piece = longestCommonPiece(text.sliced(end), said.sliced(saidEnd), Occurrence::First);
        if (!isNear(
                piece, text.sliced(end), text.sliced(end, piece.inText), said.sliced(saidEnd), piece.inSaid))
            break;
        end += piece.inText + piece.length;
        saidEnd += piece.inSaid + piece.length;
        common += piece.length;
    }
    if (common < 2 || common * 2 < std::min(text.size(), said.size()))
        return {};
    return {start, end, saidStart, said.size() - saidEnd};
}

QList<TypedPart> typedPartsOf(QStringView text, QStringView said) {
    if (isTooMuch(text, said))
        return {};
    const QList<QStringView> words = wordsOf(text), spoken = wordsOf(said);
    const auto placeIn = [](QStringView whole, const QList<QStringView> &words, qsizetype index) {
        return index < words.size() ? words[index].begin() - whole.begin() : whole.size();
    };
    QList<Piece> pieces = commonPieces(words, spoken);
    pieces.append({words.size(), spoken.size(), 0});
    QList<TypedPart> parts;
    qsizetype inText = 0, inSaid = 0;
    for (const Piece &piece : std::as_const(pieces)) {
        if (piece.inText > inText)
            parts.append({inText > 0 ? placeIn(text, words, inText) : 0, placeIn(text, words, piece.inText),
                placeIn(said, spoken, inSaid),
                placeIn(said, spoken, piece.inSaid) - placeIn(said, spoken, inSaid)});
        inText = piece.inText + piece.length;
        inSaid = piece.inSaid + piece.length;
    }
    return parts;
}

bool isAside(const SVTranscriptionSegment &segment) {
    // Played at half speed, it's longer. A single word may have been recognised.
    constexpr double longest = 2.5 * AsideSeconds;
    return !isWithoutTimes(segment) && segment.duration < longest &&
           segment.substring.trimmed().contains(u' ');
}
