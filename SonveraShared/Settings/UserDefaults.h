#pragma once

#include "Platform/Settings/Setting.h"

/// The user's settings, each with its type, so that no other code spells a key.
///
/// A new one is a line below: `SETTING(type, reader, writer, "key")`. `UserDefaults::reader()` is its value,
/// `UserDefaults::reader.key()` its key, and who must hear of changes calls `follow({UserDefaults::reader},
/// …)`. If a screen shows it, the settings description "Root" has its row and its default. Folders that this
/// one can't be included from declare theirs as constants of type `Setting` (Platform).
///
/// May be used from any thread.
class UserDefaults {
public:
    /// The store of all settings, with the defaults and the place of secrets set up.
    static Defaults &standardUserDefaults();
    /// Stores each value under its key.
    static void setObjectsForKeys(const QVariantMap &objects);
    /// Comes on the main thread when one of them has another value, whoever set it; several changes at once
    /// come once.
    [[nodiscard]] static Observation follow(
        std::initializer_list<SettingKey> settings, std::function<void()> call);

    /// Follows what an organisation that manages this device provides: storage accounts, and whether the user
    /// may change their list. Once, at launch, on the main thread.
    static void registerForManagedConfiguration();

    /// The number of memos made today, at least 1.
    static qint64 createdRecordingsDailyCount();
    static void incrementCreatedRecordingsDailyCount();
    /// When to remind of a memo that is made now; nothing for never.
    static std::optional<Date> reminderDateForNewMemo();
    /// The extension of new files.
    static QString newRecordingFormat() { return isCompressNewRecordings() ? u"m4a"_s : u"wav"_s; }

#define SETTING(Type, reader, writer, key)                                                                   \
    static constexpr Setting<Type> reader{u##key, &UserDefaults::standardUserDefaults};                      \
    static void writer(const Type &value) {                                                                  \
        reader.set(value);                                                                                   \
    }

    // Memos
    SETTING(qint64, recordingsSortingType, setRecordingsSortingType, "RecordingsSortingType")
    SETTING(QString, defaultRecordingTitle, setDefaultRecordingTitle, "DefaultRecordingTitle")
    /// Seconds, as text; empty for none.
    SETTING(QString, defaultRecordingReminderDescription, setDefaultRecordingReminderDescription,
        "DefaultRecordingReminder")
    SETTING(QStringList, suggestedTitles, setSuggestedTitles, "RecordingTitles")
    SETTING(qint64, createdRecordingsCount, setCreatedRecordingsCount, "CreatedRecordingsCount")
    SETTING(std::optional<Date>, createdRecordingsDailyDate, setCreatedRecordingsDailyDate,
        "CreatedRecordingsDailyDate")
    SETTING(bool, isAlwaysDeleteMemo, setAlwaysDeleteMemo, "AlwaysDelete")
    SETTING(bool, isTrashcanEnabled, setTrashcanEnabled, "KT_UseTrashcan")
    SETTING(bool, isUseiCloud, setUseiCloud, "UseiCloud")
    SETTING(bool, isAskedForActivatingiCloud, setAskedForActivatingiCloud, "AskedForiCloud")
    SETTING(bool, isFirstUseiCloud, setFirstUseiCloud, "FirstUseiCloud")

    // Recording
    /// 1, 2 and 3 stand for 16, 44.1 and 48 kHz, all else for 8 kHz.
    SETTING(qint64, defaultRecordingQuality, setDefaultRecordingQuality, "defaultQuality")
    SETTING(bool, isCompressNewRecordings, setCompressNewRecordings, "CompressNewRecordings")
    SETTING(bool, isDefaultRecordingStereo, setDefaultRecordingStereo, "DefaultStereo")
    SETTING(QByteArray, defaultInputAudioSource, setDefaultInputAudioSource, "InputAudioSource")
    SETTING(QVariantMap, inputGains, setInputGains, "InputGains")
    SETTING(bool, isAudioFiltersEnabled, setAudioFiltersEnabled, "AudioFilters")
    SETTING(bool, isAllowAudioMixing, setAllowAudioMixing, "AllowAudioMixing")
    /// How a recording starts: 0 at once, 1 by sound, 2 by timer.
    SETTING(qint64, defaultRecordingControllerType, setDefaultRecordingControllerType, "DefaultRecordingType")
    SETTING(float, defaultSoundActivationLevel, setDefaultSoundActivationLevel, "DefaultSoundLevel")
    /// Seconds of silence after which a recording pauses that sound has started.
    SETTING(float, defaultSoundActivationDecay, setDefaultSoundActivationDecay, "DefaultDecay")
    /// Seconds.
    SETTING(
        double, defaultRecordingActivationTimer, setDefaultRecordingActivationTimer, "DefaultRecordingTimer")
    /// Seconds after which a recording goes on in a new memo: 0 for never, -1 with each new sound.
    SETTING(double, autoSplitRecordingTime, setAutoSplitRecordingTime, "AutoSplitRecordingTime")
    SETTING(bool, isAlwaysInsertAudio, setAlwaysInsertAudio, "AlwaysInsert")
    SETTING(bool, isAlwaysOverwriteAudio, setAlwaysOverwriteAudio, "AlwaysOverwrite")
    SETTING(bool, isStartRecordingWhenAppStarts, setStartRecordingWhenAppStarts, "RecordOnAppStart")
    SETTING(bool, isVibrateWhenRecordingStarts, setVibrateWhenRecordingStarts, "VibrateOnStartRecording")

    // Playing
    /// 0 stops, 1 repeats, 2 plays the next memo, 3 the previous one.
    SETTING(qint64, defaultActionAtPlaybackEnd, setDefaultActionAtPlaybackEnd, "ActionAtPlaybackEnd")
    /// Seconds.
    SETTING(double, skipBackwardTime, setSkipBackwardTime, "Audio-SkipBackwardTime")
    /// Seconds.
    SETTING(double, skipForwardTime, setSkipForwardTime, "Audio-SkipForwardTime")
    SETTING(double, customPlaybackSpeed, setCustomPlaybackSpeed, "SpeedSlider")
    SETTING(bool, isNormalizeVolumeFilterEnabled, setNormalizeVolumeFilterEnabled, "NormalizeVolume")
    SETTING(double, normalizeVolumeBoost, setNormalizeVolumeBoost, "volumeSlider")
    SETTING(bool, isAlwaysOutputToSpeaker, setAlwaysOutputToSpeaker, "AlwaysOutputToSpeaker")
    SETTING(bool, isRemoteControlButtonsEnabled, setRemoteControlButtonsEnabled, "ShowiOSControlButtons")
    SETTING(bool, isRemoteDoublePlayStartsNewRecording, setRemoteDoublePlayStartsNewRecording,
        "DoubleClickStartsNewRecording")
    /// 2 keeps the screen on.
    SETTING(qint64, screenSleepType, setScreenSleepType, "ScreenSleepType")

    // Bookmarks and transcripts
    SETTING(QString, defaultBookmarkDescription, setDefaultBookmarkDescription, "DefaultBookmarkDescription")
    SETTING(bool, isCreateBookmarkWhenRecordingStarts, setCreateBookmarkWhenRecordingStarts,
        "CreateBookmarkOnRecordAction")
    SETTING(bool, isCreateBookmarkWhenInsertingAudio, setCreateBookmarkWhenInsertingAudio,
        "CreateBookmarkOnInsert")
    SETTING(
        bool, isAutomaticallyTranscribeMemos, setAutomaticallyTranscribeMemos, "AutomaticallyTranscribeMemos")
    /// Whether an upgrade has offered to transcribe here, and the user hasn't answered yet.
    SETTING(bool, isTranscriptionOfferOpen, setTranscriptionOfferOpen, "TranscriptionOfferIsOpen")
    SETTING(QString, transcriptionDefaultServiceIdentifier, setTranscriptionDefaultServiceIdentifier,
        "TranscriptionDefaultServiceIdentifier")

    // Sending and sharing
    SETTING(QString, defaultSendServerDescription, setDefaultSendServerDescription, "DefaultSendServer")
    /// Seconds after its date when a sent memo is deleted; 0 for never.
    SETTING(double, deleteRecordingAfterSendAfter, setDeleteRecordingAfterSendAfter, "DeleteAfterSend")
    SETTING(bool, isAccountListEditable, setAccountListEditable, "AccountListEditable")
    SETTING(bool, isWebDAVServerEnabled, setWebDAVServerEnabled, "HTTPServerEnabled")
    SETTING(qint64, webDAVServerPreferedHTTPPort, setWebDAVServerPreferedHTTPPort, "HTTPPort")
    SETTING(bool, isWebDAVServerRequiresAuthentication, setWebDAVServerRequiresAuthentication, "HTTPAuthReq")
    /// Where the password was switched off, as OpenNetwork writes it.
    SETTING(QString, webDAVOpenNetwork, setWebDAVOpenNetwork, "HTTPOpenNetwork")
    SETTING(QString, webDAVUserName, setWebDAVUserName, "HTTPUserName")
    /// Kept among the user's secrets: the first call may take as long as the user needs to unlock them.
    SETTING(QString, webDAVPassword, setWebDAVPassword, "HTTPPassword")
    SETTING(qint64, watchFileTransfersCount, setWatchFileTransfersCount, "watchFileTransfersCount")

    // What the application notes about itself
    SETTING(qint64, applicationGroupSetupType, setApplicationGroupSetupType, "ApplicationGroupSetup")
    SETTING(bool, isCachesWereCleaned, setCachesWereCleaned, "CachesWereCleaned")
    SETTING(QString, databaseModificationTag, setDatabaseModificationTag, "DatabaseModificationTag")
    SETTING(bool, isDBsLocationsWereUpdated, setDBsLocationsWereUpdated, "DBsLocationsWereUpdated")
    SETTING(bool, isDBsLocationsWereUpdated2, setDBsLocationsWereUpdated2, "DBsLocationsWereUpdated2")
    SETTING(std::optional<Date>, firstRunDate, setFirstRunDate, "FirstRunDate")
    SETTING(bool, isHighDataProtection, setHighDataProtection, "HighDataProtection")
    SETTING(QString, managedDefaultsVersion, setManagedDefaultsVersion, "ManagedDefaultsVersion")
    SETTING(qint64, nextTipIndex, setNextTipIndex, "KTUITipOverlayNextTipNumber")
    SETTING(QString, recordingsFormat, setRecordingsFormat, "RecordingsFormat")
    SETTING(qint64, recordingsLocationsUpdateVersion, setRecordingsLocationsUpdateVersion,
        "RecordingsLocationsWereUpdated")
    SETTING(bool, isShowLogSettings, setShowLogSettings, "ShowLogSettings")
    SETTING(bool, isShowStartupTips, setShowStartupTips, "ShowTips")
    SETTING(QString, versionOfLastRun, setVersionOfLastRun, "VersionOfLastRun")

#undef SETTING
};
