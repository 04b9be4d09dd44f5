#pragma once

#include <QtGlobal>

#include <optional>
#include <vector>

class DiskFile;
class Error;

/// A stretch of a movie's sound as it is heard, in the sound's own unit of time.
struct MovieEdit {
    qint64 duration = 0;
    /// -1 for silence.
    qint64 start = 0;
};

/// How an MPEG-4 file tells which packets are heard.
struct MovieOutline {
    /// The packets are told in pieces, so that the header doesn't list them all.
    bool isInPieces = false;
    /// In their order. Empty where the sound is heard in one piece from the start on, and for pieces.
    std::vector<MovieEdit> edits;
    /// What precedes the pieces, in the sound's own unit of time.
    qint64 silence = 0;
};

/// That of the first sound track; empty for a file of another kind. Nothing when the file can't be read, or
/// claims more packets than it has room for.
std::optional<MovieOutline> readMovieOutline(const DiskFile &file, Error *error);
