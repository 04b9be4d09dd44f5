#include "SonveraShared/Model/Files/CopiesForOthers.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/ThreadRules.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"

namespace {
/// As "Talk.vtt", "Talk_.vtt" and "Talk-0:10.jpg" beside "Talk.m4a".
bool belongsTo(const QString &sound, const QString &name) {
    const QString rest = name.startsWith(sound) ? name.mid(sound.size()) : QString();
    return rest.startsWith(u'.') || rest.startsWith(u'_') || rest.startsWith(u'-');
}
} // namespace

void removeCopiesForOthers(const std::function<bool(const QString &uid, const QString &fileName)> &isOfGone) {
    expectOtherThread();
    FileManager &files = FileManager::defaultManager();
    const Url all = KT_sharedTemporaryDirectoryURL();
    for (const QString &folderName : files.contentsOfFolder(all.path())) {
        const Url folder = all.appendingPathComponent(folderName, true);
        const QStringList names = files.contentsOfFolder(folder.path());
        QStringList left = names;
        for (const QString &name : names) {
            if (!MemoFormats::fileExtensionIsRecognized(Paths::pathExtension(name)))
                continue;
            const QString uid = RecordingFile::recordingFileWithURL(folder.appendingPathComponent(name))
                                    ->loadMetadataAndReturnError()
                                    .value(RecordingFileMetadataKeyUID)
                                    .toString();
            if (isOfGone(uid, name))
                left.removeIf([sound = Paths::deletingPathExtension(name)](
                                  const QString &one) { return belongsTo(sound, one); });
        }
        if (left.isEmpty() && !names.isEmpty())
            files.removeItem(folder.path());
        else
            for (const QString &name : names)
                if (!left.contains(name))
                    files.removeItem(folder.appendingPathComponent(name).path());
    }
}
