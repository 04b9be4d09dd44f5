#include "Tests/Support/ScriptedServer.h"

#include <gtest/gtest.h>

#include <algorithm>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

QByteArray ServerConnection::readHead() {
    QByteArray head;
    while (!head.endsWith("\r\n\r\n")) {
        const QByteArray next = read(1);
        if (next.isEmpty())
            return {};
        head += next;
    }
    return head;
}

QByteArray ServerConnection::read(qsizetype size) {
    QByteArray bytes(size, Qt::Uninitialized);
    qsizetype filled = 0;
    while (filled < size) {
        const ssize_t count = ::recv(m_socket, bytes.data() + filled, static_cast<size_t>(size - filled), 0);
        if (count <= 0)
            break;
        filled += count;
    }
    return bytes.left(filled);
}

void ServerConnection::write(const QByteArray &bytes) {
    for (qsizetype sent = 0; sent < bytes.size();) {
        const ssize_t count = ::send(
            m_socket, bytes.constData() + sent, static_cast<size_t>(bytes.size() - sent), MSG_NOSIGNAL);
        if (count <= 0)
            return;
        sent += count;
    }
}

void ServerConnection::finish() {
    ::shutdown(m_socket, SHUT_WR);
    while (!read(1 << 20).isEmpty()) {
    }
}

ScriptedServer::ScriptedServer(Script script)
    : m_script(std::move(script)) {
    qputenv("no_proxy", "*");
    m_listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in place = {};
    place.sin_family = AF_INET;
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof place;
    EXPECT_EQ(::bind(m_listener, reinterpret_cast<sockaddr *>(&place), size) | ::listen(m_listener, 16), 0);
    EXPECT_EQ(::getsockname(m_listener, reinterpret_cast<sockaddr *>(&place), &size), 0);
    address = "http://127.0.0.1:" + QString::number(ntohs(place.sin_port));
    m_accepting = std::thread([this] {
        for (int socket; (socket = ::accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            const std::lock_guard lock(m_mutex);
            m_sockets.push_back(socket);
            m_threads.emplace_back([this, socket] { serve(socket); });
        }
    });
}

void ScriptedServer::serve(int socket) {
    ServerConnection connection(socket);
    m_script(connection);
    const std::lock_guard lock(m_mutex);
    m_sockets.erase(std::find(m_sockets.begin(), m_sockets.end(), socket));
    ::close(socket);
}

ScriptedServer::~ScriptedServer() {
    ::shutdown(m_listener, SHUT_RDWR);
    m_accepting.join();
    {
        const std::lock_guard lock(m_mutex);
        for (const int socket : m_sockets)
            ::shutdown(socket, SHUT_RDWR);
    }
    for (std::thread &thread : m_threads)
        thread.join();
    ::close(m_listener);
}
