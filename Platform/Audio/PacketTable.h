#pragma once

#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Audio/Libav.h"

#include <limits>
#include <vector>

/// Where the packets of a file's sound lie and which frames they hold.
class PacketTable {
public:
    struct Entry {
        static constexpr int All = std::numeric_limits<int>::max();

        qint64 offset = 0;
        int size = 0;
        /// So many frames at its start are left out.
        int unheard = 0;
        /// Negative in what precedes the sound proper.
        qint64 firstFrame = 0;
    };

    bool open(DiskFile &file, Error *error = nullptr);

    const AudioFileFormat &format() const { return m_format; }
    const AVCodecParameters &codec() const { return *m_codec; }
    qint64 length() const { return m_length; }
    /// So many frames at the start are silent, whatever the packets hold.
    qint64 silence() const { return m_silence; }
    int bitRate() const;
    /// Whether a decoder has been opened for it.
    bool wasTried() const { return !m_entries.empty(); }
    /// How many packets must be decoded before one, so that it comes out right.
    qint64 preroll() const { return m_preroll; }

    qint64 count() const;
    Entry entry(qint64 index) const;
    /// The packet that holds a frame.
    qint64 indexOf(qint64 frame) const;
    /// Reads one, with the padding that decoders ask for.
    Packet read(const DiskFile &file, qint64 index, Error *error = nullptr) const;

private:
    bool openWave(const DiskFile &file);
    bool openContainer(const DiskFile &file, LibavFile &io, Error *error);
    bool findRealFormat(const DiskFile &file, Error *error);

    AudioFileFormat m_format;
    CodecParameters m_codec;
    qint64 m_length = 0, m_silence = 0;
    qint64 m_preroll = 0;
    /// Compressed sound, its frames counted in m_format's sample rate.
    std::vector<Entry> m_entries;
    /// Uncompressed sound needs no list.
    qint64 m_dataOffset = 0;
    int m_bytesPerFrame = 0;
};
