#pragma once

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

/// Sound with what recordings hold: a voice-like tone that swells, noise, clicks and silence.
inline const QString recordedSound =
    u"aevalsrc='(sin(2*PI*(180+40*sin(3*t))*t)*0.4+0.2*(random(0)-0.5)*gt(sin(7*t),0.3))"
    "*gt(mod(t,2),0.3)+0.9*lt(mod(t,0.37),0.0005)|0.5*sin(2*PI*523*t)*gt(mod(t,1.7),0.4)"
    "+0.05*(random(1)-0.5)':s=%1:d=%2"_s;

/// Runs ffmpeg and answers what it complained about.
inline QByteArray runFfmpeg(const QStringList &arguments) {
    QProcess process;
    process.start("ffmpeg", QStringList{"-nostdin", "-v", "error", "-y"} + arguments);
    EXPECT_TRUE(process.waitForFinished(120000));
    EXPECT_EQ(process.exitCode(), 0) << arguments.join(' ').toStdString();
    return process.readAllStandardError();
}

inline void makeRecording(
    const QString &path, int sampleRate, int channels, double seconds, const QStringList &options = {}) {
    const QByteArray complaints =
        runFfmpeg(QStringList{"-f", "lavfi", "-i", recordedSound.arg(sampleRate).arg(seconds), "-ac",
                      QString::number(channels), "-ar", QString::number(sampleRate)} +
                  options + QStringList{path});
    ASSERT_EQ(complaints, "");
}

struct Packet {
    quint64 offset;
    int size;
};

/// The samples of a file's first sound track, as its sample tables give them.
inline std::vector<Packet> soundPackets(const QString &path) {
    std::vector<Packet> packets;
    AVFormatContext *format = nullptr;
    if (avformat_open_input(&format, path.toUtf8().constData(), nullptr, nullptr) < 0)
        return packets;
    AVPacket *packet = av_packet_alloc();
    while (av_read_frame(format, packet) >= 0) {
        if (format->streams[packet->stream_index]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO)
            packets.push_back({quint64(packet->pos), packet->size});
        av_packet_unref(packet);
    }
    av_packet_free(&packet);
    avformat_close_input(&format);
    return packets;
}

/// Decodes every sound and picture, as ffmpeg does, and answers what its libraries complain about. Much
/// faster than starting the program.
inline QByteArray complaintsAbout(const QString &path) {
    static QByteArray complaints;
    complaints.clear();
    av_log_set_callback([](void *, int level, const char *format, va_list arguments) {
        if (level <= AV_LOG_ERROR)
            complaints += QString::vasprintf(format, arguments).toUtf8();
    });
    AVFormatContext *file = nullptr;
    AVPacket *packet = av_packet_alloc();
    AVFrame *frame = av_frame_alloc();
    std::vector<AVCodecContext *> decoders;
    int result = avformat_open_input(&file, path.toUtf8().constData(), nullptr, nullptr);
    if (result >= 0)
        result = avformat_find_stream_info(file, nullptr);
    for (unsigned i = 0; result >= 0 && i < file->nb_streams; ++i) {
        const AVCodecParameters &codec = *file->streams[i]->codecpar;
        const bool isHeardOrSeen =
            codec.codec_type == AVMEDIA_TYPE_AUDIO || codec.codec_type == AVMEDIA_TYPE_VIDEO;
        decoders.push_back(isHeardOrSeen ? avcodec_alloc_context3(nullptr) : nullptr);
        if (!isHeardOrSeen)
            continue;
        avcodec_parameters_to_context(decoders.back(), &codec);
        result = avcodec_open2(decoders.back(), avcodec_find_decoder(codec.codec_id), nullptr);
    }
    while (result >= 0 && (result = av_read_frame(file, packet)) >= 0) {
        if (AVCodecContext *decoder = decoders[size_t(packet->stream_index)]) {
            result = avcodec_send_packet(decoder, packet);
            while (avcodec_receive_frame(decoder, frame) >= 0)
                continue;
        }
        av_packet_unref(packet);
    }
    if (result != AVERROR_EOF)
        complaints += "failed with " + QByteArray::number(result);
    for (AVCodecContext *decoder : decoders)
        avcodec_free_context(&decoder);
    av_frame_free(&frame);
    av_packet_free(&packet);
    avformat_close_input(&file);
    av_log_set_callback(av_log_default_callback);
    return complaints;
}
