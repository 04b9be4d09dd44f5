#pragma once

#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Recording.h"

#include <tuple>

enum class MemoValueKind {
    Plain,
    /// The sound itself tells it.
    OfSound,
    /// What a file says of it is looked at before it's taken: others may have that uid and those files.
    Checked,
};

/// What it means when a file that names its memo doesn't have the value.
enum class WhenAbsent {
    /// The memo keeps its own.
    Unknown,
    /// It was taken away on another device.
    Removed,
};

/// One of the values that a memo's file has, or should have.
template <typename T>
struct MemoValue {
    /// In files, in archives and for observers.
    const QString &key;
    /// In the database.
    const char *column;
    T RecordingRow::*field;
    MemoValueKind kind;
    WhenAbsent whenAbsent;
};

template <typename T>
constexpr MemoValue<T> memoValue(const QString &key, const char *column, T RecordingRow::*field,
    MemoValueKind kind = MemoValueKind::Plain, WhenAbsent whenAbsent = WhenAbsent::Unknown) {
    return {key, column, field, kind, whenAbsent};
}

/// All of them. The database notes by this order which ones a file lacks: new ones come last.
inline constexpr std::tuple memoValues{
    memoValue(Recording::titleKey, "title", &RecordingRow::title),
    memoValue(RecordingFileMetadataKeyUID, "uid", &RecordingRow::uid, MemoValueKind::Checked),
    memoValue(Recording::dateKey, "date", &RecordingRow::date),
    memoValue(Recording::starKey, "star", &RecordingRow::star),
    memoValue(Recording::tagsKey, "tags", &RecordingRow::tags, MemoValueKind::Plain, WhenAbsent::Removed),
    memoValue(Recording::downloadedKey, "downloaded", &RecordingRow::downloaded),
    memoValue(Recording::volumeKey, "volume", &RecordingRow::volume),
    memoValue(Recording::reminderActiveKey, "reminderActive", &RecordingRow::reminderActive,
        MemoValueKind::Checked),
    memoValue(Recording::reminderDateKey, "reminderDate", &RecordingRow::reminderDate, MemoValueKind::Plain,
        WhenAbsent::Removed),
    memoValue(RecordingFileAudioPropertyKeySampleRate, "sampleRate", &RecordingRow::sampleRate,
        MemoValueKind::OfSound),
    memoValue(RecordingFileAudioPropertyKeyNumberOfChannels, "channelsCount", &RecordingRow::numberOfChannels,
        MemoValueKind::OfSound),
    memoValue(Recording::durationKey, "playTime", &RecordingRow::duration, MemoValueKind::OfSound),
    memoValue(Recording::fileSizeKey, "fileSize", &RecordingRow::fileSize, MemoValueKind::OfSound),
    memoValue(Recording::sourceFileDescriptionsKey, "sourceFileDescriptions", &RecordingRow::editList,
        MemoValueKind::Checked, WhenAbsent::Removed),
    memoValue(Recording::volumeBoostPositionKey, "volumeBoostPosition", &RecordingRow::volumeBoostPosition),
    memoValue(Recording::transcriptionTypeKey, "transcriptionType", &RecordingRow::transcriptionType),
};

template <typename Use>
void forEachMemoValue(const Use &use) {
    std::apply([&](const auto &...values) { (use(values), ...); }, memoValues);
}

/// The keys of all values, in order.
const QStringList &infoKeys();
/// The keys of the values that the sound itself tells.
const QStringList &audioKeys();
/// Beside them: how long the sound of the file alone is, whatever parts the memo has.
inline const QString ownFileDurationKey = u"ownFileDuration"_s;

/// Takes values of the right kind, but for the checked ones.
void takeValues(const QVariantMap &values, RecordingRow &row);
/// In the form that files have, but for the checked ones and those of the sound.
QVariantMap plainValuesOf(const RecordingRow &row);
/// For observers. Invalid for an unknown key, and for what has no value.
QVariant valueWithKey(const QString &key, const RecordingRow &row);
/// The recordings folder may have been moved, or have been another device's: files that aren't where the list
/// says are looked for where it is now.
EditList inPresentFolder(EditList editList);
