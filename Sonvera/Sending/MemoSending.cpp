/*
 * Wraps memos as SentMemo items, hands them to the sending of KTUISendSelectorViewController, and
 * gives each memo the progress that comes back for it. A new send starts from the memos that the
 * caller names; resume() starts from the entries of PendingSends instead, sorts them into runs by
 * archive or account, and sends run by run. An entry whose memo is absent stays on record in
 * resume(); it is dropUnknown() that may remove it, once findGoneMemos() tells which have gone.
 */
#include "Sonvera/Sending/MemoSending.h"

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Sonvera/Coordinator/GoneMemos.h"
#include "Sonvera/Sending/FinishedMemo.h"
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
    // Each call of a listener counts as one end. With three progresses, the first two calls move
    // the bar to 1 and 2; the third is no longer below the count and finishes the whole.
    const auto ended = std::make_shared<std::atomic<qsizetype>>(0);
    for (const auto &progress : progresses)
        progress->addProgressListeningBlock([all, ended, count = progresses.size()](const auto &) {
            const qsizetype now = ++*ended;
            all->setCurrentProgress(float(now));
            if (now < count)
                return;
            // The block holds the progresses, whose listeners hold this one in turn: emptying it
            // undoes that ring.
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
            std::static_pointer_cast<SentMemo>(item)->setSentByItself();
    // The items need their mark before this: contents() passes it on to waitForFinishedMemo() once
    // sending has begun.
    const auto progresses = Selector::sendToDefaultServer(u""_s, items, controller, error);
    if (progresses.isEmpty())
        return nullptr;
    followMemos(memos, progresses);
    const auto all = KTNSProgress::progress();
    // Stays open while the others are added and is ended last, so that the whole can't be through
    // before it has them all.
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
    // Compares the accounts that the addresses lead to, not the texts of the destinations. The
    // encryption has to match as well: an entry for the same account with another encryption
    // doesn't count.
    const auto leadsThere = [&](const PendingSends::Entry &entry) {
        if (entry.memo != memo->uid())
            return false;
        const auto own = Selector::destinationFromSendURLString(entry.destination);
        return own.encryptionType == destination.encryptionType &&
               Selector::accountForServerIdentifier(own.addresses) == account;
    };
    return memo->downloaded() || std::ranges::any_of(pending, leadsThere);
}

namespace {
/// What goes to one account, or in one archive.
struct Run {
    // add() lets items and memos grow together, so that both have the same order, as followMemos()
    // needs it to pair memos with progresses.
    SendRequest request;
    MemoSending::Memos memos;

    void add(const PendingSends::Entry &entry, const std::shared_ptr<SentMemo> &item,
        const SendDestination &destination, const KTACAccount::Pointer &account) {
        memos << item->recording();
        request.items << item;
        if (memos.size() > 1)
            return;
        request.account = account;
        request.destination = destination;
        request.body = u""_s;
        // willSend() notes the name, so an entry that has one belongs to an archive that was
        // already about to be sent: its packed copy is taken again, under that name.
        if (entry.isInArchive && !entry.name.isEmpty()) {
            request.packedArchive = PendingSends::copyOf(entry);
            request.archiveName = entry.name;
        }
    }
};

/// Memos that wait for their words, or for their user, let the others pass.
void putWaitingLast(QList<PendingSends::Entry> &entries, const RecordingList &list) {
    // True puts an entry in front, and the order within each part stays: of A, B and C, where only
    // A waits, come B, C, A. Absent memos needn't wait, since resume() passes over them.
    std::stable_partition(entries.begin(), entries.end(), [&](const PendingSends::Entry &entry) {
        const auto memo = list.recordingForUid(entry.memo);
        return !memo || (!memo->transcriptionProgress() && !memosBeingNamed().contains(memo->uid()));
    });
}

/// An archive with memos that aren't there any more is packed anew, as if the others had changed.
void forgetOutdatedArchives(QList<PendingSends::Entry> &entries, const RecordingList &list) {
    // Takes two passes, as other entries of an archive may stand before the one whose memo is
    // absent. Only the caller's list changes, not the record; SentMemo then starts from the
    // emptied state.
    QSet<QString> outdated;
    for (const PendingSends::Entry &entry : std::as_const(entries))
        if (entry.isInArchive && !entry.hasArrived && !list.recordingForUid(entry.memo))
            outdated << PendingSends::archiveOf(entry);
    for (PendingSends::Entry &entry : entries)
        if (!entry.hasArrived && entry.isInArchive && outdated.contains(PendingSends::archiveOf(entry)))
            entry.state.clear();
}

/// Who deletes a memo for good while its server is off may not start the program anew for weeks.
void removeCopiesOfGoneMemos(const RecordingList::Pointer &list) {
    findGoneMemos(list, [](const auto &isGone) {
        for (const PendingSends::Entry &entry : PendingSends::all())
            if (isGone(entry.memo))
                PendingSends::removeKeptCopy(entry);
    });
}

void refuseWithoutAccount(const PendingSends::Entry &entry, const Recording &memo,
    const std::shared_ptr<ViewController> &controller) {
    // Stands for no transfer: it only carries the error to the handler, which is attached before
    // it fails. The entry goes afterwards, or each resume() would tell of it again.
    const auto failed = KTNSProgress::progress();
    Selector::addUploadErrorMessageHandler(failed, memo.title(), controller);
    failed->setProgressFailedWithError(
        Error(CocoaErrorDomain, CocoaError::FileNoSuchFile, localizedText(u"Send-AccountGone"_s)));
    PendingSends::remove(entry);
}
} // namespace

void MemoSending::resume(const RecordingAudioManager::Pointer &coordinator,
    const std::shared_ptr<ViewController> &controller, bool isLastAttempt) {
    QList<PendingSends::Entry> entries = PendingSends::all();
    // Comes before any return, so that it is done even when the list doesn't know its recordings
    // yet.
    for (const PendingSends::Entry &entry : std::as_const(entries))
        PendingSends::keepFromCleaning(entry);
    const auto list = coordinator->recordingList();
    // Else all memos would seem to have gone.
    if (!list->knowsItsRecordings())
        return;
    if (!entries.isEmpty())
        removeCopiesOfGoneMemos(list);
    putWaitingLast(entries, *list);
    forgetOutdatedArchives(entries, *list);
    // Each archive, and all that goes to one account, as it is.
    QMap<QString, Run> runs;
    for (const PendingSends::Entry &entry : std::as_const(entries)) {
        const auto memo = list->recordingForUid(entry.memo);
        // A scan may still find it.
        if (!memo || SentMemo::isOnItsWay(entry))
            continue;
        const SendDestination destination = Selector::destinationFromSendURLString(entry.destination);
        const auto account = Selector::accountForServerIdentifier(destination.addresses);
        if (!account) {
            refuseWithoutAccount(entry, *memo, controller);
            continue;
        }
        // Nobody is asked for the same password over and over.
        if (isLastAttempt && !entry.toldReason.isEmpty() && account->isCredentialPending())
            continue;
        // Made with an entry, the item is on its way at once: another resume() meanwhile passes
        // over it through isOnItsWay().
        const auto item = make<SentMemo>(coordinator, memo, entry, isLastAttempt);
        // Nothing is left to transfer. Unless a later send follows, didSend() marks the memo if it
        // still has all that was sent, and otherwise takes the entry off the record.
        if (entry.hasArrived)
            Selector::sendQueue()->async([item] { item->didSend(true, {}); });
        else
            runs[entry.isInArchive ? PendingSends::archiveOf(entry) : account->identifier()].add(
                entry, item, destination, account);
    }
    // The order of the entries holds within a run; the runs themselves go by their keys, as a QMap
    // does.
    for (const Run &run : std::as_const(runs))
        followMemos(run.memos, Selector::send(run.request, controller));
}

void MemoSending::dropUnknown(const RecordingList::Pointer &list) {
    findGoneMemos(list, [](const auto &isGone) {
        const QList<PendingSends::Entry> entries = PendingSends::all();
        // Archives in which a memo that hasn't gone still waits. If A has gone and B hasn't, A's
        // entry stays too; once both have gone, both entries go.
        QSet<QString> archives;
        for (const PendingSends::Entry &entry : entries)
            if (entry.isInArchive && !entry.hasArrived && !isGone(entry.memo))
                archives << PendingSends::archiveOf(entry);
        // Of an archive with others, it tells resume() to pack that anew.
        for (const PendingSends::Entry &entry : entries)
            if (isGone(entry.memo) &&
                !(entry.isInArchive && archives.contains(PendingSends::archiveOf(entry))))
                PendingSends::remove(entry);
    });
}
