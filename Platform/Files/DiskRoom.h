#pragma once

#include "Platform/Kernel/Error.h"

/// Whether so many bytes more fit onto the disk with that item or folder, and leave room for what is recorded
/// meanwhile. True where nobody can tell.
[[nodiscard]] bool leavesRoomForRecordings(const QString &path, quint64 bytes);

/// How far a file may grow whose bytes come from elsewhere, maybe without end.
class GrowthLimit {
public:
    /// In place of a number of bytes: as far as there is room for it beside recordings.
    static constexpr qint64 Room = -1;
    /// 0 for no limit.
    GrowthLimit(const QString &path, qint64 mostBytes);
    /// Ask before each piece, with the size that the file would have. It looks at the disk now and then.
    bool allows(qint64 size, Error *error);

private:
    static constexpr qint64 lookEvery = 16 << 20;
    QString m_folder;
    qint64 m_mostBytes = 0, m_nextLook = lookEvery;
};
