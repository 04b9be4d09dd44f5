#pragma once

#include "Platform/Audio/AudioFileWriter.h"

#include <QStringList>

#include <optional>

class RecordingFile;

/// A kind of sound file that memos can be.
struct SoundFormat {
    QString extension;
    /// Under which programs hand such files about. Null where they are taken, but never named by a type.
    QString type;
    /// Nothing where such files are only read.
    std::optional<AudioFileSettings::Type> writer = {};
    /// Makes what reads and writes the memo's own data in the file. Null where all of it lies beside the
    /// file.
    std::shared_ptr<RecordingFile> (*makeFile)() = nullptr;

    /// Whether new memos can be such files, with all that belongs to them inside.
    bool isOwn() const { return writer && makeFile; }
};

/// All of them, by their extensions and types. Texts are null where there is none.
namespace MemoFormats {

const QList<SoundFormat> &all();
/// Null for any other extension. Letters' case doesn't count.
const SoundFormat *formatForFileExtension(const QString &extension);
/// What exports a file with this extension: M4A's also where nothing writes such files.
AudioFileSettings::Type writerForFileExtension(const QString &extension);

const QStringList &recognizedFileExtensions();
const QStringList &recognizedUTIs();
bool fileExtensionIsRecognized(const QString &extension);
bool UTIIsRecognized(const QString &type);
QString fileExtensionForUTI(const QString &type);
QString UTIForFileExtension(const QString &extension);

} // namespace MemoFormats
