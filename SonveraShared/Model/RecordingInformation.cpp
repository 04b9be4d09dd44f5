#include "SonveraShared/Model/Recording.h"

QVariantMap Recording::infoDictionary() const {
    return {};
}

const QStringList &Recording::infoKeys() {
    static const QStringList keys{QStringLiteral("title"), QStringLiteral("uid"), QStringLiteral("date"),
        QStringLiteral("star"), QStringLiteral("tags"), QStringLiteral("downloaded"),
        QStringLiteral("volume"), QStringLiteral("reminderActive"), QStringLiteral("reminderDate"),
        QStringLiteral("sampleRate"), QStringLiteral("numberOfChannels"), QStringLiteral("duration"),
        QStringLiteral("fileSize"), QStringLiteral("sourceFileDescriptions"),
        QStringLiteral("volumeBoostPosition"), QStringLiteral("transcriptionType")};
    return keys;
}

void Recording::setRecordingInfoFromDictionary(const QVariantMap &, bool, bool) {}

QVariantMap Recording::allInfoDictionaryFromURLCoordinately(const Url &, Error *error) {
    fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
    return {};
}
