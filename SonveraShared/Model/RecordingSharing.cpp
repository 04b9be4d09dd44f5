#include "SonveraShared/Model/Recording.h"

QList<Url> Recording::URLsForResourcesIncludingRecording(bool) {
    return {};
}

bool Recording::hasDictionaryForPasteboard() {
    return false;
}

QVariantMap Recording::dictionaryForPasteboard() {
    return {};
}

const QStringList &Recording::recognizedFileExtensions() {
    static const QStringList extensions;
    return extensions;
}

const QStringList &Recording::recognizedUTIs() {
    static const QStringList types;
    return types;
}

bool Recording::fileExtensionIsRecognized(const QString &extension) {
    return recognizedFileExtensions().contains(extension.toLower());
}

bool Recording::UTIIsRecognized(const QString &type) {
    return recognizedUTIs().contains(type.toLower());
}

QString Recording::fileExtensionForUTI(const QString &) {
    return {};
}

QString Recording::UTIForFileExtension(const QString &) {
    return {};
}

QStringList Recording::updateInfoUsingRecording(const Pointer &) {
    return {};
}
