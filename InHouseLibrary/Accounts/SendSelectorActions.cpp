#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendCopies.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Interface/Alerts/KTUIAlertControllerManager.h"
#include "InHouseLibrary/Interface/Lists/KTUIValueSelectorWithTextFieldController.h"
#include "Platform/Interface/NavigationController.h"
#include "Platform/Interface/TextField.h"
#include "Platform/Linux/OtherPrograms.h"
#include "Platform/Settings/Defaults.h"

using Selector = KTUISendSelectorViewController;

namespace {
constexpr double LeavingDelay = 0.1;
constexpr qsizetype MostRecentTexts = 20;

/// Lists no passwords below the field.
class PasswordEditor : public KTUIValueSelectorWithTextFieldController {
public:
    void init() { textField()->setEchoMode(QLineEdit::Password); }
    void confirmSelectedValue() override {
        textField()->endEditing();
        KTUIValueSelectorController::confirmSelectedValue();
    }
};
} // namespace

// Sending

SendDestination Selector::destination() const {
    return {m_type == Type::Email, m_to, m_subject, m_password, m_encryptionType};
}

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
        // Several lie beside each other, for the user to take from there.
        if (copies.paths.size() == 1)
            openWithOtherProgram(copies.paths.first(), completion);
        else
            showInFolder(copies.paths.first(), completion);
    });
}

void Selector::follow(const Progresses &progresses, const QString &description) {
    setBusy(true);
    setSendProgresses(progresses);
    const auto waiting = std::make_shared<qsizetype>(progresses.size());
    const auto ended = whileAlive(this, [=](Selector &self) {
        if (--*waiting > 0)
            return;
        self.setBusy(false);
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
    if (showsAccountsIn(path.section))
        return KTUIAccountSelectorViewController::didSelectRow(table, path);
    table->deselectRow(path, true);
    const Row row = rowAt(path);
    if (row == Row::To || row == Row::Subject || row == Row::Password)
        return showValueEditor(row);
    if (isSetting()) {
        const bool isSet = row == Row::NoDefault || chooseDestination(destination());
        if (row == Row::NoDefault)
            chooseNoDestination();
        if (isSet)
            disappearAnimated();
        return;
    }
    if (m_isBusy || m_items.isEmpty())
        return;
    if (row == Row::SendMail)
        sendByEmail();
    else if (row == Row::App)
        sendToApp();
}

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
    if (chooseDestination({false, account->identifier(), {}, m_password, m_encryptionType}))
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
    m_editedRow = row;
    std::shared_ptr<KTUIValueSelectorWithTextFieldController> editor;
    if (row == Row::Password) {
        editor = make<PasswordEditor>();
        editor->setTitle(localizedText(u"Password"_s));
        editor->setText(m_password);
    } else {
        editor = make<KTUIValueSelectorWithTextFieldController>();
        editor->setTitle(nameOf(row));
        editor->setMaxNumberOfValuesInUserDefaults(MostRecentTexts);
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
        setEncryptionPassword(text);
    } else {
        // The next memo has another name.
        QVariantList titles = Defaults::standard().array(EmailTitlesKey);
        if (!m_items.isEmpty() && !titles.isEmpty() && titles.first() == m_items.first()->name()) {
            titles.first() = u"$n"_s;
            Defaults::standard().set(EmailTitlesKey, titles);
        }
        setTitleString(text);
    }
    if (!isSetting() || settingValue().isEmpty())
        return;
    // What is set already goes by the new value at once.
    SendDestination set;
    extractFromSendURLString(settingValue(), &set);
    if (set.isEmail != (m_type == Type::Email))
        return;
    if (set.isEmail)
        set = destination();
    set.password = m_password;
    set.encryptionType = m_encryptionType;
    chooseDestination(set);
}
