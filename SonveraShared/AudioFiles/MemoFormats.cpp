#include "SonveraShared/AudioFiles/MemoFormats.h"

#include "SonveraShared/AudioFiles/RecordingFileM4A.h"
#include "SonveraShared/AudioFiles/RecordingFileMP3.h"
#include "SonveraShared/AudioFiles/RecordingFileWAV.h"

namespace {
template <typename T>
std::shared_ptr<RecordingFile> makeFile() {
    return std::make_shared<T>();
}
} // namespace

const QList<SoundFormat> &MemoFormats::all() {
    using Writer = AudioFileSettings::Type;
    // Never destroyed, since files may still be read while the program ends.
    static const auto &formats = *new QList<SoundFormat>{
        {u"m4a"_s, u"public.mpeg-4-audio"_s, Writer::M4a, makeFile<RecordingFileM4A>},
        {u"wav"_s, u"com.microsoft.waveform-audio"_s, Writer::Wav, makeFile<RecordingFileWAV>},
        {u"mp4"_s, {}, {}, makeFile<RecordingFileMP4>},
        {u"aac"_s, u"public.aac-audio"_s, Writer::M4a},
        {u"mp3"_s, u"public.mp3"_s, Writer::Mp3, makeFile<RecordingFileMP3>},
        {u"aiff"_s, u"public.aiff-audio"_s},
        {u"aif"_s, {}},
        {u"caf"_s, u"com.apple.coreaudio-format"_s},
    };
    return formats;
}

const SoundFormat *MemoFormats::formatForFileExtension(const QString &extension) {
    for (const SoundFormat &format : all())
        if (format.extension.compare(extension, Qt::CaseInsensitive) == 0)
            return &format;
    return nullptr;
}

AudioFileSettings::Type MemoFormats::writerForFileExtension(const QString &extension) {
    const SoundFormat *format = formatForFileExtension(extension);
    return format && format->writer ? *format->writer : AudioFileSettings::Type::M4a;
}

const QStringList &MemoFormats::recognizedFileExtensions() {
    static const QStringList extensions = [] {
        QStringList extensions;
        for (const SoundFormat &format : all())
            extensions.append(format.extension);
        return extensions;
    }();
    return extensions;
}

const QStringList &MemoFormats::recognizedUTIs() {
    static const QStringList identifiers = [] {
        QStringList identifiers;
        for (const SoundFormat &format : all())
            if (!format.type.isNull())
                identifiers.append(format.type);
        return identifiers;
    }();
    return identifiers;
}

bool MemoFormats::fileExtensionIsRecognized(const QString &extension) {
    return formatForFileExtension(extension) != nullptr;
}

bool MemoFormats::UTIIsRecognized(const QString &type) {
    return recognizedUTIs().contains(type.toLower());
}

QString MemoFormats::fileExtensionForUTI(const QString &identifier) {
    for (const SoundFormat &format : all())
        if (!identifier.isNull() && format.type == identifier)
            return format.extension;
    return {};
}

QString MemoFormats::UTIForFileExtension(const QString &extension) {
    for (const SoundFormat &format : all())
        if (format.extension == extension)
            return format.type;
    return {};
}
