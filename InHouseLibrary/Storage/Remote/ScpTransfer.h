#pragma once

#include "InHouseLibrary/Storage/Remote/SshSession.h"

class DiskFile;
class SshConnection;

/// Files by SCP, which not every server knows. Each call answers false for whatever reason; SFTP then has to
/// do it. Whether a file that was sent is whole is for others to see: no server says so.
namespace ScpTransfer {
/// SCP names files to a shell, or to a server that has none and then takes the quotes for a part of the name.
bool canName(const QByteArray &path);
bool send(SshConnection &connection, const DiskFile &file, const QByteArray &to,
    const SshSession::Progress &progress);
bool fetch(SshConnection &connection, const QByteArray &from, qint64 expectedSize, const DiskFile &file,
    const SshSession::Progress &progress);
} // namespace ScpTransfer
