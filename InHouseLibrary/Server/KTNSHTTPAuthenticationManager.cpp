/*
 * Checks the logins of requests and writes the challenges that ask for them: Digest first, Basic
 * where that is off, and no check where both are. isValidAuthenticationForRequest looks at a login
 * only when its client needn't wait, then records wrong ones by client address and used counts by
 * nonce. replyUnauthorizedRequest sends a new signed nonce, which comes back in the client's next
 * login and which isRecent recognizes without a stored list. The monitor guards the user, the
 * password and both tables; methods that hold it call others that lock it again, so it has to be
 * recursive.
 */
#include "InHouseLibrary/Server/KTNSHTTPAuthenticationManager.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Server/KTNSHTTPConnection.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"

#include <QMessageAuthenticationCode>
#include <QRandomGenerator>

#include <cmath>

namespace {
constexpr double nonceLife = 600;
/// A client may use a count again for what it asks for at the same time.
constexpr double sameCountLife = 30;
/// Wrong logins of a client that has given up.
constexpr double secondsUntilForgotten = 3600;

const QString authorizationField = u"Authorization"_s;

QByteArray randomBytes(qsizetype size) {
    QByteArray bytes(size, Qt::Uninitialized);
    QRandomGenerator::system()->generate(bytes.begin(), bytes.end());
    return bytes;
}
} // namespace

KTNSHTTPAuthenticationManager::KTNSHTTPAuthenticationManager()
    : m_secret(randomBytes(32)) {}

QString KTNSHTTPAuthenticationManager::singleUser() const {
    const std::lock_guard lock(monitor());
    return m_singleUser;
}

void KTNSHTTPAuthenticationManager::setSingleUser(const QString &user) {
    const std::lock_guard lock(monitor());
    m_singleUser = user;
}

QString KTNSHTTPAuthenticationManager::singlePassword() const {
    const std::lock_guard lock(monitor());
    return m_singlePassword;
}

void KTNSHTTPAuthenticationManager::setSinglePassword(const QString &password) {
    const std::lock_guard lock(monitor());
    m_singlePassword = password;
}

// The challenge and the hash in digestLogin must use the same text, or no response would match. An
// override has to answer alike for both requests.
QString KTNSHTTPAuthenticationManager::realmForRequest(const KTNSHTTPRequest::Pointer &) {
    return Identity::name;
}

QString KTNSHTTPAuthenticationManager::passwordForUser(const QString &user) {
    const std::lock_guard lock(monitor());
    // A missing user name is null and mustn't match a user that was never set. An empty password
    // counts as none.
    return !user.isNull() && user == m_singleUser && !m_singlePassword.isEmpty() ? m_singlePassword
                                                                                 : QString();
}

bool KTNSHTTPAuthenticationManager::isValidAuthenticationForRequest(const KTNSHTTPRequest::Pointer &request) {
    const bool usesDigest = shouldUseDigestAuthenticationForRequest(request);
    if (!usesDigest && !shouldUseBasicAuthenticationForRequest(request))
        return true;
    // One after the other, however many come at once.
    const std::lock_guard lock(monitor());
    // A login that comes too early is neither checked nor counted, so it doesn't lengthen the
    // wait.
    if (!hasLogin(request) || secondsUntilNextLogin(request) > 0)
        return false;
    const Login login = usesDigest              ? digestLogin(request)
                        : isBasicLogin(request) ? Login::Valid
                                                : Login::Refused;
    const auto connection = request->connection();
    const QByteArray client = connection ? connection->clientAddress() : QByteArray();
    const double now = MainLoop::shared().uptime();
    // An outdated login had the right password, so it isn't counted as a wrong one, but it doesn't
    // clear earlier ones either.
    if (login == Login::Valid) {
        m_wrongLogins.remove(client);
    } else if (login == Login::Refused && !m_singlePassword.isEmpty()) {
        m_wrongLogins.removeIf([&](std::pair<const QByteArray &, WrongLogins &> one) {
            return now - one.second.last > secondsUntilForgotten;
        });
        WrongLogins &wrong = m_wrongLogins[client];
        wrong = {wrong.count + 1, now};
    }
    return login == Login::Valid;
}

/// Whether it has one that could be right: clients may try another scheme first.
bool KTNSHTTPAuthenticationManager::hasLogin(const KTNSHTTPRequest::Pointer &request) {
    const QString scheme = shouldUseDigestAuthenticationForRequest(request) ? u"Digest "_s : u"Basic "_s;
    return request->valueForHeaderName(authorizationField).startsWith(scheme, Qt::CaseInsensitive);
}

int KTNSHTTPAuthenticationManager::secondsUntilNextLogin(const KTNSHTTPRequest::Pointer &request) {
    const auto connection = request->connection();
    if (!connection || !hasLogin(request))
        return 0;
    const std::lock_guard lock(monitor());
    const WrongLogins wrong = m_wrongLogins.value(connection->clientAddress());
    const double passed = MainLoop::shared().uptime() - wrong.last;
    // Rounded up, so that 0.3 seconds left count as 1; cut off to 0, they would let the login
    // through early.
    return int(std::ceil(std::max(KTNSLockCodesManager::secondsAfterWrongCodes(wrong.count) - passed, 0.0)));
}

// More than a test: a valid login uses up its count, so a second call for the same POST answers
// Outdated. The order matters too, as Outdated is answered only after the response has proved the
// password.
KTNSHTTPAuthenticationManager::Login KTNSHTTPAuthenticationManager::digestLogin(
    const KTNSHTTPRequest::Pointer &request) {
    const QString header = request->valueForHeaderName(authorizationField);
    const auto value = [&](const char *name) {
        return KTNSHTTPRequest::valueOfParameterName(QString::fromLatin1(name), header);
    };
    const QString user = value("username"), uri = value("uri"), nonce = value("nonce"),
                  countText = value("nc");
    const QString password = passwordForUser(user);
    // The hash covers the uri that the client names, so it must be the one the request is really
    // for.
    if (password.isNull() || uri != request->target())
        return Login::Refused;
    const QString user1 = KT_md5HexString(format("%@:%@:%@", user, realmForRequest(request), password));
    const QString request1 = KT_md5HexString(format("%@:%@", request->method(), uri));
    if (value("response") != KT_md5HexString(format("%@:%@:%@:%@:%@:%@", user1, nonce, countText,
                                 value("cnonce"), value("qop"), request1)))
        return Login::Refused;

    bool isNumber = false;
    const quint64 count = countText.toULongLong(&isNumber, 16);
    static const QStringList reading = {"GET", "HEAD", "OPTIONS", "PROPFIND"};
    // isRecent has to come first, because takeCount makes an entry for any nonce it is given.
    return isNumber && isRecent(nonce) && takeCount(nonce, count, reading.contains(request->method()))
               ? Login::Valid
               : Login::Outdated;
}

/// Who has overheard a login can't use it for something else. Requests may overtake each other.
bool KTNSHTTPAuthenticationManager::takeCount(const QString &nonce, quint64 count, bool mayBeRepeated) {
    constexpr qsizetype mostKept = 1000;
    const double now = MainLoop::shared().uptime();
    const std::lock_guard lock(monitor());
    m_uses.removeIf([&](std::pair<const QString &, Uses &> one) { return !isRecent(one.first); });
    Uses &uses = m_uses[nonce];
    // The time is that of the first use and isn't renewed, so repeats end 30 seconds after it.
    if (const auto use = uses.byCount.constFind(count); use != uses.byCount.cend())
        return mayBeRepeated && now - *use < sameCountLife;
    // Count 0 is refused too, since forgotten starts at 0.
    if (count <= uses.forgotten)
        return false;
    uses.byCount.insert(count, now);
    // The map is sorted, so the first key is the smallest. With 1 to 1000 kept, 1001 pushes out 1;
    // forgotten becomes 1, and a late 1 is still refused.
    if (uses.byCount.size() > mostKept) {
        uses.forgotten = uses.byCount.firstKey();
        uses.byCount.erase(uses.byCount.cbegin());
    }
    return true;
}

bool KTNSHTTPAuthenticationManager::isBasicLogin(const KTNSHTTPRequest::Pointer &request) {
    const QString header = request->valueForHeaderName(authorizationField);
    const QString pair = QString::fromUtf8(KT_dataFromBase64Value(header.section(u' ', 1, 1)));
    const QString password = passwordForUser(pair.section(u':', 0, 0));
    // Split at the first colon only: "me:a:b" is the user me with the password a:b.
    return !password.isNull() && pair.section(u':', 1) == password;
}

void KTNSHTTPAuthenticationManager::replyUnauthorizedRequest(const KTNSHTTPRequest::Pointer &request) {
    const auto connection = request->connection();
    if (!connection)
        return;
    HttpHeaders headers;
    headers.set(u"Content-Type"_s, u"text/html; charset=utf-8"_s);
    const QString challenge = u"WWW-Authenticate"_s;
    if (shouldUseDigestAuthenticationForRequest(request)) {
        // Then the client logs in again by itself, and its user isn't asked.
        const bool isOutdated = digestLogin(request) == Login::Outdated;
        headers.set(challenge, format("Digest realm=\"%@\", qop=\"auth\", nonce=\"%@\"%@",
                                   realmForRequest(request), newNonce(), isOutdated ? ", stale=true" : ""));
    } else if (shouldUseBasicAuthenticationForRequest(request)) {
        headers.set(challenge, u"Basic realm=\"iOS\""_s);
    }
    const QString text = localizedText(u"HTTPServerAuthFailed"_s);
    connection->replyWithStatusCode(401, headers,
        KTNSData64::dataWithData(format("<html><body>%@</body></html>", text.toHtmlEscaped()).toUtf8()));
}

// A nonce is the second in which it was made and something random, with a signature. Each client counts its
// requests from one, so that no two may get the same.

QString KTNSHTTPAuthenticationManager::newNonce() const {
    // At an uptime of 600 seconds this begins with 258, followed by 16 random hex digits; the
    // signature makes the third part.
    const QString made = QString::number(qint64(MainLoop::shared().uptime()), 16) + u'-' +
                         QString::fromLatin1(randomBytes(8).toHex());
    return made + u'-' + signature(made);
}

// Keyed with m_secret, which each manager makes for itself, so a nonce from another one isn't
// recognized and a login with it is at best outdated.
QString KTNSHTTPAuthenticationManager::signature(const QString &made) const {
    return QString::fromLatin1(
        QMessageAuthenticationCode::hash(made.toLatin1(), m_secret, QCryptographicHash::Sha256).toHex());
}

bool KTNSHTTPAuthenticationManager::isRecent(const QString &nonce) const {
    const QString second = nonce.section(u'-', 0, 0);
    // The time can be relied on only because the signature covers it. A nonce made at 600 holds
    // until just before 1200. Everything from the third part on is compared, so text added at the
    // end makes it fail.
    return double(second.toLongLong(nullptr, 16)) + nonceLife > MainLoop::shared().uptime() &&
           nonce.section(u'-', 2) == signature(nonce.section(u'-', 0, 1));
}
