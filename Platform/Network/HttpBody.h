#pragma once

#include "Platform/Files/DiskFile.h"

#include <QList>

#include <optional>
#include <vector>

/// A piece of a request's body: bytes, or a stretch of a file, which is read while it is sent.
struct HttpBodyPiece {
    QByteArray bytes = {};
    QString file = {};
    quint64 offset = 0;
    /// Up to the file's end if there is none.
    std::optional<quint64> length = {};
};

/// The pieces as one body.
class HttpBody {
public:
    /// Fails when a file doesn't hold its stretch.
    bool open(const QList<HttpBodyPiece> &pieces, Error *error);
    void close() {
        m_pieces.clear();
        m_size = 0;
    }
    qint64 size() const { return m_size; }
    /// Reads as many bytes as one piece has there. -1 on failure; 0 only at the end.
    qint64 read(qint64 place, char *bytes, qint64 size, Error *error) const;

private:
    struct OpenPiece {
        QByteArray bytes;
        DiskFile file;
        quint64 offset = 0;
        /// The place in the body that follows it.
        qint64 end = 0;
    };
    std::vector<OpenPiece> m_pieces;
    qint64 m_size = 0;
};
