/*
 * Opens a movie through libav and hands out single pictures, moving forward through the stream.
 * open() sets up the container, keeps one video stream and opens its decoder, and has to succeed
 * before the other methods can be used. frameAt() either seeks or goes on decoding; decodeFrame()
 * leaves its result in `frame`, which image() scales and converts. The reading position is kept in
 * the container, the decoder and `lastTime`, so what frameAt() returns depends on the calls before
 * it.
 */
#include "Platform/Audio/MovieReader.h"

#include "Platform/Audio/Libav.h"

extern "C" {
#include <libavutil/display.h>
#include <libswscale/swscale.h>
}

#include <cmath>

#define av_index_search_timestamp LATE_FUNCTION(libavFunction, av_index_search_timestamp)
#define av_seek_frame LATE_FUNCTION(libavFunction, av_seek_frame)
#define av_stream_get_side_data LATE_FUNCTION(libavFunction, av_stream_get_side_data)
#define sws_freeContext LATE_FUNCTION(libavFilterFunction, sws_freeContext)
#define sws_getCoefficients LATE_FUNCTION(libavFilterFunction, sws_getCoefficients)
#define sws_getContext LATE_FUNCTION(libavFilterFunction, sws_getContext)
#define sws_scale LATE_FUNCTION(libavFilterFunction, sws_scale)
#define sws_setColorspaceDetails LATE_FUNCTION(libavFilterFunction, sws_setColorspaceDetails)

// Members are destroyed from the last to the first, so the codec and the container go before `io`,
// which the container reads through, and before `file`, which `io` was made from.
struct MovieReader::Private {
    DiskFile file;
    std::unique_ptr<LibavFile> io;
    FormatContext container;
    AVStream *stream = nullptr;
    CodecContext codec;
    Packet packet{av_packet_alloc()};
    Frame frame{av_frame_alloc()};
    /// Of the frame that was decoded last, in the stream's time.
    std::optional<qint64> lastTime;
    // Set once no more packets can be read. The decoder is then only emptied of what it still
    // holds, until a seek clears this.
    bool isAtEnd = false;

    bool open(const QString &path, Error *error);
    void seek(qint64 time);
    bool decodeFrame();
    QImage image() const;
};

bool MovieReader::Private::open(const QString &path, Error *error) {
    if (!file.open(path, DiskFile::Mode::Reading, error))
        return false;
    io = std::make_unique<LibavFile>(file);
    AVFormatContext *context = avformat_alloc_context();
    context->pb = io->context();
    // No playlists or other formats that lead elsewhere.
    context->format_whitelist =
        av_strdup("mov,mp4,m4a,3gp,3g2,mj2,matroska,webm,avi,mpeg,mpegts,ogg,flv,asf");
    int result = avformat_open_input(&context, "", nullptr, nullptr);
    if (result < 0)
        return fail(error, io->error(result));
    // A failed avformat_open_input() has already freed the context, so `container` may own it only
    // from here on.
    container.reset(context);
    // Libav names this format by a list that begins with "mov" and covers MP4 too. Its header
    // describes the streams, so the slower probing of packets is left to the other formats.
    const bool isListed = !std::strncmp(context->iformat->name, "mov", 3);
    if (!isListed && (result = avformat_find_stream_info(context, nullptr)) < 0)
        return fail(error, io->error(result));
    for (unsigned index = 0; index < context->nb_streams; ++index) {
        AVStream *each = context->streams[index];
        // A cover is no movie.
        if (!stream && each->codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
            !(each->disposition & AV_DISPOSITION_ATTACHED_PIC))
            stream = each;
        else
            each->discard = AVDISCARD_ALL;
    }
    const AVCodec *decoder = stream ? avcodec_find_decoder(stream->codecpar->codec_id) : nullptr;
    if (!decoder)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path));
    codec.reset(avcodec_alloc_context3(decoder));
    avcodec_parameters_to_context(codec.get(), stream->codecpar);
    codec->pkt_timebase = stream->time_base;
    // Else the first frame comes only after others.
    codec->flags |= AV_CODEC_FLAG_LOW_DELAY;
    // On the way to a later frame, those that no other needs are left out.
    codec->skip_frame = AVDISCARD_NONREF;
    result = avcodec_open2(codec.get(), decoder, nullptr);
    return result >= 0 || fail(error, io->error(result));
}

// Goes to a key frame at or before `time`. The decoder must be flushed, or it would still give
// frames from the old place. When seeking fails, nothing changes and decoding goes on from where
// it was.
void MovieReader::Private::seek(qint64 time) {
    if (av_seek_frame(container.get(), stream->index, time, AVSEEK_FLAG_BACKWARD) >= 0) {
        avcodec_flush_buffers(codec.get());
        isAtEnd = false;
    }
}

// Asks the decoder first and feeds it another packet only when it wants one. At the end of the
// file a null packet makes it give up the frames it held back; after those the result is false.
bool MovieReader::Private::decodeFrame() {
    for (;;) {
        const int result = avcodec_receive_frame(codec.get(), frame.get());
        if (result >= 0) {
            lastTime = frame->best_effort_timestamp;
            return true;
        }
        if (result != AVERROR(EAGAIN) || isAtEnd)
            return false;
        av_packet_unref(packet.get());
        isAtEnd = av_read_frame(container.get(), packet.get()) < 0;
        // What is damaged is left out.
        if (isAtEnd || packet->stream_index == stream->index)
            avcodec_send_packet(codec.get(), isAtEnd ? nullptr : packet.get());
    }
}

QImage MovieReader::Private::image() const {
    const AVRational shape = frame->sample_aspect_ratio;
    // An unknown shape counts as square. A frame of 720 × 576 with pixels of 16:15 becomes 768 ×
    // 576; the clamp keeps an absurd ratio from asking for a huge image.
    const double stretch = shape.num > 0 && shape.den > 0 ? double(shape.num) / shape.den : 1;
    QImage image(
        int(std::lround(frame->width * std::clamp(stretch, 0.1, 10.0))), frame->height, QImage::Format_RGB32);
    const std::unique_ptr<SwsContext, void (*)(SwsContext *)> scaler(
        sws_getContext(frame->width, frame->height, AVPixelFormat(frame->format), image.width(),
            image.height(), AV_PIX_FMT_BGR0, SWS_FAST_BILINEAR, nullptr, nullptr, nullptr),
        [](SwsContext *context) { sws_freeContext(context); });
    if (image.isNull() || !scaler)
        return {};
    // Contrast and saturation are fixed-point numbers with 16 bits behind the point, so this is
    // 1.0.
    constexpr int Unchanged = 1 << 16;
    sws_setColorspaceDetails(scaler.get(), sws_getCoefficients(frame->colorspace),
        frame->color_range == AVCOL_RANGE_JPEG, sws_getCoefficients(SWS_CS_DEFAULT), 1, 0, Unchanged,
        Unchanged);
    uint8_t *const lines[] = {image.bits()};
    const int lineSizes[] = {int(image.bytesPerLine())};
    sws_scale(scaler.get(), frame->data, frame->linesize, 0, frame->height, lines, lineSizes);
    return image;
}

MovieReader::MovieReader(std::unique_ptr<Private> d)
    : d(std::move(d)) {}
MovieReader::~MovieReader() = default;

std::unique_ptr<MovieReader> MovieReader::open(const QString &path, Error *error) {
    auto d = std::make_unique<Private>();
    return d->open(path, error) ? std::unique_ptr<MovieReader>(new MovieReader(std::move(d))) : nullptr;
}

double MovieReader::durationSeconds() const {
    if (d->stream->duration > 0)
        return double(d->stream->duration) * av_q2d(d->stream->time_base);
    return d->container->duration > 0 ? double(d->container->duration) / AV_TIME_BASE : 0;
}

double MovieReader::rotation() const {
    size_t size = 0;
    const auto *matrix = reinterpret_cast<const int32_t *>(
        av_stream_get_side_data(d->stream, AV_PKT_DATA_DISPLAYMATRIX, &size));
    // The first two entries are the cosine and sine times a common scale, which atan2() cancels: 0
    // and 65536 give a quarter turn.
    return matrix && size >= 9 * sizeof *matrix ? std::atan2(matrix[1], matrix[0]) : 0;
}

QImage MovieReader::frameAt(double seconds) {
    // A stream's clock needn't begin at 0, while `seconds` counts from its start.
    const qint64 start = d->stream->start_time == AV_NOPTS_VALUE ? 0 : d->stream->start_time;
    const qint64 time = start + std::llround(seconds / av_q2d(d->stream->time_base));
    const auto last = d->lastTime;
    // With key frames at 0 and 5000 and the last frame at 3000, a request for 4000 finds key frame
    // 0, which would lead backwards, so frames are decoded until one reaches 4000. A request for
    // 6000 finds 5000, seeks, and takes the first frame that comes.
    const int key = av_index_search_timestamp(d->stream, time, AVSEEK_FLAG_BACKWARD);
    const AVIndexEntry *entry = key < 0 ? nullptr : avformat_index_get_entry(d->stream, key);
    // Where a jump leads to nothing new, all frames up to there are decoded.
    const bool jumps = !last || (entry && entry->timestamp > *last);
    if (jumps)
        d->seek(time);
    while (d->decodeFrame())
        if (jumps || *d->lastTime >= time)
            return d->image();
    return {};
}
