#pragma once

#include <QByteArray>
#include <QString>

#include <functional>
#include <mutex>
#include <thread>
#include <vector>

/// One client of a ScriptedServer.
class ServerConnection {
public:
    explicit ServerConnection(int socket)
        : m_socket(socket) {}
    /// Up to the end of the header fields; empty when the client has gone.
    QByteArray readHead();
    /// So many bytes, or fewer when the client goes.
    QByteArray read(qsizetype size);
    void write(const QByteArray &bytes);
    /// Ends the connection without losing what was written last, as it would while the client still sends.
    void finish();

private:
    int m_socket;
};

/// A server on loopback that behaves as the test says, also in ways that real ones don't offer.
class ScriptedServer {
public:
    /// Runs for each connection, on a thread of its own; the connection ends with it.
    using Script = std::function<void(ServerConnection &)>;
    explicit ScriptedServer(Script script);
    /// Takes the clients' connections away and waits for the scripts.
    ~ScriptedServer();

    /// "http://" with host and port.
    QString address;

private:
    void serve(int socket);

    const Script m_script;
    int m_listener = -1;
    std::mutex m_mutex;
    std::vector<int> m_sockets;
    std::vector<std::thread> m_threads;
    std::thread m_accepting;
};
