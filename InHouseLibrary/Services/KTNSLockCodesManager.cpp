/*
 * Checks lock codes, slows down repeated wrong ones and remembers which codes were proved. The
 * proved keys live in m_validLocks and are stored with a checksum that needs a secret, as is the
 * date of leaving the application; on return, that date decides whether they still hold. Setting a
 * storage loads this state, perhaps only after the secret has come, so whoever depends on it goes
 * through whenValidityIsKnown.
 */
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"

#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Values.h"

#include <algorithm>
#include <cmath>

namespace {
const QString validLocksKey = u"KTNSLockCodesManagerCodeValidLocks"_s;
const QString deactiveDateKey = u"KTNSLockCodesManagerCodeDeactiveDate"_s;
const QString wrongCodesKey = u"KTNSLockCodesManagerWrongCodes"_s;
const QString wrongCodeDateKey = u"KTNSLockCodesManagerWrongCodeDate"_s;
// All codes of four digits, 0000 to 9999.
constexpr int simpleCodes = 10000;
constexpr int freeTries = 3;
constexpr double firstWaitSeconds = 5, longestWaitSeconds = 60;
} // namespace

const std::shared_ptr<KTNSLockCodesManager> &KTNSLockCodesManager::sharedManager() {
    static const auto &manager = *new std::shared_ptr<KTNSLockCodesManager>(make<KTNSLockCodesManager>());
    return manager;
}

void KTNSLockCodesManager::init() {
    setDefaultStorage(Defaults::standard());
    m_deactivationNotifier = KTApplicationUtils::addApplicationWillResignActiveHandler(
        whileAlive(this, &KTNSLockCodesManager::saveDeactiveDate));
    m_activationNotifier = KTApplicationUtils::addApplicationDidBecomeActiveHandler(
        whileAlive(this, &KTNSLockCodesManager::updateCodesValidity));
}

KTNSLockCodesManager::~KTNSLockCodesManager() {
    KTApplicationUtils::removeApplicationWillResignActiveHandler(m_deactivationNotifier);
    KTApplicationUtils::removeApplicationDidBecomeActiveHandler(m_activationNotifier);
}

// Codes

QString KTNSLockCodesManager::lockCodeForCodeKey(const QString &codeKey) const {
    return lockCodeForCodeKey(codeKey, m_defaultStorage);
}

QString KTNSLockCodesManager::lockCodeForCodeKey(
    const QString &codeKey, const LockCodeStorage &usingStorage) const {
    return usingStorage.value(codeKey).toString();
}

void KTNSLockCodesManager::setLockCode(const QString &code, const QString &forCodeKey) {
    setLockCode(code, forCodeKey, m_defaultStorage);
}

void KTNSLockCodesManager::setLockCode(
    const QString &code, const QString &forCodeKey, const LockCodeStorage &usingStorage) {
    // A null code is passed on as an invalid value. An empty text reads back as no code too.
    usingStorage.set(forCodeKey, code.isNull() ? QVariant() : QVariant(code));
}

bool KTNSLockCodesManager::isLockCodeValid(const QString &code, const QString &forCodeKey) {
    return isLockCodeValid(code, forCodeKey, m_defaultStorage);
}

bool KTNSLockCodesManager::isLockCodeValid(
    const QString &code, const QString &forCodeKey, const LockCodeStorage &usingStorage) {
    // The code must come in the form in which it is stored, which may be a checksum. Without a
    // stored code nothing is right here, whereas isCodeStillValidForCodeKey then says yes, as
    // there is nothing to enter.
    const QString stored = lockCodeForCodeKey(forCodeKey, usingStorage);
    if (stored.isEmpty() || stored != code)
        return false;
    didValidateLockCodeForCodeKey(forCodeKey);
    return true;
}

// Tries

void KTNSLockCodesManager::noteCode(bool isRight) {
    const int wrongCodes = m_defaultStorage.value(wrongCodesKey).toInt();
    // The usual case, a right code with no wrong ones before it, needs no writing.
    if (isRight && wrongCodes == 0)
        return;
    m_defaultStorage.set(wrongCodesKey, isRight ? QVariant() : QVariant(wrongCodes + 1));
    m_defaultStorage.set(wrongCodeDateKey, isRight ? QVariant() : QVariant::fromValue(Date::now()));
    // Whoever ends the program now doesn't begin anew.
    m_defaultStorage.writeSoon();
}

double KTNSLockCodesManager::secondsAfterWrongCodes(int wrongCodes) {
    // Three wrong codes cost nothing. The fourth costs 5 seconds, then 10, 20 and 40; the eighth
    // would cost 80 and is held at 60. The inner limit of 10 keeps the power of two small, however
    // high the count.
    const int waits = wrongCodes - freeTries;
    return waits <= 0 ? 0
                      : std::min(std::ldexp(firstWaitSeconds, std::min(waits, 10) - 1), longestWaitSeconds);
}

int KTNSLockCodesManager::secondsUntilNextCode() const {
    const double wait = secondsAfterWrongCodes(m_defaultStorage.value(wrongCodesKey).toInt());
    const QVariant last = m_defaultStorage.value(wrongCodeDateKey);
    if (wait <= 0 || !isDate(last))
        return 0;
    const double passed = Date::now().secondsSince(last.value<Date>());
    // A clock that was set back: else nobody could enter a code before it's as late again.
    if (passed < 0)
        m_defaultStorage.set(wrongCodeDateKey, QVariant::fromValue(Date::now()));
    // Rounded up, so that 0 means the wait is over: 4.2 of 5 seconds passed gives 1. After a clock
    // was set back, the full wait begins again.
    return int(std::ceil(wait - std::clamp(passed, 0.0, wait)));
}

// Validity

void KTNSLockCodesManager::setDefaultStorage(const LockCodeStorage &storage) {
    m_defaultStorage = storage;
    // Proved keys belong to the former storage and must not count for the new one.
    m_validLocks.clear();
    m_isValidityKnown = false;
    const QStringList stored = storage.value(validLocksKey).toStringList();
    // Without former codes, nobody asks the keyring.
    if (stored.isEmpty())
        return noteValidityKnown();
    withSecret(Needs::ExistingSecret,
        whileAlive(this, [stored, storage](KTNSLockCodesManager &self, const Error &error) {
            // Late answers are dropped, when the storage has been replaced or the validity was
            // settled in the meantime.
            if (self.m_isValidityKnown || self.m_defaultStorage != storage)
                return;
            const bool isSound = !error && isSecureChecksumValidForKey(validLocksKey, storage);
            // Added rather than assigned, as a code may have been proved while the secret was on
            // its way. For the same reason the records are erased only if no such code is there.
            // After an error they stay stored, but don't count in this run.
            if (isSound && self.isWithinValidity())
                self.m_validLocks += stored;
            else if (!error && self.m_validLocks.isEmpty())
                self.forgetValidLocks();
            self.noteValidityKnown();
        }));
}

void KTNSLockCodesManager::noteValidityKnown() {
    // Set before the calls, so that one which asks whenValidityIsKnown again runs at once rather
    // than joining a list that nobody calls.
    m_isValidityKnown = true;
    for (const auto &call : std::exchange(m_whenKnown, {}))
        call();
}

void KTNSLockCodesManager::whenValidityIsKnown(std::function<void()> call) {
    if (m_isValidityKnown)
        call();
    else
        m_whenKnown.push_back(std::move(call));
}

void KTNSLockCodesManager::didValidateLockCodeForCodeKey(const QString &codeKey) {
    if (m_validLocks.contains(codeKey))
        return;
    // Counts from now on in memory; the stored record follows once the secret is there.
    m_validLocks.append(codeKey);
    // A code that is kept as plain text may have been proved without the secret.
    withSecret(Needs::AnySecret, whileAlive(this, [](KTNSLockCodesManager &self) {
        // The keys may have been forgotten while the secret was awaited; an empty list is not
        // recorded.
        if (!self.m_validLocks.isEmpty())
            self.setRecord(validLocksKey, QVariantList(self.m_validLocks.begin(), self.m_validLocks.end()));
    }));
}

bool KTNSLockCodesManager::isCodeStillValidForCodeKey(const QString &codeKey) const {
    return isCodeStillValidForCodeKey(codeKey, m_defaultStorage);
}

bool KTNSLockCodesManager::isCodeStillValidForCodeKey(
    const QString &codeKey, const LockCodeStorage &usingStorage) const {
    return lockCodeForCodeKey(codeKey, usingStorage).isEmpty() || m_validLocks.contains(codeKey);
}

void KTNSLockCodesManager::updateCodesValidity() {
    if (!m_validLocks.isEmpty() && !isWithinValidity())
        forgetValidLocks();
}

bool KTNSLockCodesManager::isWithinValidity() const {
    const auto isSound = [this](const QString &key) {
        return isSecretKnown() && isSecureChecksumValidForKey(key, m_defaultStorage);
    };
    const QVariant left = m_defaultStorage.value(deactiveDateKey);
    // The allowed time needs a right checksum just as the date does: if either was changed without
    // the secret, or the secret isn't known, the codes must be entered again.
    if (!isSound(KTNSLockCodesManagerCodeValidity) || !isDate(left) || !isSound(deactiveDateKey))
        return false;
    const double seconds = Date::now().secondsSince(left.value<Date>());
    // A date to come tells of a clock that was set back.
    return seconds >= 0 && seconds <= m_defaultStorage.value(KTNSLockCodesManagerCodeValidity).toDouble();
}

/// At once on the disk, too: whoever ends the program now, and starts it again, would find them valid.
void KTNSLockCodesManager::forgetValidLocks() {
    m_validLocks.clear();
    m_defaultStorage.set(validLocksKey, {});
    // The checksum goes with its record.
    m_defaultStorage.set(validLocksKey + KTNSLockCodesManagerChecksumPartialKey, {});
    m_defaultStorage.writeSoon();
}

void KTNSLockCodesManager::saveDeactiveDate() {
    // Without a valid code, there is nothing that could expire.
    if (!m_validLocks.isEmpty())
        setRecord(deactiveDateKey, QVariant::fromValue(Date::now()));
}

void KTNSLockCodesManager::setRecord(const QString &key, const QVariant &value) {
    // A record without a checksum would be refused when read, so without the secret the old one is
    // left as it is.
    if (!isSecretKnown())
        return;
    m_defaultStorage.set(key, value);
    setSecureChecksumForKey(key, m_defaultStorage);
}

void KTNSLockCodesManager::checkAndPerformCodeResetForSimpleLockCodeKey(
    const QString &codeKey, const std::function<void(bool)> &completed) {
    // Storage and code are kept as they are now, since the default storage may be replaced while
    // the search runs.
    const LockCodeStorage storage = m_defaultStorage;
    const QString code = lockCodeForCodeKey(codeKey, storage);
    // A code that is kept as plain text needs no secret.
    if (isStoredAsPlainText(code))
        return completed(false);
    // Up to 10000 checksums take time, so they are computed off the calling thread.
    DispatchQueue::global()->async([code, codeKey, storage, completed] {
        Error error;
        const QString secret = existingSecret(&error);
        // With the secret gone, the stored checksum can't be matched by any code, so it counts as
        // foreign. Other errors prove nothing, and the code stays.
        bool isForeign = error.code() == int(KTNSLockCodesManagerError::SecretMissing);
        if (!error) {
            isForeign = true;
            // Tries each code, 7 as "0007", and stops at the first match, which shows that the
            // code was made with this secret. The key must belong to a four-digit code: a longer
            // one would match nothing and be removed.
            for (int digits = 0; digits < simpleCodes && isForeign; ++digits)
                isForeign = secureChecksumForString(u"%1"_s.arg(digits, 4, 10, QChar(u'0')), secret) != code;
        }
        MainLoop::shared().post([=] {
            // Removed only if it's still the code that was examined; one set in the meantime
            // stays.
            const bool isRemoved = isForeign && storage.value(codeKey).toString() == code;
            if (isRemoved)
                storage.set(codeKey, {});
            completed(isRemoved);
        });
    });
}
