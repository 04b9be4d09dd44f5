/*
 * Runs a plain and a secure WebDAV server and shows the plain one's address in a table cell.
 * update() brings both in line with the settings and the watchers, and can be called again
 * whenever either changes. Both servers are wanted while sharing is on; while somebody only
 * watches the address, the plain one runs without being enabled. What the servers report goes over
 * to the main thread, and a start leads back into update(), which then starts the secure server.
 * Passwords are read and made on a queue of their own.
 */
#include "Sonvera/Serving/MemoSharing.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Lists/KTUIDetailTableViewCell.h"
#include "Platform/Interface/TableView.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <QEvent>
#include <QRandomGenerator>

namespace {
/// For the secure server where its own port belongs to the system's programs, or to another one.
constexpr quint16 otherSecurePort = 8443;
constexpr int passwordLength = 16;

// 32 characters give 5 bits each, so 16 of them make 80 bits from the system's random source.
QString randomPassword() {
    // Without those that look alike.
    static const QString characters = u"abcdefghijkmnpqrstuvwxyz23456789"_s;
    QString password;
    for (int i = 0; i < passwordLength; ++i)
        password += characters[QRandomGenerator::system()->bounded(characters.size())];
    return password;
}

/// Reads and makes passwords, one at a time. May wait for the user, who has to unlock his secrets.
const std::shared_ptr<DispatchQueue> &passwordQueue() {
    static const auto queue = DispatchQueue::serial(u"memo server's password"_s);
    return queue;
}
} // namespace

const std::shared_ptr<MemoSharing> &MemoSharing::shared() {
    // The pointer lies on the heap and is never deleted, so nothing takes the object away while
    // the program ends.
    static const auto &sharing = *new auto(make<MemoSharing>());
    return sharing;
}

void MemoSharing::update() {
    const bool shares = UserDefaults::isWebDAVServerEnabled();
    // Whoever has shared once knows of it, so offerToShare() stays quiet from then on, even after
    // sharing is switched off.
    m_hasOffered |= shares;
    const bool serves = shares || !m_watchers.empty();
    if (serves && !m_server)
        begin();
    // Also while nothing is served: the user may just have switched the password off.
    updateLogin();
    if (!serves)
        return stop();
    for (const auto &server : {m_server, m_secureServer})
        server->setEnabled(shares);
    m_server->setPort(quint16(UserDefaults::webDAVServerPreferedHTTPPort()));
    if (m_server->state() == KTNSHTTPServer::Stopped || m_server->state() == KTNSHTTPServer::Failed)
        m_server->startWithMaxRetries(5, true);
    // The secure server waits for the plain one, whose host name it takes as a hint.
    // serverDidStart() calls update() again once that one runs.
    if (shares && m_server->state() == KTNSHTTPServer::Running)
        startSecureServer();
    else if (!shares)
        m_secureServer->stop();
    addressMayHaveChanged();
}

void MemoSharing::updateLogin() {
    const bool asksForPassword = !m_openNetwork.isHere();
    if (!m_server)
        return;
    for (const auto &server : {m_server, m_secureServer}) {
        server->authenticationManager()->setUsesDigestAuthentication(asksForPassword);
        server->authenticationManager()->setSingleUser(UserDefaults::webDAVUserName());
    }
    // Only those who share have to unlock their secrets.
    if (UserDefaults::isWebDAVServerEnabled() && asksForPassword)
        preparePassword();
}

void MemoSharing::startSecureServer() {
    if (m_secureServer->state() == KTNSHTTPServer::Starting ||
        m_secureServer->state() == KTNSHTTPServer::Running)
        return;
    if (const QString name = m_server->hostName(); !name.isNull())
        m_secureServer->provideHostNameHint(name);
    m_secureServer->setAutomaticIdentityFromHostName(true);
    // Only a system error, such as a port that is taken, leads to the second try on the other
    // port. The weak pointer keeps the completion from holding the server.
    m_secureServer->startWithCompletion([weak = std::weak_ptr(m_secureServer)](const Error &error) {
        const auto self = weak.lock();
        if (!self || error.domain() != PosixErrorDomain)
            return;
        // It may have that one from before, and somebody else may use it now.
        self->setPort(otherSecurePort);
        self->startWithMaxRetries(5, true);
    });
}

// Runs once: stop() leaves m_server set, so update() doesn't come here again and observe the keys
// twice.
void MemoSharing::begin() {
    m_server = SVWebDAVRecordingServer::sharedServer();
    m_secureServer = SVWebDAVRecordingServer::sharedHTTPSServer();
    for (const auto &server : {m_server, m_secureServer})
        server->setDelegate(sharedFrom(this));
    for (const QString &key : {u"state"_s, u"hostName"_s})
        m_observations.push_back(
            m_server->observe(key, whileAlive(this, [](MemoSharing &self, const Change &) {
                onMainWhileAlive(&self, &MemoSharing::addressMayHaveChanged);
            })));
}

void MemoSharing::stop() {
    if (!m_server)
        return;
    m_secureServer->stop();
    m_server->stop();
}

void MemoSharing::preparePassword() {
    // The queue is serial, so a second call finds the password that the first has stored and
    // doesn't make another.
    passwordQueue()->async(whileAlive(this, [](MemoSharing &self) {
        QString password = UserDefaults::webDAVPassword();
        // A password that can't be reached now is no missing one.
        if (password.isEmpty() &&
            UserDefaults::standardUserDefaults().isKnown(UserDefaults::webDAVPassword.key())) {
            password = randomPassword();
            UserDefaults::setWebDAVPassword(password);
        }
        for (const auto &server :
            {SVWebDAVRecordingServer::sharedServer(), SVWebDAVRecordingServer::sharedHTTPSServer()})
            server->authenticationManager()->setSinglePassword(password);
        onMainWhileAlive(&self, &MemoSharing::addressMayHaveChanged);
    }));
}

// The address

QString MemoSharing::address() const {
    return m_server ? m_server->connectionDescriptionString() : QString();
}

quint16 MemoSharing::port() const {
    return m_server && m_server->state() == KTNSHTTPServer::Running ? m_server->port() : 0;
}

// The handle is no object of its own but a pointer whose deleter takes the watcher out again. When
// the last one goes and sharing is off, update() stops the servers. The deleter holds this object,
// so it's still there by then.
std::shared_ptr<void> MemoSharing::watchAddress(std::function<void()> changed) {
    const auto place = m_watchers.insert(m_watchers.end(), std::move(changed));
    // Calls the new watcher, too, before this returns, so it has to be ready for that.
    update();
    return {this, [self = sharedFrom(this), place](void *) {
                self->m_watchers.erase(place);
                self->update();
            }};
}

void MemoSharing::addressMayHaveChanged() {
    // Watchers may go, and others come.
    const Watchers watchers = m_watchers;
    for (const auto &changed : watchers)
        changed();
}

namespace {
/// The table's: goes with it.
class AddressWatcher : public QObject {
public:
    explicit AddressWatcher(TableView *table)
        : QObject(table)
        , m_table(table) {
        table->installEventFilter(this);
        follow();
    }

protected:
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() == QEvent::Show || event->type() == QEvent::Hide)
            // The table is just about to be filled or taken down.
            MainLoop::shared().post([self = QPointer(this)] {
                if (self)
                    self->follow();
            });
        return false;
    }

private:
    // Without a watch while hidden, the table doesn't keep a server running. A visible table keeps
    // the watch it has, as a new one would call reloadData() again.
    void follow() {
        if (!m_table->isVisible())
            m_watch = nullptr;
        else if (!m_watch)
            m_watch = MemoSharing::shared()->watchAddress([table = m_table] { table->reloadData(); });
    }

    TableView *const m_table;
    std::shared_ptr<void> m_watch;
};
} // namespace

void showMemoAddressIn(KTUIDetailTableViewCell *cell) {
    const QString address = MemoSharing::shared()->address();
    cell->setString(address);
    // Cut off in a narrow window, it would lead to another device.
    cell->setNameSize(0);
    // What follows the last "//", so the address without its scheme; a text without "//" stays
    // whole.
    cell->rightTF()->setShorterText(address.section(u"//"_s, -1));
    auto *table = cell->tableView();
    if (!table)
        return;
    // This runs each time the cell is filled, also by the reload that a watcher causes, so a table
    // that has its watcher must not get another.
    for (const QObject *child : table->children())
        if (dynamic_cast<const AddressWatcher *>(child))
            return;
    new AddressWatcher(table);
}

// What the servers say, on their threads

void MemoSharing::serverDidStart(const Server &) {
    onMainWhileAlive(this, &MemoSharing::update);
}

void MemoSharing::serverDidFailWithError(const Server &, const Error &error) {
    if (error.is(KTNSHTTPServerErrorDomain, KTNSHTTPServer::NotEnabled))
        onMainWhileAlive(this, &MemoSharing::offerToShare);
}

void MemoSharing::offerToShare() {
    // The mark is set before the alert is made, so further errors while it's open bring no second
    // one.
    if (std::exchange(m_hasOffered, true))
        return;
    const auto alert =
        KTUIAlertControllerManager::alertControllerWithTitle(localizedText(u"Serving-OfferTitle"_s),
            localizedText(u"Serving-OfferMessage"_s), KTUIAlertControllerManager::Style::Alert);
    alert->addCancelActionWithTitle();
    alert->addActionWithTitle(localizedText(u"Settings-ServerEnabled"_s), AlertAction::Style::Default,
        [](const auto &) { UserDefaults::setWebDAVServerEnabled(true); });
    alert->tryPresentInKeyWindow();
}

void registerMemoServer() {
    ClassRegistry::shared().add(
        u"SVWebDAVRecordingServer"_s, [] { return SVWebDAVRecordingServer::sharedServer(); });
}
