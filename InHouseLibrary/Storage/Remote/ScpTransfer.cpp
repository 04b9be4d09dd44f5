/*
 * Copies single files through an SCP channel of an SSH connection, in pieces of at most 1 MiB.
 * Both directions open the channel, move pieces until the announced size is reached or something
 * stops them, and then end the channel. They succeed only if the connection survived that and the
 * count of bytes is complete.
 */
#include "InHouseLibrary/Storage/Remote/ScpTransfer.h"

#include "InHouseLibrary/Storage/Remote/ListedSize.h"
#include "InHouseLibrary/Storage/Remote/SshConnection.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileWrites.h"

#include <algorithm>
#include <cstring>

namespace {
constexpr qsizetype pieceSize = 1 << 20;

bool isStopped(const SshConnection &connection) {
    return connection.isBroken() || connection.isCancelled();
}

// Says that we are done, waits for the server to say so and to close, then frees the channel. The
// steps' own results don't count, only whether the connection broke; after that the remaining
// steps are skipped.
bool end(SshConnection &connection, LIBSSH2_CHANNEL *channel) {
    for (const auto step : {libssh2_channel_send_eof, libssh2_channel_wait_eof, libssh2_channel_wait_closed,
             libssh2_channel_free})
        if (!connection.isBroken())
            connection.await([&] { return step(channel); });
    return !connection.isBroken();
}

// A channel may take less than it is offered: if 32768 of 1048576 bytes go, the next round offers
// the other 1015808.
bool write(SshConnection &connection, LIBSSH2_CHANNEL *channel, const char *bytes, size_t size) {
    while (size > 0) {
        const ssize_t written =
            connection.await([&] { return libssh2_channel_write_ex(channel, 0, bytes, size); });
        if (written < 0)
            return false;
        bytes += written;
        size -= static_cast<size_t>(written);
    }
    return true;
}
} // namespace

// Spaces, quotes and all bytes beyond ASCII are refused. The zero byte needs its own test, because
// strchr() finds the end of its list for it.
bool ScpTransfer::canName(const QByteArray &path) {
    return std::ranges::all_of(path, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               (c != '\0' && std::strchr("._-/", c));
    });
}

bool ScpTransfer::send(SshConnection &connection, const DiskFile &file, const QByteArray &to,
    const SshSession::Progress &progress) {
    const auto length = file.size();
    if (!length)
        return false;
    // Announced before the first byte, so no more than this is sent even if the file grows
    // meanwhile.
    const qint64 size = static_cast<qint64>(*length);
    LIBSSH2_CHANNEL *const channel = connection.await(
        [&] { return libssh2_scp_send64(connection.session, to.constData(), 0644, size, 0, 0); });
    if (!channel)
        return false;
    QByteArray piece(pieceSize, Qt::Uninitialized);
    qint64 done = 0;
    while (done < size && !isStopped(connection)) {
        const size_t count = static_cast<size_t>(std::min<qint64>(piece.size(), size - done));
        if (!file.readAt(static_cast<quint64>(done), piece.data(), count) ||
            !write(connection, channel, piece.constData(), count))
            break;
        progress(done += static_cast<qint64>(count));
    }
    // The channel is ended first, also after a failure, and only then is the count looked at.
    return end(connection, channel) && done == size;
}

bool ScpTransfer::fetch(SshConnection &connection, const QByteArray &from, qint64 expectedSize,
    const DiskFile &file, const SshSession::Progress &progress) {
    libssh2_struct_stat status = {};
    LIBSSH2_CHANNEL *const channel =
        connection.await([&] { return libssh2_scp_recv2(connection.session, from.constData(), &status); });
    if (!channel)
        return false;
    const auto leave = [&] {
        // Its end may never come.
        connection.await([&] { return libssh2_channel_free(channel); });
        return false;
    };
    GrowthLimit limit(file.path(), mostBytesOfFile(expectedSize));
    // With an expected size, a server that announces too much is turned down before any contents
    // are read. Without one, the limit is still asked after each piece.
    if (expectedSize > 0 && !limit.allows(status.st_size, nullptr))
        return leave();
    QByteArray piece(pieceSize, Qt::Uninitialized);
    qint64 done = 0;
    while (done < status.st_size && !isStopped(connection)) {
        // Never more than the announced rest: SCP sends a status byte after the contents, which
        // would otherwise land in the file.
        const size_t room = static_cast<size_t>(std::min<qint64>(piece.size(), status.st_size - done));
        const ssize_t size =
            connection.await([&] { return libssh2_channel_read_ex(channel, 0, piece.data(), room); });
        if (size <= 0 || !writeAll(file.descriptor(), piece.constData(), static_cast<size_t>(size)))
            break;
        progress(done += size);
        if (!limit.allows(done, nullptr))
            return leave();
    }
    return end(connection, channel) && done == status.st_size;
}
