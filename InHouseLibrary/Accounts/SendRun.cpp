#include "InHouseLibrary/Accounts/SendRun.h"

#include "InHouseLibrary/Accounts/AccountRepair.h"
#include "InHouseLibrary/Accounts/KTACAccountType.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Files/FileCoordinator.h"

namespace {
KTNSProgress::Pointer newStep(const QString &name, const KTNSProgress::Pointer &parent, quint64 size) {
    const auto step = KTNSProgress::uploadingProgress(name);
    step->setCancelable(true);
    step->setMaxProgress(float(std::max<quint64>(size, 1)));
    parent->addSubprogress(step);
    return step;
}

/// Reads the server's file, whatever its size: what counts as sent may be deleted here.
bool hasSameBytes(KTNSFileManager &store, const Url &url, const Url &file) {
    const QVariant size = store.attributesOfItemAtURL(url).value(FileAttribute::size);
    if (size.isValid() && size.toULongLong() != KT_sizeOfItemAtURL(file))
        return false;
    QString copy;
    const bool isRead = !store.contentsAtURL(url, nullptr, &copy).isNull();
    const bool isSame = isRead && FileManager::defaultManager().contentsEqual(copy, file.path());
    FileManager::defaultManager().removeItem(copy);
    return isSame;
}
} // namespace

SendRun::SendRun(
    const SendRequest &request, const KTUISendSelectorViewController::Progresses &progresses, bool mayAskUser)
    : m_request(request)
    , m_progresses(progresses)
    , m_account(request.account)
    , m_mayAsk(mayAskUser) {}

void SendRun::run() {
    for (const auto &item : m_request.items)
        item->didQueue(*m_account);
    // The passwords may have to be unlocked first.
    if (m_account->isCredentialPending())
        KTACAccountStore::sharedStore()->accounts();
    for (qsizetype i = 0; i < m_request.items.size(); ++i) {
        const Progress &progress = m_progresses[i];
        // Keeps it from ending between two files.
        const Progress waiting = progress->addSyncSubprogress();
        Error error;
        const bool hasArrived = sendItem(*m_request.items[i], progress, &error);
        m_request.items[i]->didSend(hasArrived);
        if (hasArrived)
            waiting->setProgressFinishedWithError();
        else
            waiting->setProgressFailedWithError(error);
    }
}

bool SendRun::sendItem(SendItem &item, const Progress &progress, Error *error) {
    if (progress->isCanceled())
        return fail(error, Error::cocoa(CocoaError::UserCancelled));
    const SendItem::Contents contents = item.contents(progress, error);
    if (contents.files.isEmpty())
        return false;
    QString itemName;
    QStringList names;
    QList<bool> areThere;
    do
        names = m_names.take(contents, &itemName);
    while (item.isResumed() && !lookFor(names, contents.files, &areThere));
    item.willSend(itemName);
    QList<Step> steps;
    for (qsizetype i = 0; i < names.size(); ++i) {
        const Url &file = contents.files[i].url;
        steps << Step{file, names[i], bool(contents.keeper), areThere.value(i),
            newStep(names[i], progress, KT_sizeOfItemAtURL(file)), progress};
    }
    bool haveArrived = true;
    for (const Step &step : std::as_const(steps)) {
        // Parts of an item would only be in the way when it is sent again.
        if (haveArrived)
            haveArrived = sendFile(step, error);
        else
            step.progress->setProgressFailedWithError(*error);
    }
    return haveArrived;
}

bool SendRun::lookFor(
    const QStringList &names, const QList<SendItem::File> &files, QList<bool> *areThere) const {
    areThere->clear();
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    for (qsizetype i = 0; store && i < names.size(); ++i) {
        const Url url = m_account->serviceURL().appendingPathComponent(names[i]);
        *areThere << store->fileExistsAtURL(url);
        if (areThere->last() && !hasSameBytes(*store, url, files[i].url))
            return false;
    }
    return true;
}

bool SendRun::sendFile(Step step, Error *error) {
    if (step.isThere) {
        step.progress->setProgressFinishedWithError();
        return true;
    }
    KTAKAnalyticsHelper::logEvent(QStringLiteral("Share/File sent"), QStringLiteral("Destination"),
        m_account->accountType() ? m_account->accountType()->identifier() : QStringLiteral(""));
    while (!sendOnce(step, error)) {
        if (!step.progress->isStopped())
            step.progress->setProgressFailedWithError(*error);
        if (!isRefusedLogin(*error) || step.itemProgress->isCanceled() || !m_mayAsk)
            return false;
        const auto repaired = repairAccount(m_account, step.itemProgress);
        // The other items would ask the same.
        m_mayAsk = bool(repaired);
        if (!repaired)
            return false;
        m_account = repaired;
        step.itemProgress->ignoreFailedSubprogress(step.progress);
        step.progress = newStep(step.name, step.itemProgress, KT_sizeOfItemAtURL(step.file));
    }
    return true;
}

bool SendRun::sendOnce(const Step &step, Error *error) {
    const auto type = m_account->accountType();
    const auto store = type ? type->fileManagerForAccount(m_account) : nullptr;
    if (!store)
        return fail(error, Error(CocoaErrorDomain, CocoaError::FeatureUnsupported,
                               localizedText(QStringLiteral("Send-AccountGone"))));
    if (m_account->isCredentialPending())
        return fail(error, Error(CocoaErrorDomain, CocoaError::FileReadNoPermission,
                               localizedText(QStringLiteral("Send-LockedPasswords"))));
    if (step.isKept)
        return sendFrom(step.file, step, *store, error);
    bool hasArrived = false;
    const auto send = [&](const Url &place) { hasArrived = sendFrom(place, step, *store, error); };
    return FileCoordinator().read(step.file, 0, send, error) && hasArrived;
}

bool SendRun::sendFrom(const Url &place, const Step &step, KTNSFileManager &store, Error *error) {
    const Url url = m_account->serviceURL().appendingPathComponent(step.name);
    const quint64 size = KT_sizeOfItemAtURL(place);
    const Url sent = store.urlForCreatingFileAtURL(url, place, {}, error, step.progress);
    if (!sent)
        return false;
    // A server may take a file and lack the room for it. Some tell nothing of what they have.
    const QVariant arrived = store.attributesOfItemAtURL(sent).value(FileAttribute::size);
    if (!arrived.isValid() || arrived.toULongLong() == size)
        return true;
    store.removeItemAtURL(sent);
    return fail(error, Error(CocoaErrorDomain, CocoaError::FileWriteUnknown,
                           localizedText(QStringLiteral("Send-Incomplete"))));
}
