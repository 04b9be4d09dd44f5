/*
 * Makes an account out of a folder that the user picks in a dialog. Both outcomes of the dialog
 * lead to endLinking(), and the end of the link from elsewhere closes the dialog. The chosen
 * folder is kept as an address in the credential.
 */
#include "InHouseLibrary/Accounts/KTACAccountLinkerSecurityScopedURL.h"

#include "InHouseLibrary/Accounts/KTACAccountTypeSecurityScopedURL.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Interface/ViewController.h"
#include "Platform/Linux/FileDialogs.h"

#include <QFileDialog>

void KTACAccountLinkerSecurityScopedURL::presentLinkingControllerFromViewController(
    const std::shared_ptr<ViewController> &controller, const Completion &completion) {
    beginLinking(controller, completion);
    auto *dialog =
        new QFileDialog(controller ? controller->view()->window() : nullptr, localizedText(u"DirName"_s));
    m_dialog = dialog;
    dialog->setFileMode(QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly);
    QObject::connect(dialog, &QFileDialog::fileSelected, [self = sharedFrom(this)](const QString &path) {
        Error error;
        const bool isLinked = self->linkToFolder(Url::fromFilePath(path, true), &error);
        self->endLinking(isLinked, error);
    });
    // Closing a visible dialog rejects it as well, so linkingDidEnd() leads back here. By then the
    // completion is gone and nothing is reported twice.
    QObject::connect(dialog, &QFileDialog::rejected,
        [self = sharedFrom(this)] { self->endLinking(false, Error::cocoa(CocoaError::UserCancelled)); });
    FileDialogs::show(dialog);
}

void KTACAccountLinkerSecurityScopedURL::linkingDidEnd() {
    // The pointer turns null by itself once Qt has deleted the dialog.
    if (m_dialog)
        m_dialog->close();
}

void KTACAccountLinkerSecurityScopedURL::unlinkAccountCompletion(const Completion &completion) {
    account()->setCredential({});
    // The address was derived from the folder, so it goes with it; title and user name stay.
    account()->setServerAddress({});
    if (completion)
        completion(true, {});
}

bool KTACAccountLinkerSecurityScopedURL::linkToFolder(const Url &folder, Error *error) const {
    // Comes first, so that a folder without an address leaves the account untouched.
    const QString address = KTACAccountTypeSecurityScopedURL::serverAddressForFolder(folder, error);
    if (address.isNull())
        return false;
    account()->setServerAddress(address);
    account()->setCredential(KTACAccountCredential{.stringURL = folder.toString()});
    const QString name = folder.lastPathComponent();
    const auto type = account()->accountType();
    // Only a title that is still the type's name gives way to the folder's; one that the user has
    // entered stays.
    if (type && account()->title() == type->name())
        account()->setTitle(name);
    account()->setUsername(name);
    return true;
}
