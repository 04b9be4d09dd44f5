#pragma once

#include "Platform/Audio/LateLibav.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Error.h"

#include <limits>
#include <memory>

// Owners of libav's objects, and its errors as ours. For the files of this folder only.

struct LibavDeleter {
    void operator()(AVFormatContext *object) const { avformat_close_input(&object); }
    void operator()(AVCodecContext *object) const { avcodec_free_context(&object); }
    void operator()(AVCodecParameters *object) const { avcodec_parameters_free(&object); }
    void operator()(AVFilterGraph *object) const { avfilter_graph_free(&object); }
    void operator()(AVPacket *object) const { av_packet_free(&object); }
    void operator()(AVFrame *object) const { av_frame_free(&object); }
};

using FormatContext = std::unique_ptr<AVFormatContext, LibavDeleter>;
using CodecContext = std::unique_ptr<AVCodecContext, LibavDeleter>;
using CodecParameters = std::unique_ptr<AVCodecParameters, LibavDeleter>;
using FilterGraph = std::unique_ptr<AVFilterGraph, LibavDeleter>;
using Packet = std::unique_ptr<AVPacket, LibavDeleter>;
using Frame = std::unique_ptr<AVFrame, LibavDeleter>;

/// Gives the codec what its decoder must know.
void setExtraData(AVCodecParameters &codec, const QByteArray &bytes);

/// Before its first use: what it has to say comes as an error, not on the console, and no file makes it take
/// all memory.
void prepareLibav();

/// libav's error number as an error about the file at `path`.
Error libavError(int number, const QString &path, bool writing = false);

/// A file as libav reads it, and the reason when the disk refused.
class LibavFile {
public:
    explicit LibavFile(DiskFile &file);
    ~LibavFile();
    LibavFile(const LibavFile &) = delete;
    LibavFile &operator=(const LibavFile &) = delete;

    AVIOContext *context() const { return m_context; }
    /// The disk's own reason if it has refused, else libav's.
    Error error(int number) const;
    bool hasFailed() const { return bool(m_error); }
    /// What lies behind it isn't read.
    void setEnd(qint64 end) { m_end = end; }

private:
    static int read(void *self, uint8_t *bytes, int size);
    static int64_t seek(void *self, int64_t offset, int whence);

    DiskFile &m_file;
    qint64 m_position = 0, m_end = std::numeric_limits<qint64>::max();
    Error m_error;
    AVIOContext *m_context;
};
