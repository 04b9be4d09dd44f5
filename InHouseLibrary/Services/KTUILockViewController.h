#pragma once

#include "InHouseLibrary/Interface/Controllers/KTUISettingsCustomViewController.h"
#include "InHouseLibrary/Interface/Controllers/KTUIViewControllerOrientable.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Interface/TextField.h"

class KTUILockViewController;
class LockView;

/// Behind a code's key: whether the code is simple, and whether a finger may stand for it.
inline const QString KTUILockSimplePartialKey = u"-Simple"_s;
inline const QString KTUILockBiometricsPartialKey = u"-Biometrics"_s;

class KTUILockViewControllerDelegate {
public:
    enum InputType : unsigned { None = 0, Code = 1, Biometrics = 2 };
    virtual ~KTUILockViewControllerDelegate() = default;
    /// No answer leaves it to the stored code.
    virtual std::optional<bool> lockViewControlerShouldAcceptInputType(
        KTUILockViewController *, InputType, const QString & /*code*/) {
        return {};
    }
    /// Without one, the screen leaves by itself.
    virtual void lockViewControlerDidSucceed(KTUILockViewController *, InputType, const QString &code) = 0;
    virtual void lockViewControlerDidFail(KTUILockViewController *) {}
};

/// Asks for a code to unlock something, or for a new one, which it stores. Main thread only.
///
/// A code is checked with the user's keyring: where that can't be asked, the screen says so, and no try is
/// lost. A simple code has four digits, a complex one is any text.
class KTUILockViewController : public KTUIViewControllerOrientable,
                               public KTUISettingsCustomViewController,
                               public TextFieldDelegate {
public:
    enum class Screen { None = 0, OldCode = 1, NewCode = 2, NewCodeAgain = 3, Unlock = 10 };
    using InputType = KTUILockViewControllerDelegate::InputType;
    /// Gets the controller to present from.
    using PresentationHandler = std::function<void(const std::shared_ptr<ViewController> &)>;

    // The application's lock, which lies above all that its window shows, whatever comes later.
    static bool shouldPresentLockViewController(bool checkingValidity);
    static bool shouldPresentLockViewController(
        bool checkingValidity, const QString &codeKey, const LockCodeStorage &usingStorage);
    /// Answers whether the lock is needed. The completion gets it once it is on screen, or null.
    static bool presentLockViewControllerOnController(const std::shared_ptr<ViewController> &controller,
        bool checkValidity,
        const std::function<void(const std::shared_ptr<KTUILockViewController> &)> &completion = {});
    /// Runs when no lock lies above the presenter: now, or once it is unlocked.
    static void executePresentationHandler(
        PresentationHandler handler, const std::shared_ptr<ViewController> &bellowLockViewPresentedBy);
    static void presentModalViewController(const std::shared_ptr<ViewController> &controller,
        const std::shared_ptr<ViewController> &bellowLockViewPresentedBy, bool animated = true);

    void init();

    const QString &lockText() const { return m_lockText; }
    void setLockText(const QString &text) { m_lockText = text; }
    int maxNumberOfTries() const { return m_maxNumberOfTries; }
    void setMaxNumberOfTries(int number) { m_maxNumberOfTries = number; }
    /// InputType, joined by "|".
    unsigned allowedInputTypes() const { return m_allowedInputTypes; }
    void setAllowedInputTypes(unsigned types) { m_allowedInputTypes = types; }
    void setDelegate(std::weak_ptr<KTUILockViewControllerDelegate> delegate) {
        m_delegate = std::move(delegate);
    }
    bool complexCodeEnabled() const { return m_complexCodeEnabled; }
    void setComplexCodeEnabled(bool isEnabled);
    /// The code in the user's settings. What belongs to it is read, too.
    void setUserDefaultsKey(const QString &key);
    /// A settings entry, whose key names a code in defaults(). It wins over the key above.
    void setRelatedSetting(const QVariantMap &setting);
    /// What is to be done after the next success.
    void addPresentationAfterDismiss(PresentationHandler handler) {
        m_presentAfterDismiss.push_back(std::move(handler));
    }

    void useForUnlocking();
    void useForSettingNewPassword();
    /// Leaves if the code still holds.
    void leaveIfCodeIsStillValid();
    /// Begins anew, with all tries.
    void reset();
    Screen screen() const { return m_screen; }
    void showScreen(Screen screen);
    void showNextScreen();

    const KTUISettingsValues &defaults() const override { return m_defaults; }
    void setDefaults(const KTUISettingsValues &defaults) override { m_defaults = defaults; }
    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;
    QString descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const override;

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewWillDisappear(Departure departure, bool animated) override;
    bool textFieldShouldChangeCharacters(
        TextField *field, qsizetype location, qsizetype length, const QString &replacement) override;
    void textFieldDidChange(TextField *field) override;
    bool textFieldShouldReturn(TextField *field) override;

protected:
    QWidget *loadView() override;

private:
    LockView *lockView();
    /// What is stored for the code; empty for none.
    QString storedCode() const;
    void checkCode(const QString &code);
    void codeWasChecked(bool isRight, const QString &code);
    void setNewCode(const QString &code);
    void showProblem(const Error &problem);
    void fail();
    /// Answers whether no try is left.
    bool showFailure();
    void complain(const QString &comment);
    void succeed(InputType inputType, const QString &code);
    void leave();
    void activateFirstResponder();
    void leaveKeyboardToKeyring();
    void activateComplexPassword();
    void showBiometricsAuthenticationIfNeeded();
    void biometricsDidEnd(bool isSuccess);

    QString m_lockText, m_userDefaultsKey, m_baseKey, m_newCode;
    QVariantMap m_relatedSetting;
    KTUISettingsValues m_defaults;
    std::weak_ptr<KTUILockViewControllerDelegate> m_delegate;
    std::vector<PresentationHandler> m_presentAfterDismiss;
    Screen m_screen = Screen::None, m_defaultScreen = Screen::None;
    unsigned m_allowedInputTypes = InputType::Code;
    int m_maxNumberOfTries = 3, m_attempts = 0;
    /// Changes with each reset: what was asked before counts no more.
    quint64 m_round = 0;
    bool m_complexCodeEnabled = false, m_isWorking = false, m_showsBiometrics = false,
         m_hasBiometricsFailed = false;
};
