#include "Sonvera/ServiceClients/Evernote/ENCredentials.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Settings/Defaults.h"

namespace {
const QString settingsKey = u"EvernoteCredentials"_s;
const QString storeKey = u"store"_s;

Secrets::Attributes attributesOfHost(const QString &host) {
    return {{u"class"_s, u"generic"_s}, {u"service"_s, host}};
}

Secrets::Attributes attributesOf(const ENCredentials &credentials) {
    Secrets::Attributes attributes = attributesOfHost(credentials.host());
    attributes.insert(u"account"_s, credentials.edamUserId());
    return attributes;
}

bool isReached(Secrets::Result result, const char *message, Error *error) {
    // Who looks for a token has kept one.
    if (result != Secrets::Result::Unreachable && result != Secrets::Result::NotInSight)
        return true;
    const Error reason(
        CocoaErrorDomain, CocoaError::FileReadNoPermission, localizedText(u"Evernote-KeyringUnreachable"_s));
    KTNSLogger::loggerForIdentifier(u"Evernote"_s)
        ->error(message, reason.localizedDescription(), reason.code());
    return fail(error, reason);
}
} // namespace

QString ENCredentials::authenticationToken(Secrets &secrets, Error *error) const {
    QList<Secrets::Item> items;
    const auto result = secrets.find(attributesOf(*this), &items);
    return isReached(result, "Error getting password from keychain: %@", error) && !items.isEmpty()
               ? QString::fromUtf8(items.first().secret)
               : QString();
}

void ENCredentials::encodeWith(ArchiveEncoder &encoder) const {
    encoder.encode(m_host, u"host"_s);
    encoder.encode(m_edamUserId, u"edamUserId"_s);
    encoder.encode(m_noteStoreUrl, u"noteStoreUrl"_s);
    encoder.encode(m_webApiUrlPrefix, u"webApiUrlPrefix"_s);
}

bool ENCredentials::initWith(ArchiveDecoder &decoder) {
    const auto text = [&](const char *key) { return decoder.decode(QLatin1StringView(key)).toString(); };
    init(text("host"), text("edamUserId"), text("noteStoreUrl"), text("webApiUrlPrefix"));
    return true;
}

std::shared_ptr<ENCredentialStore> ENCredentialStore::loadCredentialStore() {
    const QVariant root = KeyedArchive::unarchive(
        Defaults::standard().data(settingsKey), {u"ENCredentialStore"_s, u"ENCredentials"_s});
    const auto store = objectOf<ENCredentialStore>(root);
    return store ? store : make<ENCredentialStore>();
}

void ENCredentialStore::save() {
    Defaults &defaults = Defaults::standard();
    if (m_store.isEmpty())
        defaults.remove(settingsKey);
    else
        defaults.set(settingsKey, KeyedArchive::archive(variantOf(sharedFrom(this))));
    defaults.synchronize();
}

bool ENCredentialStore::addCredentials(
    const Credentials &credentials, const QString &authenticationToken, Secrets &secrets, Error *error) {
    const char *message = "Error saving to keychain: %@ %ld";
    const QString &host = credentials->host();
    if (!isReached(
            secrets.put(attributesOf(*credentials), authenticationToken.toUtf8(), host), message, error))
        return false;
    // Another user's would never be found again.
    const Credentials former = credentialsForHost(host);
    if (former && former->edamUserId() != credentials->edamUserId() &&
        !isReached(secrets.remove(attributesOf(*former)), message, error))
        return false;
    m_store.insert(host, variantOf(credentials));
    save();
    return true;
}

bool ENCredentialStore::clearAllCredentials(const QString &host, Secrets &secrets, Error *error) {
    QStringList hosts = m_store.keys();
    if (!hosts.contains(host))
        hosts.append(host);
    bool isClear = true;
    for (const QString &one : std::as_const(hosts))
        if (isReached(secrets.remove(attributesOfHost(one)), "Error removing from keychain: %@ %ld", error))
            m_store.remove(one);
        else
            isClear = false;
    save();
    return isClear;
}

void ENCredentialStore::encodeWith(ArchiveEncoder &encoder) const {
    encoder.encode(m_store, storeKey);
}

bool ENCredentialStore::initWith(ArchiveDecoder &decoder) {
    m_store = decoder.decode(storeKey).toMap();
    return true;
}

void registerCredentialClasses() {
    ClassRegistry &registry = ClassRegistry::shared();
    registry.add(
        u"ENCredentials"_s, [] { return make<ENCredentials>(); }, Archivable::purpose);
    registry.add(
        u"ENCredentialStore"_s, [] { return make<ENCredentialStore>(); }, Archivable::purpose);
}
