#include "InHouseLibrary/Watch/KTNSSharedObjectSyncLocal.h"

#include "InHouseLibrary/Watch/KTNSSharedObjectManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Linux/ProgramSignals.h"

#include <QJsonDocument>

namespace {
const QString className = u"KTNSSharedObjectSyncLocal"_s;

/// Null without a container.
QString folderOfGroup(const QString &groupIdentifier) {
    const QString container = Containers::group(groupIdentifier);
    const QString folder = container + u"/Library/Caches"_s;
    return !container.isNull() && FileManager::defaultManager().createFolder(folder, true) ? folder
                                                                                           : QString();
}

QString now() {
    return KTNSJSON::JSONForObject(QVariant::fromValue(Date::now()));
}
} // namespace

KTNSSharedObjectSyncLocal::KTNSSharedObjectSyncLocal()
    : m_sendingQueue(DispatchQueue::serial(className + u" sending queue"_s))
    , m_receivingQueue(DispatchQueue::serial(className + u" receiving queue"_s)) {}

QString KTNSSharedObjectSyncLocal::uniqueIdentifier() const {
    const auto manager = this->manager();
    return manager ? manager->uniqueIdentifier() : QString();
}

// Files and names

void KTNSSharedObjectSyncLocal::removeFilesOfGroup(const QString &groupIdentifier) {
    const QString folder = folderOfGroup(groupIdentifier);
    if (folder.isNull())
        return;
    FileManager &files = FileManager::defaultManager();
    for (const QString &name : files.contentsOfFolder(folder)) {
        if (name.startsWith(className))
            files.removeItem(folder + '/' + name);
    }
}

void KTNSSharedObjectSyncLocal::setGroupIdentifier(const QString &identifier) {
    m_groupIdentifier = identifier;
    removeFilesOfGroup(identifier);
}

QString KTNSSharedObjectSyncLocal::notificationName() const {
    return m_groupIdentifier + '.' + className;
}

/// The common file, or a process's own. Null without a container.
QString KTNSSharedObjectSyncLocal::notificationPath(const QString &identifier) const {
    const QString folder = folderOfGroup(m_groupIdentifier);
    if (folder.isNull())
        return {};
    return folder + '/' + className + (identifier.isEmpty() ? QString() : '-' + identifier);
}

// Start and end

bool KTNSSharedObjectSyncLocal::start(Error *) {
    if (!isEnabled() || m_groupIdentifier.isEmpty())
        return false;
    std::lock_guard lock(monitor());
    if (!std::exchange(m_isObserving, true))
        m_observation = observeProgramSignal(
            notificationName(), whileAlive(this, &KTNSSharedObjectSyncLocal::didReceiveNotification));
    return true;
}

void KTNSSharedObjectSyncLocal::stop() {
    std::lock_guard lock(monitor());
    m_isObserving = false;
    m_observation.end();
}

// Sending

void KTNSSharedObjectSyncLocal::requestObjectsWithIdentifiers(const QStringList &identifiers) {
    send(KTNSSharedObjectSyncLocalCommandRequestObjects, identifiers);
}

void KTNSSharedObjectSyncLocal::transmitObjects(const QList<KTNSSharedObject::Pointer> &objects) {
    send(KTNSSharedObjectSyncLocalCommandUpdateObjects, textOfObjects(objects));
}

void KTNSSharedObjectSyncLocal::sendPingCommand() {
    send(KTNSSharedObjectSyncLocalCommandPing, now());
}

void KTNSSharedObjectSyncLocal::send(const QString &command, const QVariant &parameters) {
    if (!isEnabled())
        return;
    const QVariantMap message = {{KTNSSharedObjectSyncLocalCommandKey, command},
        {KTNSSharedObjectSyncLocalCommandParametersKey, parameters}};
    m_sendingQueue->async(
        whileAlive(this, [message](KTNSSharedObjectSyncLocal &sync) { sync.sendNow(message); }));
}

void KTNSSharedObjectSyncLocal::sendNow(QVariantMap message) {
    waitForAcknowledgement();
    if (message.value(KTNSSharedObjectSyncLocalCommandKey) != KTNSSharedObjectSyncLocalCommandPong)
        message.insert(KTNSSharedObjectSyncLocalSequenceNumberKey, m_nextSequenceNumber++);
    {
        std::lock_guard lock(monitor());
        if (!m_nextAcknowledgeIdentifier.isEmpty()) {
            message.insert(KTNSSharedObjectSyncLocalAcknowledgeNumberKey, m_nextAcknowledgeNumber);
            message.insert(KTNSSharedObjectSyncLocalAcknowledgeIdentifierKey,
                std::exchange(m_nextAcknowledgeIdentifier, {}));
        }
    }
    const QString identifier = uniqueIdentifier();
    const QString path = notificationPath(identifier);
    if (path.isNull() || identifier.isEmpty()) {
        systemLog("KTLibrary: KTNSSharedObjectSyncLocal not correctly started; not sending notifications.");
        return;
    }
    message.insert(KTNSSharedObjectSyncLocalSenderIdentifierKey, identifier);
    FileManager &files = FileManager::defaultManager();
    const QByteArray text = QJsonDocument::fromVariant(message).toJson(QJsonDocument::Compact);
    if (files.writeFile(text, path) && files.writeFile(identifier.toUtf8(), notificationPath()))
        postProgramSignal(notificationName());
}

/// The file holds one message only, and an earlier one may still be unread.
void KTNSSharedObjectSyncLocal::waitForAcknowledgement() const {
    constexpr double longestWait = 2, step = 0.2;
    const double start = MainLoop::shared().uptime();
    while (m_nextSequenceNumber >= m_receivedAcknowledgeNumber - 2 &&
           m_nextSequenceNumber != m_receivedAcknowledgeNumber + 1 &&
           MainLoop::shared().uptime() - start < longestWait)
        MainLoop::shared().sleep(step);
}

// Receiving

void KTNSSharedObjectSyncLocal::didReceiveNotification() {
    if (isEnabled())
        m_receivingQueue->async(whileAlive(this, &KTNSSharedObjectSyncLocal::receive));
}

void KTNSSharedObjectSyncLocal::receive() {
    const QString folder = folderOfGroup(m_groupIdentifier);
    if (folder.isNull()) {
        systemLog("KTLibrary: KTNSSharedObjectSyncLocal not correctly started; not receiving notifications.");
        return;
    }
    const FileManager &files = FileManager::defaultManager();
    // Of several that send at one time, the common file names only the last.
    for (const QString &name : files.contentsOfFolder(folder)) {
        const QByteArray text =
            name.startsWith(className + '-') ? files.contentsOfFile(folder + '/' + name) : QByteArray();
        if (!text.isEmpty() && std::exchange(m_receivedMessages[name], text) != text)
            take(QJsonDocument::fromJson(text).toVariant().toMap());
    }
}

void KTNSSharedObjectSyncLocal::take(const QVariantMap &message) {
    const QString identifier = message.value(KTNSSharedObjectSyncLocalSenderIdentifierKey).toString();
    const QVariant number = message.value(KTNSSharedObjectSyncLocalSequenceNumberKey);
    const QVariant acknowledged = message.value(KTNSSharedObjectSyncLocalAcknowledgeNumberKey);
    const QString own = uniqueIdentifier();
    if (message.isEmpty() || identifier == own)
        return;
    if (acknowledged.isValid() &&
        message.value(KTNSSharedObjectSyncLocalAcknowledgeIdentifierKey).toString() == own)
        m_receivedAcknowledgeNumber = acknowledged.toLongLong();
    if (!identifier.isEmpty() && number.isValid()) {
        std::lock_guard lock(monitor());
        m_nextAcknowledgeIdentifier = identifier;
        m_nextAcknowledgeNumber = number.toLongLong();
    }
    const QVariant command = message.value(KTNSSharedObjectSyncLocalCommandKey);
    if (isText(command))
        execute(command.toString(), message.value(KTNSSharedObjectSyncLocalCommandParametersKey));
}

void KTNSSharedObjectSyncLocal::execute(const QString &command, const QVariant &parameters) {
    if (command == KTNSSharedObjectSyncLocalCommandPong)
        return;
    if (command == KTNSSharedObjectSyncLocalCommandUpdateObjects) {
        updateObjectsFromText(parameters);
    } else if (command == KTNSSharedObjectSyncLocalCommandRequestObjects && isList(parameters)) {
        if (const auto objects = existingObjects(parameters.toList()); !objects.isEmpty())
            transmitObjects(objects);
    }
    // A "pong" answers a "ping", and acknowledges what no message of this process's own has acknowledged yet.
    std::unique_lock lock(monitor());
    const bool isExpected =
        command == KTNSSharedObjectSyncLocalCommandPing || !m_nextAcknowledgeIdentifier.isEmpty();
    lock.unlock();
    if (isExpected)
        send(KTNSSharedObjectSyncLocalCommandPong, now());
}
