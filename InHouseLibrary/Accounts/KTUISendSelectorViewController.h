#pragma once

#include "InHouseLibrary/Accounts/KTUIAccountSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendDestination.h"
#include "InHouseLibrary/Accounts/SendItem.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

class DispatchQueue;

/// What is sent, and where to.
struct SendRequest {
    /// Null for a mail.
    KTACAccount::Pointer account;
    /// Its addresses don't count where there is an account.
    SendDestination destination;
    QList<SendItem::Pointer> items;
    /// HTML: the text of a mail, or of a note. Null for none.
    QString body;
};

/// Chooses where files go, and sends them.
///
/// The class operations send with or without the screen. They answer at once with one progress for each item,
/// in order, which ends when the item has arrived or failed. One alert tells of what couldn't be sent, if a
/// controller is given.
class KTUISendSelectorViewController : public KTUIAccountSelectorViewController {
public:
    using Progresses = QList<KTNSProgress::Pointer>;
    using Controller = std::shared_ptr<ViewController>;

    /// Where files are sent and packed. Jobs run side by side.
    static const std::shared_ptr<DispatchQueue> &sendQueue();

    // Destinations as texts: "DefaultSendServer" is one.

    /// Null for an account without an identifier, and, with an error, when the password can't be encrypted.
    static QString sendURLString(const SendDestination &destination, Error *error = nullptr);
    /// Also reads what former versions have stored. False when the password can't be decrypted: then nothing
    /// may be sent there. The rest is read all the same.
    static bool extractFromSendURLString(
        const QString &text, SendDestination *destination, Error *error = nullptr);
    /// By its identifier, else by its title. Null when there is none.
    static KTACAccount::Pointer accountForServerIdentifier(const QString &identifier);
    /// For the user. Null for an empty text, and for an account that has gone.
    static QString descriptionForSendURLString(const QString &text);
    static QString descriptionForDefaultServer();

    // Sending. Main thread.

    /// Nothing when there is no default destination. The error tells why one that is set can't be used: its
    /// account has gone, or its password can't be read.
    static Progresses sendToDefaultServer(const QString &mailBody, const QList<SendItem::Pointer> &items,
        const Controller &usingViewController, Error *error = nullptr);
    /// By mail, to an account, or first into an encrypted archive.
    static Progresses send(const SendRequest &request, const Controller &usingViewController);
    /// To the request's account, each file as it is.
    static Progresses sendToServer(const SendRequest &request, const Controller &usingViewController);
    /// By mail, each file as it is.
    static Progresses sendToEmailAddresses(const SendRequest &request, const Controller &usingViewController);

    /// From now on a failure of the progress is told to the user; failures that come while the alert stands
    /// join it.
    static void addUploadErrorMessageHandler(const KTNSProgress::Pointer &progress, const QString &fileName,
        const Controller &usingViewController);
};
