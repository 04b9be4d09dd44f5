#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Model/TagList.h"

#include <cmath>

namespace {

const QString uidKey = RecordingFileMetadataKeyUID;
const QString sampleRateKey = RecordingFileAudioPropertyKeySampleRate;
const QString numberOfChannelsKey = RecordingFileAudioPropertyKeyNumberOfChannels;
const QString fingerprintKey = QStringLiteral("fingerprint");
const QString sourceFileDescriptionsKey = QStringLiteral("sourceFileDescriptions");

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

QVariantMap Recording::infoDictionary() const {
    hydrate();
    RecordingRow row;
    Url place;
    {
        const std::lock_guard lock(monitor());
        row = m_row;
        place = m_currentURL;
    }
    QVariantMap dictionary{{downloadedKey, row.downloaded}, {volumeKey, row.volume},
        {volumeBoostPositionKey, double(row.volumeBoostPosition)}, {starKey, row.star},
        {transcriptionTypeKey, row.transcriptionType}};
    for (const auto &[key, text] : {std::pair(titleKey, row.title), {uidKey, row.uid}, {tagsKey, row.tags}})
        if (!text.isNull())
            dictionary.insert(key, text);
    if (row.date)
        dictionary.insert(dateKey, QVariant::fromValue(*row.date));
    if (!row.editList.isEmpty())
        dictionary.insert(sourceFileDescriptionsKey, row.editList.toStored(place ? place : placeOf(row)));
    if (row.reminderDate) {
        dictionary.insert(reminderDateKey, QVariant::fromValue(*row.reminderDate));
        dictionary.insert(reminderActiveKey, row.reminderActive);
    }
    return dictionary;
}

const QStringList &Recording::infoKeys() {
    // Never destroyed, since memos may still be saved while the program ends.
    static const auto &keys = *new QStringList{titleKey, uidKey, dateKey, starKey, tagsKey, downloadedKey,
        volumeKey, reminderActiveKey, reminderDateKey, sampleRateKey, numberOfChannelsKey, durationKey,
        fileSizeKey, sourceFileDescriptionsKey, volumeBoostPositionKey, transcriptionTypeKey};
    return keys;
}

const QStringList &Recording::audioKeys() {
    static const auto &keys = *new QStringList{sampleRateKey, numberOfChannelsKey, durationKey, fileSizeKey};
    return keys;
}

EditList Recording::inPresentFolder(EditList editList) {
    const Url folder = localReferenceURL();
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

EditList Recording::ownPartOf(const EditList &editList) const {
    EditList own = inPresentFolder(withOwnName(editList.forFileNamed(currentURL().lastPathComponent())));
    own.removeIf([&](const SoundPart &part) { return part.file && !mayBeSegment(part.file); });
    return own;
}

bool Recording::mayBeSegment(const Url &url) const {
    const Url cloud = ubiquitousReferenceURL();
    const QString folder = url.deletingLastPathComponent().path();
    if (folder != localReferenceURL().path() && !(cloud && folder == cloud.path()))
        return false;
    const auto list = recordingList();
    return !(list && list->isFileUsed(url, *this)) &&
           !RecordingFile::recordingFileWithURL(url)->loadMetadataAndReturnError().contains(uidKey);
}

Recording::News Recording::checkedNews(const QVariantMap &dictionary) const {
    News news{dictionary};
    news.fingerprint = dictionary.value(fingerprintKey).toULongLong();
    if (const QVariant stored = dictionary.value(sourceFileDescriptionsKey);
        isList(stored) || isNullValue(stored)) {
        const auto editList = EditList::fromStored(stored);
        if (!editList && isList(stored))
            systemLog("Invalid source description");
        news.editList = editList ? ownPartOf(*editList) : EditList();
    }
    const auto list = recordingList();
    const auto namesake = list ? list->recordingForUid(dictionary.value(uidKey).toString()) : nullptr;
    news.isUidTaken = namesake && namesake.get() != this;
    return news;
}

void Recording::setRecordingInfoFromDictionary(
    const QVariantMap &dictionary, bool withKVO, bool defaultDirtyAfterSetting) {
    const News news = checkedNews(dictionary);
    const QStringList keys = dictionary.keys();
    RecordingRow former;
    if (withKVO)
        willChangeValueForKeys(keys);
    {
        const std::lock_guard lock(monitor());
        former = m_row;
        take(news);
        if (defaultDirtyAfterSetting)
            markChanged(Row);
    }
    if (withKVO)
        didChangeValueForKeys(keys);
    rowDidChange(former, keys);
}

void Recording::take(const News &news) {
    QVariantMap values = news.values;
    if (news.savedChanges) {
        for (const QString &key : infoKeys())
            if (!audioKeys().contains(key) && hasChangedSince(*news.savedChanges, key))
                values.remove(key);
        // The date would wake a reminder that was dismissed.
        if (hasChangedSince(*news.savedChanges, reminderActiveKey))
            values.remove(reminderDateKey);
        ::take(values.value(RecordingFileAudioPropertyKeyFileModificationDate), m_row.fileModified);
        m_row.fileNumber = news.fileNumber;
        m_row.fingerprint = news.fingerprint;
        markChanged(Row);
    }
    m_isHydrated = true;
    const auto takeValue = [&](const QString &key, auto &field) { ::take(values.value(key), field); };
    takeValue(titleKey, m_row.title);
    if (const QString uid = values.value(uidKey).toString(); !uid.isEmpty() && !news.isUidTaken)
        m_row.uid = uid;
    takeValue(dateKey, m_row.date);
    takeValue(downloadedKey, m_row.downloaded);
    takeValue(volumeKey, m_row.volume);
    takeValue(volumeBoostPositionKey, m_row.volumeBoostPosition);
    takeValue(starKey, m_row.star);
    takeTags(values.value(tagsKey), m_row.tags);
    if (news.editList && values.contains(sourceFileDescriptionsKey))
        m_row.editList = *news.editList;
    takeValue(reminderDateKey, m_row.reminderDate);
    if (values.contains(reminderDateKey))
        m_row.reminderActive = m_row.reminderDate && (m_row.reminderDate->secondsSinceNow() > 0 ||
                                                         values.value(reminderActiveKey).toBool());
    takeValue(sampleRateKey, m_row.sampleRate);
    takeValue(numberOfChannelsKey, m_row.numberOfChannels);
    takeValue(durationKey, m_row.duration);
    takeValue(fileSizeKey, m_row.fileSize);
    takeValue(transcriptionTypeKey, m_row.transcriptionType);
    if (news.isUidTaken)
        markChanged(Row | File, uidKey);
}

void Recording::rowDidChange(const RecordingRow &former, const QStringList &keys) {
    identityDidChange();
    for (const QString &key : {titleKey, dateKey, starKey, reminderDateKey, durationKey})
        if (keys.contains(key))
            orderDidChange(key);
    // A memo that only stands for a file, outside the list, must not touch the reminder of the real one.
    const auto isSame = [&](auto... fields) { return ((value(fields) == former.*fields) && ...); };
    using R = RecordingRow;
    if (!recordingList() || isSame(&R::uid, &R::title, &R::reminderDate, &R::reminderActive))
        return;
    if (former.reminderDate)
        NotificationManager::sharedManager()->cancelReminderNotificationWithIdentifier(former.uid);
    scheduleNotificationOrDueIfNeeded();
}

void Recording::willChangeValueForKeys(const QStringList &keys) {
    for (const QString &key : keys)
        willChangeValueForKey(key);
}

void Recording::didChangeValueForKeys(const QStringList &keys) {
    for (const QString &key : keys)
        didChangeValueForKey(key);
}

QVariantMap Recording::allInfoDictionaryFromURLCoordinately(const Url &url, Error *error) {
    QVariantMap dictionary;
    if (!url) {
        fail(error, Error::cocoa(CocoaError::FileReadNoSuchFile));
        return dictionary;
    }
    Error problem, reading;
    FileCoordinator coordinator(filePresenter());
    coordinator.read(
        url, 0,
        [&](const Url &place) {
            QVariantMap metadata =
                RecordingFile::recordingFileWithURL(place)->loadMetadataAndReturnError(&problem);
            const quint64 fingerprint = metadata.contains(uidKey) ? 0 : fingerprintOfFile(place);
            // Some formats have no room for it.
            if (problem.domain() == RecordingFileErrorDomain && url == currentURL())
                metadata = withExtrasOf({}, storedInformation);
            const QVariantMap file = fileInfoDictionaryFromURL(
                place, EditList::fromStored(metadata.value(sourceFileDescriptionsKey)).value_or(EditList()));
            if (!file.contains(durationKey))
                return;
            dictionary = metadata;
            dictionary.insert(file);
            if (fingerprint)
                dictionary.insert(fingerprintKey, fingerprint);
        },
        &reading);
    if (dictionary.isEmpty())
        fail(error, problem   ? problem
                    : reading ? reading
                              : Error::cocoa(CocoaError::FileReadCorruptFile, url.path()));
    return dictionary;
}
