#pragma once

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/FourCharCode.h"

#include <QList>

/// A named place in a WAV file.
struct RiffMarker {
    qint32 identifier = 0;
    /// In sample frames. The file keeps whole frames.
    double framePosition = 0;
    /// Null when the marker has none.
    QString name;
    bool operator==(const RiffMarker &) const = default;
};

/// What the format chunk says.
struct RiffFormat {
    quint16 tag =
        0; // 1 is integer PCM, 3 is floating point; the sub-format's where the chunk is an extensible one
    quint16 channels = 0;
    quint32 sampleRate = 0;
    quint16 bytesPerFrame = 0;
    quint16 bitsPerSample = 0;
};

/// The chunks of a WAV file (RIFF form "WAVE", up to 4 GiB).
///
/// Chunks are changed in place: samples never move, and after a crash at any moment a chunk has either its
/// old or its new content. One thread at a time. While a file is open for writing, all others who open it
/// wait; readers share it.
///
/// Errors: a file that is no WAV file, or has no audio to put chunks beside, gives 'typ?' and a missing chunk
/// 'chk?', both in OSStatusErrorDomain; what the file system refuses keeps its own error.
class RiffFile {
public:
    enum class Access {
        Read,
        ReadWrite,
        /// For whoever has locked the file already.
        ReadLocked,
    };
    static constexpr quint32 InvalidChunkStatus = fourCharCode("chk?");
    static constexpr quint32 UnsupportedTypeStatus = fourCharCode("typ?");

    struct Chunk {
        quint32 identifier = 0;
        /// Of the 8-byte header; the payload follows it.
        qint64 offset = 0;
        /// Of the payload, without its pad byte.
        qint64 size = 0;
        /// Some programs forget the pad byte after an odd size.
        bool isPadded = true;
        qint64 payloadOffset() const { return offset + 8; }
        /// Where the next chunk starts.
        qint64 end() const { return offset + 8 + size + (isPadded ? size & 1 : 0); }
    };

    /// What stands before the audio of a new, unfinished file. Its last four bytes are the size of the audio.
    static QByteArray header(const RiffFormat &format);
    /// The header of a chunk that only takes up `size` bytes, its header included.
    static QByteArray filler(qint64 size);
    static bool isFiller(quint32 identifier);

    bool open(const QString &path, Access access, Error *error = nullptr);
    bool close(Error *error = nullptr);

    /// In the file's order. What can't be a chunk ends the list.
    const QList<Chunk> &chunks() const { return m_chunks; }
    bool hasChunk(quint32 identifier) const;
    /// Null on failure.
    QByteArray payloadOf(const Chunk &chunk, Error *error = nullptr) const {
        return m_file.readAt(chunk.payloadOffset(), chunk.size, error);
    }
    /// The payload of the first chunk of that name; null on failure.
    QByteArray chunk(quint32 identifier, Error *error = nullptr) const;
    /// Replaces the chunk or adds one. An empty payload removes it.
    bool setChunk(quint32 identifier, const QByteArray &payload, Error *error = nullptr);
    /// The same for one of several chunks of a name.
    bool replaceChunk(const Chunk &chunk, const QByteArray &payload, Error *error = nullptr) {
        return replace({chunk}, chunk.identifier, payload, error);
    }
    /// The same, and the markers go in that moment: they would contradict the new chunk.
    bool setChunkWithoutMarkers(quint32 identifier, const QByteArray &payload, Error *error = nullptr);

    /// In the file's order; empty when there are none, and nothing when they can't be read.
    std::optional<QList<RiffMarker>> markers(Error *error = nullptr) const;
    bool setMarkers(const QList<RiffMarker> &markers, Error *error = nullptr);

    const RiffFormat &format() const { return m_format; }
    /// -1 when the file has no data chunk.
    qint64 dataOffset() const { return m_dataOffset; }
    /// Bytes of audio, never more than the file holds. 0 for an unfinished recording.
    qint64 dataSize() const { return m_dataSize; }
    /// Whole sample frames.
    qint64 length() const { return m_format.bytesPerFrame ? m_dataSize / m_format.bytesPerFrame : 0; }
    /// The data chunk says 0 although audio follows it: a recording that was never closed. Changing a chunk
    /// finishes it first: its audio then reaches to the end of the file.
    bool isUnfinished() const { return m_isUnfinished; }

private:
    bool scan(Error *error);
    QByteArray headerAt(qint64 offset, qint64 end) const;
    bool hasFillerAt(qint64 offset, qint64 end) const;
    bool hasLeftoverAt(qint64 offset, qint64 end) const;
    bool removeLeftover(Error *error);
    bool hasChunkAt(qint64 offset, qint64 end) const;
    bool isBehindSound(qint64 offset, qint64 namedEnd) const;
    void readFormat(const QByteArray &payload);
    struct Labels {
        Chunk chunk;
        QByteArray payload;
    };
    std::optional<QList<Labels>> labelLists(Error *error) const;
    bool isHole(const Chunk &chunk) const;
    QList<Chunk> chunksNamed(quint32 identifier) const;
    bool correctDataSize(Error *error);
    bool replace(const QList<Chunk> &old, quint32 identifier, const QByteArray &payload, Error *error,
        const QByteArray &next = {});
    bool append(const QByteArray &header, const QByteArray &content, Error *error);
    bool fill(const Chunk &hole, const QByteArray &header, QByteArray content, Error *error);
    bool reclaim(Error *error);
    bool setEnd(qint64 end, Error *error);
    void clearFillers();

    DiskFile m_file;
    /// Why a header couldn't be read; what was found out about the chunks is wrong then.
    mutable Error m_readFailure;
    QList<Chunk> m_chunks;
    RiffFormat m_format;
    qint64 m_end = 0;
    qint64 m_dataOffset = -1;
    qint64 m_dataSize = 0;
    /// What the data chunk's header should say where it says something else, or -1.
    qint64 m_correctDataSize = -1;
    bool m_isUnfinished = false;
    bool m_isChanged = false;
};
