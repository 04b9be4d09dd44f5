/*
 * Shows the settings of one code as a table and keeps them under a lock until whoever opened them
 * has entered the stored code. editSetting() reads the state for one key, setSettingDescription()
 * turns that state into rows, and viewWillAppear() lays the lock over them if it is needed. Rows
 * and locks work on the shared values in defaults(), from which storeRecords() copies to the
 * manager's storage. Every lock made here reports its success to lockViewControlerDidSucceed(),
 * where m_reason, set when the lock was made, decides what follows.
 */
#include "InHouseLibrary/Services/KTUILockSettingsViewController.h"

#include "InHouseLibrary/Interface/Controllers/KTUIControllerPresenter.h"
#include "InHouseLibrary/Interface/Settings/SettingsDescriptionWords.h"
#include "InHouseLibrary/Services/KTLAAuthenticationManager.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Kernel/ClassRegistry.h"
#include "Platform/Kernel/Format.h"

namespace {
using Screen = KTUILockSettingsViewController;
using Words = SettingsDescriptionWords;

// Shared by the rows that hold a value, so that each change is stored as soon as it is made.
const QString storeAction = u"storeRecords"_s;

/// What the rows do.
class Actions : public KTUISettingsHelper {
public:
    // Binds the selector names used in the rows to the functions passed in. bioIDAvailable is no
    // action but a question: the row for fingers names it as its condition.
    void init(std::function<void()> remove, std::function<void()> change, std::function<void()> store) {
        addAction(u"removeLockAction"_s, [remove](const Call &) { remove(); });
        addAction(u"changePasswordAction"_s, [change](const Call &) { change(); });
        addAction(storeAction, [store](const Call &) { store(); });
        addMethod(u"bioIDAvailable"_s, [](const Call &) {
            return KTLAAuthenticationManager::sharedManager()->canShowBiometricsAuthentication();
        });
    }
};

QVariantMap button(const char *title, const char *selector) {
    return {{Words::KeyType, Words::CellTypeButtonSpecifier}, {Words::KeyTitle, interfaceText(title)},
        {Words::KeyButtonSelector, QString::fromLatin1(selector)}};
}

QVariantMap toggle(const QString &title, const QString &key, bool defaultValue) {
    return {{Words::KeyType, Words::CellTypeToggleSwitchSpecifier}, {Words::KeyTitle, title},
        {Words::KeyKey, key}, {Words::KeyDefaultValue, defaultValue},
        {Words::KeyOnValueChangedSelector, storeAction}};
}
} // namespace

/// Holds the table and, above it, the lock.
class Screen::Pane : public QWidget {
public:
    explicit Pane(QWidget *table)
        : m_table(table) {
        table->setParent(this);
        setFocusProxy(table);
    }
    // Null takes the lock off again: the table comes back and gets the focus proxy, while the
    // former lock's widget is left for the caller to detach.
    void setLock(QWidget *lock) {
        m_lock = lock;
        // Nobody reaches a row by the keyboard.
        m_table->setVisible(!lock);
        setFocusProxy(lock ? nullptr : m_table);
        if (!lock)
            return;
        lock->setParent(this);
        lock->setGeometry(rect());
        lock->show();
    }
    // Needs a lock that was set before. The table is shown first, since it becomes visible behind
    // the lock while that moves down: halfway, with a height of 600, the lock's top is at 300.
    void slideAway(const std::function<void()> &end) {
        m_table->show();
        m_table->setFocus(Qt::OtherFocusReason);
        m_lock->raise();
        m_animation = Animation::start(
            Theme::ScreenDuration,
            [this](double way) {
                // The widget may be deleted while the animation runs; the QPointer is null then.
                if (m_lock)
                    m_lock->move(0, int(std::lround(way * height())));
            },
            end);
    }

protected:
    void resizeEvent(QResizeEvent *) override {
        m_table->setGeometry(rect());
        if (m_lock)
            m_lock->setGeometry(rect());
    }

private:
    QWidget *m_table;
    QPointer<QWidget> m_lock;
    Animation m_animation;
};

QWidget *Screen::loadView() {
    m_pane = new Pane(KTUISettingsViewController::loadView());
    return m_pane;
}

// What counts is whether the key is present, not whether its value is empty. After a removal the
// working values hold an empty string, so the code reads as none even while the storage still has
// the old one.
QVariant Screen::currentValue(const QString &key) const {
    return defaults()->contains(key) ? defaults()->value(key)
                                     : KTNSLockCodesManager::sharedManager()->defaultStorage().value(key);
}

void Screen::editSetting(const QVariantMap &setting, const ObjectPointer &) {
    m_setting = setting;
    // Must come before the lines below, because simpleKey(), nextSimpleKey() and currentCode() are
    // all built on it.
    m_baseKey = setting.value(Words::KeyKey).toString();
    m_isValidityHidden = setting.value(u"ValidityHidden"_s).toBool();
    const QVariant isSimple = currentValue(simpleKey());
    // Without a record, the code counts as a simple one.
    m_usesSimpleCode = !isSimple.isValid() || isSimple.toBool();
    defaults()->insert(simpleKey(), m_usesSimpleCode);
    // The switch works on this copy. If a code of digits is set and the user turns the switch off,
    // the copy becomes false but simpleKey() stays true, so the present code is still asked for
    // with the digits field.
    defaults()->insert(nextSimpleKey(), m_usesSimpleCode);
    // Without a code there is nothing to ask for, and the rows show at once.
    m_isValidated = currentCode().isEmpty();
    setSettingDescription();
}

// Builds all rows anew from the present state, so it has to be called after each change of the
// code or of m_isValidated.
void Screen::setSettingDescription() {
    const QVariantMap group{{Words::KeyType, Words::CellTypeGroupSpecifier}};
    QVariantMap explained = group;
    explained.insert(Words::KeyGroupFooterText, interfaceText("LockSettingsFooter"));
    QVariantList entries;
    // Before the code is known, there is nothing to be seen or changed.
    if (m_isValidated) {
        QVariantMap change = button("Button-ChangeCode", "changePasswordAction:");
        change.insert(Words::KeyEnabled, !currentCode().isEmpty());
        entries << group
                << (currentCode().isEmpty() ? button("Button-ActivateCode", "changePasswordAction:")
                                            : button("Button-DeactivateCode", "removeLockAction:"))
                << change << explained;
        // Titles and values belong together by position: the third title, five minutes, goes with
        // the third value, 300 seconds. A new choice needs an entry in both lists at the same
        // place.
        if (!m_isValidityHidden)
            entries << QVariantMap{{Words::KeyType, Words::CellTypeMultiValueSpecifier},
                {Words::KeyTitle, interfaceText("KTNSLockCodesManagerCodeValidity")},
                {Words::KeyKey, KTNSLockCodesManagerCodeValidity}, {Words::KeyDefaultValue, qint64(0)},
                {Words::KeyOnValueChangedSelector, storeAction},
                {Words::KeyMultiValueTitles,
                    QVariantList{interfaceText("Immediately"), interfaceText("After1Minute"),
                        interfaceText("After5Minutes"), interfaceText("After15Minutes"),
                        interfaceText("After1Hour"), interfaceText("After4Hours")}},
                {Words::KeyMultiValueValues, QVariantList{qint64(0), qint64(60), qint64(300), qint64(900),
                                                 qint64(3600), qint64(14400)}}};
        entries << toggle(interfaceText("Switch-UseSimpleLockCode"), nextSimpleKey(), true);
        QVariantMap fingers = toggle(format(interfaceText("Switch-UseBioIDForUnlock"),
                                         KTLAAuthenticationManager::sharedManager()->biometryTypeName()),
            m_baseKey + KTUILockBiometricsPartialKey, false);
        fingers.insert(Words::KeyCondition, u"bioIDAvailable"_s);
        entries << fingers;
    }
    // Calls the base class on purpose. The override above would work out m_isValidated again from
    // the stored code and hide the rows just after the code was entered.
    KTUISettingsViewController::editSetting(
        {{Words::KeyType, Words::CellTypeChildPaneSpecifier}, {Words::BaseKeyPreferenceSpecifiers, entries}},
        make<Actions>(whileAlive(this, &Screen::removeLockAction),
            whileAlive(this, &Screen::changePasswordAction), whileAlive(this, &Screen::storeRecords)));
}

QString Screen::descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const {
    return make<KTUILockViewController>()->descriptionForSetting(setting, defaults);
}

// Whoever opens the settings

void Screen::viewWillAppear(bool animated) {
    KTUISettingsViewController::viewWillAppear(animated);
    showLockViewControllerIfNeeded();
    // The answer may change whether the row for fingers can be shown, so the table is built again
    // when it comes.
    KTLAAuthenticationManager::sharedManager()->updateAvailability(
        whileAlive(this, &Screen::setSettingDescription));
}

void Screen::showLockViewControllerIfNeeded() {
    // The screen can appear more than once, for example after another one covered it; a lock that
    // is already there stays.
    if (m_isValidated || m_lock)
        return;
    m_lock = newLock(Reason::Entry);
    m_lock->setLockText({});
    m_lock->useForUnlocking();
    addChildViewController(m_lock);
    m_pane->setLock(m_lock->view());
}

void Screen::hideLockViewController() {
    m_pane->slideAway(whileAlive(this, [](Screen &self) {
        // The local pointer keeps the lock alive until its view is out of the pane. m_lock is
        // empty from here on.
        const auto lock = std::exchange(self.m_lock, nullptr);
        self.m_pane->setLock(nullptr);
        lock->removeFromParentViewController();
        lock->view()->hide();
        // As a child, the view would be deleted together with the pane, though it belongs to the
        // lock.
        lock->view()->setParent(nullptr);
    }));
}

// Codes

std::shared_ptr<KTUILockViewController> Screen::newLock(Reason reason) {
    // The delegate call doesn't say what the lock was for, so this has to be noted for each new
    // one.
    m_reason = reason;
    auto lock = make<KTUILockViewController>();
    lock->setDefaults(defaults());
    lock->setRelatedSetting({{Words::KeyKey, m_baseKey}});
    lock->setComplexCodeEnabled(!m_usesSimpleCode);
    lock->setDelegate(sharedFrom(this));
    return lock;
}

void Screen::push(const std::shared_ptr<KTUILockViewController> &lock) {
    lock->setTitle(title());
    lock->setPreferredContentSize(preferredContentSize());
    // Only the screen on top pushes, so a second press while a lock already covers it adds no
    // other.
    if (const auto navigation = navigationController(); navigation->topViewController().get() == this)
        navigation->push(lock);
}

void Screen::removeLockAction() {
    const auto lock = newLock(Reason::Removal);
    lock->setLockText(interfaceText("EnterOldPassword"));
    lock->useForUnlocking();
    push(lock);
}

// Also sets the first code. The old one isn't asked for, because this row exists only after
// validation. The lock takes the kind chosen by the switch, not that of the present code.
void Screen::changePasswordAction() {
    const auto lock = newLock(Reason::Change);
    lock->setComplexCodeEnabled(!currentValue(nextSimpleKey()).toBool());
    lock->useForSettingNewPassword();
    push(lock);
}

void Screen::lockViewControlerDidSucceed(KTUILockViewController *lock, InputType, const QString &) {
    switch (m_reason) {
    case Reason::None:
        return;
    case Reason::Entry:
        m_isValidated = true;
        setSettingDescription();
        hideLockViewController();
        return;
    case Reason::Removal:
        // An empty string and not a removed key: currentValue() would otherwise fall back to the
        // stored code, and storeRecords() would write that one back.
        defaults()->insert(m_baseKey, QString());
        break;
    case Reason::Change:
        // The lock has already put the new checksum into the working values. Now the switch's
        // choice becomes the kind of the code in use.
        m_usesSimpleCode = currentValue(nextSimpleKey()).toBool();
        defaults()->insert(simpleKey(), m_usesSimpleCode);
        break;
    }
    storeRecords();
    setSettingDescription();
    lock->disappear();
}

void Screen::viewWillDisappear(Departure departure, bool animated) {
    // A lock pushed from here only covers the screen and still needs the switch's value. On a real
    // departure the temporary key goes, so that it doesn't remain among the settings.
    if (departure != Departure::Covered) {
        defaults()->remove(nextSimpleKey());
        storeRecords();
    }
    KTUISettingsViewController::viewWillDisappear(departure, animated);
}

/// Who has set these has known the code. They don't wait for the rest of the settings: the lock may come, or
/// the program end, while those are open.
void Screen::storeRecords() {
    if (!m_isValidated)
        return;
    const LockCodeStorage &stored = KTNSLockCodesManager::sharedManager()->defaultStorage();
    const QString biometricsKey = m_baseKey + KTUILockBiometricsPartialKey;
    for (const QString &key : {m_baseKey, simpleKey(), biometricsKey, KTNSLockCodesManagerCodeValidity}) {
        // A key that is found nowhere is left out, so no empty record is made for it.
        if (const QVariant value = currentValue(key); value.isValid())
            stored.set(key, value);
    }
    // Making a checksum needs the secret, and asking for it here could block the main thread until
    // the keyring is unlocked.
    if (KTNSLockCodesManager::isSecretKnown()) {
        for (const QString &key : {biometricsKey, KTNSLockCodesManagerCodeValidity})
            KTNSLockCodesManager::setSecureChecksumForKey(key, stored);
    }
    stored.writeSoon();
}

void registerLockSettings() {
    ClassRegistry::shared().add(
        u"KTUILockSettingsViewController"_s, [] { return make<KTUILockSettingsViewController>(); },
        KTUIControllerPurpose);
}
