#include "Sonvera/Sending/MemoSending.h"

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Coordinator/GoneMemos.h"
#include "SonveraShared/Settings/UserDefaults.h"

#include <atomic>

using Selector = KTUISendSelectorViewController;

QList<SendItem::Pointer> MemoSending::itemsForMemos(
    const RecordingAudioManager::Pointer &coordinator, const Memos &memos) {
    QList<SendItem::Pointer> items;
    for (const auto &memo : memos)
        items << make<SentMemo>(coordinator, memo);
    return items;
}

/// An operation for all of them, beside their own, so that the user can cancel them at once.
static void offerCancellingAll(const QList<KTNSProgress::Pointer> &progresses) {
    const auto all = KTNSProgress::progress();
    all->setName(format(localizedText(u"Send-SendingSeveral"_s), progresses.size()));
    all->setCancelable(true);
    all->setMaxProgress(float(progresses.size()));
    all->setProgressProcessorBlock([progresses](const auto &) {
        for (const auto &progress : progresses)
            progress->cancel();
    });
    const auto ended = std::make_shared<std::atomic<qsizetype>>(0);
    for (const auto &progress : progresses)
        progress->addProgressListeningBlock([all, ended, count = progresses.size()](const auto &) {
            const qsizetype now = ++*ended;
            all->setCurrentProgress(float(now));
            if (now < count)
                return;
            all->setProgressProcessorBlock({});
            all->progressFinished();
        });
}

void MemoSending::followMemos(const Memos &memos, const QList<KTNSProgress::Pointer> &progresses) {
    // Those in an archive have one between them.
    if (memos.size() > 1 && progresses.size() > 1 && progresses[0] != progresses[1])
        offerCancellingAll(progresses.first(std::min(memos.size(), progresses.size())));
    for (qsizetype i = 0; i < std::min(memos.size(), progresses.size()); ++i)
        memos[i]->setUploadProgress(progresses[i]);
}

KTNSProgress::Pointer MemoSending::sendToDefaultDestination(const RecordingAudioManager::Pointer &coordinator,
    const Memos &memos, const std::shared_ptr<ViewController> &controller, Error *error) {
    const auto items = itemsForMemos(coordinator, memos);
    // A mail's window is to come while its user is there.
    if (!Selector::destinationFromSendURLString(UserDefaults::defaultSendServerDescription()).isEmail)
        for (const auto &item : items)
            std::static_pointer_cast<SentMemo>(item)->setWaitsForWords();
    const auto progresses = Selector::sendToDefaultServer(u""_s, items, controller, error);
    if (progresses.isEmpty())
        return nullptr;
    followMemos(memos, progresses);
    const auto all = KTNSProgress::progress();
    const auto waiting = all->addSyncSubprogress();
    for (const auto &progress : progresses)
        all->addSubprogress(progress);
    waiting->setProgressFinishedWithError();
    return all;
}

bool MemoSending::isSentByItself(const Recording::Pointer &memo, const QList<PendingSends::Entry> &pending) {
    const auto destination =
        Selector::destinationFromSendURLString(UserDefaults::defaultSendServerDescription());
    const auto account = Selector::accountForServerIdentifier(destination.addresses);
    const auto leadsThere = [&](const PendingSends::Entry &entry) {
        if (entry.memo != memo->uid())
            return false;
        const auto own = Selector::destinationFromSendURLString(entry.destination);
        return own.encryptionType == destination.encryptionType &&
               Selector::accountForServerIdentifier(own.addresses) == account;
    };
    return memo->downloaded() || std::ranges::any_of(pending, leadsThere);
}

void MemoSending::resume(const RecordingAudioManager::Pointer &coordinator,
    const std::shared_ptr<ViewController> &controller, bool isLastAttempt) {
    QList<PendingSends::Entry> entries = PendingSends::all();
    // Before the start's cleaning.
    for (const PendingSends::Entry &entry : std::as_const(entries))
        PendingSends::copyOf(entry);
    // Else all memos would seem to have gone.
    if (!coordinator->recordingList()->knowsItsRecordings())
        return;
    // Memos that wait for their words let the others pass.
    std::stable_partition(entries.begin(), entries.end(), [&](const PendingSends::Entry &entry) {
        const auto memo = coordinator->recordingList()->recordingForUid(entry.memo);
        return !memo || !memo->transcriptionProgress();
    });
    struct Run {
        SendRequest request;
        Memos memos;
    };
    // Archives with memos that aren't there any more.
    QSet<QString> outdated;
    for (const PendingSends::Entry &entry : std::as_const(entries))
        if (entry.isInArchive && !coordinator->recordingList()->recordingForUid(entry.memo))
            outdated << entry.copyName;
    // Each archive, and all that goes to one account, as it is.
    QMap<QString, Run> runs;
    for (PendingSends::Entry &entry : entries) {
        if (SentMemo::isOnItsWay(entry))
            continue;
        // It's packed anew, as if the others had changed.
        if (!entry.hasArrived && outdated.contains(entry.copyName))
            entry.state.clear();
        const SendDestination destination = Selector::destinationFromSendURLString(entry.destination);
        const auto memo = coordinator->recordingList()->recordingForUid(entry.memo);
        const auto account = Selector::accountForServerIdentifier(destination.addresses);
        // A scan may still find it.
        if (!memo)
            continue;
        if (!account) {
            const auto failed = KTNSProgress::progress();
            Selector::addUploadErrorMessageHandler(failed, memo->title(), controller);
            failed->setProgressFailedWithError(
                Error(CocoaErrorDomain, CocoaError::FileNoSuchFile, localizedText(u"Send-AccountGone"_s)));
            PendingSends::remove(entry);
            continue;
        }
        // Nobody is asked for the same password over and over.
        if (isLastAttempt && !entry.toldReason.isEmpty() && account->isCredentialPending())
            continue;
        const auto item = make<SentMemo>(coordinator, memo, entry, isLastAttempt);
        if (entry.hasArrived) {
            Selector::sendQueue()->async([item] { item->didSend(true, {}); });
            continue;
        }
        Run &run = runs[entry.isInArchive ? entry.copyName : account->identifier()];
        run.memos << memo;
        run.request.items << item;
        if (run.memos.size() > 1)
            continue;
        run.request.account = account;
        run.request.destination = destination;
        run.request.body = u""_s;
        if (entry.isInArchive && !entry.name.isEmpty()) {
            run.request.packedArchive = PendingSends::copyOf(entry);
            run.request.archiveName = entry.name;
        }
    }
    for (const Run &run : std::as_const(runs))
        followMemos(run.memos, Selector::send(run.request, controller));
}

void MemoSending::dropUnknown(const RecordingList::Pointer &list) {
    findGoneMemos(list, [](const auto &isGone) {
        for (const PendingSends::Entry &entry : PendingSends::all())
            if (isGone(entry.memo))
                PendingSends::remove(entry);
    });
}
