#pragma once

#include <QByteArray>

#include <functional>
#include <limits>
#include <optional>

#include <zlib.h>

// Raw deflate streams.

/// Takes what a stream gives; false ends the work.
using QLStreamSink = std::function<bool(QByteArrayView bytes)>;

class QLInflater {
public:
    QLInflater();
    ~QLInflater();
    QLInflater(const QLInflater &) = delete;
    QLInflater &operator=(const QLInflater &) = delete;

    /// False for a damaged stream, or when the sink ends it. What follows the end of the stream is ignored.
    bool inflate(QByteArrayView input, const QLStreamSink &sink);
    bool hasEnded() const { return m_hasEnded; }

private:
    z_stream m_stream = {};
    QByteArray m_buffer;
    bool m_hasEnded = false;
};

/// Compresses as small as it goes.
class QLDeflater {
public:
    QLDeflater();
    ~QLDeflater();
    QLDeflater(const QLDeflater &) = delete;
    QLDeflater &operator=(const QLDeflater &) = delete;

    /// All of the input reaches the sink before the answer. False on failure, or when the sink ends it.
    bool deflate(QByteArrayView input, bool isLast, const QLStreamSink &sink);
    /// Begins another stream, which is quicker than another object.
    void reset();
    bool hasUnusedInput() const { return m_stream.avail_in > 0; }
    bool hasEnded() const { return m_hasEnded; }

private:
    z_stream m_stream = {};
    QByteArray m_buffer;
    bool m_hasEnded = false;
};

std::optional<QByteArray> ql_deflate(const QByteArray &data);
/// None for a stream that is damaged, doesn't end, or gives more than the limit.
std::optional<QByteArray> ql_inflate(
    const QByteArray &data, quint64 limit = std::numeric_limits<quint64>::max());
