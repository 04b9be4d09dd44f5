#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"
#include "Platform/Kernel/Format.h"

// Progresses that start with a name for the user.

namespace {

KTNSProgress::Pointer named(const QString &name) {
    auto progress = KTNSProgress::progress();
    progress->setName(name);
    return progress;
}

} // namespace

KTNSProgress::Pointer KTNSProgress::downloadingProgress(const QString &name) {
    return named(format(localizedText(u"DownloadingFile"_s), name));
}

KTNSProgress::Pointer KTNSProgress::uploadingProgress(const QString &name) {
    return named(format(localizedText(u"UploadingFile"_s), name));
}

KTNSProgress::Pointer KTNSProgress::compressingProgress(const QString &name) {
    return named(format(localizedText(u"CompressingFile"_s), name));
}

KTNSProgress::Pointer KTNSProgress::decompressingProgress(const QString &name) {
    return named(format(localizedText(u"DecompressingFile"_s), name));
}

KTNSProgress::Pointer KTNSProgress::downloadingURLProgress(const Url &url) {
    return downloadingProgress(KT_absoluteStringWithoutCredentials(url));
}

KTNSProgress::Pointer KTNSProgress::uploadingURLProgress(const Url &url) {
    return uploadingProgress(KT_absoluteStringWithoutCredentials(url));
}

KTNSProgress::Pointer KTNSProgress::subprogressSyncProgress() {
    auto progress = named(localizedText(u"ProgressNameWaiting"_s));
    progress->setCancelable(true);
    return progress;
}

KTNSProgress::Pointer KTNSProgress::addSyncSubprogress() {
    auto step = subprogressSyncProgress();
    addSubprogress(step);
    return step;
}

std::shared_ptr<PlatformProgress> KT_syncProgressWithParent(const std::shared_ptr<PlatformProgress> &parent) {
    auto progress = make<PlatformProgress>(1);
    progress->setLocalizedDescription(localizedText(u"ProgressNameWaiting"_s));
    parent->addChild(progress, 1);
    return progress;
}
