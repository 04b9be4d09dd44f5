#pragma once

#include <QProcess>

#include <cstdlib>

// Real servers and clients beside ours. Whatever fails ends the program.

inline void run(const QString &shellCommand) {
    if (QProcess::execute(u"sh"_s, {u"-c"_s, shellCommand}) != 0)
        std::exit(1);
}

/// Starts a script of Tests/Peers for the folder. Answers what it says of itself.
inline QStringList startPeer(QProcess &server, const QString &script, const QString &folder) {
    server.start(u"Tests/Peers/"_s + script, {folder});
    while (!server.canReadLine())
        if (!server.waitForReadyRead(60000))
            std::exit(1);
    return QString::fromUtf8(server.readLine()).trimmed().split(u' ');
}

inline void stopPeer(QProcess &server) {
    server.closeWriteChannel();
    server.waitForFinished();
}
