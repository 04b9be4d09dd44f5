#pragma once

#include "Platform/Kernel/Error.h"

#include <QByteArray>
#include <QList>

#include <deque>
#include <optional>

// A frame of an MP3 stream keeps part of its data in the frames before it. Here a packet is a frame on its
// own: its header and side information, and behind them all of its data. Such packets can follow each other
// in any order and become a stream again.

/// What the first four bytes of a frame say.
struct Mp3Header {
    /// Null for what is no header of a frame, or of one without a bit rate.
    static std::optional<Mp3Header> read(const QByteArray &frame, qsizetype offset = 0);

    bool isMpeg1 = false, isHalfOfMpeg2 = false;
    bool hasChecksum = false;
    int channels = 0;
    int sampleRate = 0;
    /// Of the whole frame, in bytes.
    int size = 0;

    int frames() const { return isMpeg1 ? 1152 : 576; }
    int sideSize() const { return isMpeg1 ? (channels == 1 ? 17 : 32) : channels == 1 ? 9 : 17; }
    /// From 1 to 14, the highest.
    int sizeAt(int bitRateIndex) const;
    /// How far back a frame's data may begin.
    int furthestBack() const { return isMpeg1 ? 511 : 255; }
};

/// The frames of a stream, each with its own bytes only. What is no frame ends the list.
QList<QByteArray> mp3Frames(const QByteArray &stream);

/// A packet without sound, of the same kind as another.
QByteArray silentMp3Packet(const QByteArray &like);

/// Takes a stream apart.
class Mp3Unpacker {
public:
    /// The packet of the next frame. Null where its data began before the first frame that came, and for what
    /// is no frame.
    QByteArray add(const QByteArray &frame);

private:
    /// What the frames so far hold, as far back as is needed.
    QByteArray m_data;
};

/// Makes a stream of packets of one kind. The bit rate follows the sound.
class Mp3Packer {
public:
    /// The bytes that are ready. Null on failure, where a frame can't hold that much.
    QByteArray add(const QByteArray &packet);
    QByteArray finish();

private:
    struct Slot {
        QByteArray head;
        qint64 end = 0;
    };
    bool place(const QByteArray &packet, int neededBehind);
    bool placeFirst();
    QByteArray ready(bool isEnd);

    std::deque<QByteArray> m_waiting;
    std::deque<Slot> m_slots;
    // Counted in the bytes that frames have for data.
    qint64 m_slotsEnd = 0, m_dataStart = 0;
    QByteArray m_data;
};
