/*
 * Answers everything about places in an edit list with fixed values: changes do nothing, the play
 * time is 0 and each index is NotFound.
 */
#include "SonveraShared/Model/Recording.h"

void Recording::setSourceFileDescriptions(const QVariantList &) {}

double Recording::playTimeTillFileDescriptionIndex(qint64) const {
    return 0;
}

qint64 Recording::indexOfFileDescriptionForPosition(double) const {
    return NotFound;
}

qint64 Recording::insertFileDescriptionAtPosition(double) {
    return NotFound;
}

void Recording::updateFileDescriptionAtIndex(qint64, double) {}

void Recording::makeOverwriteFileDescriptionAtIndex(qint64, double) {}
