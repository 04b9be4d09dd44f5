#pragma once

#include <QString>

/// Whether so many bytes more fit onto the disk with that item or folder, and leave room for what is recorded
/// meanwhile. True where nobody can tell.
[[nodiscard]] bool leavesRoomForRecordings(const QString &path, quint64 bytes);
