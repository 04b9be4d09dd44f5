#pragma once

#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Url.h"

#include <atomic>

/// An address built from readable parts; each is encoded once, for its place. Never changes.
///
/// Parts that are missing are null, and 0 for the port. Unlike a Url, it takes any text and reads what it
/// can.
class KTNSURI : public Object, public Archivable {
public:
    using Pointer = std::shared_ptr<KTNSURI>;

    /// The scheme is completed to end in "://"; the query is used as it is.
    static Pointer URIWithScheme(const QString &scheme, const QString &user, const QString &password,
        const QString &host, int port, const QString &path, const QString &query);
    static Pointer URIWithScheme(const QString &scheme, const QString &path) {
        return URIWithScheme(scheme, {}, {}, {}, 0, path, {});
    }
    static Pointer URIWithScheme(const QString &scheme, const QString &host, const QString &path) {
        return URIWithScheme(scheme, {}, {}, host, 0, path, {});
    }
    /// Null for a null URL.
    static Pointer URIWithURL(const Url &url);
    /// An absolute URL or path, encoded. Null if it is neither.
    static Pointer URIWithString(const QString &string);
    static Pointer URIWithExactString(const QString &string);

    QString scheme() const;
    QString userPasswordHostPort() const;
    QString user() const;
    QString password() const;
    /// Without the brackets of an IPv6 address.
    QString host() const;
    int port() const;
    QString percentEncodedPath() const;
    QString path() const;
    QString lastPathComponent() const;
    QString pathExtension() const;
    /// As it stands in the text.
    QString query() const;
    QString stringByRemovingURIScheme() const;
    const QString &absoluteString() const { return m_string; }
    const QString &KT_string() const { return m_string; }
    QString description() const override { return m_string; }
    Url URL() const { return Url::fromString(m_string); }
    QString absoluteStringWithoutCredentials() const;

    Pointer URIChangingScheme(const QString &scheme) const;
    Pointer URIChangingPath(const QString &path) const;
    Pointer URISettingUser(const QString &user, const QString &password) const;
    Pointer URIByAppendingPathComponent(const QString &component) const;
    Pointer URIByDeletingLastPathComponent() const;
    Pointer URIByReplacingLastPathComponent(const QString &component) const;

    /// A "/" at the end of one of them doesn't count.
    bool isEqualToURI(const KTNSURI &other) const;
    bool hasSameSchemeAndAuthorityAsURI(const KTNSURI &other) const;

    /// Whether archives leave user and password to the user's secrets; true unless set otherwise.
    static bool encodeCredentialsInKeystore() { return s_encodeCredentialsInKeystore; }
    static void setEncodeCredentialsInKeystore(bool encode) { s_encodeCredentialsInKeystore = encode; }

    QString archivedClassName() const override { return u"KTNSURI"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;

private:
    static std::atomic<bool> s_encodeCredentialsInKeystore;

    QString m_string;
};

/// Lets archives hold URIs. To be called at start.
void registerURIClass();
