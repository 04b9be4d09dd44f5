/*
 * Joins byte arrays and stretches of files into one body that can be read from any place. open()
 * checks each stretch against its file and gives each piece the place where it ends; read()
 * searches these ends.
 */
#include "Platform/Network/HttpBody.h"

#include <algorithm>
#include <cstring>

bool HttpBody::open(const QList<HttpBodyPiece> &pieces, Error *error) {
    for (const HttpBodyPiece &piece : pieces) {
        OpenPiece opened = {.bytes = piece.bytes, .file = {}, .offset = piece.offset};
        quint64 length = static_cast<quint64>(piece.bytes.size());
        if (!piece.file.isEmpty()) {
            if (!opened.file.open(piece.file, DiskFile::Mode::Reading, error))
                return false;
            const auto size = opened.file.size(error);
            if (!size)
                return false;
            // An offset beyond the end leaves 0 rather than wrapping around: 150 in a file of 100
            // bytes gives 100 - 100.
            const quint64 available = *size - std::min(*size, piece.offset);
            length = piece.length.value_or(available);
            if (length > available)
                return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, piece.file));
        }
        // Empty pieces are left out, so the ends strictly increase and read() returns 0 nowhere
        // but at the end.
        if (length == 0)
            continue;
        m_size += static_cast<qint64>(length);
        opened.end = m_size;
        m_pieces.push_back(std::move(opened));
    }
    return true;
}

qint64 HttpBody::read(qint64 place, char *bytes, qint64 size, Error *error) const {
    // With ends at 10 and 30, place 10 finds the second piece, which begins at 10.
    const auto piece = std::upper_bound(m_pieces.begin(), m_pieces.end(), place,
        [](qint64 wanted, const OpenPiece &one) { return wanted < one.end; });
    if (piece == m_pieces.end())
        return 0;
    const qint64 begin = piece == m_pieces.begin() ? 0 : std::prev(piece)->end;
    const qint64 count = std::min(size, piece->end - place);
    if (!piece->file.isOpen())
        std::memcpy(bytes, piece->bytes.constData() + (place - begin), static_cast<size_t>(count));
    else if (!piece->file.readAt(piece->offset + static_cast<quint64>(place - begin), bytes,
                 static_cast<size_t>(count), error))
        return -1;
    return count;
}
