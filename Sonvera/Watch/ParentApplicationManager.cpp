/*
 * Keeps the link with the watch alive and passes settings over it in both directions, as the
 * session's application context. Nothing arrives before activate() has made this object the
 * session's delegate; from then on each completed activation runs the registered handlers, and a
 * deactivated session is activated again. Outgoing settings are sent when they differ from the
 * context that the session holds, or when forced, while incoming ones are filtered and then
 * written to the user defaults. Session callbacks may come on other threads, so the recording list
 * and the handlers are touched only with the monitor held.
 */
#include "Sonvera/Watch/ParentApplicationManager.h"

#include "InHouseLibrary/Services/ProtectedSettings.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Settings/UserDefaults.h"

const ParentApplicationManager::Pointer &ParentApplicationManager::sharedManager() {
    static const Pointer manager = make<ParentApplicationManager>();
    return manager;
}

const std::shared_ptr<KTNSLogger> &ParentApplicationManager::logger() {
    static const auto logger = KTNSLogger::loggerForIdentifier(u"WCSession"_s);
    return logger;
}

void ParentApplicationManager::init(const std::shared_ptr<WatchSession> &session) {
    m_session = session;
    m_imports = DispatchQueue::serial(u"Recordings from the watch"_s);
    m_snapshots = DispatchQueue::serial(u"Database for the watch"_s);
}

ParentApplicationManager::~ParentApplicationManager() = default;

// Looked up anew at each call unless init() was given a session, and possibly null, so callers
// check the result.
std::shared_ptr<WatchSession> ParentApplicationManager::wcsession() const {
    return m_session ? m_session : WatchSession::defaultSession();
}

void ParentApplicationManager::setRecordingList(const RecordingList::Pointer &list) {
    const std::lock_guard lock(monitor());
    m_recordingList = list;
}

RecordingList::Pointer ParentApplicationManager::recordingList() const {
    const std::lock_guard lock(monitor());
    return m_recordingList ? m_recordingList : RecordingList::sharedRecordingList();
}

// Activation

void ParentApplicationManager::activate() {
    const auto session = wcsession();
    if (!session || !session->isSupported())
        return;
    // The delegate comes first, so that the outcome of the activation finds somebody to report to.
    session->setDelegate(sharedFrom(this));
    session->activate();
}

// Stores the handler before looking at the state: an activation that completes in between is then
// not missed, though the handler may run twice for it. Handlers are never removed, so they must
// bear repeated calls.
void ParentApplicationManager::addActivationHandler(const Block &handler) {
    {
        const std::lock_guard lock(monitor());
        m_activationHandlers.push_back(handler);
    }
    const auto session = wcsession();
    if (session && session->activationState() == State::Activated)
        handler(sharedFrom(this));
}

void ParentApplicationManager::sessionActivationDidComplete(State state, const Error &error) {
    if (error)
        logger()->error("WCSession problem while activating: %@", error.localizedDescription());
    else
        logger()->info("WCSession did activate (state: %ld)", qint64(state));
    // The handlers run on a copy, after the lock is released, so one of them may add another
    // without disturbing the loop. They run after a failed activation too.
    std::vector<Block> handlers;
    {
        const std::lock_guard lock(monitor());
        handlers = m_activationHandlers;
    }
    for (const Block &handler : handlers)
        handler(sharedFrom(this));
}

void ParentApplicationManager::sessionDidBecomeInactive() {
    logger()->info("WCSession became inactive");
}

void ParentApplicationManager::sessionDidDeactivate() {
    logger()->info("WCSession deactivated");
    if (const auto session = wcsession())
        session->activate();
}

// Settings

QVariantMap ParentApplicationManager::transferableSettings() const {
    QVariantMap settings{
        {UserDefaults::defaultRecordingQuality.key(), UserDefaults::defaultRecordingQuality()}};
    if (const QString title = UserDefaults::defaultRecordingTitle(); !title.isNull())
        settings.insert(UserDefaults::defaultRecordingTitle.key(), title);
    return settings;
}

void ParentApplicationManager::sendSettingsUpdateForModifiedKeys(
    const std::optional<QSet<QString>> &keys, bool forceUpdate) {
    const QVariantMap settings = transferableSettings();
    const auto isModified = [&](const QString &key) { return keys->contains(key); };
    // Without keys this test is skipped, and the lambda, which dereferences them, isn't reached.
    if (keys && std::ranges::none_of(settings.keys(), isModified))
        return;
    const auto session = wcsession();
    if (!session || !session->isPaired() || !session->isWatchAppInstalled())
        return;
    // The watch isn't told of a context that it has.
    if (forceUpdate)
        session->updateApplicationContext({});
    const QVariantMap context{{ParentApplicationManagerContextSettingsKey, settings}};
    if (forceUpdate || context != session->applicationContext())
        session->updateApplicationContext(context);
}

void ParentApplicationManager::sessionDidReceiveApplicationContext(const QVariantMap &context) {
    logger()->debug("Received application context");
    QVariantMap settings = context.value(ParentApplicationManagerContextSettingsKey).toMap();
    // Protected settings are dropped before anything is stored, so the other side can't change
    // them.
    settings.removeIf([](const auto &setting) { return isProtectedSetting(setting.key()); });
    UserDefaults::setObjectsForKeys(settings);
}
