#include "Sonvera/Sending/MemoSending.h"

#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"

using Selector = KTUISendSelectorViewController;

QList<SendItem::Pointer> MemoSending::itemsForMemos(
    const RecordingAudioManager::Pointer &coordinator, const Memos &memos) {
    QList<SendItem::Pointer> items;
    for (const auto &memo : memos)
        items << make<SentMemo>(coordinator, memo);
    return items;
}

void MemoSending::followMemos(const Memos &memos, const QList<KTNSProgress::Pointer> &progresses) {
    for (qsizetype i = 0; i < std::min(memos.size(), progresses.size()); ++i)
        memos[i]->setUploadProgress(progresses[i]);
}

KTNSProgress::Pointer MemoSending::sendToDefaultDestination(const RecordingAudioManager::Pointer &coordinator,
    const Memos &memos, const std::shared_ptr<ViewController> &controller, Error *error) {
    const auto progresses = Selector::sendToDefaultServer(
        QStringLiteral(""), itemsForMemos(coordinator, memos), controller, error);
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

void MemoSending::resume(
    const RecordingAudioManager::Pointer &coordinator, const std::shared_ptr<ViewController> &controller) {
    const auto store = KTACAccountStore::sharedStore();
    struct Run {
        Memos memos;
        QList<SendItem::Pointer> items;
    };
    // By account and note.
    QHash<std::pair<QString, QString>, Run> runs;
    for (const PendingSends::Entry &entry : PendingSends::all()) {
        const auto memo = coordinator->recordingList()->recordingForUid(entry.memo);
        if (!memo || !store->accountWithIdentifier(entry.account)) {
            PendingSends::remove(entry);
            continue;
        }
        Run &run = runs[{entry.account, entry.note}];
        run.memos << memo;
        run.items << make<SentMemo>(coordinator, memo, entry);
    }
    for (auto run = runs.cbegin(); run != runs.cend(); ++run)
        followMemos(
            run->memos, Selector::sendToServer({.account = store->accountWithIdentifier(run.key().first),
                                                   .items = run->items,
                                                   .body = QStringLiteral(""),
                                                   .note = run.key().second},
                            controller));
}
