#include "Tests/Support/SocketWatchSession.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"

#include <QFileInfo>
#include <QRandomGenerator>

#include <fcntl.h>
#include <signal.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

enum class SocketWatchSession::Kind : quint8 {
    Active,
    Message,
    Reply,
    NoReply,
    UserInfo,
    Context,
    File,
    FileBytes,
    FileEnd,
    FileBrokenOff,
    Delivered,
    Failed,
};

namespace {
struct Header {
    quint64 number;
    quint32 size;
    quint32 kind;
};

constexpr qint64 PartSize = 1 << 20;
const QString fileNameKey = u"name"_s;
const QString metadataKey = u"metadata"_s;

QByteArray encoded(const QVariant &value) {
    return PropertyList::write(value, PropertyList::Format::Binary);
}

QVariantMap decoded(const QByteArray &data) {
    return PropertyList::read(data).toMap();
}

Error outOfReach() {
    return Error::url(UrlError::CannotConnectToHost);
}

bool readFully(int socket, void *bytes, size_t size) {
    for (auto *place = static_cast<char *>(bytes); size > 0;) {
        const ssize_t count = ::read(socket, place, size);
        if (count <= 0)
            return false;
        place += count;
        size -= size_t(count);
    }
    return true;
}

bool writeFully(int descriptor, const char *bytes, size_t size) {
    while (size > 0) {
        const ssize_t count = ::write(descriptor, bytes, size);
        if (count <= 0)
            return false;
        bytes += count;
        size -= size_t(count);
    }
    return true;
}

bool sendFully(int socket, const void *bytes, size_t size) {
    for (const auto *place = static_cast<const char *>(bytes); size > 0;) {
        const ssize_t count = ::send(socket, place, size, MSG_NOSIGNAL);
        if (count <= 0)
            return false;
        place += count;
        size -= size_t(count);
    }
    return true;
}

sockaddr_un addressOf(const QString &path) {
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    qstrncpy(address.sun_path, path.toUtf8().constData(), sizeof address.sun_path);
    return address;
}

} // namespace

/// A message or a file under way.
class SocketWatchSession::Transfer final : public WatchFileTransfer {
public:
    void init(SocketWatchSession *session, Sender &sender, quint64 number, const QVariantMap &userInfo,
        const Url &file = {}) {
        m_session = std::static_pointer_cast<SocketWatchSession>(session->shared_from_this());
        m_sender = &sender;
        this->number = number;
        m_userInfo = userInfo;
        m_file = file;
        m_progress = make<PlatformProgress>(file ? QFileInfo(file.path()).size() : 1);
        m_progress->setCancellationHandler(whileAlive(this, &Transfer::cancel));
    }

    State state() const override { return m_state; }
    /// The session's lock is held for it; tellState() follows without.
    void setState(State state) { m_state = state; }
    void tellState() { const ChangeScope change(this, u"transferring"_s); }
    QVariantMap userInfo() const override { return m_userInfo; }
    Url fileURL() const override { return m_file; }
    std::shared_ptr<PlatformProgress> progress() const override { return m_progress; }
    void cancel() override {
        isCancelled = true;
        if (const Pointer session = m_session.lock())
            session->cancelWaiting(*m_sender, sharedFrom(this));
    }

    quint64 number = 0;
    std::atomic<bool> isCancelled = false;

private:
    std::weak_ptr<SocketWatchSession> m_session;
    Sender *m_sender = nullptr;
    QVariantMap m_userInfo;
    Url m_file;
    std::shared_ptr<PlatformProgress> m_progress;
    std::atomic<State> m_state = State::Waiting;
};

/// The right to answer a message.
class SocketWatchSession::Answer {
public:
    Answer(const std::weak_ptr<Object> &session, quint64 number)
        : m_session(session)
        , m_number(number) {}
    ~Answer() { give(Kind::NoReply, {}); }
    void give(Kind kind, const QVariantMap &reply) {
        const auto session = std::static_pointer_cast<SocketWatchSession>(m_session.lock());
        if (session && !m_given.exchange(true))
            session->write(kind, m_number, encoded(reply));
    }

private:
    const std::weak_ptr<Object> m_session;
    const quint64 m_number;
    std::atomic<bool> m_given = false;
};

void SocketWatchSession::init(const QString &path, End end) {
    m_path = path;
    // An end that comes back mustn't repeat the numbers of its former life.
    m_lastNumber = QRandomGenerator::system()->generate64();
    if (end == End::Answers) {
        ::unlink(path.toUtf8().constData());
        m_listener = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const sockaddr_un address = addressOf(path);
        if (::bind(m_listener, reinterpret_cast<const sockaddr *>(&address), sizeof address) != 0 ||
            ::listen(m_listener, 1) != 0)
            qFatal("No watch can be reached at %s", qPrintable(path));
    }
    m_receiver = std::thread([this] { receive(); });
    for (Sender *sender : {&m_userInfos, &m_files})
        sender->thread = std::thread([this, sender] { send(*sender); });
}

SocketWatchSession::~SocketWatchSession() {
    {
        std::lock_guard lock(m_mutex);
        m_ended = true;
        if (m_socket >= 0)
            ::shutdown(m_socket, SHUT_RDWR);
        if (m_listener >= 0)
            ::shutdown(m_listener, SHUT_RDWR);
        m_changed.notify_all();
    }
    for (std::thread *thread : {&m_receiver, &m_userInfos.thread, &m_files.thread})
        thread->join();
    if (m_listener >= 0)
        ::close(m_listener);
}

void SocketWatchSession::setDefaultSession(const Pointer &session) {
    const QString name = u"WCSession"_s;
    if (session)
        ClassRegistry::shared().add(name, [session] { return session; });
    else
        ClassRegistry::shared().remove(name);
}

void SocketWatchSession::setReachable(bool reachable) {
    std::lock_guard lock(m_mutex);
    m_isReachable = reachable;
    m_changed.notify_all();
}

void SocketWatchSession::setWatch(bool paired, bool appInstalled) {
    {
        std::lock_guard lock(m_mutex);
        m_isPaired = paired;
        m_isInstalled = appInstalled;
        m_changed.notify_all();
    }
    tellDelegate([](WatchSessionDelegate &delegate) { delegate.sessionWatchStateDidChange(); });
}

void SocketWatchSession::loseReplies(int count) {
    std::lock_guard lock(m_mutex);
    m_lostReplies = count;
}

void SocketWatchSession::deactivate() {
    {
        std::lock_guard lock(m_mutex);
        m_state = State::NotActivated;
    }
    tellDelegate([](WatchSessionDelegate &delegate) {
        delegate.sessionDidBecomeInactive();
        delegate.sessionDidDeactivate();
    });
}

bool SocketWatchSession::waitUntilReachable(double seconds) const {
    std::unique_lock lock(m_mutex);
    return m_changed.wait_for(lock, std::chrono::duration<double>(seconds), [this] { return canSend(); });
}

std::shared_ptr<WatchSessionDelegate> SocketWatchSession::delegate() const {
    std::lock_guard lock(m_mutex);
    return m_delegate.lock();
}

void SocketWatchSession::setDelegate(const std::shared_ptr<WatchSessionDelegate> &delegate) {
    std::lock_guard lock(m_mutex);
    m_delegate = delegate;
}

void SocketWatchSession::tellDelegate(std::function<void(WatchSessionDelegate &)> call) {
    m_queue->async(whileAlive(this, [call = std::move(call)](SocketWatchSession &session) {
        if (const auto delegate = session.delegate())
            call(*delegate);
    }));
}

void SocketWatchSession::activate() {
    {
        std::lock_guard lock(m_mutex);
        m_state = State::Activated;
        m_changed.notify_all();
    }
    tellDelegate(
        [](WatchSessionDelegate &delegate) { delegate.sessionActivationDidComplete(State::Activated, {}); });
    write(Kind::Active, 0);
}

WatchSession::State SocketWatchSession::activationState() const {
    std::lock_guard lock(m_mutex);
    return m_state;
}

bool SocketWatchSession::isPaired() const {
    std::lock_guard lock(m_mutex);
    return m_state == State::Activated && m_isPaired;
}

bool SocketWatchSession::isWatchAppInstalled() const {
    std::lock_guard lock(m_mutex);
    return m_state == State::Activated && m_isPaired && m_isInstalled;
}

bool SocketWatchSession::isReachable() const {
    std::lock_guard lock(m_mutex);
    return canSend();
}

bool SocketWatchSession::canSend() const {
    return m_state == State::Activated && m_isPaired && m_isInstalled && m_isReachable && m_isPeerActive;
}

void SocketWatchSession::sendMessage(
    const QVariantMap &message, const Reply &reply, const std::function<void(const Error &)> &errorHandler) {
    quint64 number = 0;
    {
        std::lock_guard lock(m_mutex);
        if (canSend()) {
            number = ++m_lastNumber;
            m_questions.insert(number, {reply, errorHandler});
        }
    }
    // Where the connection breaks off, whoever notices it answers the question.
    if (number == 0)
        DispatchQueue::global()->async([errorHandler] { errorHandler(outOfReach()); });
    else
        write(Kind::Message, number, encoded(message));
}

std::shared_ptr<WatchTransfer> SocketWatchSession::transferUserInfo(const QVariantMap &userInfo) {
    std::lock_guard lock(m_mutex);
    m_userInfos.transfers.append(make<Transfer>(this, m_userInfos, ++m_lastNumber, userInfo));
    m_changed.notify_all();
    return m_userInfos.transfers.last();
}

std::shared_ptr<WatchFileTransfer> SocketWatchSession::transferFile(
    const Url &file, const QVariantMap &metadata) {
    std::lock_guard lock(m_mutex);
    m_files.transfers.append(make<Transfer>(this, m_files, ++m_lastNumber, metadata, file));
    m_changed.notify_all();
    return m_files.transfers.last();
}

QList<std::shared_ptr<WatchTransfer>> SocketWatchSession::outstandingUserInfoTransfers() const {
    std::lock_guard lock(m_mutex);
    return {m_userInfos.transfers.cbegin(), m_userInfos.transfers.cend()};
}

QList<std::shared_ptr<WatchFileTransfer>> SocketWatchSession::outstandingFileTransfers() const {
    std::lock_guard lock(m_mutex);
    return {m_files.transfers.cbegin(), m_files.transfers.cend()};
}

QVariantMap SocketWatchSession::applicationContext() const {
    std::lock_guard lock(m_mutex);
    return m_context;
}

bool SocketWatchSession::updateApplicationContext(const QVariantMap &context, Error *error) {
    if (PropertyList::write(context, PropertyList::Format::Binary, error).isEmpty())
        return false;
    {
        std::lock_guard lock(m_mutex);
        if (m_state != State::Activated || !m_isPaired || !m_isInstalled)
            return fail(error, outOfReach());
        m_context = context;
    }
    writeContext();
    return true;
}

void SocketWatchSession::writeContext() {
    const QVariantMap context = applicationContext();
    if (isReachable() && !context.isEmpty())
        write(Kind::Context, 0, encoded(context));
}

// The connection

int SocketWatchSession::connectSocket() {
    if (m_listener >= 0)
        return ::accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
    const sockaddr_un address = addressOf(m_path);
    for (std::unique_lock lock(m_mutex); !m_ended; m_changed.wait_for(lock, std::chrono::milliseconds(10))) {
        const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (::connect(socket, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0)
            return socket;
        ::close(socket);
    }
    return -1;
}

void SocketWatchSession::receive() {
    for (int socket; (socket = connectSocket()) >= 0;) {
        bool isActive = false;
        {
            std::lock_guard lock(m_mutex);
            if (m_ended) {
                ::close(socket);
                return;
            }
            m_socket = socket;
            isActive = m_state == State::Activated;
        }
        if (isActive)
            write(Kind::Active, 0);
        readAll(socket);

        QHash<quint64, Question> questions;
        {
            std::scoped_lock lock(m_writing, m_mutex);
            ::close(socket);
            m_socket = -1;
            m_isPeerActive = false;
            ++m_connection;
            m_questions.swap(questions);
            m_changed.notify_all();
        }
        for (const Arrival &arrival : std::as_const(m_arrivals))
            ::close(arrival.file);
        m_arrivals.clear();
        for (const Question &question : std::as_const(questions))
            DispatchQueue::global()->async([question] { question.errorHandler(outOfReach()); });
    }
}

void SocketWatchSession::readAll(int socket) {
    QByteArray body;
    for (Header header; readFully(socket, &header, sizeof header);) {
        body.resize(qsizetype(header.size));
        if (!readFully(socket, body.data(), header.size))
            return;
        take(Kind(header.kind), header.number, body);
    }
}

void SocketWatchSession::take(Kind kind, quint64 number, const QByteArray &body) {
    switch (kind) {
    case Kind::Active: {
        std::lock_guard lock(m_mutex);
        m_isPeerActive = true;
        m_changed.notify_all();
        m_queue->async(whileAlive(this, &SocketWatchSession::writeContext));
        break;
    }
    case Kind::Message: {
        const auto answer = std::make_shared<Answer>(weak_from_this(), number);
        tellDelegate([message = decoded(body), answer](WatchSessionDelegate &delegate) {
            delegate.sessionDidReceiveMessage(
                message, [answer](const QVariantMap &reply) { answer->give(Kind::Reply, reply); });
        });
        break;
    }
    case Kind::Reply:
    case Kind::NoReply: {
        std::lock_guard lock(m_mutex);
        const Question question = m_questions.take(number);
        const bool isLost = kind == Kind::NoReply || (m_lostReplies > 0 && m_lostReplies--);
        DispatchQueue::global()->async([question, isLost, reply = decoded(body)] {
            if (isLost && question.errorHandler)
                question.errorHandler(Error::url(UrlError::TimedOut));
            else if (question.reply)
                question.reply(reply);
        });
        break;
    }
    case Kind::UserInfo:
        if (!std::exchange(m_received[number], true))
            tellDelegate([userInfo = decoded(body)](WatchSessionDelegate &delegate) {
                delegate.sessionDidReceiveUserInfo(userInfo);
            });
        confirm(number);
        break;
    case Kind::Context:
        if (const QVariantMap context = decoded(body); context != std::exchange(m_receivedContext, context))
            tellDelegate([context](WatchSessionDelegate &delegate) {
                delegate.sessionDidReceiveApplicationContext(context);
            });
        break;
    case Kind::File: {
        const QVariantMap description = decoded(body);
        Arrival &arrival = m_arrivals[number];
        const QString folder = m_inbox.filePath(QString::number(number));
        const QString path = folder + '/' + QFileInfo(description.value(fileNameKey).toString()).fileName();
        ::mkdir(folder.toUtf8().constData(), 0700);
        arrival.url = Url::fromFilePath(path, false);
        arrival.metadata = description.value(metadataKey).toMap();
        arrival.file = ::open(path.toUtf8().constData(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0600);
        if (arrival.file < 0)
            arrival.error = Error::fromErrno(errno, path, true);
        break;
    }
    case Kind::FileBytes:
        if (Arrival &arrival = m_arrivals[number];
            !arrival.error && !writeFully(arrival.file, body.constData(), size_t(body.size())))
            arrival.error = Error::fromErrno(errno, arrival.url.path(), true);
        break;
    case Kind::FileBrokenOff:
        ::close(m_arrivals.take(number).file);
        break;
    case Kind::FileEnd:
        takeFile(number);
        break;
    case Kind::Delivered:
    case Kind::Failed: {
        const QVariantMap reason = decoded(body);
        std::lock_guard lock(m_mutex);
        m_confirmed.insert(number, kind == Kind::Delivered ? Error()
                                                           : Error(reason.value("domain").toString(),
                                                                 reason.value("code").toLongLong(),
                                                                 reason.value("text").toString()));
        m_changed.notify_all();
        break;
    }
    }
}

void SocketWatchSession::takeFile(quint64 number) {
    const Arrival arrival = m_arrivals.take(number);
    ::close(arrival.file);
    if (arrival.error) {
        confirm(number, arrival.error);
        return;
    }
    if (!std::exchange(m_received[number], true)) {
        tellDelegate([arrival](WatchSessionDelegate &delegate) {
            delegate.sessionDidReceiveFile(arrival.url, arrival.metadata);
        });
        m_queue->async([folder = arrival.url.deletingLastPathComponent().path()] {
            FileManager::defaultManager().removeItem(folder);
        });
    }
    confirm(number);
}

/// After the delegate has heard of what arrived.
void SocketWatchSession::confirm(quint64 number, const Error &error) {
    m_queue->async(whileAlive(this, [number, error](SocketWatchSession &session) {
        session.write(error ? Kind::Failed : Kind::Delivered, number,
            encoded(QVariantMap{{"domain", error.domain()}, {"code", error.code()},
                {"text", error ? error.localizedDescription() : QString()}}));
    }));
}

bool SocketWatchSession::write(Kind kind, quint64 number, const QByteArray &body) {
    return writePart(kind, number, size_t(body.size()),
        [&](int socket) { return sendFully(socket, body.constData(), size_t(body.size())); });
}

bool SocketWatchSession::writePart(
    Kind kind, quint64 number, size_t size, const std::function<bool(int)> &writeBody) {
    // The socket isn't closed while this lock is held.
    std::lock_guard writing(m_writing);
    int socket = -1;
    {
        std::lock_guard lock(m_mutex);
        socket = m_socket;
    }
    if (socket < 0)
        return false;
    const Header header{number, quint32(size), quint32(kind)};
    if (sendFully(socket, &header, sizeof header) && writeBody(socket))
        return true;
    ::shutdown(socket, SHUT_RDWR);
    return false;
}

// What waits for its turn

void SocketWatchSession::send(Sender &sender) {
    // sendfile() can't be told to do without.
    sigset_t brokenPipe;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
    for (;;) {
        std::shared_ptr<Transfer> transfer;
        quint64 connection = 0;
        {
            std::unique_lock lock(m_mutex);
            m_changed.wait(lock, [&] { return m_ended || (canSend() && !sender.transfers.isEmpty()); });
            if (m_ended)
                return;
            transfer = sender.transfers.first();
            transfer->setState(WatchTransfer::State::Transferring);
            connection = m_connection;
        }
        transfer->tellState();
        Error error;
        if (sendOne(*transfer, connection, error))
            finish(sender, transfer, error);
    }
}

/// False when the connection broke off; then it begins anew with the next one.
bool SocketWatchSession::sendOne(Transfer &transfer, quint64 connection, Error &error) {
    if (!transfer.fileURL()) {
        if (!write(Kind::UserInfo, transfer.number, encoded(transfer.userInfo())))
            return false;
    } else if (!sendFile(transfer, error)) {
        return bool(error);
    }
    std::unique_lock lock(m_mutex);
    m_changed.wait(
        lock, [&] { return m_ended || m_connection != connection || m_confirmed.contains(transfer.number); });
    if (!m_confirmed.contains(transfer.number))
        return false;
    error = m_confirmed.take(transfer.number);
    return true;
}

bool SocketWatchSession::sendFile(Transfer &transfer, Error &error) {
    const QString path = transfer.fileURL().path();
    const int file = ::open(path.toUtf8().constData(), O_RDONLY | O_CLOEXEC);
    struct stat status = {};
    if (file < 0 || ::fstat(file, &status) != 0)
        return fail(&error, Error::fromErrno(errno, path));
    const QVariantMap description = {
        {fileNameKey, transfer.fileURL().lastPathComponent()}, {metadataKey, transfer.userInfo()}};
    bool isSent = write(Kind::File, transfer.number, encoded(description));
    for (off_t offset = 0; isSent && offset < status.st_size;) {
        if (transfer.isCancelled) {
            write(Kind::FileBrokenOff, transfer.number);
            isSent = fail(&error, Error::cocoa(CocoaError::UserCancelled));
            break;
        }
        const off_t end = std::min<off_t>(offset + PartSize, status.st_size);
        isSent = writePart(Kind::FileBytes, transfer.number, size_t(end - offset), [&](int socket) {
            while (offset < end) {
                if (::sendfile(socket, file, &offset, size_t(end - offset)) <= 0)
                    return false;
            }
            return true;
        });
        transfer.progress()->setCompletedUnitCount(offset);
    }
    ::close(file);
    return isSent && write(Kind::FileEnd, transfer.number);
}

void SocketWatchSession::cancelWaiting(Sender &sender, const std::shared_ptr<Transfer> &transfer) {
    {
        std::lock_guard lock(m_mutex);
        if (transfer->state() != WatchTransfer::State::Waiting)
            return;
    }
    finish(sender, transfer, Error::cocoa(CocoaError::UserCancelled));
}

void SocketWatchSession::finish(
    Sender &sender, const std::shared_ptr<Transfer> &transfer, const Error &error) {
    {
        std::lock_guard lock(m_mutex);
        if (!sender.transfers.removeOne(transfer))
            return;
        transfer->setState(WatchTransfer::State::Ended);
    }
    transfer->tellState();
    tellDelegate([transfer, error](WatchSessionDelegate &delegate) {
        if (transfer->fileURL())
            delegate.sessionDidFinishFileTransfer(transfer, error);
        else
            delegate.sessionDidFinishUserInfoTransfer(transfer, error);
    });
}
