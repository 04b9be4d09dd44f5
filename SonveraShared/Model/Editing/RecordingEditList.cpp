#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Paths.h"
#include "SonveraShared/Model/Files/FileRemovals.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Settings/UserDefaults.h"

QList<SoundPart> Recording::soundParts() const {
    const Url file = currentURL();
    const EditList editList = sourceFileDescriptions();
    if (!editList.isEmpty() || !file)
        return editList.parts(file);
    return {{.file = file, .framesWithoutBoost = volumeBoostPosition()}};
}

EditList Recording::sourceFileDescriptions() const {
    hydrate();
    const std::lock_guard lock(m_valuesLock);
    EditList editList = m_row.editList;
    editList.setOwnFileDuration(editList.isEmpty() ? m_row.duration : m_row.ownFileDuration);
    return editList;
}

void Recording::setSourceFileDescriptions(const EditList &editList) {
    const EditList named = editList.forFileNamed(fileName());
    const auto withNewSound = [&] {
        EditList list = named;
        const double known = list.ownFileDuration(),
                     now = m_row.editList.isEmpty() ? m_row.duration : m_row.ownFileDuration;
        if (list.isEmpty() || known <= 0)
            return list;
        // Others may have added to the file while the list was being changed.
        if (now > known + 0.1)
            list.growOwnFile(known, now);
        m_row.ownFileDuration = std::max(known, now);
        return list;
    };
    changeWith(&RecordingRow::editList, withNewSound, sourceFileDescriptionsKey, Row | File);
    identityDidChange();
}

double Recording::playTimeTillFileDescriptionIndex(qint64 index) const {
    return sourceFileDescriptions().startOf(index);
}

qint64 Recording::indexOfFileDescriptionForPosition(double position) const {
    const qint64 index = sourceFileDescriptions().partAt(position);
    return index < 0 ? NotFound : index;
}

ReservedFileName Recording::reserveSegmentName() const {
    const qint64 number = std::max<qint64>(sourceFileDescriptions().size(), 1) + 1;
    return MemoFolders::reserveUniqueFileName(UserDefaults::newRecordingFormat(),
        ::format("%@ %ld", Paths::deletingPathExtension(fileName()), number));
}

qint64 Recording::insertFileDescriptionAtPosition(double position, ReservedFileName name) {
    EditList editList = sourceFileDescriptions();
    if (editList.isEmpty()) {
        if (!currentURL())
            return NotFound;
        // Where it isn't known, up to the file's end.
        const double length = editList.ownFileDuration();
        editList = {{.length = length > 0 ? std::optional(length) : std::nullopt,
            .boost = volume(),
            .framesWithoutBoost = volumeBoostPosition()}};
        editList.setOwnFileDuration(length);
    }
    if (!name)
        name = reserveSegmentName();
    const qint64 index = editList.insert(
        position, {.file = MemoFolders::localReferenceURL().appendingPathComponent(*name)}, sampleRate());
    {
        const std::lock_guard lock(m_valuesLock);
        m_reservedNames.append(name);
    }
    setSourceFileDescriptions(editList);
    return index;
}

void Recording::updateFileDescriptionAtIndex(qint64 index, double withLength) {
    EditList editList = sourceFileDescriptions();
    if (index < 0 || index >= editList.size())
        return;
    SoundPart part = editList[index];
    part.length = withLength > 0 ? std::optional(withLength) : std::nullopt;
    editList.setPart(index, part);
    setSourceFileDescriptions(editList);
}

void Recording::makeOverwriteFileDescriptionAtIndex(qint64 index, double deltaLength) {
    EditList editList = sourceFileDescriptions();
    QList<FileRemoval> files;
    for (const Url &file : editList.overwrite(index, deltaLength, sampleRate()))
        files.append({file.path(), uid()});
    setSourceFileDescriptions(editList);
    files.removeIf([&](const FileRemoval &file) {
        return file.path.isEmpty() || containsURL(Url::fromFilePath(file.path, false));
    });
    if (!files.isEmpty())
        MemoWork::fileOperationQueue()->async([self = sharedFrom(this), files] {
            // Without a row that lets go of them, they stay.
            if (!self->database() || self->commitRow(files))
                removeNotedFiles(files, self->database(), self->recordingList(), self.get());
        });
}
