#pragma once

#include <QTemporaryDir>

#include <sys/types.h>

/// A script of Tests/Peers, while it lives. It is given a folder and writes one line when its server answers.
class PeerServer {
public:
    explicit PeerServer(const QString &script);
    ~PeerServer();

    /// Null when it didn't start.
    const QString &firstLine() const { return m_firstLine; }
    const QTemporaryDir &folder() const { return m_folder; }

private:
    QTemporaryDir m_folder;
    QString m_firstLine;
    // It ends when this pipe is closed.
    int m_input = -1;
    pid_t m_process = -1;
};
