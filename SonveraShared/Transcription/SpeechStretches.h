#pragma once

#include "Platform/Audio/AudioConverter.h"
#include "Platform/Files/DiskFile.h"

#include <optional>

/// Sound as a recogniser takes it: 16 kHz, mono, 16 bits.
struct SpeechStretch {
    /// The first sample's place in all of the sound.
    qint64 start = 0;
    std::vector<qint16> samples;
};

/// Cuts sound that comes in any portions into stretches of at most half a minute, at pauses where there are
/// any. Each sample is in exactly one of them.
///
/// What nobody has taken waits: a minute of it in memory, the rest in a file. One thread at a time.
class SpeechStretches {
public:
    SpeechStretches();
    ~SpeechStretches();

    void append(const AudioBuffer &buffer);
    /// Nothing may follow.
    void end();
    /// Nothing while more sound is needed to tell where to cut, at the end, and when the waiting sound can't
    /// be read.
    std::optional<SpeechStretch> take(Error *error = nullptr);
    bool isReady() const;
    bool hasEnded() const { return m_hasEnded; }
    /// Of all that was appended, in seconds.
    double duration() const;

private:
    void store(const AudioBuffer &buffer);
    qint64 waiting() const { return m_inFile - m_readFromFile + qint64(m_samples.size()); }
    void moveToFile();

    std::optional<AudioConverter> m_converter;
    qint64 m_taken = 0;
    bool m_hasEnded = false;
    // The file comes first.
    DiskFile m_file;
    qint64 m_readFromFile = 0, m_inFile = 0;
    std::vector<qint16> m_samples;
};
