#include "SonveraShared/AudioFiles/Repair/WaveFormat.h"

#include <QtEndian>

#include <algorithm>

WaveFormat WaveFormat::fromBytes(const quint8 *bytes) {
    return {qFromLittleEndian<quint16>(bytes), qFromLittleEndian<quint16>(bytes + 2),
        qFromLittleEndian<quint32>(bytes + 4), qFromLittleEndian<quint32>(bytes + 8),
        qFromLittleEndian<quint16>(bytes + 12), qFromLittleEndian<quint16>(bytes + 14)};
}

QByteArray WaveFormat::toBytes() const {
    QByteArray bytes(size, '\0');
    char *to = bytes.data();
    qToLittleEndian(tag, to);
    qToLittleEndian(channels, to + 2);
    qToLittleEndian(sampleRate, to + 4);
    qToLittleEndian(bytesPerSecond, to + 8);
    qToLittleEndian(bytesPerFrame, to + 12);
    qToLittleEndian(bitsPerSample, to + 14);
    return bytes;
}

static bool isUsual(quint32 sampleRate) {
    constexpr quint32 rates[] = {
        8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 88200, 96000, 176400, 192000};
    return std::ranges::find(rates, sampleRate) != std::end(rates);
}

// Compressed sound has samples of 8 bits or less, or of none.
static bool isCompressed(const WaveFormat &format) {
    return format.tag != WaveFormat::Integer && format.tag != WaveFormat::Float &&
           format.tag != WaveFormat::Extensible && format.bitsPerSample <= 8;
}

bool WaveFormat::isPlayable() const {
    constexpr quint32 highestRate = 768000;
    if (sampleRate == 0 || sampleRate > highestRate || channels == 0 || bytesPerFrame == 0)
        return false;
    // The bytes of a second only matter where the rate looks wrong: some programs give them wrongly.
    return isCompressed(*this) ||
           ((tag == Integer || tag == Float || tag == Extensible) && bitsPerSample >= 8 &&
               bytesPerFrame == channels * ((bitsPerSample + 7) / 8) &&
               (isUsual(sampleRate) || bytesPerSecond == sampleRate * bytesPerFrame));
}

bool WaveFormat::isConsistent() const {
    constexpr quint16 mostChannels = 32;
    return isPlayable() && !isCompressed(*this) && channels <= mostChannels && bitsPerSample <= 64 &&
           bitsPerSample % 8 == 0 && isUsual(sampleRate) && bytesPerSecond == sampleRate * bytesPerFrame;
}

WaveFormat WaveFormat::corrected() const {
    if (isPlayable())
        return *this;
    WaveFormat uncompressed = *this;
    if (tag != Integer && tag != Float && tag != Extensible)
        uncompressed.tag = Integer;
    WaveFormat candidates[6];
    std::ranges::fill(candidates, uncompressed);
    candidates[1].bytesPerFrame = quint16(quint32(channels) * bitsPerSample / 8);
    candidates[2].channels = quint16(bitsPerSample ? bytesPerFrame * 8 / bitsPerSample : 0);
    candidates[3].bitsPerSample = quint16(channels ? bytesPerFrame * 8 / channels : 0);
    candidates[4].sampleRate = bytesPerFrame ? bytesPerSecond / bytesPerFrame : 0;
    candidates[5].bytesPerSecond = sampleRate * bytesPerFrame;
    const auto found = std::ranges::find_if(candidates, &WaveFormat::isConsistent);
    return found == std::end(candidates) ? *this : *found;
}
