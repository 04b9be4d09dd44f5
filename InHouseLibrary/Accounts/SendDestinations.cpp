/*
 * Turns a destination into a line of text and back, and sends to the one that the settings keep in
 * this form. The text is a scheme, the addresses and a query with subject, password and encryption
 * type. The password stays encrypted when the text is read, until decryptedPassword() is asked for
 * it. The descriptions and sendToDefaultServer() read the text first and then look up the account
 * that it names.
 */
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Settings/Defaults.h"

using Selector = KTUISendSelectorViewController;

namespace {
const QString emailScheme = u"mailto"_s, accountScheme = u"uploadto"_s;

QString defaultServer() {
    return Defaults::standard().string(KTNSLockCodesManagerDestinationKey);
}
} // namespace

QString Selector::sendURLString(const SendDestination &destination, Error *error) {
    // A mail can do without addresses, but an account has to be named. The error stays untouched
    // here.
    if (!destination.isEmail && destination.addresses.isEmpty())
        return {};
    QStringList items;
    const auto add = [&](const QString &name, const QString &value) {
        // A sign such as "&" in a value would split the query: the subject "Q&A" is written as
        // "Q%26A".
        items << name + u'=' + percentEncoded(value, UrlCharacters::unreserved);
    };
    if (!destination.subject.isEmpty())
        add(u"subject"_s, destination.subject);
    if (destination.isArchive()) {
        // A destination that was read from a text is written back with the same encrypted
        // password, which needs no decryption.
        const QString password = destination.encryptedPassword.isEmpty()
                                     ? KTNSLockCodesManager::encryptString(destination.password, error)
                                     : destination.encryptedPassword;
        // Better no text than one without the password: read back, it would no longer ask for an
        // archive, and the files would go unprotected.
        if (password.isEmpty())
            return {};
        add(u"password"_s, password);
        add(u"encryption"_s, QString::number(destination.encryptionType));
    }
    const QString address = (destination.isEmail ? emailScheme : accountScheme) + u':' +
                            KT_stringBySanitizingURLFileName(destination.addresses);
    return items.isEmpty() ? address : address + u'?' + items.join(u'&');
}

SendDestination Selector::destinationFromSendURLString(const QString &text) {
    const Url url = Url::fromString(text);
    const QString scheme = url.scheme().toLower();
    const bool isEmail = scheme == emailScheme;
    // A text with neither scheme is taken whole as an account's identifier or title, so "Work"
    // finds the account of that name.
    if (!isEmail && scheme != accountScheme)
        return {.addresses = text};
    // What the query lacks comes out as an empty string or 0, which is SendEncryptionNone.
    const QVariantMap items = KT_parameterDictionary(url.encodedQuery());
    return {.isEmail = isEmail,
        .addresses = percentDecoded(url.encodedPath()),
        .subject = items[u"subject"_s].toString(),
        .encryptionType = items[u"encryption"_s].toInt(),
        .encryptedPassword = items[u"password"_s].toString()};
}

QString Selector::decryptedPassword(const SendDestination &destination, Error *error) {
    // A plain password wins. With neither of them the answer is empty and no error is set.
    if (!destination.password.isEmpty() || destination.encryptedPassword.isEmpty())
        return destination.password;
    // Kept apart from the caller's error, since it decides below which one the caller gets, and
    // goes along as its cause.
    Error problem;
    const QString password = KTNSLockCodesManager::decryptString(destination.encryptedPassword, &problem);
    if (!password.isEmpty())
        return password;
    const bool isLocked = KTNSLockCodesManager::isSecretOutOfReach(problem);
    // Only a locked one may be read another time.
    const auto code = isLocked ? CocoaError::FileReadNoPermission : CocoaError::FileReadCorruptFile;
    fail(error, Error(CocoaErrorDomain, code,
                    localizedText(isLocked ? u"Send-LockedArchivePassword"_s : u"Send-UnreadablePassword"_s))
                    .withUnderlying(problem));
    return {};
}

KTACAccount::Pointer Selector::accountForServerIdentifier(const QString &identifier) {
    const auto accounts = KTACAccountStore::sharedStore()->accounts();
    // All identifiers are compared before the first title, so an account titled like another one's
    // identifier can't take its place. Of several with the same title, the first in the store is
    // taken.
    for (const auto property : {&KTACAccount::identifier, &KTACAccount::title})
        for (const auto &account : accounts)
            if (!identifier.isEmpty() && (account.get()->*property)() == identifier)
                return account;
    return nullptr;
}

QString Selector::descriptionForSendURLString(const QString &text) {
    const SendDestination destination = destinationFromSendURLString(text);
    if (destination.isEmail)
        return destination.addresses;
    const auto account = accountForServerIdentifier(destination.addresses);
    return account ? KT_absoluteStringWithoutCredentials(account->serviceURL()) : QString();
}

QString Selector::descriptionForDefaultServer() {
    return descriptionForSendURLString(defaultServer());
}

Selector::Progresses Selector::sendToDefaultServer(const QString &mailBody,
    const QList<SendItem::Pointer> &items, const Controller &usingViewController, Error *error) {
    const QString text = defaultServer();
    // Without a default the list is empty and the error untouched. An account that is gone gives
    // an empty list, too, but with an error.
    if (text.isEmpty())
        return {};
    SendRequest request{.destination = destinationFromSendURLString(text), .items = items, .body = mailBody};
    if (!request.destination.isEmail) {
        // send() takes a request without an account for a mail, so a missing account has to stop
        // here.
        request.account = accountForServerIdentifier(request.destination.addresses);
        if (!request.account) {
            fail(error,
                Error(CocoaErrorDomain, CocoaError::FileNoSuchFile, localizedText(u"Send-AccountGone"_s)));
            return {};
        }
    }
    return send(request, usingViewController);
}
