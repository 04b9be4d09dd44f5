#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Settings/UserDefaults.h"

QString Recording::titleFromFormat(const QString &) {
    return {};
}

QString Recording::defaultTitle() {
    const QString format = UserDefaults::defaultRecordingTitle();
    return titleFromFormat(format.isNull() ? QStringLiteral("$y-$M-$d $h:$m") : format);
}

void Recording::updateFileNameUsingTitleIfNeeded() {}

bool Recording::renameFileUsingTitle(const MemoFileLock::Hold &, Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}
