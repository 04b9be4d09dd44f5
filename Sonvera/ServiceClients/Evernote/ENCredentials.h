#pragma once

#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Settings/Secrets.h"

// What comes of signing in to the note service. All of it lies in the settings but the token, which is among
// the user's secrets: asking for it, storing and removing it may take as long as the user needs to unlock
// them.

class ENCredentials : public Object, public Archivable {
public:
    void init() {}
    void init(const QString &host, const QString &edamUserId, const QString &noteStoreUrl,
        const QString &webApiUrlPrefix) {
        m_host = host;
        m_edamUserId = edamUserId;
        m_noteStoreUrl = noteStoreUrl;
        m_webApiUrlPrefix = webApiUrlPrefix;
    }

    const QString &host() const { return m_host; }
    const QString &edamUserId() const { return m_edamUserId; }
    const QString &noteStoreUrl() const { return m_noteStoreUrl; }
    const QString &webApiUrlPrefix() const { return m_webApiUrlPrefix; }

    /// Null when there is none; also, then with an error, when the secrets can't be asked.
    QString authenticationToken(Secrets &secrets, Error *error) const;

    QString archivedClassName() const override { return u"ENCredentials"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;

private:
    QString m_host, m_edamUserId, m_noteStoreUrl, m_webApiUrlPrefix;
};

/// The credentials of each host. For one thread at a time.
class ENCredentialStore : public Object, public Archivable {
public:
    using Credentials = std::shared_ptr<ENCredentials>;

    /// What the settings have; an empty one when that is nothing, or can't be read.
    static std::shared_ptr<ENCredentialStore> loadCredentialStore();

    Credentials credentialsForHost(const QString &host) const {
        return objectOf<ENCredentials>(m_store.value(host));
    }
    /// In the place of the host's former ones, whose token goes. Nothing changes when the token can't be
    /// stored.
    bool addCredentials(
        const Credentials &credentials, const QString &authenticationToken, Secrets &secrets, Error *error);
    /// Removes those of every host, and whatever token of `host` there may be besides. Those whose tokens
    /// can't be removed stay.
    bool clearAllCredentials(const QString &host, Secrets &secrets, Error *error);

    QString archivedClassName() const override { return u"ENCredentialStore"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;

private:
    void save();

    QVariantMap m_store;
};

void registerCredentialClasses();
