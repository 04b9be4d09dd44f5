/*
 * Asks for a code, to unlock the application, to confirm an old code or to set a new one.
 * showScreen() displays a step and showNextScreen() takes what was typed there and moves on; a
 * code to be checked passes through checkCode() and codeWasChecked() to succeed() or fail().
 * Answers that come later, from the keyring or the event loop, carry the m_round of their start
 * and are dropped if the screen has changed since. The static functions decide whether a lock is
 * needed, present it, and hold back other screens until it has left. A non-empty m_baseKey means
 * that the lock works for a setting, otherwise m_userDefaultsKey names the code.
 */
#include "InHouseLibrary/Services/KTUILockViewController.h"

#include "InHouseLibrary/Services/KTLAAuthenticationManager.h"
#include "InHouseLibrary/Services/LockView.h"
#include "Platform/Interface/Accessibility.h"
#include "Platform/Interface/InterfaceText.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/Presentation.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/SystemLog.h"

namespace {
using Lock = KTUILockViewController;
using Code = KTNSLockCodesManagerError;

KTNSLockCodesManager &codes() {
    return *KTNSLockCodesManager::sharedManager();
}
} // namespace

// Presentation

bool Lock::shouldPresentLockViewController(bool checkingValidity) {
    return shouldPresentLockViewController(
        checkingValidity, KTUILockViewControllerCodeKey, codes().defaultStorage());
}

bool Lock::shouldPresentLockViewController(
    bool checkingValidity, const QString &codeKey, const LockCodeStorage &usingStorage) {
    // Without a code there is never a lock. With checkingValidity off, one is due even if the code
    // was entered a moment ago.
    return !codes().lockCodeForCodeKey(codeKey, usingStorage).isEmpty() &&
           !(checkingValidity && codes().isCodeStillValidForCodeKey(codeKey, usingStorage));
}

// Returns whether a lock is up or coming. The completion gets null when none is needed, the lock
// that is already there after its reset, or a new one once it is presented.
bool Lock::presentLockViewControllerOnController(const std::shared_ptr<ViewController> &controller,
    bool checkValidity, const std::function<void(const std::shared_ptr<Lock> &)> &completion) {
    const auto answer = [completion](const std::shared_ptr<Lock> &lock) {
        if (completion)
            completion(lock);
    };
    if (!shouldPresentLockViewController(checkValidity)) {
        answer(nullptr);
        return false;
    }
    auto top = KT_visibleModalViewController(controller);
    // Popovers above the controller are closed one by one, until something else, or the controller
    // itself, is on top.
    while (top != controller && top->presentation()->style() == Presentation::Style::Popover) {
        top->dismiss(false);
        top = KT_visibleModalViewController(controller);
    }
    const auto former = std::dynamic_pointer_cast<Lock>(top);
    if (former && !former->presentation()->isEnding()) {
        former->reset();
        answer(former);
        return true;
    }
    const auto lock = make<Lock>();
    // A lock screen that is just leaving can't come back.
    if (former) {
        // What waited for the former lock now waits for the new one. This must come before the
        // dismissal, so that the former has nothing left to present when it goes.
        lock->m_presentAfterDismiss = std::exchange(former->m_presentAfterDismiss, {});
        former->dismiss(false);
        // The former lock was on top and is leaving, so the presenter has to be looked up again.
        top = KT_visibleModalViewController(controller);
    }
    lock->setUserDefaultsKey(KTUILockViewControllerCodeKey);
    lock->useForUnlocking();
    lock->presentation()->setStyle(Presentation::Style::Lock);
    top->present(lock, false, [answer, lock] { answer(lock); });
    return true;
}

// With a lock on top, the handler is queued and later runs with the controller that the lock
// leaves behind. Otherwise it runs at once with the topmost controller.
void Lock::executePresentationHandler(
    PresentationHandler handler, const std::shared_ptr<ViewController> &bellowLockViewPresentedBy) {
    const auto top = KT_visibleModalViewController(bellowLockViewPresentedBy);
    if (const auto lock = std::dynamic_pointer_cast<Lock>(top))
        lock->addPresentationAfterDismiss(std::move(handler));
    else
        handler(top);
}

void Lock::presentModalViewController(const std::shared_ptr<ViewController> &controller,
    const std::shared_ptr<ViewController> &bellowLockViewPresentedBy, bool animated) {
    executePresentationHandler(
        [controller, animated](const auto &presenter) { presenter->present(controller, animated); },
        bellowLockViewPresentedBy);
}

// Set-up

void Lock::init() {
    m_lockText = interfaceText("ApplicationLocked");
    setTitle(m_lockText);
}

QWidget *Lock::loadView() {
    return new LockView;
}

LockView *Lock::lockView() {
    return static_cast<LockView *>(view());
}

void Lock::viewDidLoad() {
    KTUIViewControllerOrientable::viewDidLoad();
    // Both kinds of field get the delegate now, since the kind can change while the view is in
    // use. The line after the loop sets the kind that is wanted.
    for (const bool isComplex : {true, false}) {
        lockView()->setComplex(isComplex);
        lockView()->field()->setDelegate(sharedFrom(this));
    }
    lockView()->setComplex(m_complexCodeEnabled);
    // Who set the code before may have chosen the other kind.
    lockView()->doublePressed = [this] { activateComplexPassword(); };
    // Wayland tells nobody that a window was minimised. The wait between wrong codes stays.
    lockView()->windowActivated = [this] {
        // Only a screen that has used up its tries starts anew; otherwise a reset would wipe what
        // is half typed.
        if (m_attempts >= m_maxNumberOfTries)
            reset();
    };
}

void Lock::setComplexCodeEnabled(bool isEnabled) {
    m_complexCodeEnabled = isEnabled;
    // Before the view exists, the flag alone is kept, and viewDidLoad() applies it.
    if (isViewLoaded())
        lockView()->setComplex(isEnabled);
}

void Lock::setUserDefaultsKey(const QString &key) {
    m_userDefaultsKey = key;
    const LockCodeStorage storage = m_defaults ? LockCodeStorage(m_defaults) : codes().defaultStorage();
    // Without a record of the kind, the one set before stays.
    if (const QVariant isSimple = storage.value(key + KTUILockSimplePartialKey); isSimple.isValid())
        setComplexCodeEnabled(!isSimple.toBool());
    const QString biometricsKey = key + KTUILockBiometricsPartialKey;
    if (!storage.value(biometricsKey).toBool())
        return;
    // The flag alone doesn't suffice: its checksum must match too, and checking that needs the
    // secret. Until the answer comes, and after an error, only the code is accepted.
    KTNSLockCodesManager::withSecret(KTNSLockCodesManager::Needs::ExistingSecret,
        whileAlive(this, [storage, biometricsKey](Lock &self, const Error &error) {
            if (error || !KTNSLockCodesManager::isSecureChecksumValidForKey(biometricsKey, storage))
                return;
            self.m_allowedInputTypes = InputType::Code | InputType::Biometrics;
            // The screen may have appeared before the answer came; its own attempt then found
            // fingers not allowed yet.
            self.showBiometricsAuthenticationIfNeeded();
        }));
}

void Lock::setRelatedSetting(const QVariantMap &setting) {
    m_relatedSetting = setting;
    m_baseKey = setting.value(u"Key"_s).toString();
}

void Lock::editSetting(const QVariantMap &setting, const ObjectPointer &) {
    setRelatedSetting(setting);
    // The working values get the stored code if they lack the key. One that is present but empty
    // stays, since it stands for a removed code.
    if (m_defaults && !m_defaults->contains(m_baseKey)) {
        if (const QString code = codes().lockCodeForCodeKey(m_baseKey); !code.isEmpty())
            m_defaults->insert(m_baseKey, code);
    }
    setComplexCodeEnabled(setting.value(u"ComplexCodeEnabled"_s).toBool());
}

QString Lock::descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const {
    const QString key = setting.value(u"Key"_s).toString();
    // A code removed in the working values reads as off, even while the storage still has it.
    const QString code =
        defaults.contains(key) ? defaults.value(key).toString() : codes().lockCodeForCodeKey(key);
    return interfaceText(code.isEmpty() ? "Off" : "On");
}

void Lock::useForUnlocking() {
    m_defaultScreen = Screen::Unlock;
    reset();
}

void Lock::useForSettingNewPassword() {
    m_defaultScreen = Screen::NewCode;
    reset();
}

// Screens

void Lock::viewWillAppear(bool animated) {
    KTUIViewControllerOrientable::viewWillAppear(animated);
    reset();
}

void Lock::viewDidAppear(bool animated) {
    KTUIViewControllerOrientable::viewDidAppear(animated);
    activateFirstResponder();
    showBiometricsAuthenticationIfNeeded();
}

void Lock::viewWillDisappear(Departure departure, bool animated) {
    KTUIViewControllerOrientable::viewWillDisappear(departure, animated);
    // The flag is cleared before the end is asked for, so that an answer about availability that
    // is still on its way doesn't start the fingers again.
    if (std::exchange(m_showsBiometrics, false))
        KTLAAuthenticationManager::sharedManager()->endBiometricsAuthentication(m_userDefaultsKey);
}

// Starts over: with the screen at None, showNextScreen() picks the first step. Fingers that failed
// may be tried again after this.
void Lock::reset() {
    m_attempts = 0;
    m_hasBiometricsFailed = false;
    m_newCode.clear();
    m_screen = Screen::None;
    showNextScreen();
}

void Lock::showScreen(Screen screen) {
    // Makes every answer still under way outdated. If a check began in round 3 and the screen is
    // reset meanwhile, its answer finds round 4 and does nothing.
    ++m_round;
    m_screen = screen;
    m_isWorking = false;
    // Goes through all fields of the view and not only the one in use, so no digits or text remain
    // in the other kind.
    for (auto *field : lockView()->findChildren<TextField *>())
        field->setText({});
    const bool isNew = screen == Screen::NewCode || screen == Screen::NewCodeAgain;
    lockView()->setTitle(screen == Screen::Unlock         ? m_lockText
                         : screen == Screen::OldCode      ? interfaceText("EnterOldPassword")
                         : screen == Screen::NewCodeAgain ? interfaceText("EnterNewPasswordAgain")
                                                          : interfaceText("EnterNewPassword"));
    lockView()->setComment(screen == Screen::Unlock ? interfaceText("EnterPasswordToUnlock")
                           : isNew                  ? interfaceText("DoNotForgetPassword")
                                                    : QString());
    if (screen == Screen::Unlock)
        showBiometricsAuthenticationIfNeeded();
}

void Lock::showNextScreen() {
    // Has to be read first, because showScreen() empties the fields.
    const QString code = lockView()->field()->text();
    switch (m_screen) {
    case Screen::None:
        m_attempts = 0;
        // A screen set by one of the use functions wins. Next comes unlocking with a stored code,
        // then a setting, which asks for the old code if there is one and else for a new one.
        if (m_defaultScreen != Screen::None)
            showScreen(m_defaultScreen);
        else if (m_baseKey.isEmpty() && !m_userDefaultsKey.isEmpty() && !storedCode().isEmpty())
            showScreen(Screen::Unlock);
        else if (!m_baseKey.isEmpty() || m_userDefaultsKey.isEmpty())
            showScreen(storedCode().isEmpty() ? Screen::NewCode : Screen::OldCode);
        else if (isViewInWindow())
            succeed(InputType::None, {});
        break;
    case Screen::OldCode:
    case Screen::Unlock:
        checkCode(code);
        break;
    case Screen::NewCode:
        if (code.isEmpty())
            return complain(interfaceText("CodeIsEmpty"));
        m_newCode = code;
        showScreen(Screen::NewCodeAgain);
        Accessibility::announce(lockView()->title());
        break;
    case Screen::NewCodeAgain:
        if (code == m_newCode)
            return setNewCode(code);
        // The first entry is asked for again too, as either of the two may hold the slip. The
        // complaint comes second, because showScreen() writes its own comment.
        showScreen(Screen::NewCode);
        complain(interfaceText("PasswordsDoNotMatch"));
        break;
    }
}

// Codes

QString Lock::storedCode() const {
    // The working values may lack what is stored.
    if (!m_baseKey.isEmpty() && m_defaults && m_defaults->contains(m_baseKey))
        return m_defaults->value(m_baseKey).toString();
    return codes().lockCodeForCodeKey(m_baseKey.isEmpty() ? m_userDefaultsKey : m_baseKey);
}

void Lock::checkCode(const QString &code) {
    // After the last try nothing is compared any more, not even a right code, until reset().
    if (m_attempts >= m_maxNumberOfTries)
        return fail();
    // A code typed too early is neither checked nor counted; showFailure() only tells how long to
    // wait.
    if (codes().secondsUntilNextCode() > 0) {
        showFailure();
        return;
    }
    // The delegate may decide by itself whether the code is right. Without an answer from it, the
    // stored one is compared.
    if (const auto delegate = m_delegate.lock()) {
        if (const auto answer = delegate->lockViewControlerShouldAcceptInputType(this, InputType::Code, code))
            return codeWasChecked(*answer, code);
    }
    const QString stored = storedCode();
    // At most four characters are the code itself, so a stored 1234 is compared directly and needs
    // no keyring. With nothing stored, whatever is typed is right.
    if (KTNSLockCodesManager::isStoredAsPlainText(stored))
        return codeWasChecked(stored.isEmpty() || stored == code, code);
    // Blocks typing until the answer is here; showScreen() ends that.
    m_isWorking = true;
    if (!KTNSLockCodesManager::isSecretKnown())
        lockView()->setComment(interfaceText("LockWaitsForKeyring"));
    leaveKeyboardToKeyring();
    KTNSLockCodesManager::withSecret(KTNSLockCodesManager::Needs::ExistingSecret,
        whileAlive(this, [round = m_round, stored, code](Lock &self, const Error &error) {
            if (self.m_round != round)
                return;
            self.activateFirstResponder();
            // An error says nothing about the code, so it doesn't pass through codeWasChecked()
            // and isn't noted as a wrong one.
            if (error)
                self.showProblem(error);
            else
                self.codeWasChecked(KTNSLockCodesManager::secureChecksumForString(code) == stored, code);
        }));
}

void Lock::codeWasChecked(bool isRight, const QString &code) {
    // Each checked code is noted, whether the delegate or the stored value decided, since the
    // waiting time follows from it.
    codes().noteCode(isRight);
    if (!isRight)
        return fail();
    // A right old code only opens the way to the new one; the lock hasn't succeeded yet.
    if (m_screen == Screen::OldCode) {
        showScreen(Screen::NewCode);
        return Accessibility::announce(lockView()->title());
    }
    codes().didValidateLockCodeForCodeKey(m_baseKey.isEmpty() ? m_userDefaultsKey : m_baseKey);
    succeed(InputType::Code, code);
}

// Unlike a check, this may have a secret made if there is none. What gets stored is always the
// checksum, so 1234 set here becomes 128 hexadecimal digits and not plain text.
void Lock::setNewCode(const QString &code) {
    m_isWorking = true;
    leaveKeyboardToKeyring();
    KTNSLockCodesManager::withSecret(KTNSLockCodesManager::Needs::AnySecret,
        whileAlive(this, [round = m_round, code](Lock &self, const Error &error) {
            if (self.m_round != round)
                return;
            self.activateFirstResponder();
            // Without the secret, that would ask for the keyring again, and the window would wait for it.
            const QString value = error ? QString() : KTNSLockCodesManager::secureChecksumForString(code);
            // Without a checksum, the code would be stored as none.
            if (error || value.isEmpty()) {
                self.showScreen(Screen::NewCode);
                return self.complain(error.localizedDescription());
            }
            // For a setting, the code goes into the working values, and the owner of the setting
            // stores it. Otherwise it goes straight into the manager's storage.
            if (self.m_baseKey.isEmpty())
                codes().setLockCode(value, self.m_userDefaultsKey);
            else
                codes().setLockCode(value, self.m_baseKey, self.m_defaults);
            self.succeed(InputType::Code, code);
        }));
}

/// Nobody has guessed: no try is lost.
void Lock::showProblem(const Error &problem) {
    // A keyring that answers without the secret can't tell any code from another.
    if (problem.code() == int(Code::SecretMissing) && m_baseKey.isEmpty()) {
        codes().setLockCode({}, m_userDefaultsKey);
        return succeed(InputType::None, {});
    }
    // The same step again, empty and open for typing. The order matters, as the problem's text
    // replaces the comment that showScreen() sets.
    showScreen(m_screen);
    complain(problem.localizedDescription());
}

void Lock::fail() {
    // Stays at the maximum once it is reached, so further calls keep reporting that the tries are
    // over.
    m_attempts = std::min(m_attempts + 1, m_maxNumberOfTries);
    const bool isOver = showFailure();
    // The delegate hears only of the end of the tries, not of each wrong code, and only after the
    // screen shows it.
    if (const auto delegate = m_delegate.lock(); delegate && isOver)
        delegate->lockViewControlerDidFail(this);
}

// Shows the step again with the reason, and counts nothing itself. Used-up tries take precedence
// over a waiting time, and that over the plain message; with 30 seconds to wait, the text names
// 30.
bool Lock::showFailure() {
    showScreen(m_screen);
    const bool isOver = m_attempts >= m_maxNumberOfTries;
    const int wait = codes().secondsUntilNextCode();
    const QString comment = isOver     ? interfaceText("TooManyAttempts")
                            : wait > 0 ? format(interfaceText("WrongPasswordWait"), wait)
                                       : interfaceText("WrongPassword");
    complain(comment);
    return isOver;
}

void Lock::complain(const QString &comment) {
    lockView()->setComment(comment, true);
    Accessibility::announce(comment);
}

// The end

void Lock::leaveIfCodeIsStillValid() {
    // For a code that was entered elsewhere in the meantime. The lock then ends without any input.
    if (codes().isCodeStillValidForCodeKey(m_userDefaultsKey))
        succeed(InputType::None, {});
}

void Lock::succeed(InputType inputType, const QString &code) {
    // The delegate, or the leaving itself, may give up the last other reference to this lock.
    const auto self = sharedFrom(this);
    // From here no late answer may change the screen, and nothing can be typed while it goes.
    ++m_round;
    m_isWorking = true;
    // A delegate takes over the closing: leave() isn't called then, and the lock stays until the
    // delegate removes it.
    if (const auto delegate = m_delegate.lock())
        delegate->lockViewControlerDidSucceed(this, inputType, code);
    else
        leave();
}

void Lock::leave() {
    lockView()->field()->clearFocus();
    // Must be taken before the lock goes, while it still has its place. A lock for a setting was
    // pushed and has a navigation controller; any other was presented.
    const auto presenter = m_relatedSetting.isEmpty()
                               ? presentingViewController()
                               : std::shared_ptr<ViewController>(navigationController());
    // Some may come while it still leaves.
    const auto goOn = [self = sharedFrom(this), presenter] {
        // Taken only once the lock has gone, and emptied by that, so that late ones are included
        // and each runs once.
        const auto handlers = std::exchange(self->m_presentAfterDismiss, {});
        if (!presenter && !handlers.empty())
            systemLog("KTLibrary: Warning: lock controller has no parent controller to present dismiss "
                      "controller");
        for (const auto &handler : handlers) {
            if (presenter)
                handler(presenter);
        }
    };
    if (m_relatedSetting.isEmpty())
        return dismiss(true, goOn);
    // A pushed lock has no completion to wait for, so the handlers run right after it.
    disappear();
    goOn();
}

// Typing

void Lock::activateFirstResponder() {
    lockView()->field()->setFocus(Qt::OtherFocusReason);
}

/// It may ask for its own password. What is on a phone's screen closes with the text that it is for, also
/// when the desktop has opened it anew.
void Lock::leaveKeyboardToKeyring() {
    // With a known secret the keyring has nothing to ask, and the field keeps the focus.
    if (!KTNSLockCodesManager::isSecretKnown())
        lockView()->field()->clearFocus();
}

void Lock::activateComplexPassword() {
    setComplexCodeEnabled(true);
    activateFirstResponder();
}

bool Lock::textFieldShouldChangeCharacters(TextField *, qsizetype, qsizetype, const QString &replacement) {
    // An empty replacement, as for a deletion, passes this test, so digits can be erased.
    const bool isDigits =
        std::ranges::all_of(replacement, [](QChar character) { return character.isDigit(); });
    return !m_isWorking && (m_complexCodeEnabled || isDigits);
}

void Lock::textFieldDidChange(TextField *field) {
    // Only the digits field goes on by itself when it is full; text of any length ends with
    // Return.
    if (m_complexCodeEnabled || field->text().size() < LockDigitsField::digits || m_isWorking)
        return;
    // The last digit is seen, and the field has ended its change, before it is emptied.
    m_isWorking = true;
    // The rest runs later on the main thread. If a reset came first, the round differs, and
    // showScreen() has already opened the field again.
    onMainWhileAlive(this, [round = m_round](Lock &self) {
        if (self.m_round != round)
            return;
        // Comes before the next step, since checkCode() or setNewCode() may set it again for their
        // own wait.
        self.m_isWorking = false;
        self.showNextScreen();
    });
}

bool Lock::textFieldShouldReturn(TextField *field) {
    // An empty field does nothing when a code is asked for, so it costs no try. For a new code it
    // goes on, so that showNextScreen() can complain about it.
    if (m_complexCodeEnabled && !m_isWorking && !(field->text().isEmpty() && m_screen != Screen::NewCode))
        showNextScreen();
    return false;
}

// Fingers

void Lock::showBiometricsAuthenticationIfNeeded() {
    // May be called from several places, as the conditions become true in varying order. One
    // request runs at a time, and after a failure none starts until reset().
    if (m_showsBiometrics || m_hasBiometricsFailed || m_screen != Screen::Unlock || !isViewInWindow() ||
        !(m_allowedInputTypes & InputType::Biometrics))
        return;
    // Set before the availability is known, so that a second call meanwhile doesn't start another
    // request.
    m_showsBiometrics = true;
    const auto &fingers = KTLAAuthenticationManager::sharedManager();
    fingers->updateAvailability(whileAlive(this, [](Lock &self) {
        const auto &fingers = KTLAAuthenticationManager::sharedManager();
        // The screen may have gone while the answer was awaited; viewWillDisappear() has cleared
        // the flag then.
        if (!self.m_showsBiometrics || !fingers->canShowBiometricsAuthentication()) {
            self.m_showsBiometrics = false;
            return;
        }
        // After a wrong code, the message about it stays.
        if (self.m_attempts == 0)
            self.lockView()->setComment(interfaceText("EnterPasswordOrFinger"));
        fingers->showBiometricsAuthentication(
            self.m_userDefaultsKey, whileAlive(&self, &Lock::biometricsDidEnd));
    }));
}

void Lock::biometricsDidEnd(bool isSuccess) {
    m_showsBiometrics = false;
    if (!isSuccess) {
        m_hasBiometricsFailed = true;
        // Takes back the hint about fingers, but neither the message of a wrong code nor the note
        // that the keyring is being waited for.
        if (m_attempts == 0 && !m_isWorking)
            lockView()->setComment(interfaceText("EnterPasswordToUnlock"));
        return;
    }
    const auto delegate = m_delegate.lock();
    const auto answer =
        delegate ? delegate->lockViewControlerShouldAcceptInputType(this, InputType::Biometrics, {})
                 : std::nullopt;
    // A finger counts only where unlocking is asked for; it can't stand for an old code. The
    // delegate may refuse it, while no delegate or no answer means yes.
    if (m_screen != Screen::Unlock || !answer.value_or(true))
        return;
    // Holds from now on as if the code itself had been typed. noteCode() isn't called, so earlier
    // wrong codes still count.
    codes().didValidateLockCodeForCodeKey(m_userDefaultsKey);
    succeed(InputType::Biometrics, {});
}
