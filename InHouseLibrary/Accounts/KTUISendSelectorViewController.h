#pragma once

#include "InHouseLibrary/Accounts/KTUIAccountSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendDestination.h"
#include "InHouseLibrary/Accounts/SendItem.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "Platform/Kernel/MainLoop.h"

class DispatchQueue;
class TextField;

/// What is sent, and where to.
struct SendRequest {
    /// Null for a mail.
    KTACAccount::Pointer account;
    /// Its addresses don't count where there is an account.
    SendDestination destination;
    QList<SendItem::Pointer> items;
    /// HTML ahead of what the items say of themselves, in a mail or a note. Accounts of notes get a note only
    /// if it isn't null.
    QString body = {};
    /// The archive of the items that an earlier run has begun to send, and its name there. It isn't packed
    /// anew.
    Url packedArchive = {};
    QString archiveName = {};
};

class KTUISendSelectorViewController;

/// Whoever shows the send screen.
class KTUISendSelectorViewControllerDelegate {
public:
    virtual ~KTUISendSelectorViewControllerDelegate() = default;
    /// The screen is about to leave; what it answers of the choice stands.
    virtual void sendSelectorWillDisappear(KTUISendSelectorViewController *) = 0;
    /// False keeps the archive's password closed.
    virtual bool sendSelectorWillEditEncryptionPassword(KTUISendSelectorViewController *) { return true; }
};

/// Chooses where files go, and sends them.
///
/// The screen offers mail, storage accounts and other programs. Opened from the settings, it chooses the
/// default destination instead. What is sent goes on when the screen has left.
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
    /// Waits for the keyring only if the password isn't encrypted yet.
    static QString sendURLString(const SendDestination &destination, Error *error = nullptr);
    /// Also reads what former versions have stored. The password stays encrypted.
    static SendDestination destinationFromSendURLString(const QString &text);
    /// Null, with an error, when it can't be decrypted: then nothing may be sent there. Waits for the
    /// keyring.
    static QString decryptedPassword(const SendDestination &destination, Error *error = nullptr);
    /// By its identifier, else by its title. Null when there is none.
    static KTACAccount::Pointer accountForServerIdentifier(const QString &identifier);
    /// For the user. Null for an empty text, and for an account that has gone.
    static QString descriptionForSendURLString(const QString &text);
    static QString descriptionForDefaultServer();

    // Sending. Main thread.

    /// Nothing when there is no default destination, or, with an error, when its account has gone.
    static Progresses sendToDefaultServer(const QString &mailBody, const QList<SendItem::Pointer> &items,
        const Controller &usingViewController, Error *error = nullptr);
    /// By mail, to an account, or first into an encrypted archive.
    static Progresses send(const SendRequest &request, const Controller &usingViewController);
    /// To the request's account, each file as it is.
    static Progresses sendToServer(const SendRequest &request, const Controller &usingViewController);
    /// By mail, each file as it is.
    static Progresses sendToEmailAddresses(const SendRequest &request, const Controller &usingViewController);

    /// From now on a failure of the progress is told to the user; failures that come while the alert stands
    /// join it. SendItem::retry() says whether it's for the user.
    static void addUploadErrorMessageHandler(const KTNSProgress::Pointer &progress, const QString &fileName,
        const Controller &usingViewController, const std::weak_ptr<SendItem> &item = {});
    /// Something is on a server: what is told once is then told anew. Any thread.
    static void noteArrival();

    /// With every "$t" and "$n" replaced by the name.
    static QString subjectFromFormat(const QString &format, const QString &titleName);
    /// By the first name, without the extension of a sound file. As it is where there is no name.
    static QString subjectFromFormat(const QString &format, const QStringList &titleNames);

    // The screen.

    enum class Type { None, Email, Server, More };

    using KTUIAccountSelectorViewController::KTUIAccountSelectorViewController;
    void init();
    /// The screen is its own.
    void setDelegate(std::weak_ptr<KTUIValueSelectorControllerDelegate> delegate) = delete;
    void setSendSelectorDelegate(std::weak_ptr<KTUISendSelectorViewControllerDelegate> delegate) {
        m_sendDelegate = std::move(delegate);
    }
    /// What is sent. The subject takes its name.
    void setItems(const QList<SendItem::Pointer> &items);
    /// HTML.
    void setMailBody(const QString &body) { m_mailBody = body; }

    // What is offered. There is mail at first where the desktop has it.
    void setShowsSendMail(bool shows);
    void setShowsSendToAccount(bool shows);
    /// Not in the settings.
    void setShowsSendToApp(bool shows);
    void setShowsEncryptionOption(bool shows);
    void setCanEditAccounts(bool can);

    Type type() const { return m_type; }
    /// The nearest one that is offered.
    void setType(Type type, bool animated = false);
    /// For the next time.
    void saveType() const;
    void restoreType(bool animated = false);

    /// The recipients, separated by commas. Those used last, at first.
    const QString &toString() const { return m_to; }
    void setToString(const QString &recipients);
    const QString &titleString() const { return m_subject; }
    void setTitleString(const QString &subject);
    /// AES-256 at first.
    void setEncryptionType(int type) { m_encryptionType = type; }
    const QString &encryptionPassword() const { return m_password; }
    void setEncryptionPassword(const QString &password);

    // What has come of it, for the delegate. A mail counts once it stands before the user.
    bool serverWasSelected() const { return m_serverWasSelected; }
    const QString &descriptionForSelectedServer() const { return m_serverDescription; }
    const Progresses &progresses() const { return m_sendProgresses; }

    void editSetting(const QVariantMap &setting, const ObjectPointer &helper) override;
    QString descriptionForSetting(const QVariantMap &setting, const QVariantMap &defaults) const override;
    QString pageViewName() const override { return u"Share"_s; }
    void valueSelectorControllerDidSelectValue(KTUIValueSelectorController *, const QVariant &value) override;
    void valueSelectorControllerDidCancel(KTUIValueSelectorController *) override;
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void setEditing(bool isEditing, bool animated = false) override;

    int numberOfSections(TableView *) override { return 5; }
    int numberOfRows(TableView *table, int section) override;
    TableViewCell *cellForRow(TableView *table, const IndexPath &path) override;
    QVariant elementForRow(TableView *table, const IndexPath &path) override;
    QString titleForHeader(TableView *table, int section) override;
    QString titleForFooter(TableView *table, int section) override;
    int heightForRow(TableView *table, const IndexPath &path) override;
    bool shouldHighlightRow(TableView *table, const IndexPath &path) override;
    bool canEditRow(TableView *table, const IndexPath &path) override;
    void didSelectRow(TableView *table, const IndexPath &path) override;

protected:
    /// Something is on its way.
    virtual void setSendProgresses(const Progresses &progresses) { m_sendProgresses = progresses; }
    /// Tells the delegate, and leaves.
    void disappearAnimated(bool animated = true);
    bool showsDiscoveredServices() const override;

private:
    enum class Row { None, Segments, To, Subject, Password, SendMail, App, NoDefault };
    class ButtonCell;
    /// The rows of a section that shows no accounts.
    QList<Row> rowsIn(int section) const;
    Row rowAt(const IndexPath &path) const { return rowsIn(path.section).value(path.row, Row::None); }
    bool showsAccountsIn(int section) const;
    static QString nameOf(Row row);
    TableViewCell *valueCell(TableView *table, Row row);
    QList<Type> shownTypes() const;
    void offerDidChange();
    void setBusy(bool isBusy);

    SendDestination destination() const;
    std::shared_ptr<ViewController> presenter();
    void sendToAccount(const KTACAccount::Pointer &account);
    void sendByEmail();
    void sendToApp();
    /// Once all have ended, leaves if any of them was sent.
    void follow(const Progresses &progresses, const QString &description);
    /// Those who write their mails there can drag what is sent. Empty on phones, where that can't be done.
    static QString noteForBrowsers();
    void showValueEditor(Row row);
    void takeEditedValue(const QString &text);
    /// Puts the stored one into the field as soon as the keyring has answered.
    void readPassword(TextField *field);
    void takeEditedPassword(const QString &text);
    /// What is set already goes by the new values at once.
    void updateSetDestination();

    // In the settings.
    bool isSetting() const { return !relatedSetting().isEmpty(); }
    static QString valueForSetting(const QVariantMap &setting, const QVariantMap &defaults);
    QString settingValue() const { return valueForSetting(relatedSetting(), *defaults()); }
    bool isChosen(const IndexPath &path) const;
    /// Puts it among the settings.
    void chooseDestination(const SendDestination &destination);
    void chooseNoDestination();

    // What was entered lately, the newest first.
    inline static const QString EmailAddressesKey = u"KTUISendSelectorViewControllerEmailAddresses"_s;
    inline static const QString EmailTitlesKey = u"KTUISendSelectorViewControllerEmailTitles"_s;

    std::weak_ptr<KTUISendSelectorViewControllerDelegate> m_sendDelegate;
    QList<SendItem::Pointer> m_items;
    QString m_mailBody, m_to, m_subject, m_password, m_encryptedPassword, m_serverDescription;
    Progresses m_sendProgresses;
    class SegmentsCell *m_segments = nullptr;
    Type m_type = Type::None;
    Row m_editedRow = Row::None;
    int m_encryptionType = SendEncryptionAES256;
    bool m_showsMail = true, m_showsAccounts = true, m_showsApp = true, m_showsEncryption = false;
    bool m_canEditAccounts = true, m_canBrowse = true, m_serverWasSelected = false, m_isBusy = false;
    Timer m_leaving;
};
