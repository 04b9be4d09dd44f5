#pragma once

#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"

/// A file on its way by KTNSURLDownload, on record while this lives, so that the next launch can finish what
/// the program's end interrupts.
class RecordedTransfer {
public:
    explicit RecordedTransfer(const BackgroundTransfer &transfer)
        : identifier(KTNSURLSessionRestorationManager::sessionIdentifierForTransfer(transfer))
        , delegate(make<KTNSURLDownloadBlockDelegate>()) {
        delegate->setDidBeginHandler(
            [begun = BackgroundTransfer(transfer)](const std::shared_ptr<KTNSURLDownload> &download) mutable {
                begun.task = download->sessionTask();
                KTNSURLSessionRestorationManager::taskWillStart(begun);
            });
        KTNSURLSessionRestorationManager::sessionWillStartWithIdentifier(identifier);
    }
    ~RecordedTransfer() { KTNSURLSessionRestorationManager::sessionDidStopWithIdentifier(identifier); }
    RecordedTransfer(const RecordedTransfer &) = delete;
    RecordedTransfer &operator=(const RecordedTransfer &) = delete;

    // Both are for the KTNSURLDownload.
    const QString identifier;
    const std::shared_ptr<KTNSURLDownloadBlockDelegate> delegate;
};
