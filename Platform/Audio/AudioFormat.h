#pragma once

/// What samples are: frames each second, and samples in a frame. Samples are 32-bit floats, 1.0 is full
/// scale, and the channels of a frame stand side by side.
struct AudioFormat {
    int sampleRate = 0;
    int channels = 0;

    bool isValid() const { return sampleRate > 0 && channels > 0; }
    bool operator==(const AudioFormat &) const = default;
};
