#pragma once

#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Date.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/PlatformProgress.h"

#include <optional>

/// What proves the right to use an account.
struct CloudLogin {
    QString accessToken, refreshToken;
    /// When the access token ends; nothing when that isn't known.
    std::optional<Date> expirationDate;

    bool operator==(const CloudLogin &) const = default;
};

/// What a service knows this program by; empty for a service that isn't offered.
struct CloudKeys {
    QString clientKey, clientSecret;
    QStringList scopes;
};

/// Where users allow this program to use their account, in their browser, as OAuth 2.0 has it.
struct CloudSignIn {
    /// The page on which the user agrees.
    QString address;
    QString tokenAddress;
    /// What the page is told beyond the usual.
    QList<std::pair<QString, QString>> fields = {};
    /// Whether the service takes a proof (PKCE) that who fetches the login is who has sent the user.
    bool takesProof = true;
};

struct CloudAccess {
    CloudKeys keys;
    CloudLogin login;
    /// Called with each new login before it is used: some services end the old one at once.
    std::function<void(const CloudLogin &)> store;
    /// Addresses of this account that differ from the service's own, by names that its client knows.
    QVariantMap addresses;
};

/// What an item is to be like. What is null stays as it is, or is left to the service.
struct CloudItem {
    /// Where it is to lie.
    QString folder = {};
    QString name = {};
    std::optional<Date> creationDate = {}, modificationDate = {};
};

struct CloudUpload {
    CloudItem item;
    /// A file of this device.
    QString file;
    /// What the service must know of the file to be replaced: its revision (Dropbox) or itself. Null for a
    /// new one, which then replaces nothing.
    QString replacing = {};
    QString mimeType = {};
};

/// What a service refuses: the code is the HTTP status, and the description the service's own, if it has one.
inline const QString CloudClientErrorDomain = u"CloudClientErrorDomain"_s;
/// The code when the service takes the refresh token no more. No other error means that.
inline constexpr int CloudClientLoginRefused = -1;
/// In the user info of such errors: the answer, as a map where it was JSON, else as text.
inline const QString CloudClientAnswerKey = u"answer"_s;

/// A service that keeps files for accounts. The class registry knows one for each service: "DropboxClient",
/// "GoogleDriveClient", "OneDriveClient", "BoxClient".
///
/// It knows the service's addresses, renews its login, waits where the service asks for pauses, puts pages
/// together and sends large files in pieces; what an item's fields mean, only the store knows. An item is
/// named as the service's requests name it: by a path, an identifier, or the end of an address. Items that
/// are answered are the service's own JSON.
///
/// Calls block until the service has answered and may come from any thread, several at a time. They answer
/// nothing and fill the error when they fail, also after a part of the work. The progress is never null: it
/// counts bytes, and cancelling it ends the call.
class CloudClient : public Object {
public:
    using Items = QList<QVariantMap>;
    using Progress = std::shared_ptr<PlatformProgress>;
    struct Page {
        Items items;
        /// What the next page is asked for with; null after the last.
        QString next;
    };

    /// For an account with these addresses, as CloudAccess has them. Works at once, without access.
    virtual CloudSignIn signIn(const QVariantMap & /*addresses*/) const { return {}; }

    /// Null when this program has none.
    static std::shared_ptr<CloudClient> create(const QString &className, const CloudAccess &access) {
        const auto client = ClassRegistry::shared().make<CloudClient>(className);
        if (client)
            client->open(access);
        return client;
    }

    virtual QVariantMap information(const QString &item, Error *error, const Progress &progress) = 0;
    /// All pages.
    virtual std::optional<Items> children(const QString &folder, Error *error, const Progress &progress) = 0;
    virtual QVariantMap createFolder(const CloudItem &folder, Error *error, const Progress &progress) = 0;
    virtual QVariantMap copy(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) = 0;
    /// Moves, renames and dates.
    virtual QVariantMap change(
        const QString &item, const CloudItem &to, Error *error, const Progress &progress) = 0;
    /// A folder with its content.
    virtual bool remove(const QString &item, Error *error, const Progress &progress) = 0;
    virtual QVariantMap upload(const CloudUpload &upload, Error *error, const Progress &progress) = 0;
    /// Replaces the file of this device once all has come. Documents without bytes of their own are turned
    /// into the MIME type given.
    virtual bool download(const QString &item, const QString &toFile, const QString &mimeType, Error *error,
        const Progress &progress) = 0;
    /// One page; `next` is the former one's. The query is the service's own.
    virtual std::optional<Page> search(
        const QVariantMap &query, const QString &next, Error *error, const Progress &progress) = 0;

    // An upload that the program's end has broken off can begin anew at its next start if it is one request.

    /// Where a new file goes with a PUT request, without any right to it. Null where that isn't enough.
    virtual QString lastingUploadAddress(const CloudUpload &, qint64 /*size*/) const { return {}; }
    struct Authorization {
        /// With what the service must know besides.
        QString address;
        QString accessToken;
    };
    /// What makes such a request good for now.
    virtual std::optional<Authorization> authorizationForUpload(
        const QString & /*address*/, Error *error, const Progress &) {
        fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
        return std::nullopt;
    }

protected:
    virtual void open(const CloudAccess &access) = 0;
};
