#pragma once

#include "Platform/Audio/AudioBuffer.h"
#include "Platform/Kernel/Error.h"

#include <QByteArray>

#include <memory>

/// Decodes the packets of an AAC stream, from any of them on.
///
/// A packet's sound needs the packet before it: what the first one gives is no use.
class AacDecoder {
public:
    /// `configuration` is the AudioSpecificConfig. Null when it's none.
    static std::unique_ptr<AacDecoder> create(const QByteArray &configuration, Error *error = nullptr);
    ~AacDecoder();

    /// Empty for a damaged packet.
    AudioBuffer decode(const QByteArray &packet);

private:
    struct Private;
    explicit AacDecoder(std::unique_ptr<Private> d);
    std::unique_ptr<Private> d;
};
