#include "SonveraShared/Model/Recording.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "SonveraShared/Audio/KTAVAudioRecorder.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/RecordingList.h"

const QString Recording::titleKey = u"title"_s;
const QString Recording::dateKey = u"date"_s;
const QString Recording::starKey = u"star"_s;
const QString Recording::durationKey = u"duration"_s;
const QString Recording::tagsKey = u"tags"_s;
const QString Recording::volumeKey = u"volume"_s;
const QString Recording::downloadedKey = u"downloaded"_s;
const QString Recording::reminderDateKey = u"reminderDate"_s;
const QString Recording::reminderActiveKey = u"reminderActive"_s;
const QString Recording::deletedKey = u"deleted"_s;
const QString Recording::totalProgressKey = u"totalProgress"_s;
const QString Recording::uploadProgressKey = u"uploadProgress"_s;
const QString Recording::fileNameKey = u"fileName"_s;
const QString Recording::lastPositionKey = u"lastPosition"_s;
const QString Recording::transcriptionTypeKey = u"transcriptionType"_s;
const QString Recording::sourceFileDescriptionsKey = u"sourceFileDescriptions"_s;
const QString Recording::fileSizeKey = u"fileSize"_s;
const QString Recording::volumeBoostPositionKey = u"volumeBoostPosition"_s;
const QString Recording::conversionDestinationURLKey = u"DestinationURL"_s;
const QString Recording::conversionReplacedURLsKey = u"ReplacedURLs"_s;

void Recording::init(const std::shared_ptr<RecordingList> &list) {
    m_list = list;
}

void Recording::init(const RecordingRow &row, const RecordingDatabase::Pointer &database,
    const std::shared_ptr<RecordingList> &list) {
    m_list = list;
    m_row = row;
    m_row.editList = inPresentFolder(row.editList.forFileNamed(row.fileName));
    m_database = database;
    m_isHydrated = true;
    if (row.primaryKey == 0 && database)
        m_rowChanges.mark();
    m_fileChanges.markStored(row.valuesBehind);
    m_needsFileNameUpdateUsingTitle = row.isNameBehind;
    m_transcript.takeNotes(m_row);
    m_bookmarks.takeNotes(m_row);
}

Recording::~Recording() = default;

void Recording::markChanged(unsigned changed, const QString &key) {
    if (changed & Row)
        m_rowChanges.mark();
    if (changed & File)
        m_fileChanges.mark(key);
}

void Recording::markRowChanged() {
    const std::lock_guard lock(m_valuesLock);
    markChanged(Row);
}

void Recording::letFileWin() {
    const std::lock_guard lock(m_valuesLock);
    m_fileChanges.wereSaved(m_fileChanges.current());
}

bool Recording::hasChangedSince(quint64 changes, const QString &key) const {
    // Of a memo that isn't loaded, nothing but what was set is known.
    return m_fileChanges.haveChangedSince(changes, key) ||
           (m_isHydrated && m_fileChanges.haveChangedSince(changes, {}));
}

void Recording::markAllDirty() {
    const std::lock_guard lock(m_valuesLock);
    markChanged(Row | File);
}

void Recording::identityDidChange() {
    if (const auto list = m_list.lock())
        list->recordingDidChangeIdentity(*this);
}

void Recording::orderDidChange(const QString &key) {
    if (const auto list = m_list.lock())
        list->recordingDidChangeOrder(sharedFrom(this), key);
}

void Recording::setTitle(const QString &title) {
    const QString oldTitle = this->title();
    if (!change(&RecordingRow::title, title, titleKey))
        return;
    MemoWork::memosLogger()->info("Renaming memo (%@): \"%@\" to \"%@\"", uid(), oldTitle, title);
    {
        const std::lock_guard lock(m_valuesLock);
        m_needsFileNameUpdateUsingTitle |= !m_row.fileName.isEmpty();
        markChanged(Row);
    }
    // It names the memo.
    if (const auto progress = transcriptionProgress())
        setTranscriptionProgress(progress);
    scheduleNotificationOrDueIfNeeded();
}

void Recording::setUid(const QString &uid) {
    const QString oldUid = this->uid();
    if (oldUid == uid)
        return;
    if (reminderDate())
        NotificationManager::sharedManager()->cancelReminderNotificationWithIdentifier(oldUid);
    change(&RecordingRow::uid, uid, u"uid"_s);
    identityDidChange();
    scheduleNotificationOrDueIfNeeded();
}

void Recording::setUidWithRandomValue() {
    setUid(Bookmark::generateUID());
}

void Recording::setDate(const std::optional<Date> &date) {
    change(&RecordingRow::date, date, dateKey);
}

void Recording::setDuration(double duration) {
    change(&RecordingRow::duration, duration, durationKey);
}

void Recording::takeDidGrow(double duration, double volume) {
    change(&RecordingRow::duration, duration, durationKey, Row | File | Later);
    if (volume != this->volume())
        change(&RecordingRow::volume, volume, volumeKey, Row | File | Later);
}

void Recording::setFileSize(quint64 size) {
    change(&RecordingRow::fileSize, size, fileSizeKey);
}

void Recording::setDownloaded(bool downloaded) {
    change(&RecordingRow::downloaded, downloaded, downloadedKey);
    if (!downloaded)
        noteSentState({});
}

void Recording::setVolume(double volume) {
    change(&RecordingRow::volume, volume, volumeKey);
}

void Recording::setVolumeBoostPosition(quint64 position) {
    change(&RecordingRow::volumeBoostPosition, position, volumeBoostPositionKey);
}

void Recording::setStar(qint32 star) {
    change(&RecordingRow::star, star, starKey);
}

void Recording::setTags(const QString &tags) {
    change(&RecordingRow::tags, tags, tagsKey);
}

void Recording::setTranscriptionType(qint64 type) {
    change(&RecordingRow::transcriptionType, type, transcriptionTypeKey);
}

void Recording::setLastPosition(double seconds) {
    change(&RecordingRow::lastPosition, seconds, lastPositionKey, Row);
}

void Recording::playingDidReach(double seconds) {
    {
        const std::lock_guard lock(m_valuesLock);
        m_row.lastPosition = seconds;
        markChanged(Row);
    }
    noteSoon();
}

double Recording::sampleRate() const {
    const double rate = hydratedValue(&RecordingRow::sampleRate);
    if (rate == 0)
        loading().queueFileInfoDataRecalculation();
    return rate;
}

void Recording::setSampleRate(double rate) {
    if (duration() <= 0)
        change(&RecordingRow::sampleRate, rate, u"sampleRate"_s, Row);
}

quint32 Recording::numberOfChannels() const {
    const quint32 channels = hydratedValue(&RecordingRow::numberOfChannels);
    if (channels == 0)
        loading().queueFileInfoDataRecalculation();
    return channels;
}

void Recording::setNumberOfChannels(quint32 channels) {
    if (duration() <= 0)
        change(&RecordingRow::numberOfChannels, channels, u"numberOfChannels"_s, Row);
}

void Recording::setNumberOfChannelsForce(quint32 channels) {
    const std::lock_guard lock(m_valuesLock);
    m_row.numberOfChannels = channels;
}

void Recording::setFileName(const QString &name, bool isUbiquitous) {
    const QString oldName = fileName();
    const qint64 place = isUbiquitous ? 1 : -1;
    if (oldName == name && value(&RecordingRow::ubiquitous) == place)
        return;
    hydrate();
    forgetCachedTranscription();
    {
        const ChangeScope scope(this, fileNameKey);
        const std::lock_guard extras(m_extrasLock);
        if (!oldName.isEmpty() && oldName != name)
            MemoExtras::move(oldName, name);
        const std::lock_guard lock(m_valuesLock);
        m_row.fileName = name;
        m_row.ubiquitous = place;
        m_currentURL = {};
        markChanged(Row);
        m_reservedNames.removeIf([&](const ReservedFileName &reserved) { return *reserved == oldName; });
        if (const ReservedFileName reserved = name.isEmpty() ? nullptr : reserveFileName(name))
            m_reservedNames.append(reserved);
    }
    forgetCachedTranscription();
    identityDidChange();
}

QVariant Recording::valueForKey(const QString &key) const {
    if (key == fileNameKey)
        return fileName();
    if (key == lastPositionKey)
        return lastPosition();
    if (key == reminderActiveKey)
        return isReminderActive();
    if (key == deletedKey)
        return isDeleted();
    if (key == totalProgressKey)
        return variantOf(totalProgress());
    if (key == uploadProgressKey)
        return variantOf(uploadProgress());
    if (!infoKeys().contains(key))
        return Object::valueForKey(key);
    if (key != titleKey && key != dateKey)
        hydrate();
    const std::lock_guard lock(m_valuesLock);
    return valueWithKey(key, m_row);
}

QString Recording::description() const {
    return ::format("<Recording: %p: %@; %@>", quintptr(this), title(), currentURL().toString());
}

double Recording::dBIVolume() const {
    const double factor = volume();
    return factor <= 0.001 ? 0 : 0.0088 / factor;
}

void Recording::setDBIVolume(double value) {
    constexpr double loudest = 0.0044, faintest = 580;
    if (value >= 2)
        setVolume(loudest);
    else
        setVolume(value <= 0.000003793 ? faintest : std::min(0.0088 / value, faintest));
}

bool Recording::containsAudio() const {
    {
        const std::lock_guard lock(m_valuesLock);
        if (m_row.fileName.isEmpty() && m_currentURL.isNull() && m_row.editList.isEmpty())
            return false;
    }
    return fileSize() != 0 ||
           KT_attributesOfItemAtURL(currentURL()).value(FileAttribute::size).toULongLong() != 0;
}

QString Recording::format() const {
    return currentURL().pathExtension().toLower();
}
