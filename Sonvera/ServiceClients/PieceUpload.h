#pragma once

#include "Platform/Optional/CloudClient.h"

/// Sends a file piece by piece, and goes on where it stopped when the connection breaks or the service fails.
struct PieceUpload {
    qint64 size = 0;
    qint64 pieceSize = 0;
    /// Sends a stretch; answers where the service wants to go on, which is the size after the last piece.
    std::function<std::optional<qint64>(qint64 offset, qint64 length, Error *error)> send;
    /// Asks the service where to go on after a break: the size if nothing is left. Without it, the piece that
    /// broke is sent again.
    std::function<std::optional<qint64>(Error *error)> findPlace = {};

    /// Gives up when nothing more arrives in several tries, or at the first refusal.
    bool run(Error *error, const CloudClient::Progress &progress) const;
    /// The same patience for a step without contents, such as what begins or ends an upload.
    static bool tryAgain(
        const std::function<bool(Error *error)> &step, Error *error, const CloudClient::Progress &progress);
};
