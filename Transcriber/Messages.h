#pragma once

#include <cstdint>

/// What the transcriber and the program that started it tell each other, over one socket.
///
/// The program sends stretches of sound: a number of samples, then those samples, 16 bits each, 16 kHz, mono.
/// For each, the transcriber answers its segments and then Done. It ends when the socket is closed, whatever
/// it is doing.
namespace Transcriber {

inline constexpr int SampleRate = 16000;
/// In samples. Whisper looks at that much at a time.
inline constexpr int LongestStretch = 30 * SampleRate;

struct Answer {
    enum Kind : int32_t { Segment, Done };
    Kind kind;
    /// Milliseconds since the stretch began.
    int32_t start, end;
    /// Bytes of UTF-8 that follow.
    uint32_t textSize;
};

/// How it ends when it can't work.
enum ExitCode { NoProcessorSupport = 3, UnreadableModel = 4 };

} // namespace Transcriber
