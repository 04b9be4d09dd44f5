#pragma once

#include <QByteArray>

/// What the format chunk of a WAV file begins with. Its values depend on each other, so that one that is
/// damaged follows from the others.
struct WaveFormat {
    static constexpr quint32 size = 16;
    enum Tag : quint16 { Integer = 1, Float = 3, Extensible = 0xFFFE };

    quint16 tag = 0;
    quint16 channels = 0;
    quint32 sampleRate = 0;
    quint32 bytesPerSecond = 0;
    quint16 bytesPerFrame = 0;
    quint16 bitsPerSample = 0;

    static WaveFormat fromBytes(const quint8 *bytes);
    QByteArray toBytes() const;

    /// Without a contradiction that keeps players from it.
    bool isPlayable() const;
    /// Uncompressed sound of a usual rate, without a contradiction.
    bool isConsistent() const;
    /// Itself where nothing has to be changed, or nothing can be.
    WaveFormat corrected() const;

    bool operator==(const WaveFormat &) const = default;
};
