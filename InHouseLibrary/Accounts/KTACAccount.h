#pragma once

#include "InHouseLibrary/Accounts/KTACAccountCredential.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

class KTACAccountType;
class KTNSProgress;
class ViewController;

/// One place that memos are exchanged with, as the user knows it: a title, a type, a server, a folder, a user
/// and what signs in there. Its type does the rest. May be used from any thread.
///
/// Texts may be null, which differs from empty in the dictionary form.
class KTACAccount : public Object {
public:
    using Pointer = std::shared_ptr<KTACAccount>;
    using Completion = std::function<void(bool success, const Error &error)>;

    /// A new one. Its type is null for an unknown identifier.
    static Pointer accountWithAccountTypeIdentifier(const QString &identifier);
    static Pointer accountWithDictionary(const QVariantMap &dictionary);
    /// Asks each registered type; null when the address belongs to none.
    static Pointer accountForServiceURL(const Url &url);
    /// With the same identifier.
    Pointer copy() const;

    /// A fresh identifier, and nothing else.
    void init();
    void init(const QVariantMap &dictionary);
    /// A missing value empties its field. Identifier, credential and options stay without one.
    void setValuesUsingDictionary(const QVariantMap &dictionary);
    QVariantMap dictionaryForValuesWithCredential(bool withCredential) const;

    QString identifier() const { return read(m_values.identifier); }
    void setIdentifier(const QString &identifier) { write(m_values.identifier, identifier); }
    /// Null for a stored type that isn't known here.
    std::shared_ptr<KTACAccountType> accountType() const { return read(m_values.accountType); }
    void setAccountType(const std::shared_ptr<KTACAccountType> &type);
    QString title() const { return read(m_values.title); }
    void setTitle(const QString &title) { write(m_values.title, title); }
    /// As it was entered: host, port and folder; some types keep something of their own here.
    QString serverAddress() const { return read(m_values.serverAddress); }
    void setServerAddress(const QString &address) { write(m_values.serverAddress, address); }
    /// The folder as the user names it.
    QString displayedPath() const { return read(m_values.displayedPath); }
    void setDisplayedPath(const QString &path) { write(m_values.displayedPath, path); }
    /// The folder as its store addresses it; validateAccount() finds it.
    QString realPath() const { return read(m_values.realPath); }
    void setRealPath(const QString &path) { write(m_values.realPath, path); }
    /// Also names the place of the credential, so two linked accounts of one service never share it.
    QString username() const { return read(m_values.username); }
    void setUsername(const QString &username) { write(m_values.username, username); }

    /// Nothing when not linked, and while isCredentialPending().
    std::optional<KTACAccountCredential> credential() const { return read(m_values.credential); }
    void setCredential(const std::optional<KTACAccountCredential> &credential);
    /// Whether it lies among the user's secrets, and hasn't been read yet: see
    /// KTACAccountStore::loadCredentials(). Setting a credential, or none, ends that. Saved in this state,
    /// the account keeps the stored one.
    bool isCredentialPending() const { return read(m_values.isCredentialPending); }
    void setCredentialPending();
    /// Does nothing unless it is pending.
    void setPendingCredential(const std::optional<KTACAccountCredential> &credential);

    /// Whether the server's certificate has to be trusted by the system.
    bool validateCertificate() const { return read(m_values.validateCertificate); }
    void setValidateCertificate(bool validates) { write(m_values.validateCertificate, validates); }
    /// The type's own values, by the keys of its settableOptions().
    QVariantMap options() const { return read(m_values.options); }
    void setOptions(const QVariantMap &options) { write(m_values.options, options); }
    bool useSecureConnection() const { return read(m_values.useSecureConnection); }
    void setUseSecureConnection(bool isSecure);
    /// Whether it stands for want of an answer only: neither has the user asked for it, nor has the server
    /// spoken it. The next check may find out that there is none.
    bool isSecureConnectionAssumed() const { return read(m_values.isSecureConnectionAssumed); }
    void assumeSecureConnection();
    /// What a check of the other one has found out about it.
    void takeConnectionOf(const KTACAccount &other);
    /// False for an account that an administrator has set up: the user neither changes nor deletes it.
    bool isEditable() const { return read(m_values.isEditable); }
    void setEditable(bool isEditable) { write(m_values.isEditable, isEditable); }

    // What its type answers.

    /// The account's folder, with the login in it: never for logs or for the screen. Null without a type.
    Url serviceURL() const;
    bool isLinked() const;
    quint64 searchType() const;

    /// Without a type, makes it an account for its server address, if that is a whole service URL.
    void takeTypeFromServerAddress();
    /// Does that, then checks it against its server, and blocks until that has answered: not for the main
    /// thread. Changes the account on the way, also when it fails; give it a copy. The progress has the
    /// error.
    bool validateAccount(const std::shared_ptr<KTNSProgress> &progress);
    /// Whether the server has yet to be asked where the folder is, or for its key: until then, the service
    /// URL may lead elsewhere.
    bool isFolderUnknown() const;
    /// Asks for it, with a check, and blocks until that is done: not for the main thread.
    bool findFolder(Error *error);
    /// Whether no check has reached the folder that the user has named. It makes one that is missing.
    bool isFolderUnchecked() const;
    /// For one that was found to be there without a check.
    void setFolderChecked();
    /// Takes the folder that the user names. An address that was found for another one goes.
    void nameFolder(const QString &path);
    /// Lets the user sign in. Only changes this object; save it when the completion says so. Main thread.
    void linkAccountPresentingController(
        const std::shared_ptr<ViewController> &controller, const Completion &completion);
    void unlinkAccountCompletion(const Completion &completion);

    QString description() const override;
    /// "title".
    QVariant valueForKey(const QString &key) const override {
        return key == u"title"_s ? title() : Object::valueForKey(key);
    }

private:
    struct Values {
        QString identifier;
        std::shared_ptr<KTACAccountType> accountType;
        /// Kept for the program that knows it.
        QString unknownType;
        QString title, serverAddress, displayedPath, realPath, username;
        std::optional<KTACAccountCredential> credential;
        bool isCredentialPending = false;
        bool validateCertificate = false;
        QVariantMap options;
        bool useSecureConnection = false, isSecureConnectionAssumed = false;
        bool isEditable = true;
    };
    Pointer self() const { return sharedFrom(const_cast<KTACAccount *>(this)); }
    template <typename T>
    T read(const T &value) const {
        const std::lock_guard lock(monitor());
        return value;
    }
    template <typename T>
    void write(T &value, const T &newValue) {
        const std::lock_guard lock(monitor());
        value = newValue;
    }

    // Guarded by the monitor.
    Values m_values;
};

// The names in the dictionary form.
inline const QString KTACAccountKeyIdentifier = u"Identifier"_s;
inline const QString KTACAccountKeyType = u"Type"_s;
inline const QString KTACAccountKeyTitle = u"Title"_s;
inline const QString KTACAccountKeyServerAddress = u"Server"_s;
inline const QString KTACAccountKeyDisplayedPath = u"Path"_s;
inline const QString KTACAccountKeyRealPath = u"RealPath"_s;
inline const QString KTACAccountKeyRealPathLegacyEvernote = u"NotebookGUID"_s;
inline const QString KTACAccountKeyUser = u"User"_s;
inline const QString KTACAccountKeyPassword = u"Password"_s;
inline const QString KTACAccountKeyValidateCertificate = u"ValidateCertificate"_s;
inline const QString KTACAccountKeyOptions = u"Options"_s;
inline const QString KTACAccountKeyUseSecureConnection = u"Secure"_s;
inline const QString KTACAccountKeySecureConnectionAssumed = u"SecureAssumed"_s;
inline const QString KTACAccountKeyEditable = u"Editable"_s;
