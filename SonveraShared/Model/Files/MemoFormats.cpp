/*
 * Answers which sound files can be memos, from one table of extensions and type identifiers. The
 * two lists are drawn from it on first use and kept, and every lookup goes through the table or
 * those lists, so a new format needs only a new row.
 */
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
        {u"m4a"_s, u"public.mpeg-4-audio"_s},
        {u"wav"_s, u"com.microsoft.waveform-audio"_s},
        {u"mp4"_s, {}},
        {u"aac"_s, u"public.aac-audio"_s},
        {u"mp3"_s, u"public.mp3"_s},
        {u"aiff"_s, u"public.aiff-audio"_s},
        {u"caf"_s, u"com.apple.coreaudio-format"_s},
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
    // The row of mp4 has no identifier and is left out: seven extensions give six identifiers.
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
    // The table is in lower case, so "WAV" is looked for as "wav".
    return recognizedFileExtensions().contains(extension.toLower());
}

bool MemoFormats::UTIIsRecognized(const QString &type) {
    return recognizedUTIs().contains(type.toLower());
}

QString MemoFormats::fileExtensionForUTI(const QString &identifier) {
    // The mp4 row has a null identifier, which a null argument would equal; the test keeps that
    // from giving "mp4".
    for (const AudioType &type : audioTypes())
        if (!identifier.isNull() && type.identifier == identifier)
            return type.extension;
    return {};
}

QString MemoFormats::UTIForFileExtension(const QString &extension) {
    // A null answer can also mean mp4, which is known but has no identifier.
    for (const AudioType &type : audioTypes())
        if (type.extension == extension)
            return type.identifier;
    return {};
}
