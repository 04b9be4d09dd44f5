#pragma once

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

extern "C" {
#include <libavformat/avformat.h>
}

/// Sound with what recordings hold: a voice-like tone that swells, noise, clicks and silence.
inline const QString recordedSound =
    QStringLiteral("aevalsrc='(sin(2*PI*(180+40*sin(3*t))*t)*0.4+0.2*(random(0)-0.5)*gt(sin(7*t),0.3))"
                   "*gt(mod(t,2),0.3)+0.9*lt(mod(t,0.37),0.0005)|0.5*sin(2*PI*523*t)*gt(mod(t,1.7),0.4)"
                   "+0.05*(random(1)-0.5)':s=%1:d=%2");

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
