#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/ScriptedServer.h"

#include <QList>

#include <gtest/gtest.h>

/// A server that accepts all that is posted to it, and keeps it.
class Mailbox {
public:
    struct Letter {
        QByteArray head, body;
    };

    QString address() const { return m_server.address; }
    /// Waits for one.
    Letter next() {
        EXPECT_TRUE(m_arrived.wait(60));
        const std::lock_guard lock(m_mutex);
        return m_letters.isEmpty() ? Letter() : m_letters.takeFirst();
    }
    bool isEmpty() {
        const std::lock_guard lock(m_mutex);
        return m_letters.isEmpty();
    }
    /// Refuses so many before it accepts the next.
    std::atomic<int> failures = 0;

private:
    void serve(ServerConnection &client) {
        const QByteArray head = client.readHead(), lengthField = "Content-Length: ";
        const qsizetype length = head.indexOf(lengthField) + lengthField.size();
        const QByteArray body = client.read(head.mid(length, head.indexOf('\r', length) - length).toInt());
        const bool fails = failures > 0 && failures-- > 0;
        client.write((fails ? "HTTP/1.1 503 Busy" : "HTTP/1.1 200 OK") +
                     QByteArray("\r\nContent-Length: 0\r\nConnection: close\r\n\r\n"));
        if (fails)
            return;
        const std::lock_guard lock(m_mutex);
        m_letters.append({head, body});
        m_arrived.signal();
    }

    std::mutex m_mutex;
    QList<Letter> m_letters;
    Semaphore m_arrived;
    ScriptedServer m_server{[this](ServerConnection &client) { serve(client); }};
};
