#include "Platform/Linux/SingleInstance.h"

#include "Platform/Files/Containers.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Linux/ActivationToken.h"

#include <QCryptographicHash>
#include <QDataStream>
#include <QDir>
#include <QFile>
#include <QLocalServer>
#include <QLocalSocket>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {
constexpr int timeoutMilliseconds = 5000;
/// Ten a second: the end of a program takes a while when it has much to save.
constexpr int mostTries = 150;
/// More than a command line can hold.
constexpr qint64 longestMessage = 64 << 20;
/// Longer ones are sent with their size only.
constexpr qint64 longestPlainMessage = 1 << 20;

// Socket paths hold 107 bytes, so the home folder's name can't be part of one.
QString socketName() {
    const QByteArray hash = QCryptographicHash::hash(Containers::home().toUtf8(), QCryptographicHash::Sha1);
    return Identity::bundleIdentifier + u'-' + QString::fromLatin1(hash.toHex().left(12));
}

QString socketPath() {
    const QString runtime = qEnvironmentVariable("XDG_RUNTIME_DIR");
    return (runtime.isEmpty() ? Containers::home() : runtime) + u'/' + socketName();
}
} // namespace

struct SingleInstance::Private {
    int lock = -1;
    /// Has a name instead, where the disk knows no locks.
    int claim = -1;
    QLocalServer server;
    std::function<void(const QString &, const QStringList &)> handler;
    QList<std::pair<QString, QStringList>> waiting;

    bool isAlone() {
        if (::flock(lock, LOCK_EX | LOCK_NB) == 0)
            return true;
        const bool knowsLocks = errno != ENOLCK && errno != ENOSYS && errno != EOPNOTSUPP;
        return !knowsLocks && claimName();
    }

    /// The system keeps the name, and no disk. It's free again when this process has ended, however it does.
    bool claimName() {
        if (claim < 0)
            claim = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_un address = {};
        address.sun_family = AF_UNIX;
        const QByteArray name = '\0' + socketName().toLatin1();
        std::copy(name.begin(), name.end(), address.sun_path);
        const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + size_t(name.size()));
        return ::bind(claim, reinterpret_cast<const sockaddr *>(&address), size) == 0 || errno != EADDRINUSE;
    }

    Start listen() {
        // Whoever holds the lock is alone, so a socket that is still there belongs to nobody.
        const QString path = socketPath();
        QLocalServer::removeServer(path);
        server.setSocketOptions(QLocalServer::UserAccessOption);
        QObject::connect(&server, &QLocalServer::newConnection, &server, [this] { accept(); });
        // Later starts read the path from the lock file: their environment may name another folder.
        const QByteArray name = QFile::encodeName(path);
        if (!server.listen(path) || lock < 0 || ::ftruncate(lock, 0) != 0 ||
            ::pwrite(lock, name.constData(), size_t(name.size()), 0) != name.size())
            qWarning("Later starts of Sonvera can't reach this one.");
        return Start::First;
    }

    void accept() {
        while (QLocalSocket *socket = server.nextPendingConnection()) {
            QObject::connect(socket, &QLocalSocket::readyRead, socket, [this, socket] { read(socket); });
            QObject::connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
            read(socket);
        }
    }

    void read(QLocalSocket *socket) {
        if (socket->bytesAvailable() > longestMessage)
            return socket->abort();
        QDataStream stream(socket);
        stream.startTransaction();
        quint32 size = 0;
        quint16 next = 0;
        stream >> size >> next;
        const bool isComing = stream.status() != QDataStream::Ok;
        stream.rollbackTransaction();
        if (isComing)
            return;
        // A plain message begins with the folder, an absolute path or nothing, and a sized one with its size, which
        // the length of the folder follows.
        const bool isPlain = next == u'/' || size == 0 || size == 0xffffffff;
        // Thousands of names come in many parts; with their size they are read once.
        if (!isPlain && socket->bytesAvailable() < qint64(sizeof size) + size)
            return;
        QString folder;
        QStringList arguments;
        QByteArray activation;
        stream.resetStatus();
        stream.startTransaction();
        if (!isPlain)
            stream >> size;
        stream >> folder >> arguments >> activation;
        if (!stream.commitTransaction()) {
            if (!isPlain)
                socket->abort();
            return;
        }
        socket->write("\x06", 1);
        socket->disconnectFromServer();
        takeActivationToken(activation);
        if (handler)
            handler(folder, arguments);
        else
            waiting.append({folder, arguments});
    }
};

SingleInstance::SingleInstance()
    : d(std::make_unique<Private>()) {}

SingleInstance::~SingleInstance() {
    d->server.close();
    for (const int file : {d->lock, d->claim})
        if (file >= 0)
            ::close(file);
}

void SingleInstance::end() {
    d->server.close();
}

SingleInstance::Start SingleInstance::begin(const QStringList &arguments) {
    const QByteArray lockPath = QFile::encodeName(Containers::home() + u"/.lock"_s);
    d->lock = ::open(lockPath.constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (d->lock < 0 || d->isAlone())
        return d->listen();

    QByteArray plain, sized;
    QDataStream fields(&plain, QIODevice::WriteOnly);
    fields << QDir::currentPath() << arguments << qgetenv(activationTokenKey);
    QDataStream whole(&sized, QIODevice::WriteOnly);
    whole << plain;
    // After an update with the window open, the one that runs may know only one of the forms. It hangs up on a plain
    // message, or waits in vain for more of a sized one, so that comes last.
    QList<QByteArray> messages = {sized};
    if (plain.size() <= longestPlainMessage)
        messages.prepend(plain);
    QLocalSocket socket;
    for (const QByteArray &message : messages) {
        // The first one may hold the lock and not listen yet, or not any more.
        for (int tries = 0; tries < mostTries && socket.state() != QLocalSocket::ConnectedState; ++tries) {
            char path[108];
            const ssize_t length = ::pread(d->lock, path, sizeof path, 0);
            if (length > 0)
                socket.connectToServer(QFile::decodeName(QByteArray(path, length)));
            if (length > 0 && socket.waitForConnected(timeoutMilliseconds))
                break;
            if (d->isAlone())
                return d->listen();
            ::usleep(100000);
        }
        socket.write(message);
        char answer = 0;
        if (socket.waitForReadyRead(timeoutMilliseconds) && socket.getChar(&answer))
            return Start::HandedOver;
        if (socket.state() == QLocalSocket::ConnectedState)
            break;
    }
    return Start::Unanswered;
}

void SingleInstance::setHandler(std::function<void(const QString &, const QStringList &)> handler) {
    d->handler = std::move(handler);
    for (const auto &[folder, arguments] : std::exchange(d->waiting, {}))
        d->handler(folder, arguments);
}
