/*
 * Turns a memo's row into a dictionary, and takes dictionaries read from files or given by others
 * back into the row. checkedNews() examines what comes in before the values lock is taken, as it
 * asks the list and may open files, and it settles clashes of uid and title with other memos.
 * take() then writes the outcome into m_row under the lock. Afterwards rowDidChange() compares
 * with the former row and passes the change on to the order, the tags and the reminders.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/PortableName.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Kernel/Values.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"
#include "SonveraShared/Model/Files/MemoExtras.h"
#include "SonveraShared/Model/Files/MemoFile.h"
#include "SonveraShared/Model/Files/MemoFolders.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/MemoValues.h"
#include "SonveraShared/Model/NotificationManager.h"
#include "SonveraShared/Model/RecordingList.h"
#include "SonveraShared/Model/TagList.h"

#include <QRegularExpression>
#include <QUuid>

#include <algorithm>
#include <cmath>

namespace {

const QString uidKey = RecordingFileMetadataKeyUID;
const QString sampleRateKey = RecordingFileAudioPropertyKeySampleRate;
const QString numberOfChannelsKey = RecordingFileAudioPropertyKeyNumberOfChannels;
// Set when a file without a uid is read, and taken up by checkedNews(). A missing one becomes 0,
// which the index doesn't file.
const QString fingerprintKey = u"fingerprint"_s;

/// For a copy of a memo's file, which names that memo. All devices that find the copy arrive at the same one.
QString uidOfCopy(const QString &uid, const QString &fileName) {
    // Has to stay as it is: the uid is a hash of this and the text, so with another value devices
    // would no longer agree on a copy.
    static const QUuid copies(u"b9b5f7f2-5f0e-4f0c-8f3e-2a1c6a3a9d57"_s);
    // The name is composed first, since the same name in another Unicode form would give another
    // hash.
    return QUuid::createUuidV5(copies, uid + u'/' + fileName.normalized(QString::NormalizationForm_C))
        .toString(QUuid::WithoutBraces)
        .toUpper();
}

/// What a file's name has behind that title, if it begins with it.
std::optional<QString> restOfName(const QString &fileName, const QString &title) {
    // With names that portableFileName() leaves alone, "Talk 2.m4a" and the title "Talk" give "
    // 2", "Talk.m4a" gives an empty text, and the title "Walk" gives nothing.
    const QString name = portableFileName(Paths::deletingPathExtension(fileName)),
                  usual = portableFileName(title);
    return name.startsWith(usual) ? std::optional(name.sliced(usual.size())) : std::nullopt;
}

/// Numbers tell the files of one title apart.
bool isNumber(const QString &rest) {
    // An empty rest counts too, as does " 2"; "2" without the space or " 2b" doesn't.
    static const QRegularExpression number(u"^( \\d+)?$"_s);
    return number.match(rest).hasMatch();
}

} // namespace

QVariantMap Recording::infoDictionary() const {
    hydrate();
    RecordingRow row;
    Url place;
    {
        // Row and URL are copied under one lock, so they belong to the same moment; the rest works
        // on the copies.
        const std::lock_guard lock(m_valuesLock);
        row = m_row;
        place = m_currentURL;
    }
    QVariantMap dictionary = plainValuesOf(row);
    if (!row.uid.isNull())
        dictionary.insert(uidKey, row.uid);
    if (!row.editList.isEmpty())
        dictionary.insert(sourceFileDescriptionsKey,
            row.editList.toStored(
                place ? place : MemoFolders::placeOfFileNamed(row.fileName, row.ubiquitous == 1)));
    if (row.reminderDate)
        dictionary.insert(reminderActiveKey, row.reminderActive);
    return dictionary;
}

EditList Recording::ownPartOf(const EditList &editList) const {
    EditList own = inPresentFolder(withOwnName(editList.forFileNamed(currentURL().lastPathComponent())));
    // Parts without a file stay; those whose file can't be a segment of this memo are dropped.
    own.removeIf([&](const SoundPart &part) { return part.file && !mayBeSegment(part.file); });
    return own;
}

// A segment lies directly in the local or the cloud folder, is used by no other memo and has no
// uid, which would make it a memo itself. The check that opens the file comes last, as it costs
// most.
bool Recording::mayBeSegment(const Url &url) const {
    const Url cloud = MemoFolders::ubiquitousReferenceURL();
    const QString folder = url.deletingLastPathComponent().path();
    if (folder != MemoFolders::localReferenceURL().path() && !(cloud && folder == cloud.path()))
        return false;
    const auto list = recordingList();
    return !(list && list->isFileUsed(url, this)) &&
           !RecordingFile::recordingFileWithURL(url)->loadMetadataAndReturnError().contains(uidKey);
}

Recording::News Recording::checkedNews(const QVariantMap &dictionary) const {
    News news{dictionary};
    news.fingerprint = dictionary.value(fingerprintKey).toULongLong();
    // A list that can't be read counts as empty. take() assigns the result only if the dictionary
    // has the key, so a missing one leaves the memo's own edit list.
    if (const QVariant stored = dictionary.value(sourceFileDescriptionsKey);
        isList(stored) || isNullValue(stored)) {
        const auto editList = EditList::fromStored(stored);
        if (!editList && isList(stored))
            systemLog("Invalid source description");
        news.editList = editList ? ownPartOf(*editList) : EditList();
    }
    // The memo keeps its own edit list then, and the duration has to be that of this list, not the
    // one that came. take() marks row and file as changed for it.
    if (news.editList && news.editList->isEmpty() && lacksPartsOf(dictionary)) {
        news.editList.reset();
        news.lacksParts = true;
        news.values.insert(durationKey, value(&RecordingRow::editList).duration());
    }
    const auto list = recordingList();
    // Without a list no uid is taken, nor is an empty one, and the memo isn't its own namesake.
    const auto isTaken = [&](const QString &uid) {
        const auto namesake = list ? list->recordingForUid(uid) : nullptr;
        return namesake && namesake.get() != this;
    };
    if (const QVariant title = dictionary.value(titleKey); isText(title))
        news.values.insert(titleKey, distinctTitle(title.toString(), fileName()));
    QString uid = dictionary.value(uidKey).toString();
    news.isUidTaken = isTaken(uid);
    // Each round hashes the last result with the same file name: if A is taken, A1 comes from A,
    // and if that is taken too, A2 comes from A1. Equal starts so lead to equal chains.
    if (news.isUidTaken) {
        // An earlier copy may have had that name, and have another one now.
        do
            uid = uidOfCopy(uid, fileName());
        while (isTaken(uid));
        news.values.insert(uidKey, uid);
    }
    // The title is doubted only if the file has no uid or that of another memo; otherwise it's
    // taken as it came.
    news.isTitleTaken = (uid.isEmpty() || news.isUidTaken) && isTitleOfOther(news.values.value(titleKey));
    if (news.isTitleTaken)
        news.values.remove(titleKey);
    return news;
}

// True for a title that a copy brought along. "Talk copy.m4a" with "Talk" inside, in a memo titled
// "Talk copy", leaves " copy" for the given title and nothing for its own, so it counts if another
// memo is called "Talk". "Talk 2.m4a" doesn't, because " 2" is just a number. The walk over all
// memos comes last.
bool Recording::isTitleOfOther(const QVariant &given) const {
    const QString title = given.toString();
    const auto list = recordingList();
    const auto rest = restOfName(fileName(), title), own = restOfName(fileName(), this->title());
    return list && isText(given) && rest && !isNumber(*rest) && own && isNumber(*own) &&
           std::ranges::any_of(list->index().recordings(),
               [&](const auto &other) { return other.get() != this && other->title() == title; });
}

void Recording::setRecordingInfoFromDictionary(
    const QVariantMap &dictionary, bool withKVO, bool defaultDirtyAfterSetting) {
    const News news = checkedNews(dictionary);
    const QStringList keys = dictionary.keys();
    RecordingRow former;
    // These calls stand outside the lock, since observers may ask for values that need it. They
    // name all keys that came, even those whose values are dropped.
    if (withKVO)
        willChangeValueForKeys(keys);
    {
        const std::lock_guard lock(m_valuesLock);
        former = m_row;
        take(news);
        if (defaultDirtyAfterSetting)
            markChanged(Row);
    }
    if (withKVO)
        didChangeValueForKeys(keys);
    rowDidChange(former, keys);
}

// The caller holds m_valuesLock, as m_row is written directly.
void Recording::take(const News &news) {
    QVariantMap values = news.values;
    // What the memo has changed since that save is newer than the file and stays. Audio keys are
    // exempt and come from the news.
    if (news.savedChanges) {
        for (const QString &key : infoKeys())
            if (!audioKeys().contains(key) && hasChangedSince(*news.savedChanges, key))
                values.remove(key);
        // The date would wake a reminder that was dismissed.
        if (hasChangedSince(*news.savedChanges, reminderActiveKey))
            values.remove(reminderDateKey);
        if (const QVariant date = values.value(RecordingFileAudioPropertyKeyFileModificationDate);
            isDate(date))
            m_row.fileModified = date.value<Date>();
        m_row.fileNumber = news.fileNumber;
        m_row.fingerprint = news.fingerprint;
        markChanged(Row);
    }
    m_isHydrated = true;
    const QString formerTitle = m_row.title;
    takeValues(values, m_row);
    if (m_row.title != formerTitle)
        MemoWork::memosLogger()->info("\"%@\" (%@) is titled \"%@\" now, as its file %@ says", formerTitle,
            m_row.uid, m_row.title, m_row.fileName);
    // An empty uid leaves the memo's own. That of a copy is set at the end, together with its
    // mark.
    if (const QString uid = values.value(uidKey).toString(); !uid.isEmpty() && !news.isUidTaken)
        m_row.uid = uid;
    if (news.editList && values.contains(sourceFileDescriptionsKey))
        m_row.editList = *news.editList;
    if (news.lacksParts)
        markChanged(Row | File, sourceFileDescriptionsKey);
    if (news.savedChanges)
        growOwnFile(values.value(ownFileDurationKey).toDouble());
    // What several devices wrote into a shared copy would only make further copies.
    const unsigned places = m_row.ubiquitous == 1 ? unsigned(Row) : unsigned(Row | File);
    if (news.isTitleTaken)
        markChanged(places, titleKey);
    if (!news.isUidTaken)
        return;
    m_row.uid = news.values.value(uidKey).toString();
    markChanged(places, uidKey);
}

void Recording::rowDidChange(const RecordingRow &former, const QStringList &keys) {
    identityDidChange();
    // Goes by the keys that came, whether or not their values differ from before.
    for (const QString &key : {titleKey, dateKey, starKey, reminderDateKey, durationKey})
        if (keys.contains(key))
            orderDidChange(key);
    // True only if every given field equals that of the former row.
    const auto isSame = [&](auto... fields) { return ((value(fields) == former.*fields) && ...); };
    using R = RecordingRow;
    // The user filters the list by those that other devices gave, too.
    if (const QString tags = value(&RecordingRow::tags); !tags.isEmpty() && tags != former.tags)
        MainLoop::shared().post([tags] { TagList::sharedList()->persistTagsInStringToAllTags(tags); });
    if (isSame(&R::uid, &R::title, &R::reminderDate, &R::reminderActive))
        return;
    // The old reminder is known by the former uid; cancelling by the present one would leave it
    // behind when the uid has changed.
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

// Gives either a dictionary with a duration or an empty one with the error set, so a half-read
// file can't pass for a memo without values.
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
            const auto recorded = RecordingFile::recordingFileWithURL(place);
            QVariantMap metadata = recorded->loadMetadataAndReturnError(&problem);
            const quint64 fingerprint = metadata.contains(uidKey) ? 0 : fingerprintOfFile(place);
            // Some formats have no room for it.
            if (problem.domain() == RecordingFileErrorDomain) {
                // Only the memo's present file can have its extras stored elsewhere. For another
                // URL the problem is dropped and the metadata stay as they were read.
                problem = {};
                if (url == currentURL())
                    metadata.insert(withExtrasOf({},
                        [&](const QString &name) { return MemoExtras::storedInformation(name, &problem); }));
                if (problem)
                    return;
            }
            // What can't be read for a moment isn't nothing.
            if (problem && !isDamage(problem))
                return;
            // Damaged metadata get here too, since the sound itself may still be readable.
            const QVariantMap file = fileInfoDictionaryFromURL(
                place, EditList::fromStored(metadata.value(sourceFileDescriptionsKey)).value_or(EditList()));
            // Without a duration the sound couldn't be read. Loading the properties again is only
            // for a more exact error; the one set before is the fallback.
            if (!file.contains(durationKey)) {
                problem = Error::cocoa(CocoaError::FileReadUnknown, place.path());
                recorded->loadAudioPropertiesAndReturnError(&problem);
                return;
            }
            dictionary = metadata;
            // Goes over the metadata: for equal keys, what the file itself shows wins.
            dictionary.insert(file);
            if (fingerprint)
                dictionary.insert(fingerprintKey, fingerprint);
        },
        &reading);
    // A problem met while reading says more than one of the coordinator, so it goes first. Beside
    // a filled dictionary, neither is reported.
    if (dictionary.isEmpty())
        fail(error, problem   ? problem
                    : reading ? reading
                              : Error::cocoa(CocoaError::FileReadCorruptFile, url.path()));
    return dictionary;
}
