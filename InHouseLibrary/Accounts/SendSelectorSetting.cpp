/*
 * Lets the selector edit a setting whose value is a destination written as text, empty for none.
 * editSetting reads the text into the fields, isChosen compares the rows with it, and the two
 * choosing methods write a new one into defaults(). Values found there go before those in the
 * standard defaults.
 */
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Settings/Defaults.h"

using Selector = KTUISendSelectorViewController;

// Asks for the key, not for a value: an empty text in `defaults` means that the user wants none,
// and must hide what is stored.
QString Selector::valueForSetting(const QVariantMap &setting, const QVariantMap &defaults) {
    const QString key = setting.value(u"Key"_s).toString();
    return defaults.contains(key) ? defaults.value(key).toString() : Defaults::standard().string(key);
}

QString Selector::descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const {
    const QString value = valueForSetting(setting, defaults);
    if (value.isEmpty())
        return localizedText(u"None"_s);
    const SendDestination destination = destinationFromSendURLString(value);
    if (destination.isEmail)
        return destination.addresses.isEmpty() ? localizedText(u"Send-EmailEach"_s) : destination.addresses;
    const auto account = accountForServerIdentifier(destination.addresses);
    if (account)
        return account->title();
    // Former versions stored what the user called it.
    return destination.addresses == value ? value : localizedText(u"Send-DestinationGone"_s);
}

void Selector::editSetting(const QVariantMap &setting, const ObjectPointer &helper) {
    KTUIAccountSelectorViewController::editSetting(setting, helper);
    // The settings have a way back.
    setShowsCancelButton(false);
    // A text counts as yes whatever it says, even "0", while a number 0 or false counts as no. A
    // missing key leaves the flag as it was.
    const auto read = [&setting](const QString &key, bool *flag) {
        const QVariant value = setting.value(key);
        if (value.isValid())
            *flag = value.metaType() == QMetaType::fromType<QString>() || value.toBool();
    };
    read(u"ShowsSendMail"_s, &m_showsMail);
    read(u"ShowsSendToAccount"_s, &m_showsAccounts);
    read(u"CanBrowseBonjour"_s, &m_canBrowse);
    // In a setting, didSelectRow would store destination() for this row, which can't name a
    // program.
    m_showsApp = false;
    const QString value = settingValue();
    const SendDestination destination = destinationFromSendURLString(value);
    if (destination.isEmail) {
        m_to = destination.addresses;
        m_subject = destination.subject;
    }
    // The setting brings only the encrypted form; readPassword gets the plain one when its editor
    // is opened.
    m_password.clear();
    m_encryptedPassword = destination.encryptedPassword;
    // A destination without encryption leaves the type as it was.
    if (destination.encryptionType != SendEncryptionNone)
        m_encryptionType = destination.encryptionType;
    setType(destination.isEmail || value.isEmpty() ? Type::Email : Type::Server);
    offerDidChange();
}

bool Selector::isChosen(const IndexPath &path) const {
    const QString value = settingValue();
    const SendDestination destination = destinationFromSendURLString(value);
    if (destination.isEmail)
        return rowAt(path) == Row::SendMail;
    const auto account = value.isEmpty() ? nullptr : accountForServerIdentifier(destination.addresses);
    const auto shown = displayedAccountList();
    const bool isShown = account && std::any_of(shown.begin(), shown.end(), [&account](const auto &other) {
        return other->identifier() == account->identifier();
    });
    if (const auto here = accountAtIndexPath(path); here && m_type == Type::Server)
        return account && here->identifier() == account->identifier();
    // Also marked when the stored account isn't in the list, for instance after its removal. While
    // the mail rows are shown, a stored server marks nothing.
    return rowAt(path) == Row::NoDefault && (value.isEmpty() || (m_type == Type::Server && !isShown));
}

void Selector::chooseDestination(const SendDestination &destination) {
    const QString text = sendURLString(destination);
    defaults()->insert(relatedSetting().value(u"Key"_s).toString(), text);
    m_serverWasSelected = true;
    m_serverDescription = descriptionForSendURLString(text);
    reload();
}

void Selector::chooseNoDestination() {
    // The key stays, with an empty text. If it were removed, valueForSetting would fall back to
    // the stored destination.
    defaults()->insert(relatedSetting().value(u"Key"_s).toString(), QString());
    m_serverWasSelected = true;
    m_serverDescription.clear();
}
