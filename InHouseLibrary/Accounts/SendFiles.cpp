/*
 * Chooses the way a request is sent, and starts those to accounts. The progresses are made and
 * returned at once, in the order of the items, while a SendRun does the work on the concurrent
 * queue that the class shares.
 */
#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"
#include "InHouseLibrary/Accounts/SendArchive.h"
#include "InHouseLibrary/Accounts/SendRun.h"
#include "Platform/Kernel/DispatchQueue.h"

using Selector = KTUISendSelectorViewController;

const std::shared_ptr<DispatchQueue> &Selector::sendQueue() {
    static const auto queue = DispatchQueue::concurrent(u"com.vexmora.KTUISendSelectorViewController"_s);
    return queue;
}

Selector::Progresses Selector::send(const SendRequest &request, const Controller &usingViewController) {
    // Asked first, since an archive may go to an account as well as by mail.
    if (request.destination.isArchive())
        return sendArchive(request, usingViewController);
    return request.account ? sendToServer(request, usingViewController)
                           : sendToEmailAddresses(request, usingViewController);
}

Selector::Progresses Selector::sendToServer(
    const SendRequest &request, const Controller &usingViewController) {
    Progresses progresses;
    for (const auto &item : request.items) {
        const auto progress = KTNSProgress::uploadingProgress(item->name());
        progress->setCancelable(true);
        // An item that can't tell its size answers 0, which would leave the progress without a
        // range.
        progress->setMaxProgress(float(std::max(item->sizeInBytes(), 1.0)));
        addUploadErrorMessageHandler(progress, item->name(), usingViewController, item);
        progresses << progress;
    }
    // The note itself has the last progress, after those of the items.
    if (SendRun::isNote(request))
        progresses << KTNSProgress::progress();
    sendQueue()->async(
        [run = std::make_shared<SendRun>(request, progresses, bool(usingViewController))] { run->run(); });
    return progresses;
}
