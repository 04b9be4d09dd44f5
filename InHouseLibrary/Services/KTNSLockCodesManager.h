#pragma once

#include "InHouseLibrary/Services/LockCodeStorage.h"
#include "Platform/Kernel/Error.h"

#include <QStringList>

inline const QString KTNSLockCodesManagerErrorDomain = u"KTNSLockCodesManagerErrorDomain"_s;
enum class KTNSLockCodesManagerError {
    /// The user's keyring is locked, or doesn't answer. Nothing is known of the secret.
    SecretUnreachable = 1,
    /// The keyring has something in the secret's place that can't be read.
    SecretDamaged = 2,
    /// The keyring answers, and has none.
    SecretMissing = 3,
    EncryptionFailed = 4,
    /// The keyrings that are open have none, but others are locked, or there is no keyring at all.
    SecretNotInSight = 5,
};

/// The code of the application's own lock.
inline const QString KTUILockViewControllerCodeKey = u"ApplicationLockCode"_s;
/// Where memos are sent by default, with the encrypted password of its archives.
inline const QString KTNSLockCodesManagerDestinationKey = u"DefaultSendServer"_s;
/// Behind a key, the checksum of its record.
inline const QString KTNSLockCodesManagerChecksumPartialKey = u"-Chk"_s;
/// For how many seconds a code stays valid after the application was left.
inline const QString KTNSLockCodesManagerCodeValidity = u"KTNSLockCodesManagerCodeValidity"_s;
/// An empty file of this name in the Documents folder asks for the removal of the codes. Only the user may
/// put it there: nothing that comes from outside gets this name.
inline const QString KTNSLockCodesManagerResetFileName = u"__clear_locks__"_s;

/// Keeps what proves a code, and which codes were entered and still hold. It also encrypts short texts.
///
/// All of it rests on a secret in the user's keyring. Class operations may be called from any thread, but
/// those that need the secret wait for the keyring, which may take as long as the user needs to unlock it:
/// on the main thread, call them within withSecret(). The shared manager belongs to the main thread and never
/// waits.
class KTNSLockCodesManager : public Object {
public:
    static const std::shared_ptr<KTNSLockCodesManager> &sharedManager();

    // The secret. Null comes with the error that says why.
    static QString existingSecret(Error *error = nullptr);
    /// Made when the keyring answers that there is none; also when none is in sight, and nothing stored needs
    /// a former one.
    static QString secret(Error *error = nullptr);
    enum class Needs { ExistingSecret, AnySecret };
    /// Calls on the main thread when the operations below don't wait any more, or with the reason why there
    /// is no secret. At once if it is known already.
    static void withSecret(Needs needs, const std::function<void(const Error &)> &call);

    /// Whether it may be there another time.
    static bool isSecretOutOfReach(const Error &error) {
        return error.is(KTNSLockCodesManagerErrorDomain, int(KTNSLockCodesManagerError::SecretUnreachable)) ||
               error.is(KTNSLockCodesManagerErrorDomain, int(KTNSLockCodesManagerError::SecretNotInSight));
    }
    /// Whether the keyring has given it to this run of the program.
    static bool isSecretKnown();
    /// Tests: as after a restart.
    static void forgetSecret();

    /// Whether the codes are to be removed: the user asks for it by a file, which is used up, or the keyring
    /// answers that the secret is gone. Waits for the keyring.
    static bool shouldResetManagedCodesUseResetFile(bool useResetFile);
    /// The first half: asks no keyring.
    static bool useUpResetFile();

    // 128 lower-case hexadecimal digits; empty without a secret or a text.
    static QString secureChecksumForString(const QString &text);
    static QString secureChecksumForString(const QString &text, const QString &usingSecret);
    /// Stores nothing without a secret.
    static void setSecureChecksumForKey(const QString &key, const LockCodeStorage &inDefaults);
    static bool isSecureChecksumValidForKey(const QString &key, const LockCodeStorage &inDefaults);

    /// Null with an error when there is no secret. Throws when the program has no encryption.
    static QString encryptString(const QString &text, Error *error = nullptr);
    static QString encryptString(const QString &text, const QString &usingSecret, Error *error = nullptr);
    /// Null when the text was damaged or encrypted with another secret, or there is none.
    static QString decryptString(const QString &text, Error *error = nullptr);
    static QString decryptString(const QString &text, const QString &usingSecret, Error *error = nullptr);

    void init();
    ~KTNSLockCodesManager() override;

    /// The user's settings at first.
    const LockCodeStorage &defaultStorage() const { return m_defaultStorage; }
    void setDefaultStorage(const LockCodeStorage &storage);

    /// What is stored: a checksum, or the code itself if it has at most four characters. Empty for none.
    QString lockCodeForCodeKey(const QString &codeKey) const;
    QString lockCodeForCodeKey(const QString &codeKey, const LockCodeStorage &usingStorage) const;
    /// Null removes it.
    void setLockCode(const QString &code, const QString &forCodeKey);
    void setLockCode(const QString &code, const QString &forCodeKey, const LockCodeStorage &usingStorage);
    /// Whether just that is stored; then the key is unlocked.
    bool isLockCodeValid(const QString &code, const QString &forCodeKey);
    bool isLockCodeValid(const QString &code, const QString &forCodeKey, const LockCodeStorage &usingStorage);
    static bool isStoredAsPlainText(const QString &lockCode) { return lockCode.size() <= 4; }

    /// Wrong codes count until a right one, also after a restart; from the fourth on, the next has to wait.
    void noteCode(bool isRight);
    /// How long, in whole seconds.
    int secondsUntilNextCode() const;
    static double secondsAfterWrongCodes(int wrongCodes);

    void didValidateLockCodeForCodeKey(const QString &codeKey);
    /// True without a code.
    bool isCodeStillValidForCodeKey(const QString &codeKey) const;
    bool isCodeStillValidForCodeKey(const QString &codeKey, const LockCodeStorage &usingStorage) const;
    /// At the start, whether former codes still hold isn't known before the keyring has answered; until then
    /// they don't. Called once, then.
    void whenValidityIsKnown(std::function<void()> call);
    void updateCodesValidity();
    void saveDeactiveDate();

    /// Removes a code of four digits that was made with another secret. The completion comes on the main
    /// thread and gets whether it was removed.
    void checkAndPerformCodeResetForSimpleLockCodeKey(
        const QString &codeKey, const std::function<void(bool)> &completed);

private:
    void setRecord(const QString &key, const QVariant &value);
    bool isWithinValidity() const;
    void forgetValidLocks();
    void noteValidityKnown();

    LockCodeStorage m_defaultStorage;
    QStringList m_validLocks;
    bool m_isValidityKnown = false;
    std::vector<std::function<void()>> m_whenKnown;
    quint64 m_activationNotifier = 0, m_deactivationNotifier = 0;
};
