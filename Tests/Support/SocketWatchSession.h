#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Optional/WatchSession.h"

#include <QHash>
#include <QTemporaryDir>

#include <condition_variable>
#include <thread>

/// One end of a watch session over a local socket, whose other end is another process, or another object of
/// this one. Messages are binary property lists.
///
/// Either end may come first, go and come back: the one that answers at the path waits for the other. What is
/// transferred then goes on, a file from its beginning. An end is reachable when both are activated.
class SocketWatchSession final : public WatchSession {
public:
    using Pointer = std::shared_ptr<SocketWatchSession>;
    enum class End { Answers, Calls };
    void init(const QString &path, End end);
    ~SocketWatchSession() override;

    /// Makes it the program's own session, until called with null.
    static void setDefaultSession(const Pointer &session);

    // What a test may do to it.

    void setReachable(bool reachable);
    /// The delegate hears of it.
    void setWatch(bool paired, bool appInstalled);
    /// The next messages arrive, but their senders here get an error in place of the reply.
    void loseReplies(int count);
    /// As if the user chose another watch.
    void deactivate();
    /// Blocks until the other end is there and activated; false when it didn't come within that time.
    bool waitUntilReachable(double seconds = 30) const;

    bool isSupported() const override { return true; }
    std::shared_ptr<WatchSessionDelegate> delegate() const override;
    void setDelegate(const std::shared_ptr<WatchSessionDelegate> &delegate) override;
    void activate() override;
    State activationState() const override;
    bool isPaired() const override;
    bool isWatchAppInstalled() const override;
    bool isReachable() const override;
    void sendMessage(const QVariantMap &message, const Reply &reply,
        const std::function<void(const Error &)> &errorHandler) override;
    std::shared_ptr<WatchTransfer> transferUserInfo(const QVariantMap &userInfo) override;
    std::shared_ptr<WatchFileTransfer> transferFile(const Url &file, const QVariantMap &metadata) override;
    QList<std::shared_ptr<WatchTransfer>> outstandingUserInfoTransfers() const override;
    QList<std::shared_ptr<WatchFileTransfer>> outstandingFileTransfers() const override;
    QVariantMap applicationContext() const override;
    bool updateApplicationContext(const QVariantMap &context, Error *error = nullptr) override;

private:
    enum class Kind : quint8;
    class Transfer;
    class Answer;
    struct Sender {
        QList<std::shared_ptr<Transfer>> transfers;
        std::thread thread;
    };
    struct Question {
        Reply reply;
        std::function<void(const Error &)> errorHandler;
    };
    struct Arrival {
        int file = -1;
        Url url;
        QVariantMap metadata;
        Error error;
    };

    void tellDelegate(std::function<void(WatchSessionDelegate &)> call);
    bool canSend() const;
    int connectSocket();
    void receive();
    void readAll(int socket);
    void take(Kind kind, quint64 number, const QByteArray &body);
    void takeFile(quint64 number);
    void confirm(quint64 number, const Error &error = {});
    bool write(Kind kind, quint64 number, const QByteArray &body = {});
    bool writePart(Kind kind, quint64 number, size_t size, const std::function<bool(int socket)> &writeBody);
    void writeContext();
    void send(Sender &sender);
    bool sendOne(Transfer &transfer, quint64 connection, Error &error);
    bool sendFile(Transfer &transfer, Error &error);
    void cancelWaiting(Sender &sender, const std::shared_ptr<Transfer> &transfer);
    void finish(Sender &sender, const std::shared_ptr<Transfer> &transfer, const Error &error);

    const std::shared_ptr<DispatchQueue> m_queue = DispatchQueue::serial(u"watch session"_s);
    const QTemporaryDir m_inbox;
    QString m_path;
    std::thread m_receiver;
    std::mutex m_writing;

    mutable std::mutex m_mutex;
    mutable std::condition_variable m_changed;
    std::weak_ptr<WatchSessionDelegate> m_delegate;
    State m_state = State::NotActivated;
    bool m_ended = false, m_isReachable = true, m_isPaired = true, m_isInstalled = true;
    bool m_isPeerActive = false;
    int m_listener = -1, m_socket = -1, m_lostReplies = 0;
    /// Counts the connections that have ended.
    quint64 m_connection = 0;
    quint64 m_lastNumber = 0;
    QHash<quint64, Question> m_questions;
    QHash<quint64, Error> m_confirmed;
    Sender m_userInfos, m_files;
    QVariantMap m_context;
    // Of the receiving thread.
    QHash<quint64, Arrival> m_arrivals;
    QHash<quint64, bool> m_received;
    QVariantMap m_receivedContext;
};
