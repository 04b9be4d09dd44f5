#pragma once

#include "Platform/Files/DiskFile.h"
#include "Platform/Kernel/Error.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <memory>

// Owners of libav's objects, and its errors as ours. For the files of this folder only.

template <auto Free>
struct LibavDeleter {
    template <typename T>
    void operator()(T *object) const {
        if constexpr (requires { Free(&object); })
            Free(&object);
        else
            Free(object);
    }
};

using FormatContext = std::unique_ptr<AVFormatContext, LibavDeleter<avformat_close_input>>;
using CodecContext = std::unique_ptr<AVCodecContext, LibavDeleter<avcodec_free_context>>;
using CodecParameters = std::unique_ptr<AVCodecParameters, LibavDeleter<avcodec_parameters_free>>;
using Packet = std::unique_ptr<AVPacket, LibavDeleter<av_packet_free>>;
using Frame = std::unique_ptr<AVFrame, LibavDeleter<av_frame_free>>;

/// Gives the codec what its decoder must know.
void setExtraData(AVCodecParameters &codec, const QByteArray &bytes);

/// What it has to say comes as an error, not on the console.
void silenceLibav();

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

private:
    static int read(void *self, uint8_t *bytes, int size);
    static int64_t seek(void *self, int64_t offset, int whence);

    DiskFile &m_file;
    qint64 m_position = 0;
    Error m_error;
    AVIOContext *m_context;
};
