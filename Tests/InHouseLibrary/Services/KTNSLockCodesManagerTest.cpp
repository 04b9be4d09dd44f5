// Labels: threads
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"

#include "InHouseLibrary/Foundation/Addresses/KTNSKeychainUtilities.h"
#include "Platform/Files/Containers.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/Lock/PasswordEncryption.h"

#include <QDir>

namespace {

using Manager = KTNSLockCodesManager;
using Code = KTNSLockCodesManagerError;

// The secret lies in the keychain under secretKey. A setting's checksum is stored under the
// setting's own key with the suffix checksum added.
const QString codeKey = u"ApplicationLockCode"_s, secretKey = u"KTUILockViewController"_s,
              checksum = KTNSLockCodesManagerChecksumPartialKey;

// Each test starts with a clock that it moves itself, an active application and no secret in the
// keychain. The secret in memory belongs to the class, not to the object, so a new manager alone
// would not be a fresh start.
class KTNSLockCodesManagerTest : public testing::Test {
protected:
    KTNSLockCodesManagerTest() {
        MainLoop::shared().useManualClock();
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
        KTNSKeychainUtilities::removeObjectForKey(secretKey);
        restart();
    }
    ~KTNSLockCodesManagerTest() override {
        manager = nullptr;
        for (const QString &key : Defaults::standard().dictionary().keys())
            Defaults::standard().remove(key);
    }

    /// As if the program had been ended and started again: only what is stored is left.
    void restart() {
        // With the secret still in memory, nothing would show that it can be read from the
        // keychain again.
        Manager::forgetSecret();
        manager = make<Manager>();
        bool isKnown = false;
        // The validity becomes known only after a while, so a test that asked at once could get a
        // premature answer.
        manager->whenValidityIsKnown([&] { isKnown = true; });
        EXPECT_TRUE(MainLoop::shared().runUntil([&] { return isKnown; }, 30));
    }
    void leave() { AppLifecycle::shared()->setState(AppLifecycle::State::Inactive); }
    void comeBack(double afterSeconds) {
        // The clock moves while the application is still inactive, so the time counts as time
        // away.
        MainLoop::shared().advance(afterSeconds);
        AppLifecycle::shared()->setState(AppLifecycle::State::Active);
    }
    void setValidity(double seconds) {
        Defaults::standard().set(KTNSLockCodesManagerCodeValidity, seconds);
        // The checksum is made from the stored value, so the value has to be set first.
        Manager::setSecureChecksumForKey(KTNSLockCodesManagerCodeValidity, Defaults::standard());
    }
    void setCode(const QString &code) {
        manager->setLockCode(Manager::secureChecksumForString(code), codeKey);
    }
    // The right code does more than pass a comparison: from then on isUnlocked() holds until the
    // validity has run out.
    bool unlock(const QString &code) {
        return manager->isLockCodeValid(Manager::secureChecksumForString(code), codeKey);
    }
    bool isUnlocked() const { return manager->isCodeStillValidForCodeKey(codeKey); }

    std::shared_ptr<Manager> manager;
};

TEST_F(KTNSLockCodesManagerTest, ACodeHoldsForAWhileAfterTheApplicationWasLeft) {
    EXPECT_TRUE(isUnlocked());
    setCode(u"1234"_s);
    EXPECT_EQ(manager->lockCodeForCodeKey(codeKey).size(), 128);
    EXPECT_FALSE(isUnlocked());
    setValidity(60);
    EXPECT_FALSE(unlock(u"1235"_s));
    // With a validity of 60 seconds, 59 away are fine and 61 are too many. The program that was
    // closed late had been left for 61 seconds before it ended, and neither its end nor the new
    // start may begin the count anew. The last two cases change a setting without a matching
    // checksum, which must not lengthen the time.
    const struct {
        const char *what;
        double secondsAway;
        std::function<void()> meanwhile;
        bool isUnlocked;
    } cases[] = {
        {"soon", 59, [] {}, true},
        {"late", 61, [] {}, false},
        {"restarted", 59, [this] { restart(); }, true},
        {"closed late, and started again", 1,
            [this] {
                MainLoop::shared().advance(61);
                NotificationCenter::defaultCenter().post(AppLifecycle::willTerminate, AppLifecycle::shared());
                restart();
            },
            false},
        {"the clock was set back", -10, [] {}, false},
        {"validity edited", 59, [] { Defaults::standard().set(KTNSLockCodesManagerCodeValidity, 1e6); },
            false},
        {"checksum removed", 59,
            [] { Defaults::standard().remove(KTNSLockCodesManagerCodeValidity + checksum); }, false},
    };
    for (const auto &[what, secondsAway, meanwhile, expected] : cases) {
        // Setting the validity anew also mends a checksum that the case before broke. A case that
        // ended locked needs the code again.
        setValidity(60);
        EXPECT_TRUE(isUnlocked() || unlock(u"1234"_s)) << what;
        leave();
        meanwhile();
        if (secondsAway < 0)
            MainLoop::shared().useManualClock(Date::now().addingSeconds(secondsAway));
        comeBack(std::max(secondsAway, 0.0));
        EXPECT_EQ(isUnlocked(), expected) << what;
    }
}

TEST_F(KTNSLockCodesManagerTest, WhoComesBackTooLateStaysLockedOutAfterARestart) {
    setCode(u"1234"_s);
    setValidity(60);
    ASSERT_TRUE(unlock(u"1234"_s));
    leave();
    comeBack(100);
    EXPECT_FALSE(isUnlocked());
    // Leaving while locked must not count as leaving an open program, or one second away would be
    // within the 60 and open it.
    leave();
    restart();
    comeBack(1);
    EXPECT_FALSE(isUnlocked());
}

TEST_F(KTNSLockCodesManagerTest, AClockThatWasSetBackLocksNobodyOut) {
    for (int i = 0; i < 4; ++i)
        manager->noteCode(false);
    EXPECT_EQ(manager->secondsUntilNextCode(), 5);
    // Reckoned by the plain difference of the dates, the wait would now be 3605 seconds.
    MainLoop::shared().useManualClock(Date::now().addingSeconds(-3600));
    EXPECT_EQ(manager->secondsUntilNextCode(), 5);
    MainLoop::shared().advance(5);
    EXPECT_EQ(manager->secondsUntilNextCode(), 0);
}

TEST_F(KTNSLockCodesManagerTest, AKeyringThatCannotBeReadIsNotOneWithoutTheSecret) {
    registerPasswordEncryption();
    setCode(u"1234"_s);
    const QString key = Containers::library() + u"/Secrets/key"_s;
    // The secret in memory would hide that the key file is gone.
    Manager::forgetSecret();
    ASSERT_TRUE(QFile::rename(key, key + u'x'));
    Error error;
    EXPECT_FALSE(Manager::shouldResetManagedCodesUseResetFile(true));
    EXPECT_TRUE(Manager::secret(&error).isNull());
    EXPECT_EQ(error.code(), int(Code::SecretUnreachable));
    EXPECT_TRUE(Manager::encryptString(u"text"_s, &error).isNull());
    // Without a secret, no record is sound, not even one whose checksum was removed.
    EXPECT_FALSE(Manager::isSecureChecksumValidForKey(u"absent"_s, Defaults::standard()));
    // It starts as true, so the wait ends only when the handler has reported that nothing was
    // removed.
    bool isRemoved = true;
    manager->checkAndPerformCodeResetForSimpleLockCodeKey(codeKey, [&](bool done) { isRemoved = done; });
    EXPECT_TRUE(MainLoop::shared().runUntil([&] { return !isRemoved; }, 30));
    ASSERT_TRUE(QFile::rename(key + u'x', key));
    // The old code still fits, so no new secret took the place of the one that couldn't be read.
    EXPECT_TRUE(unlock(u"1234"_s));

    Manager::forgetSecret();
    // An entry that is there but can't be understood is a third state, apart from unreachable and
    // missing. It is kept, and no reset is asked for.
    ASSERT_TRUE(KTNSKeychainUtilities::setArchivedData("damaged", secretKey, {}));
    EXPECT_FALSE(Manager::shouldResetManagedCodesUseResetFile(true));
    EXPECT_TRUE(Manager::secret(&error).isNull());
    EXPECT_EQ(error.code(), int(Code::SecretDamaged));
    EXPECT_FALSE(KTNSKeychainUtilities::doesNotContainObjectForKey(secretKey));

    KTNSKeychainUtilities::removeObjectForKey(secretKey);
    EXPECT_TRUE(Manager::shouldResetManagedCodesUseResetFile(true));
    EXPECT_TRUE(Manager::existingSecret(&error).isNull());
    EXPECT_EQ(error.code(), int(Code::SecretMissing));
}

TEST_F(KTNSLockCodesManagerTest, AnEmptyFileAsksForAResetOnce) {
    // A missing secret asks for a reset by itself, so there must be one for the file to be the
    // reason.
    ASSERT_FALSE(Manager::secret().isEmpty());
    QDir().mkpath(Containers::documents());
    QFile file(Containers::documents() + u"/__clear_locks__"_s);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // With false the file isn't followed and isn't used up. The first call with true uses it up,
    // so the second finds no reason.
    EXPECT_FALSE(Manager::shouldResetManagedCodesUseResetFile(false));
    EXPECT_TRUE(Manager::shouldResetManagedCodesUseResetFile(true));
    EXPECT_FALSE(Manager::shouldResetManagedCodesUseResetFile(true));
    file.close();
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("x");
    file.close();
    // A file with content is no request, and it stays, as its removal below shows.
    EXPECT_FALSE(Manager::shouldResetManagedCodesUseResetFile(true));
    EXPECT_TRUE(file.remove());
}

TEST_F(KTNSLockCodesManagerTest, RemovesOnlySimpleCodesOfAnotherSecret) {
    const QString foreign = Manager::secureChecksumForString(u"1234"_s, u"another secret"_s);
    // A stored code that is empty, plain digits or made with the present secret stays. One made
    // with another secret can no longer be matched and goes. The code 0042 is not the number 42,
    // so its zeros have to count.
    const struct {
        QString code;
        bool isRemoved;
    } cases[] = {{{}, false}, {u"0042"_s, false}, {Manager::secureChecksumForString(u"0042"_s), false},
        {foreign, true}};
    for (const auto &[code, expected] : cases) {
        manager->setLockCode(code, codeKey);
        std::optional<bool> isRemoved;
        manager->checkAndPerformCodeResetForSimpleLockCodeKey(codeKey, [&](bool done) { isRemoved = done; });
        ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isRemoved.has_value(); }, 30));
        EXPECT_EQ(*isRemoved, expected) << qPrintable(code);
        EXPECT_EQ(manager->lockCodeForCodeKey(codeKey), expected ? QString() : code);
    }
}

TEST_F(KTNSLockCodesManagerTest, EncryptsTexts) {
    ClassRegistry::shared().remove(u"PasswordCipher"_s);
    EXPECT_THROW(Manager::encryptString(u"text"_s), Exception);
    registerPasswordEncryption();
    for (const QString &text : {u""_s, u"päss wörd"_s}) {
        const QString encrypted = Manager::encryptString(text);
        EXPECT_NE(encrypted, Manager::encryptString(text));
        Manager::forgetSecret();
        EXPECT_EQ(Manager::decryptString(encrypted), text);
        // An empty text equals a null one in Qt, so the comparison above can't tell the empty text
        // from a failure.
        EXPECT_FALSE(Manager::decryptString(encrypted).isNull());
        QString damaged = encrypted;
        // Whatever stands at this place, the new character differs from it.
        damaged[30] = damaged[30] == u'A' ? u'B' : u'A';
        EXPECT_TRUE(Manager::decryptString(damaged).isNull());
        EXPECT_TRUE(Manager::decryptString(encrypted, u"other"_s).isNull());
    }
    Error error;
    EXPECT_TRUE(Manager::encryptString(u"text"_s, u""_s, &error).isNull());
    EXPECT_TRUE(error);
}

} // namespace
