#include "InHouseLibrary/Accounts/KTUISendSelectorViewController.h"

KTUISendSelectorViewController::Progresses KTUISendSelectorViewController::sendToEmailAddresses(
    const SendRequest &request, const Controller &usingViewController) {
    Progresses progresses;
    for (const auto &item : request.items) {
        const auto progress = KTNSProgress::progress();
        addUploadErrorMessageHandler(progress, item->name(), usingViewController);
        progress->setProgressFailedWithError(Error::cocoa(CocoaError::FeatureUnsupported));
        progresses << progress;
    }
    return progresses;
}
