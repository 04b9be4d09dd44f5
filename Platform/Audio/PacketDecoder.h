#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Audio/Libav.h"

#include <vector>

/// Turns the packets of one sound track into samples.
class PacketDecoder {
public:
    bool open(const AVCodecParameters &parameters, const QString &path, Error *error = nullptr);
    bool isOpen() const { return m_codec != nullptr; }
    /// Before a packet that doesn't follow the last one.
    void flush();
    /// Replaces `samples` by those of the packet. False when it's damaged.
    bool decode(AVPacket *packet, std::vector<float> &samples);
    /// Empty for a damaged one.
    AudioBuffer decode(const QByteArray &packet);
    /// What the last decoded packet gave; the file may claim something else.
    AudioFormat format() const { return m_format; }

private:
    void appendFrame(std::vector<float> &samples);

    CodecContext m_codec;
    Frame m_frame;
    AudioFormat m_format;
};
