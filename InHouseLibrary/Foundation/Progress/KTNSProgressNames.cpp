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
    return named(format(localizedText(QStringLiteral("DownloadingFile")), name));
}

KTNSProgress::Pointer KTNSProgress::uploadingProgress(const QString &name) {
    return named(format(localizedText(QStringLiteral("UploadingFile")), name));
}

KTNSProgress::Pointer KTNSProgress::compressingProgress(const QString &name) {
    return named(format(localizedText(QStringLiteral("CompressingFile")), name));
}

KTNSProgress::Pointer KTNSProgress::decompressingProgress(const QString &name) {
    return named(format(localizedText(QStringLiteral("DecompressingFile")), name));
}

KTNSProgress::Pointer KTNSProgress::downloadingURLProgress(const Url &url) {
    return downloadingProgress(KT_absoluteStringWithoutCredentials(url));
}

KTNSProgress::Pointer KTNSProgress::uploadingURLProgress(const Url &url) {
    return uploadingProgress(KT_absoluteStringWithoutCredentials(url));
}

KTNSProgress::Pointer KTNSProgress::subprogressSyncProgress() {
    auto progress = named(localizedText(QStringLiteral("ProgressNameWaiting")));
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
    progress->setLocalizedDescription(localizedText(QStringLiteral("ProgressNameWaiting")));
    parent->addChild(progress, 1);
    return progress;
}
