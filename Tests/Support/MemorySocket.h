#pragma once

#include "InHouseLibrary/Server/KTNSHTTPConnection.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"

#include <QByteArrayList>

/// A client whose bytes arrive in just these pieces, and who then waits for the answers and hangs up.
class MemorySocket : public ServerSocket {
public:
    MemorySocket(const QByteArrayList &pieces, QByteArray &answers, Semaphore &ended)
        : m_pieces(pieces)
        , m_answers(answers)
        , m_ended(ended) {}
    ~MemorySocket() override { m_ended.signal(); }

    QByteArray clientAddress() const override { return "memory"; }
    std::optional<size_t> read(void *bytes, size_t size, QDeadlineTimer, Error *) override {
        if (m_pieces.isEmpty())
            return 0;
        QByteArray &next = m_pieces.first();
        const size_t read = std::min(size, size_t(next.size()));
        std::copy_n(next.constData(), read, static_cast<char *>(bytes));
        next.remove(0, qsizetype(read));
        if (next.isEmpty())
            m_pieces.removeFirst();
        return read;
    }
    bool write(const void *bytes, size_t size, Error *) override {
        m_answers.append(static_cast<const char *>(bytes), qsizetype(size));
        return true;
    }
    void finish() override {}
    void disconnect() override {}

private:
    QByteArrayList m_pieces;
    QByteArray &m_answers;
    Semaphore &m_ended;
};

/// All that the server answers to these bytes, without the dates. The connection has ended then.
inline QByteArray answersTo(
    const std::shared_ptr<KTNSHTTPConnectionDelegate> &server, const QByteArrayList &pieces) {
    QByteArray answers;
    Semaphore ended;
    make<KTNSHTTPConnection>(std::make_shared<MemorySocket>(pieces, answers, ended), server)->open();
    // Some handlers need the main thread, which is the test's.
    while (!ended.wait(0.001))
        MainLoop::shared().runPending();
    for (qsizetype date = answers.indexOf("\nDate: "); date >= 0; date = answers.indexOf("\nDate: ", date))
        answers.remove(date, answers.indexOf('\n', date + 1) - date);
    return answers;
}
