/*
 * Answers what the user does in the selector: while a setting is edited, a choice is stored as its
 * destination, otherwise it starts a transfer of m_items. Sending to an account closes the
 * selector at once, whereas mail and other programs go through follow, which keeps it busy until
 * the last progress has ended. Editors report back to the same delegate method as the list of
 * accounts, and m_editedRow tells which field their text belongs to. Passwords take a way of their
 * own, as the secret that encrypts them may have to be asked for first.
 */
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendCopies.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Alerts/UserAlert.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorWithTextFieldController.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Interface/Button.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Linux/OtherPrograms.h"
#include "Platform/Settings/Defaults.h"

using Selector = KTUISendSelectorViewController;

namespace {
// Serves both as the pause before closing after a transfer and as the interval at which
// disappearAnimated looks again.
constexpr double LeavingDelay = 0.1;
constexpr qsizetype MostRecentTexts = 20;

/// Lists no passwords below the field.
class PasswordEditor : public KTUIValueSelectorWithTextFieldController {
public:
    void init() {
        TextField *field = textField();
        field->setEchoMode(QLineEdit::Password);
        // Nobody could open an archive whose password was mistyped.
        auto *button = Button::withIcon(u"eye"_s, localizedText(u"Send-ShowPassword"_s));
        button->setIcon(u"eye-slash"_s, Control::Selected);
        // The button's selected state is the only record of whether the password can be read. It
        // is flipped first and the echo mode derived from it, so the icon and the field can't
        // disagree.
        button->addHandler(Control::PrimaryAction, [field, button] {
            button->setSelected(!button->isSelected());
            field->setEchoMode(button->isSelected() ? QLineEdit::Normal : QLineEdit::Password);
        });
        field->setRightView(button);
    }
    // Calls KTUIValueSelectorController directly, so whatever the text field controller in between
    // adds to confirming is left out for passwords.
    void confirmSelectedValue() override {
        textField()->endEditing();
        KTUIValueSelectorController::confirmSelectedValue();
    }
};
} // namespace

// Sending

SendDestination Selector::destination() const {
    // The order is that of SendDestination's members. Where the first is false, the second holds
    // an account's identifier instead of addresses.
    return {m_type == Type::Email, m_to, m_subject, m_password, m_encryptionType, m_encryptedPassword};
}

// disappearAnimated asks this same controller whether anything is presented, so whatever has to
// hold back the closing must be presented from here.
std::shared_ptr<ViewController> Selector::presenter() {
    const auto navigation = navigationController();
    return navigation ? std::static_pointer_cast<ViewController>(navigation) : sharedFrom(this);
}

void Selector::sendToAccount(const KTACAccount::Pointer &account) {
    m_serverWasSelected = true;
    m_serverDescription = KT_absoluteStringWithoutCredentials(account->serviceURL());
    setSendProgresses(send({account, destination(), m_items, m_mailBody}, presenter()));
    disappearAnimated();
}

void Selector::sendByEmail() {
    follow(send({nullptr, destination(), m_items, m_mailBody}, presenter()), m_to);
}

void Selector::sendToApp() {
    // One set of progresses serves the copying and the opening. It is followed before the copying
    // starts, and ended only when the other program has been started or has failed.
    const auto progresses = SendCopies::progressesForItems(m_items, presenter());
    follow(progresses, u"app:"_s);
    SendCopies::make(m_items, progresses, presenter(), [progresses](const SendCopies &copies) {
        const auto completion = [progresses](const Error &error) {
            // The alert says all there is to say.
            SendCopies::end(progresses, error ? Error::cocoa(CocoaError::UserCancelled) : error);
            if (!error)
                KTAKAnalyticsHelper::logEvent(u"Share/Sent to App"_s);
            else if (!error.isCancelled())
                KTUIAlertControllerManager::infoAlertControllerWithTitle(
                    localizedText(u"NoOpenInAlertTitle"_s), localizedText(u"NoOpenInAlertMsg"_s))
                    ->tryPresentInKeyWindow();
        };
        // Its sound comes before its texts. Several lie beside each other, for the user to take from there.
        if (progresses.size() == 1)
            openWithOtherProgram(copies.paths.first(), completion);
        else
            showInFolder(copies.paths.first(), completion);
    });
}

void Selector::follow(const Progresses &progresses, const QString &description) {
    setBusy(true);
    setSendProgresses(progresses);
    // Shared, because each listener has its own copy of the block. Only the main loop counts down,
    // so no lock is needed: with three progresses the first two calls return at 2 and 1, and the
    // third goes on. An empty list would never get there, but didSelectRow lets nothing be sent
    // without items.
    const auto waiting = std::make_shared<qsizetype>(progresses.size());
    const auto ended = whileAlive(this, [=](Selector &self) {
        if (--*waiting > 0)
            return;
        self.setBusy(false);
        // One complete progress is enough to close. If there is none, the selector stays open and
        // is no longer busy, so that the user can try again.
        if (std::none_of(progresses.begin(), progresses.end(),
                [](const auto &progress) { return progress->isComplete(); }))
            return;
        self.m_serverWasSelected = true;
        self.m_serverDescription = description;
        self.m_leaving = MainLoop::shared().after(
            LeavingDelay, whileAlive(&self, [](Selector &leaving) { leaving.disappearAnimated(); }));
    });
    for (const auto &progress : progresses)
        progress->addProgressListeningBlock([ended](const auto &) { MainLoop::shared().post(ended); });
}

void Selector::setBusy(bool isBusy) {
    m_isBusy = isBusy;
    reload();
}

// Puts itself off until nothing is presented any more. The delegate is told only on the pass that
// really closes, not on each attempt.
void Selector::disappearAnimated(bool animated) {
    // Nothing may lie above it.
    if (presenter()->presentedViewController()) {
        m_leaving = MainLoop::shared().after(
            LeavingDelay, whileAlive(this, [animated](Selector &self) { self.disappearAnimated(animated); }));
        return;
    }
    if (const auto listener = m_sendDelegate.lock())
        listener->sendSelectorWillDisappear(this);
    disappear(animated);
}

// What the user does

void Selector::didSelectRow(TableView *table, const IndexPath &path) {
    // Accounts are left to the base class; the chosen one arrives in
    // valueSelectorControllerDidSelectValue. The rows with a field come before the test for being
    // busy, so they can be edited during a transfer as well.
    if (showsAccountsIn(path.section))
        return KTUIAccountSelectorViewController::didSelectRow(table, path);
    table->deselectRow(path, true);
    const Row row = rowAt(path);
    if (row == Row::To || row == Row::Subject || row == Row::Password)
        return showValueEditor(row);
    if (isSetting()) {
        if (row == Row::NoDefault)
            chooseNoDestination();
        else
            chooseDestination(destination());
        return disappearAnimated();
    }
    if (m_isBusy || m_items.isEmpty())
        return;
    if (row == Row::SendMail)
        sendByEmail();
    else if (row == Row::App)
        sendToApp();
}

// An editor sends text, the selector itself an account. Only the editor is closed after its value;
// the selector closes by way of sendToAccount or after storing the choice.
void Selector::valueSelectorControllerDidSelectValue(
    KTUIValueSelectorController *selector, const QVariant &value) {
    if (selector != this) {
        takeEditedValue(value.toString());
        selector->disappear();
        return;
    }
    const auto account = objectOf<KTACAccount>(value);
    if (isEditing() || !account)
        return;
    if (!isSetting())
        return sendToAccount(account);
    chooseDestination({false, account->identifier(), {}, m_password, m_encryptionType, m_encryptedPassword});
    disappearAnimated();
}

void Selector::valueSelectorControllerDidCancel(KTUIValueSelectorController *selector) {
    if (selector == this)
        disappearAnimated();
    else
        selector->disappear();
}

void Selector::showValueEditor(Row row) {
    const auto listener = m_sendDelegate.lock();
    if (row == Row::Password && listener && !listener->sendSelectorWillEditEncryptionPassword(this))
        return;
    // Has to be set before the editor is shown, since takeEditedValue gets nothing but the text.
    m_editedRow = row;
    std::shared_ptr<KTUIValueSelectorWithTextFieldController> editor;
    if (row == Row::Password) {
        editor = make<PasswordEditor>();
        editor->setTitle(localizedText(u"Password"_s));
        editor->setText(m_password);
        // Only the encrypted form is known here, as after editSetting. The field stays empty until
        // readPassword has the plain one.
        if (m_password.isEmpty() && !m_encryptedPassword.isEmpty())
            readPassword(editor->textField());
    } else {
        editor = make<KTUIValueSelectorWithTextFieldController>();
        editor->setTitle(nameOf(row));
        editor->setMaxNumberOfValuesInUserDefaults(MostRecentTexts);
        // Recent addresses and subjects are kept under a key each. The password editor above is
        // given none.
        editor->setUserDefaultsKeyForValues(row == Row::To ? EmailAddressesKey : EmailTitlesKey);
        editor->setText(row == Row::To ? m_to : m_subject);
    }
    editor->setDelegate(sharedFrom(this));
    if (const auto navigation = navigationController())
        navigation->push(editor);
    else
        present(make<NavigationController>(editor));
}

void Selector::takeEditedValue(const QString &text) {
    if (m_editedRow == Row::To) {
        setToString(text);
    } else if (m_editedRow == Row::Password) {
        return takeEditedPassword(text);
    } else {
        // The next memo has another name.
        QVariantList titles = Defaults::standard().array(EmailTitlesKey);
        // With "Minutes" both as the latest title and as the first item's name, the stored list
        // begins with "$n" afterwards, while this mail keeps "Minutes" as its subject.
        if (!m_items.isEmpty() && !titles.isEmpty() && titles.first() == m_items.first()->name()) {
            titles.first() = u"$n"_s;
            Defaults::standard().set(EmailTitlesKey, titles);
        }
        setTitleString(text);
    }
    updateSetDestination();
}

void Selector::readPassword(TextField *field) {
    field->setPlaceholderText(localizedText(u"Send-KeptPassword"_s));
    KTNSLockCodesManager::withSecret(KTNSLockCodesManager::Needs::ExistingSecret,
        whileAlive(this, [field = QPointer(field)](Selector &self, const Error &error) {
            // The editor may be gone by now, or the user may have typed something, which then has
            // precedence. Setting m_password as well makes takeEditedPassword see an untouched
            // field as no change.
            const QString password = error ? QString() : decryptedPassword(self.destination());
            if (password.isEmpty() || !field || !field->text().isEmpty())
                return;
            self.m_password = password;
            field->setText(password);
            field->setPlaceholderText({});
        }));
}

void Selector::takeEditedPassword(const QString &text) {
    // One that couldn't be read stays until there is another.
    if (text == m_password && (!text.isEmpty() || !m_encryptedPassword.isEmpty()))
        return;
    // Emptying the field needs no secret, and outside of a setting nothing is stored, so the text
    // can be taken as it is.
    if (!isSetting() || text.isEmpty()) {
        setEncryptionPassword(text);
        return updateSetDestination();
    }
    // Holds the selector itself, unlike readPassword, so that a password confirmed just before
    // closing still gets into the setting. On failure the former one stays.
    KTNSLockCodesManager::withSecret(
        KTNSLockCodesManager::Needs::AnySecret, [self = sharedFrom(this), text](const Error &problem) {
            Error error = problem;
            const QString encrypted = error ? QString() : KTNSLockCodesManager::encryptString(text, &error);
            if (encrypted.isEmpty())
                return UserAlert::ofFailure(localizedText(u"Send-NotSet"_s), error).present();
            self->setEncryptionPassword(text);
            // Comes after setEncryptionPassword, so that nothing done there to the encrypted form
            // can replace the new one.
            self->m_encryptedPassword = encrypted;
            self->updateSetDestination();
        });
}

// Changes only a destination that is set already and is of the kind now shown. A mail is rebuilt
// from the fields; a server keeps its account and takes over just the password and the encryption.
void Selector::updateSetDestination() {
    if (!isSetting() || settingValue().isEmpty())
        return;
    SendDestination set = destinationFromSendURLString(settingValue());
    if (set.isEmail != (m_type == Type::Email))
        return;
    if (set.isEmail)
        set = destination();
    set.password = m_password;
    set.encryptedPassword = m_encryptedPassword;
    set.encryptionType = m_encryptionType;
    chooseDestination(set);
}
