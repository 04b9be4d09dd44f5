#pragma once

#include <QByteArray>

/// Takes the chunks of a body apart, however they are cut. What may follow the last one is passed over.
class ChunkDecoder {
public:
    /// Adds to `body` what `input` holds of it. Answers how many bytes it took: all, unless the body ended
    /// before; -1 for what isn't made of chunks.
    qsizetype decode(QByteArrayView input, QByteArray &body);
    bool isFinished() const { return m_state == State::Finished; }

private:
    enum class State { Size, Data, DataEnd, Trailer, Finished };
    /// False for a line that can't be one here.
    bool readLine(const QByteArray &line);

    State m_state = State::Size;
    quint64 m_left = 0;
    /// As far as it has come.
    QByteArray m_line;
};
