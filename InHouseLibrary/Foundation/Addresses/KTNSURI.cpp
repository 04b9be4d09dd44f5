/*
 * Keeps a URI as one string and works out its parts anew on each call, so no stored part can
 * disagree with the text. Places finds where the parts lie, HostAndPort splits the authority, and
 * the getters cut out and decode. The other way round, textOf() joins encoded parts, and the
 * methods that change something return a new URI. In an archive the credentials are kept apart:
 * the text is written without them and the password goes to KTNSKeychainUtilities, unless
 * encodeCredentialsInKeystore() is off. Decoding joins them again.
 */
#include "InHouseLibrary/Foundation/Addresses/KTNSURI.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Paths.h"

namespace {
const QString separator = u"://"_s;

// Gives the text's size when none is found, so the result can serve as an end without a further
// test.
qsizetype firstOf(const QString &text, QStringView characters, qsizetype from) {
    while (from < text.size() && !characters.contains(text[from]))
        ++from;
    return from;
}

// Where the parts of a text lie. Without "://" there are none.
struct Places {
    explicit Places(const QString &text) {
        scheme = text.indexOf(separator);
        if (scheme < 0)
            return;
        authority = scheme + separator.size();
        path = firstOf(text, u"/?#", authority);
        query = firstOf(text, u"?#", path);
    }
    // What stays for a text without "://": the getters test for the -1, or for an authority of no
    // length.
    qsizetype scheme = -1, authority = 0, path = 0, query = 0;
};

// The authority without the credentials, split at the port's ":".
struct HostAndPort {
    explicit HostAndPort(const QString &authority) {
        // The last "@" counts, so one inside the password does no harm; without any, the -1
        // becomes 0 and the whole text is the host.
        host = authority.mid(authority.lastIndexOf(u'@') + 1);
        const qsizetype colon = host.lastIndexOf(u':');
        // A ":" before the "]" belongs to an IPv6 address: "[::1]" has no port, "[::1]:21" has
        // port 21.
        if (colon >= 0 && colon > host.lastIndexOf(u']')) {
            port = host.mid(colon + 1);
            host.truncate(colon);
        }
    }
    QString host, port;
};

// A zone, as in "fe80::1%eth0", isn't looked at. Two colons are required, or "ab:21" would pass
// for an address.
bool isIPv6(const QString &host) {
    const QString address = host.section(u'%', 0, 0);
    return address.count(u':') >= 2 && std::all_of(address.begin(), address.end(), [](QChar character) {
        return QStringView(u"0123456789abcdefABCDEF:.").contains(character);
    });
}

// True for "nas:8080": a name, a single ":" and digits up to the end. "nas:" and ":80" don't
// count.
bool hasPort(const QString &host) {
    const qsizetype colon = host.lastIndexOf(u':');
    return colon > 0 && colon + 1 < host.size() && firstOf(host, u"/:@", 0) == colon &&
           std::all_of(
               host.begin() + colon + 1, host.end(), [](QChar character) { return character.isDigit(); });
}

// A ":" that belongs to the host itself would be taken for the port's.
QString encodedHost(const QString &host) {
    // host() takes the brackets off, so they have to be put back here.
    if (isIPv6(host))
        return u'[' + KT_stringBySanitizingURLHost(host) + u']';
    const QString encoded = KT_stringBySanitizingURLHost(host);
    // Here the ":" has its proper meaning and is kept. In "my:host" it has none and becomes "%3A",
    // which host() decodes again.
    if ((host.startsWith(u'[') && host.contains(u']')) || hasPort(host))
        return encoded;
    return QString(encoded).replace(u':', u"%3A"_s);
}

QString completedScheme(const QString &scheme) {
    if (scheme.endsWith(separator))
        return scheme;
    return scheme.endsWith(u":/")  ? scheme + u'/'
           : scheme.endsWith(u':') ? scheme + u"//"_s
                                   : scheme + separator;
}

// User, password and host are encoded here, while path and query must come encoded. Null leaves
// out the user, host or query, but an empty query still gets its "?". A user without a password is
// written with the colon, as "ann:@".
QString textOf(const QString &scheme, const QString &user, const QString &password, const QString &host,
    int port, QString encodedPath, const QString &query) {
    QString text = completedScheme(scheme);
    if (!user.isNull())
        text += format("%@:%@@", KT_stringBySanitizingURLUser(user),
            password.isNull() ? u""_s : KT_stringBySanitizingURLPassword(password));
    if (!host.isNull())
        text += encodedHost(host);
    if (port > 0)
        text += format(":%ld", port);
    // Gives one form for paths that mean the same: "" becomes "/", and "a/b/" becomes "/a/b". The
    // root keeps its slash.
    if (!encodedPath.startsWith(u'/'))
        encodedPath.prepend(u'/');
    if (encodedPath.size() > 1 && encodedPath.endsWith(u'/'))
        encodedPath.chop(1);
    text += encodedPath;
    return query.isNull() ? text : text + u'?' + query;
}

// Encoded anew, component by component: a "/" inside a name stays apart from those between names. What isn't
// UTF-8 stays as it is.
QString normalizedPath(const QString &encodedPath) {
    QStringList components = encodedPath.split(u'/');
    for (QString &component : components)
        if (const QString name = percentDecoded(component); !name.isNull())
            component = KT_stringBySanitizingURLFileName(name);
    return components.join(u'/');
}
} // namespace

// Shared by all URIs, and atomic because one thread may switch it while another archives.
std::atomic<bool> KTNSURI::s_encodeCredentialsInKeystore = true;

// The path comes decoded and is encoded here; the query goes into the text as it is.
KTNSURI::Pointer KTNSURI::URIWithScheme(const QString &scheme, const QString &user, const QString &password,
    const QString &host, int port, const QString &path, const QString &query) {
    return URIWithExactString(
        textOf(scheme, user, password, host, port, KT_stringBySanitizingURLPath(path), query));
}

// Null for an invalid URL. The text is built anew, so a slash at the end falls away, and so does a
// fragment, which isn't among the parts passed on.
KTNSURI::Pointer KTNSURI::URIWithURL(const Url &url) {
    if (!url)
        return nullptr;
    return URIWithExactString(textOf(url.scheme(), url.user(), url.password(), url.host(), url.port(),
        normalizedPath(url.encodedPath()), url.encodedQuery()));
}

KTNSURI::Pointer KTNSURI::URIWithString(const QString &string) {
    return URIWithURL(Url::fromString(string));
}

// Takes the text unchecked and unchanged. It may lack a scheme, in which case most getters give
// null.
KTNSURI::Pointer KTNSURI::URIWithExactString(const QString &string) {
    const auto uri = make<KTNSURI>();
    uri->m_string = string;
    return uri;
}

QString KTNSURI::scheme() const {
    const Places places(m_string);
    return places.scheme < 0 ? QString() : m_string.left(places.scheme);
}

QString KTNSURI::userPasswordHostPort() const {
    const Places places(m_string);
    return places.path == places.authority ? QString()
                                           : m_string.mid(places.authority, places.path - places.authority);
}

QString KTNSURI::user() const {
    const QString authority = userPasswordHostPort();
    const qsizetype at = authority.lastIndexOf(u'@');
    // The user ends at the first ":" before the last "@": "ann:p:w@h" has the user "ann" and the
    // password "p:w".
    return at < 0 ? QString() : percentDecoded(authority.left(firstOf(authority.left(at), u":", 0)));
}

QString KTNSURI::password() const {
    const QString authority = userPasswordHostPort();
    // Empty without an "@", or the ":" of a port would be taken for the start of a password.
    const QString credentials = authority.left(std::max<qsizetype>(authority.lastIndexOf(u'@'), 0));
    const qsizetype colon = credentials.indexOf(u':');
    return colon < 0 ? QString() : percentDecoded(credentials.mid(colon + 1));
}

QString KTNSURI::host() const {
    const QString authority = userPasswordHostPort();
    if (authority.isNull())
        return {};
    const QString host = HostAndPort(authority).host;
    return percentDecoded(host.startsWith(u'[') && host.endsWith(u']') ? host.mid(1, host.size() - 2) : host);
}

int KTNSURI::port() const {
    // 0 when there is no port or it isn't a number.
    return HostAndPort(userPasswordHostPort()).port.toInt();
}

QString KTNSURI::percentEncodedPath() const {
    const Places places(m_string);
    if (places.scheme < 0)
        return {};
    // With a scheme but no path, the path is the root.
    return places.path == places.query ? u"/"_s : m_string.mid(places.path, places.query - places.path);
}

QString KTNSURI::path() const {
    return percentDecodedPath(percentEncodedPath());
}
QString KTNSURI::lastPathComponent() const {
    return Paths::lastPathComponent(path());
}
QString KTNSURI::pathExtension() const {
    return Paths::pathExtension(path());
}

QString KTNSURI::query() const {
    const Places places(m_string);
    // The place may also be that of a "#" or the end of the text, and neither starts a query.
    if (places.scheme < 0 || places.query == m_string.size() || m_string[places.query] != u'?')
        return {};
    return m_string.mid(places.query + 1, firstOf(m_string, u"#", places.query) - places.query - 1);
}

// Credentials stay in the text, and so do query and fragment.
QString KTNSURI::stringByRemovingURIScheme() const {
    const Places places(m_string);
    return percentDecodedPath(places.scheme < 0 ? m_string : m_string.mid(places.authority));
}

QString KTNSURI::absoluteStringWithoutCredentials() const {
    QString text = scheme() + separator + encodedHost(host());
    if (port())
        text += format(":%ld", port());
    const QString encodedPath = percentEncodedPath();
    text += encodedPath.isEmpty() ? u"/"_s : encodedPath;
    return query().isNull() ? text : text + u'?' + query();
}

// Exchanges just the first characters, so the rest stays exactly as it is. The new scheme comes
// without "://".
KTNSURI::Pointer KTNSURI::URIChangingScheme(const QString &scheme) const {
    return URIWithExactString(scheme + m_string.mid(this->scheme().size()));
}

KTNSURI::Pointer KTNSURI::URIChangingPath(const QString &path) const {
    return URIWithScheme(scheme(), user(), password(), host(), port(), path, query());
}

KTNSURI::Pointer KTNSURI::URISettingUser(const QString &user, const QString &password) const {
    // The path is passed on encoded: decoding it would turn a "%2F" inside a name into a
    // separator.
    return URIWithExactString(
        textOf(scheme(), user, password, host(), port(), percentEncodedPath(), query()));
}

KTNSURI::Pointer KTNSURI::URIByAppendingPathComponent(const QString &component) const {
    const qsizetype end = Places(m_string).scheme < 0 ? m_string.size() : Places(m_string).query;
    QString text = m_string.left(end);
    if (!text.endsWith(u'/') || text.endsWith(separator))
        text += u'/';
    text += KT_stringBySanitizingURLPath(component.startsWith(u'/') ? component.mid(1) : component);
    return URIWithExactString(text + m_string.mid(end));
}

KTNSURI::Pointer KTNSURI::URIByDeletingLastPathComponent() const {
    const Places places(m_string);
    QString encodedPath = percentEncodedPath();
    if (encodedPath.size() > 1 && encodedPath.endsWith(u'/'))
        encodedPath.chop(1);
    if (encodedPath.size() <= 1)
        return URIWithExactString(m_string);
    // Keeps at least the root's slash: "/d/f" becomes "/d", and "/d" becomes "/".
    encodedPath.truncate(std::max<qsizetype>(encodedPath.lastIndexOf(u'/'), 1));
    return URIWithExactString(m_string.left(places.path) + encodedPath + m_string.mid(places.query));
}

// At the root nothing is deleted, so the component is simply added.
KTNSURI::Pointer KTNSURI::URIByReplacingLastPathComponent(const QString &component) const {
    return URIByDeletingLastPathComponent()->URIByAppendingPathComponent(component);
}

// Compares the texts, so a different encoding of the same name makes a difference; one slash at
// the end doesn't.
bool KTNSURI::isEqualToURI(const KTNSURI &other) const {
    const auto withoutSlash = [](const QString &text) {
        return text.endsWith(u'/') ? text.chopped(1) : text;
    };
    return withoutSlash(m_string) == withoutSlash(other.m_string);
}

// The password isn't compared, so a URI still matches after its password was changed. Without a
// scheme the answer is false, even for the URI itself.
bool KTNSURI::hasSameSchemeAndAuthorityAsURI(const KTNSURI &other) const {
    return !scheme().isNull() && scheme() == other.scheme() && host() == other.host() &&
           port() == other.port() && user() == other.user();
}

void KTNSURI::encodeWith(ArchiveEncoder &encoder) const {
    // Without a user there is nothing to hide, and the text is written whole.
    const bool hidesCredentials = encodeCredentialsInKeystore() && !user().isNull();
    encoder.encode(hidesCredentials ? absoluteStringWithoutCredentials() : m_string, u"string"_s);
    if (!hidesCredentials)
        return;
    // Its presence tells initWith() that the credentials are kept elsewhere.
    encoder.encode(user(), u"user"_s);
    // Without a password, which may only have been out of reach, the stored one stays.
    if (!password().isEmpty() && !KTNSKeychainUtilities::addCredentialsFromURL(URL()))
        encoder.fail(Error::cocoa(CocoaError::FileWriteUnknown));
}

bool KTNSURI::initWith(ArchiveDecoder &decoder) {
    const QVariant string = decoder.decode(u"string"_s);
    const QVariant user = decoder.decode(u"user"_s);
    m_string = string.toString();
    // A text without a user is already complete; without a text, decoding has failed.
    if (!isText(string) || !isText(user))
        return isText(string);
    // m_string has to be set by now, as the URL is made from it.
    const Url url = KTNSKeychainUtilities::URLWithCredentialsFromURL(URL(), user.toString());
    // Without its password, the URI still says whose it is.
    const Pointer complete = url.user().isNull() ? URISettingUser(user.toString(), {}) : URIWithURL(url);
    m_string = complete->m_string;
    return true;
}

// The factory makes an empty URI, which initWith() then fills.
void registerURIClass() {
    ClassRegistry::shared().add(
        u"KTNSURI"_s, [] { return make<KTNSURI>(); }, Archivable::purpose);
}
