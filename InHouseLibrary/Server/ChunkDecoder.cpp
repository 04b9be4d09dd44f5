/*
 * Turns chunked input into plain body bytes with a state machine that keeps its place between
 * calls, so that a chunk or a line may be cut anywhere. decode copies the data itself and hands
 * each complete line to readLine, which picks the next state.
 */
#include "InHouseLibrary/Server/ChunkDecoder.h"

#include <algorithm>

namespace {
constexpr qsizetype longestLine = 8192;
// Fifteen hex digits are 60 bits, which fit into a quint64.
constexpr qsizetype mostDigits = 15;
} // namespace

qsizetype ChunkDecoder::decode(QByteArrayView input, QByteArray &body) {
    qsizetype at = 0;
    while (at < input.size() && m_state != State::Finished) {
        if (m_state == State::Data) {
            const qsizetype size = qsizetype(std::min(m_left, quint64(input.size() - at)));
            body.append(input.data() + at, size);
            at += size;
            m_left -= quint64(size);
            if (m_left == 0)
                m_state = State::DataEnd;
            continue;
        }
        const qsizetype end = input.indexOf('\n', at);
        const qsizetype next = end < 0 ? input.size() : end + 1;
        // A line without its end stays in m_line until a later call brings the rest.
        m_line.append(input.data() + at, next - at);
        at = next;
        if (m_line.size() > longestLine)
            return -1;
        if (end >= 0 && !readLine(std::exchange(m_line, {}).trimmed()))
            return -1;
    }
    return at;
}

bool ChunkDecoder::readLine(const QByteArray &line) {
    switch (m_state) {
    case State::DataEnd:
        m_state = State::Size;
        return line.isEmpty();
    case State::Size: {
        const auto digitsEnd =
            std::find_if_not(line.begin(), line.end(), [](char c) { return isxdigit(uchar(c)); });
        // Whatever follows the digits is ignored: "1A;x=1" announces 26 bytes, and "0" leads to
        // the trailer.
        const QByteArray digits = line.left(digitsEnd - line.begin());
        m_left = digits.toULongLong(nullptr, 16);
        m_state = m_left > 0 ? State::Data : State::Trailer;
        return !digits.isEmpty() && digits.size() <= mostDigits;
    }
    default:
        if (line.isEmpty())
            m_state = State::Finished;
        return true;
    }
}
