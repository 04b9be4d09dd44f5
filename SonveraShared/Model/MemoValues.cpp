#include "SonveraShared/Model/MemoValues.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Recording.h"
#include "SonveraShared/Model/TagList.h"

#include <cmath>

namespace {

const QString sampleRateKey = RecordingFileAudioPropertyKeySampleRate;
const QString numberOfChannelsKey = RecordingFileAudioPropertyKeyNumberOfChannels;

// Values of another kind change nothing. The null marker stands for a value that was taken away.

void take(const QVariant &value, QString &field) {
    if (isText(value) || isNullValue(value))
        field = value.toString();
}

void take(const QVariant &value, std::optional<Date> &field) {
    if (isDate(value))
        field = value.value<Date>();
    else if (isNullValue(value))
        field.reset();
}

void take(const QVariant &value, double &field) {
    if (isNumber(value) && std::isfinite(value.toDouble()))
        field = value.toDouble();
}

void take(const QVariant &value, bool &field) {
    if (isNumber(value))
        field = value.toBool();
}

template <std::integral T>
void take(const QVariant &value, T &field) {
    if (!isNumber(value) || !std::isfinite(value.toDouble()))
        return;
    const double number = value.toDouble();
    const double largest = std::min(double(std::numeric_limits<T>::max()), 0x1p53);
    field = T(std::clamp(number, std::is_signed_v<T> ? -largest : 0, largest));
}

void takeTags(const QVariant &value, QString &field) {
    const QVariantList tags = value.toList();
    if (!isList(value))
        take(value, field);
    else if (std::all_of(tags.begin(), tags.end(), isText))
        field = TagList::stringFromTags(value.toStringList());
}

} // namespace

const QStringList &infoKeys() {
    // Never destroyed, since memos may still be saved while the program ends.
    static const auto &keys = *new QStringList{Recording::titleKey, RecordingFileMetadataKeyUID,
        Recording::dateKey, Recording::starKey, Recording::tagsKey, Recording::downloadedKey,
        Recording::volumeKey, Recording::reminderActiveKey, Recording::reminderDateKey,
        RecordingFileAudioPropertyKeySampleRate, RecordingFileAudioPropertyKeyNumberOfChannels,
        Recording::durationKey, Recording::fileSizeKey, Recording::sourceFileDescriptionsKey,
        Recording::volumeBoostPositionKey, Recording::transcriptionTypeKey};
    return keys;
}

const QStringList &audioKeys() {
    static const auto &keys = *new QStringList{RecordingFileAudioPropertyKeySampleRate,
        RecordingFileAudioPropertyKeyNumberOfChannels, Recording::durationKey, Recording::fileSizeKey};
    return keys;
}

void takeValues(const QVariantMap &values, RecordingRow &row) {
    const auto takeValue = [&](const QString &key, auto &field) { take(values.value(key), field); };
    takeValue(Recording::titleKey, row.title);
    takeValue(Recording::dateKey, row.date);
    takeValue(Recording::downloadedKey, row.downloaded);
    takeValue(Recording::volumeKey, row.volume);
    takeValue(Recording::volumeBoostPositionKey, row.volumeBoostPosition);
    takeValue(Recording::starKey, row.star);
    takeTags(values.value(Recording::tagsKey), row.tags);
    takeValue(Recording::reminderDateKey, row.reminderDate);
    if (values.contains(Recording::reminderDateKey))
        row.reminderActive = row.reminderDate && (row.reminderDate->secondsSinceNow() > 0 ||
                                                     values.value(Recording::reminderActiveKey).toBool());
    takeValue(sampleRateKey, row.sampleRate);
    takeValue(numberOfChannelsKey, row.numberOfChannels);
    takeValue(Recording::durationKey, row.duration);
    takeValue(Recording::fileSizeKey, row.fileSize);
    takeValue(Recording::transcriptionTypeKey, row.transcriptionType);
}

EditList inPresentFolder(EditList editList) {
    // Most memos have none, and are asked one by one at the start.
    if (editList.isEmpty())
        return editList;
    const Url folder = MemoFolders::localReferenceURL();
    for (qsizetype index = 0; index < editList.size(); ++index) {
        SoundPart part = editList[index];
        const Url here = folder.appendingPathComponent(part.file.lastPathComponent());
        if (!part.file || part.file == here || KT_fileExistsAtURL(part.file) || !KT_fileExistsAtURL(here))
            continue;
        part.file = here;
        editList.setPart(index, part);
    }
    return editList;
}
