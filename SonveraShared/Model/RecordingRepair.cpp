#include "SonveraShared/Model/Recording.h"

QVariantMap Recording::fileInfoDictionaryFromURL(const Url &, const QVariantList &) {
    return {};
}

void Recording::recalculateFileInfoDataSynchronously(bool) {}

void Recording::queueFileInfoDataRecalculation() {}

void Recording::queueFileInfoDataRecalculationAndRepairIfNeeded() {}

void Recording::repairFileIfNeeded() {}

void Recording::repairFileAtURL(const Url &) {}

void Recording::requestFileFormatUpdateIfNeeded() {}
