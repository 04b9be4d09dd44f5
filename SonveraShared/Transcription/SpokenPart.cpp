#include "SonveraShared/Transcription/SpokenPart.h"

#include "SonveraShared/Transcription/SVTranscription.h"

#include <QList>
#include <QRegularExpression>

#include <algorithm>
#include <utility>

namespace {
struct Piece {
    qsizetype inText = 0, inSaid = 0, length = 0;
};

Piece longestCommonPiece(QStringView text, QStringView said, Occurrence occurrence) {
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
    // Only other programs put so much into one segment. Comparing would take seconds.
    constexpr qsizetype mostComparisons = 50'000'000;
    if (said.size() * text.size() > mostComparisons)
        return {0, text.size()};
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
