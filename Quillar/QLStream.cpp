#include "Quillar/QLStream.h"

namespace {
constexpr int rawStream = -15;
constexpr qsizetype bufferSize = 262144;

void setInput(z_stream &stream, QByteArrayView input) {
    stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(input.data()));
    stream.avail_in = static_cast<uInt>(input.size());
}

void setOutput(z_stream &stream, QByteArray &buffer) {
    stream.next_out = reinterpret_cast<Bytef *>(buffer.data());
    stream.avail_out = static_cast<uInt>(buffer.size());
}

/// The data in pieces, since zlib counts in 32 bits. An empty one has one empty piece.
bool forEachPiece(
    const QByteArray &data, const std::function<bool(QByteArrayView piece, bool isLast)> &work) {
    qsizetype start = 0;
    do {
        const qsizetype size = std::min(bufferSize, data.size() - start);
        if (!work(QByteArrayView(data).sliced(start, size), start + size == data.size()))
            return false;
        start += size;
    } while (start < data.size());
    return true;
}
} // namespace

QLInflater::QLInflater()
    : m_buffer(bufferSize, Qt::Uninitialized) {
    if (inflateInit2(&m_stream, rawStream) != Z_OK)
        throw std::bad_alloc();
}

QLInflater::~QLInflater() {
    inflateEnd(&m_stream);
}

bool QLInflater::inflate(QByteArrayView input, const QLStreamSink &sink) {
    setInput(m_stream, input);
    do {
        if (m_hasEnded)
            return true;
        setOutput(m_stream, m_buffer);
        const int status = ::inflate(&m_stream, Z_SYNC_FLUSH);
        m_hasEnded = status == Z_STREAM_END;
        // A buffer error says only that nothing was left to do.
        if (status != Z_OK && status != Z_STREAM_END && status != Z_BUF_ERROR)
            return false;
        const qsizetype size = m_buffer.size() - m_stream.avail_out;
        if (size > 0 && !sink(QByteArrayView(m_buffer).first(size)))
            return false;
    } while (m_stream.avail_out == 0);
    return true;
}

QLDeflater::QLDeflater()
    : m_buffer(bufferSize, Qt::Uninitialized) {
    if (deflateInit2(&m_stream, Z_BEST_COMPRESSION, Z_DEFLATED, rawStream, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
}

QLDeflater::~QLDeflater() {
    deflateEnd(&m_stream);
}

void QLDeflater::reset() {
    deflateReset(&m_stream);
    m_hasEnded = false;
}

bool QLDeflater::deflate(QByteArrayView input, bool isLast, const QLStreamSink &sink) {
    setInput(m_stream, input);
    do {
        setOutput(m_stream, m_buffer);
        const int status = ::deflate(&m_stream, isLast ? Z_FINISH : Z_SYNC_FLUSH);
        m_hasEnded = status == Z_STREAM_END;
        if (status == Z_STREAM_ERROR)
            return false;
        const qsizetype size = m_buffer.size() - m_stream.avail_out;
        if (size > 0 && !sink(QByteArrayView(m_buffer).first(size)))
            return false;
    } while (m_stream.avail_out == 0);
    return true;
}

std::optional<QByteArray> ql_deflate(const QByteArray &data) {
    QByteArray result;
    QLDeflater deflater;
    const auto append = [&](QByteArrayView bytes) {
        result.append(bytes);
        return true;
    };
    const bool done = forEachPiece(
        data, [&](QByteArrayView piece, bool isLast) { return deflater.deflate(piece, isLast, append); });
    return done && deflater.hasEnded() ? std::optional(result) : std::nullopt;
}

std::optional<QByteArray> ql_inflate(const QByteArray &data, quint64 limit) {
    QByteArray result;
    QLInflater inflater;
    const auto append = [&](QByteArrayView bytes) {
        result.append(bytes);
        return static_cast<quint64>(result.size()) <= limit;
    };
    const bool done =
        forEachPiece(data, [&](QByteArrayView piece, bool) { return inflater.inflate(piece, append); });
    return done && inflater.hasEnded() ? std::optional(result) : std::nullopt;
}
