// The secret behind the lock, and what is made with it.

#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Foundation/Values/KTNSBase64.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Optional/PasswordCipher.h"
#include "Platform/Settings/AesGcm.h"

#include <QFileInfo>
#include <QUuid>

#include <mutex>

namespace {

using Manager = KTNSLockCodesManager;
using Code = KTNSLockCodesManagerError;

// Names the keyring entry for every read and write here, so changing it would leave a secret kept
// earlier unfound.
const QString secretKey = u"KTUILockViewController"_s;
constexpr int secretSize = 32;

// Held while the keyring is asked, so that two threads never make two secrets.
std::mutex makingMutex;
/// How often it has been asked, and what came of it last.
std::atomic<quint64> askedCount = 0;
// Allocated and never freed, so that a background thread still running at exit doesn't meet a
// destroyed object. Touched only while makingMutex is held.
auto &lastProblem = *new Error;
std::mutex cacheMutex;
auto &cachedSecret = *new QString;

// Hands out a copy made under the lock; an empty one means that no secret is known yet.
QString cached() {
    const std::lock_guard lock(cacheMutex);
    return cachedSecret;
}

QString keep(const QString &secret) {
    const std::lock_guard lock(cacheMutex);
    return cachedSecret = secret;
}

// The common way to fail: the empty string it returns is what callers take for failure. Codes not
// listed keep their own number but share the last text. The error may be null.
QString refuse(Code code, Error *error) {
    const char *text = code == Code::SecretDamaged      ? "LockSecretDamaged"
                       : code == Code::SecretMissing    ? "LockSecretMissing"
                       : code == Code::SecretNotInSight ? "LockSecretNotInSight"
                       : code == Code::EncryptionFailed ? "LockEncryptionFailed"
                                                        : "LockSecretUnreachable";
    if (error)
        *error = Error(KTNSLockCodesManagerErrorDomain, int(code), interfaceText(text));
    return {};
}

// Never gives an empty string, since that would count as failure: a random UUID steps in if the
// random bytes or their encoding come out empty.
QString newSecret() {
    const QByteArray random = AesGcm::randomBytes(secretSize);
    const QString text = KT_base64Encoding(random);
    return random.isEmpty() || text.isEmpty() ? QUuid::createUuid().toString(QUuid::WithoutBraces) : text;
}

/// Whether a new secret would make something that is stored useless.
bool isFormerSecretNeeded() {
    // A lock code that isn't stored as plain text, or a destination that holds a password, depends
    // on the secret it was made with.
    const Defaults &defaults = Defaults::standard();
    return !Manager::isStoredAsPlainText(defaults.string(KTUILockViewControllerCodeKey)) ||
           defaults.string(KTNSLockCodesManagerDestinationKey).contains(u"password="_s);
}

/// Asks the keyring only once for each run of the program.
QString find(Manager::Needs needs, Error *error) {
    // Read before waiting for the lock, hence atomic. If it was 4 here and is 5 once the lock is
    // held, another thread has asked meanwhile, and its refusal counts for this one too.
    const quint64 before = askedCount;
    const std::lock_guard lock(makingMutex);
    if (const QString known = cached(); !known.isEmpty())
        return known;
    // A user who didn't unlock the keyring for one thread isn't asked again for each that waited.
    const bool isRefused = askedCount != before && lastProblem.code() == int(Code::SecretUnreachable);
    // After such a refusal the problem is carried over and the secret stays empty, so the code
    // below ends in failure without touching the keyring.
    Error problem = isRefused ? lastProblem : Error();
    const QString existing = isRefused ? QString() : Manager::existingSecret(&problem);
    lastProblem = problem;
    ++askedCount;
    if (!existing.isEmpty()) {
        KTNSKeychainUtilities::ensureAccessibility(
            kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly, secretKey);
        return keep(existing);
    }
    // Only a certain absence lets a new secret be made. One that is merely not in sight counts as
    // absent if nothing stored depends on it; a damaged or unreachable one never does, as
    // replacing it could make stored codes useless.
    const bool isMissing = problem.code() == int(Code::SecretMissing) ||
                           (problem.code() == int(Code::SecretNotInSight) && !isFormerSecretNeeded());
    if (needs == Manager::Needs::ExistingSecret || !isMissing) {
        if (error)
            *error = problem;
        return {};
    }
    // Cached only once the keyring has taken it. Otherwise things would be made with a secret that
    // is gone after a restart.
    const QString made = newSecret();
    return KTNSKeychainUtilities::setObject(made, secretKey) ? keep(made)
                                                             : refuse(Code::SecretUnreachable, error);
}

// Throws instead of returning null, so callers use the result unchecked.
std::shared_ptr<PasswordCipher> cipher() {
    if (auto cipher = PasswordCipher::create())
        return cipher;
    throw Exception(u"KTNSLockCodesManagerException"_s, u"The encryption library is required."_s);
}

/// The same after a restart.
QString descriptionOf(const QVariant &value) {
    // An invalid value gives an empty text, for which no checksum is made.
    return value.isValid() ? QString::fromUtf8(PropertyList::write(value, PropertyList::Format::Xml))
                           : QString();
}

} // namespace

// Asks the keyring each time, without looking at the cache or filling it; find() does both. An
// entry that can be read but yields no text counts as damaged.
QString Manager::existingSecret(Error *error) {
    Secrets::Result status;
    // objectOfClasses() with the key would remove one that can't be read.
    const Secrets::Item item = KTNSKeychainUtilities::keychainDictionaryForKey(secretKey, &status);
    if (status == Secrets::Result::NotFound)
        return refuse(Code::SecretMissing, error);
    if (status == Secrets::Result::NotInSight)
        return refuse(Code::SecretNotInSight, error);
    if (status != Secrets::Result::Done)
        return refuse(Code::SecretUnreachable, error);
    const QString text = KTNSKeychainUtilities::objectOfClasses({u"NSString"_s}, item.secret).toString();
    return text.isEmpty() ? refuse(Code::SecretDamaged, error) : text;
}

QString Manager::secret(Error *error) {
    return find(Needs::AnySecret, error);
}

bool Manager::isSecretKnown() {
    return !cached().isEmpty();
}

// Clears the copy in memory only. The keyring keeps its entry, and the next find() asks for it
// again.
void Manager::forgetSecret() {
    keep({});
}

// With a known secret the call runs at once, before this returns and on the caller's thread;
// otherwise later, on the main loop. Callers must cope with both orders. A default Error means
// success.
void Manager::withSecret(Needs needs, const std::function<void(const Error &)> &call) {
    if (isSecretKnown())
        return call({});
    // The keyring may keep its caller waiting, which must not hold up the interface.
    DispatchQueue::global()->async([needs, call] {
        Error error;
        find(needs, &error);
        MainLoop::shared().post([call, error] { call(error); });
    });
}

bool Manager::useUpResetFile() {
    const QString path = Containers::documents() + u'/' + KTNSLockCodesManagerResetFileName;
    const QFileInfo file(path);
    // Removal comes last, so a file with content or a folder of that name stays. If removal fails
    // the answer is no, or the same file would cause a reset each time.
    return file.isFile() && file.size() == 0 && FileManager::defaultManager().removeItem(path);
}

bool Manager::shouldResetManagedCodesUseResetFile(bool useResetFile) {
    if (useResetFile && useUpResetFile())
        return true;
    // Looks without making a secret, which would hide that it was missing. An unreachable, damaged
    // or unseen secret is no ground for a reset.
    Error problem;
    find(Needs::ExistingSecret, &problem);
    return problem.code() == int(Code::SecretMissing);
}

QString Manager::secureChecksumForString(const QString &text) {
    return text.isEmpty() ? QString() : secureChecksumForString(text, secret());
}

// Hashes the secret followed directly by the text: "ab" and "12" give the SHA-512 of "ab12", as
// 128 hexadecimal digits.
QString Manager::secureChecksumForString(const QString &text, const QString &usingSecret) {
    return text.isEmpty() || usingSecret.isEmpty()
               ? QString()
               : KT_hexString(KT_sha512Data((usingSecret + text).toUtf8()));
}

void Manager::setSecureChecksumForKey(const QString &key, const LockCodeStorage &inDefaults) {
    // Without a value or a secret nothing is written, and an earlier checksum stays as it is.
    const QString checksum = secureChecksumForString(descriptionOf(inDefaults.value(key)));
    if (!checksum.isEmpty())
        inDefaults.set(key + KTNSLockCodesManagerChecksumPartialKey, checksum);
}

bool Manager::isSecureChecksumValidForKey(const QString &key, const LockCodeStorage &inDefaults) {
    const QString stored = inDefaults.value(key + KTNSLockCodesManagerChecksumPartialKey).toString();
    // An empty one proves nothing: it is what comes out without a secret, and what an absent one reads as.
    return !stored.isEmpty() && stored == secureChecksumForString(descriptionOf(inDefaults.value(key)));
}

QString Manager::encryptString(const QString &text, Error *error) {
    // Not used further here: it makes a missing library throw before the user is asked for the
    // keyring or a secret is made.
    const auto encryption = cipher();
    const QString key = secret(error);
    return key.isEmpty() ? QString() : encryptString(text, key, error);
}

QString Manager::encryptString(const QString &text, const QString &usingSecret, Error *error) {
    const auto encryption = cipher();
    const QByteArray data =
        usingSecret.isEmpty() ? QByteArray() : encryption->encrypt(text.toUtf8(), usingSecret);
    return data.isEmpty() ? refuse(Code::EncryptionFailed, error) : KT_base64Encoding(data);
}

QString Manager::decryptString(const QString &text, Error *error) {
    const auto encryption = cipher();
    // Never makes a secret, as a new one couldn't open what an earlier one closed.
    const QString key = find(Needs::ExistingSecret, error);
    return key.isEmpty() ? QString() : decryptString(text, key, error);
}

QString Manager::decryptString(const QString &text, const QString &usingSecret, Error *error) {
    const auto encryption = cipher();
    const QByteArray data = KTNSBase64::decode(text);
    const QByteArray plain =
        usingSecret.isEmpty() || data.isEmpty() ? QByteArray() : encryption->decrypt(data, usingSecret);
    // Only null is a failure. An encrypted empty text comes back empty as well, so callers need
    // the error to tell the two apart.
    return plain.isNull() ? refuse(Code::EncryptionFailed, error) : QString::fromUtf8(plain);
}
