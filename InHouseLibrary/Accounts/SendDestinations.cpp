#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Values/TextExtensions.h"
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "Platform/Settings/Defaults.h"

using Selector = KTUISendSelectorViewController;

namespace {
const QString defaultServerKey = u"DefaultSendServer"_s;
const QString emailScheme = u"mailto"_s, accountScheme = u"uploadto"_s;

QString defaultServer() {
    return Defaults::standard().string(defaultServerKey);
}
} // namespace

QString Selector::sendURLString(const SendDestination &destination, Error *error) {
    if (!destination.isEmail && destination.addresses.isEmpty())
        return {};
    QStringList items;
    const auto add = [&](const QString &name, const QString &value) {
        items << name + u'=' + percentEncoded(value, UrlCharacters::unreserved);
    };
    if (!destination.subject.isEmpty())
        add(u"subject"_s, destination.subject);
    if (!destination.password.isEmpty()) {
        const QString password = KTNSLockCodesManager::encryptString(destination.password, error);
        if (password.isEmpty())
            return {};
        add(u"password"_s, password);
        add(u"encryption"_s, QString::number(destination.encryptionType));
    }
    const QString address = (destination.isEmail ? emailScheme : accountScheme) + u':' +
                            KT_stringBySanitizingURLFileName(destination.addresses);
    return items.isEmpty() ? address : address + u'?' + items.join(u'&');
}

bool Selector::extractFromSendURLString(const QString &text, SendDestination *destination, Error *error) {
    const Url url = Url::fromString(text);
    const QString scheme = url.scheme().toLower();
    destination->isEmail = scheme == emailScheme;
    if (!destination->isEmail && scheme != accountScheme) {
        destination->addresses = text;
        return true;
    }
    if (const QString addresses = percentDecoded(url.encodedPath()); !addresses.isEmpty())
        destination->addresses = addresses;
    destination->encryptionType = SendEncryptionNone;
    const QVariantMap items = KT_parameterDictionary(url.encodedQuery());
    if (items.contains(u"subject"_s))
        destination->subject = items[u"subject"_s].toString();
    if (items.contains(u"encryption"_s))
        destination->encryptionType = items[u"encryption"_s].toInt();
    const QString password = items[u"password"_s].toString();
    destination->password =
        password.isEmpty() ? password : KTNSLockCodesManager::decryptString(password, error);
    return password.isEmpty() || !destination->password.isEmpty();
}

KTACAccount::Pointer Selector::accountForServerIdentifier(const QString &identifier) {
    const auto accounts = KTACAccountStore::sharedStore()->accounts();
    for (const auto property : {&KTACAccount::identifier, &KTACAccount::title})
        for (const auto &account : accounts)
            if (!identifier.isEmpty() && (account.get()->*property)() == identifier)
                return account;
    return nullptr;
}

QString Selector::descriptionForSendURLString(const QString &text) {
    SendDestination destination;
    // What is shown holds no password.
    extractFromSendURLString(text, &destination);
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
    if (text.isEmpty())
        return {};
    SendRequest request{.items = items, .body = mailBody};
    if (!extractFromSendURLString(text, &request.destination, error)) {
        if (error)
            *error = Error(CocoaErrorDomain, CocoaError::FileReadNoPermission,
                localizedText(u"Send-UnreadablePassword"_s))
                         .withUnderlying(*error);
        return {};
    }
    if (!request.destination.isEmail) {
        request.account = accountForServerIdentifier(request.destination.addresses);
        if (!request.account) {
            fail(error,
                Error(CocoaErrorDomain, CocoaError::FileNoSuchFile, localizedText(u"Send-AccountGone"_s)));
            return {};
        }
    }
    return send(request, usingViewController);
}
