#pragma once

#include "Platform/Audio/AacEncoder.h"
#include "Platform/Audio/AacIndex.h"
#include "Platform/Audio/NewFile.h"

/// A new MPEG-4 file, filled with packets of AAC.
class AacFile {
public:
    bool open(const QString &path, const AacIndex::Track &track, AudioFileWriter::Placement placement,
        Error *error = nullptr);
    bool append(const QList<AacEncoder::Packet> &packets, Error *error = nullptr);
    qint64 packets() const { return m_index.packets(); }
    /// A recording is closed whatever happened, with all that it got; an export that has failed goes.
    bool finish(bool hasFailed, Error *error = nullptr);
    bool isGrowing() const { return m_target.isGrowing(); }

private:
    bool writeWaiting(Error *error);
    bool writeIndex(Error *error);

    NewFile m_target;
    AacIndex::Track m_track;
    AacIndex m_index;
    /// Sound of an export that isn't in the file yet.
    QByteArray m_waiting;
    /// Where the sound in the file ends.
    quint64 m_end = 0;
    quint64 m_reserved = 0;
};
