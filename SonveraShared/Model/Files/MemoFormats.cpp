#include "SonveraShared/Model/Files/MemoFormats.h"

#include <QList>

namespace {

struct AudioType {
    QString extension;
    /// Null where files are taken, but never named by a type.
    QString identifier;
};

const QList<AudioType> &audioTypes() {
    static const QList<AudioType> types{
        {QStringLiteral("m4a"), QStringLiteral("public.mpeg-4-audio")},
        {QStringLiteral("wav"), QStringLiteral("com.microsoft.waveform-audio")},
        {QStringLiteral("mp4"), {}},
        {QStringLiteral("aac"), QStringLiteral("public.aac-audio")},
        {QStringLiteral("mp3"), QStringLiteral("public.mp3")},
        {QStringLiteral("aiff"), QStringLiteral("public.aiff-audio")},
        {QStringLiteral("caf"), QStringLiteral("com.apple.coreaudio-format")},
    };
    return types;
}

} // namespace

const QStringList &MemoFormats::recognizedFileExtensions() {
    static const QStringList extensions = [] {
        QStringList extensions;
        for (const AudioType &type : audioTypes())
            extensions.append(type.extension);
        return extensions;
    }();
    return extensions;
}

const QStringList &MemoFormats::recognizedUTIs() {
    static const QStringList identifiers = [] {
        QStringList identifiers;
        for (const AudioType &type : audioTypes())
            if (!type.identifier.isNull())
                identifiers.append(type.identifier);
        return identifiers;
    }();
    return identifiers;
}

bool MemoFormats::fileExtensionIsRecognized(const QString &extension) {
    return recognizedFileExtensions().contains(extension.toLower());
}

bool MemoFormats::UTIIsRecognized(const QString &type) {
    return recognizedUTIs().contains(type.toLower());
}

QString MemoFormats::fileExtensionForUTI(const QString &identifier) {
    for (const AudioType &type : audioTypes())
        if (!identifier.isNull() && type.identifier == identifier)
            return type.extension;
    return {};
}

QString MemoFormats::UTIForFileExtension(const QString &extension) {
    for (const AudioType &type : audioTypes())
        if (type.extension == extension)
            return type.identifier;
    return {};
}
