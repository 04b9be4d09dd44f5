#include "InHouseLibrary/Accounts/SendRun.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/AccountRepair.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Files/FileCoordinator.h"

SendRun::SendRun(
    const SendRequest &request, const KTUISendSelectorViewController::Progresses &progresses, bool mayAskUser)
    : m_request(request)
    , m_progresses(progresses)
    , m_account(request.account)
    , m_mayAsk(mayAskUser) {}

void SendRun::run() {
    // The passwords may have to be unlocked first.
    if (m_account->isCredentialPending())
        KTACAccountStore::sharedStore()->accounts();
    for (qsizetype i = 0; i < m_request.items.size(); ++i) {
        SendItem &item = *m_request.items[i];
        const Progress &progress = m_progresses[i];
        // Keeps it from ending between two files.
        const Progress step = progress->addSyncSubprogress();
        Error error;
        if (sendItem(item, progress, &error))
            step->setProgressFinishedWithError();
        else
            step->setProgressFailedWithError(error);
    }
}

bool SendRun::sendItem(SendItem &item, const Progress &progress, Error *error) {
    if (progress->isCanceled())
        return fail(error, Error::cocoa(CocoaError::UserCancelled));
    const SendItem::Contents contents = item.contents(progress, error);
    if (contents.files.isEmpty())
        return false;
    const QStringList names = m_names.take(contents);
    QList<Progress> steps;
    for (qsizetype i = 0; i < names.size(); ++i) {
        steps << KTNSProgress::uploadingProgress(names[i]);
        steps[i]->setCancelable(true);
        steps[i]->setMaxProgress(float(std::max<quint64>(KT_sizeOfItemAtURL(contents.files[i].url), 1)));
        progress->addSubprogress(steps[i]);
    }
    bool haveAllArrived = true;
    for (qsizetype i = 0; i < names.size(); ++i) {
        if (haveAllArrived && i == names.size() - 1)
            item.willSendLastFile();
        Error fileError;
        if (sendFile(contents.files[i].url, names[i], progress, steps[i], &fileError))
            continue;
        if (std::exchange(haveAllArrived, false))
            fail(error, fileError);
    }
    item.didSend(haveAllArrived);
    return haveAllArrived;
}

bool SendRun::sendFile(
    const Url &file, const QString &name, const Progress &itemProgress, Progress progress, Error *error) {
    KTAKAnalyticsHelper::logEvent(QStringLiteral("Share/File sent"), QStringLiteral("Destination"),
        m_account->accountType() ? m_account->accountType()->identifier() : QStringLiteral(""));
    for (;;) {
        Error reason;
        if (sendOnce(file, name, progress, &reason))
            return true;
        if (!progress->isStopped())
            progress->setProgressFailedWithError(reason);
        if (!isRefusedLogin(reason) || itemProgress->isCanceled() || !m_mayAsk)
            return fail(error, reason);
        const auto repaired = repairAccount(m_account, itemProgress);
        // The other items would ask the same.
        m_mayAsk = bool(repaired);
        if (!repaired)
            return fail(error, reason);
        m_account = repaired;
        itemProgress->ignoreFailedSubprogress(progress);
        progress = KTNSProgress::uploadingProgress(name);
        progress->setCancelable(true);
        itemProgress->addSubprogress(progress);
    }
}

bool SendRun::sendOnce(const Url &file, const QString &name, const Progress &progress, Error *error) {
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    if (!store)
        return fail(error, Error(CocoaErrorDomain, CocoaError::FeatureUnsupported,
                               localizedText(QStringLiteral("Send-AccountGone"))));
    if (m_account->isCredentialPending())
        return fail(error, Error(CocoaErrorDomain, CocoaError::FileReadNoPermission,
                               localizedText(QStringLiteral("Send-LockedPasswords"))));
    bool hasArrived = false;
    const auto send = [&](const Url &place) {
        const quint64 size = KT_sizeOfItemAtURL(place);
        const Url sent = store->urlForCreatingFileAtURL(
            m_account->serviceURL().appendingPathComponent(name), place, {}, error, progress);
        if (!sent)
            return;
        // A server may take a file and lack the room for it. Some tell nothing of what they have.
        const QVariant arrived = store->attributesOfItemAtURL(sent).value(FileAttribute::size);
        hasArrived = !arrived.isValid() || arrived.toULongLong() == size;
        if (hasArrived)
            return;
        store->removeItemAtURL(sent);
        fail(error, Error(CocoaErrorDomain, CocoaError::FileWriteUnknown,
                        localizedText(QStringLiteral("Send-Incomplete"))));
    };
    return FileCoordinator().read(file, 0, send, error) && hasArrived;
}
