#pragma once

#include "Platform/Optional/WatchSession.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"

#include <QSet>

class KTNSSharedObjectSyncWatch;
class RootScreens;

// Messages are a command and its parameters, if any; replies have a value under the second key, an error text
// under the third, or nothing.
inline const QString ParentApplicationManagerCommandKey = u"cmd"_s;
inline const QString ParentApplicationManagerParametersKey = u"param"_s;
inline const QString ParentApplicationManagerErrorKey = u"error"_s;
/// In the application context.
inline const QString ParentApplicationManagerContextSettingsKey = u"settings"_s;
inline const QString ParentApplicationManagerErrorDomain = u"ParentApplicationManagerErrorDomain"_s;

inline const QString ParentApplicationManagerCommandOpen = u"open"_s;
inline const QString ParentApplicationManagerCommandOpenFileNameStringKey = u"name"_s;
inline const QString ParentApplicationManagerCommandOpenEditingKey = u"editing"_s;
/// In replies: whether something plays or records, or is about to.
inline const QString ParentApplicationManagerCommandOpenStartKey = u"start"_s;
inline const QString ParentApplicationManagerCommandStatus = u"status"_s;
inline const QString ParentApplicationManagerCommandSync = u"sync"_s;
inline const QString ParentApplicationManagerCommandAddMarker = u"addMarker"_s;
/// Seconds since 2001-01-01 UTC.
inline const QString ParentApplicationManagerCommandAddMarkerDateKey = u"date"_s;
inline const QString ParentApplicationManagerCommandTogglePlayRecordPause = u"togglePlayRecordPause"_s;
inline const QString ParentApplicationManagerCommandPreviousTrack = u"previous"_s;
inline const QString ParentApplicationManagerCommandNextTrack = u"next"_s;
inline const QString ParentApplicationManagerCommandNotifyTransferCompletion = u"notifyTransfer"_s;
inline const QString ParentApplicationManagerCommandNotifyTransferCompletionFileNameStringKey = u"name"_s;
inline const QString ParentApplicationManagerCommandInfo = u"info"_s;
inline const QString ParentApplicationManagerCommandInfoIDKey = u"id"_s;
inline const QString ParentApplicationManagerCommandInfoFileNameKey = u"name"_s;
/// Seconds.
inline const QString ParentApplicationManagerCommandInfoDurationKey = u"duration"_s;
inline const QString ParentApplicationManagerCommandInfoTitleKey = u"title"_s;
inline const QString ParentApplicationManagerCommandInfoDateKey = u"date"_s;

/// In the metadata of a file: that it's the memo database, and which state of it.
inline const QString ParentApplicationManagerDatabaseTagKey = u"tag"_s;

/// The application's link with its counterpart on the user's watch, which shows the memos, drives what plays
/// and records, and sends the recordings that it has made itself. Without a watch, nothing happens.
///
/// Main thread only, but for what the session calls.
class ParentApplicationManager : public Object,
                                 public WatchSessionDelegate,
                                 public KTNSProgressListeningDelegate {
public:
    using Pointer = std::shared_ptr<ParentApplicationManager>;
    using Block = std::function<void(const Pointer &)>;
    using Completion = std::function<void(const Error &error)>;

    static const Pointer &sharedManager();
    static const std::shared_ptr<KTNSLogger> &logger();
    /// With another session than the program's own.
    void init(const std::shared_ptr<WatchSession> &session = nullptr);
    ~ParentApplicationManager() override;

    /// Null when this program has none.
    std::shared_ptr<WatchSession> wcsession() const;
    /// From now on, what the watch sends is answered.
    void activate();
    /// Called each time that the session has been activated, on any thread; also now if it is.
    void addActivationHandler(const Block &handler);

    // What commands work on. The first two are needed before activate().

    /// Held weakly.
    void setRootViewControllerManager(const std::weak_ptr<RootScreens> &screens) { m_screens = screens; }
    std::shared_ptr<RootScreens> rootViewControllerManager() const { return m_screens.lock(); }
    void setRecordingAudioManager(const RecordingAudioManager::Pointer &coordinator) {
        m_coordinator = coordinator;
    }
    const RecordingAudioManager::Pointer &recordingAudioManager() const { return m_coordinator; }
    /// The shared one unless another is set.
    void setRecordingList(const RecordingList::Pointer &list);
    RecordingList::Pointer recordingList() const;
    /// Sees messages first.
    void setSyncWatch(const std::shared_ptr<KTNSSharedObjectSyncWatch> &syncWatch) {
        m_syncWatch = syncWatch;
    }
    const std::shared_ptr<KTNSSharedObjectSyncWatch> &syncWatch() const { return m_syncWatch; }

    // Commands to the other side. The blocks come on the main thread; at once, with an error, while the other
    // side can't be reached.

    void sendCommand(const QString &command, const QVariant &parameters,
        const std::function<void(const QVariantMap &reply, const Error &error)> &withReply);
    void sendCommand(const QString &command, const QVariant &parameters, const Completion &withSimpleReply);
    void sendOpenMemo(const Recording::Pointer &memo, bool editing,
        const std::function<void(bool start, bool editing, const Error &error)> &reply);
    /// The memo is the one of this side's list.
    void sendStatusRequestWithReply(const std::function<void(
            const Recording::Pointer &memo, bool start, bool editing, const Error &error)> &reply);
    /// For the database, if the other side has another one than was received last.
    void sendFileSyncRequestWithReply(const Completion &reply);
    /// A bookmark that many seconds ago.
    void sendAddMarkerWithOffset(double seconds, const Completion &reply);
    void sendTogglePlayRecordPauseRequestWithReply(const Completion &reply);
    using MemoReply = std::function<void(const Recording::Pointer &memo, const Error &error)>;
    // Answer the memo that is loaded then.
    void sendPreviousTrackRequestWithReply(const MemoReply &reply);
    void sendNextTrackRequestWithReply(const MemoReply &reply);
    /// Tells that the file has become a memo here: the other side needn't keep it.
    void sendTransferCompletionRequest(const QString &fileName, const Completion &withReply = {});
    /// Answers a memo that belongs to no list. One of the first two is needed.
    void sendInfoRequestWithIdentifier(
        const QString &uid, const QString &fileName, std::optional<double> duration, const MemoReply &reply);

    // Commands from the other side. Each gets the whole message; the reply may be missing.

    using Reply = WatchSession::Reply;
    void handleWatchKitExtensionRequest(const QVariantMap &message, const Reply &reply);
    void executeOpenCommand(const QVariantMap &message, const Reply &reply);
    void executeOpenFileNamed(const QString &fileName, bool editing, bool shouldStart,
        const std::function<void(bool start, bool editing)> &reply);
    void executeStatusCommand(const QVariantMap &message, const Reply &reply);
    /// Answers later: the database is copied first.
    void executeFileSyncCommand(const QVariantMap &message, const Reply &reply);
    void executeAddMarkerCommand(const QVariantMap &message, const Reply &reply);
    void executePlayRecordPauseCommand(const QVariantMap &message, const Reply &reply);
    void executePreviousTrackCommand(const QVariantMap &message, const Reply &reply);
    void executeNextTrackCommand(const QVariantMap &message, const Reply &reply);
    void executePreviousOrNextTrackCommand(bool next, const QVariantMap &message, const Reply &reply);
    void executeTransferCompletionCommand(const QVariantMap &message, const Reply &reply);
    void executeInfoCommand(const QVariantMap &message, const Reply &reply);

    // Settings

    /// The settings that the watch records by.
    QVariantMap transferableSettings() const;
    /// Pushes them when the watch has others; with keys, only if one of those is among them. Forced, also
    /// when it has the same.
    void sendSettingsUpdateForModifiedKeys(
        const std::optional<QSet<QString>> &keys = {}, bool forceUpdate = false);

    // Recordings from the other side. Each becomes a memo, and only then the other side hears that it may
    // drop its own copy. Until then the file stays in the inbox, and after that its name, until it can be
    // told. One that comes again becomes no second memo.

    static Url inboxURL();
    /// Tries once more with what is left there, but for what was found to be damaged.
    void importInbox();

    // Memo files sent to the other side. How many are on their way is known across starts.

    /// Sends a copy. False when it can't be made.
    bool transferFile(const Url &file, Error *error = nullptr);
    /// The memo stays.
    void cancelFileTransfer(const Url &file);
    void cancelAllFileTransfers();
    /// The copy is no longer needed; nor is the memo, when it has arrived without an error.
    void didFinishFileTransfer(const Url &temporaryFile, const Error &error);
    /// Called whenever the number changes. Answers what removes it.
    quint64 addFileTransferObserver(const std::function<void()> &observer);
    void removeFileTransferObserver(quint64 observer);
    void KT_notifyFileTransferObservers();
    static Url temporaryFileTransferFolderURL();
    static Url temporaryFileTransferURLForFileURL(const Url &file);
    static Url fileURLForTemporaryFileTransferURL(const Url &temporaryFile);
    /// Null when it can't be made.
    static Url copyFileToTransfer(const Url &file, Error *error = nullptr);

    void sessionActivationDidComplete(State state, const Error &error) override;
    void sessionDidBecomeInactive() override;
    void sessionDidDeactivate() override;
    void sessionDidReceiveMessage(const QVariantMap &message, const Reply &reply) override;
    void sessionDidReceiveApplicationContext(const QVariantMap &context) override;
    void sessionDidReceiveFile(const Url &file, const QVariantMap &metadata) override;
    void sessionDidFinishFileTransfer(
        const std::shared_ptr<WatchFileTransfer> &transfer, const Error &error) override;

    void progressDidFinish(const KTNSProgress::Pointer &) override {}
    void progressDidIncreaseBy(const KTNSProgress::Pointer &progress, float difference) override;

private:
    /// Null unless a command would arrive now.
    std::shared_ptr<WatchSession> reachableSession() const;
    bool isRunning() const;
    bool isEditing() const;
    void sendTrackRequest(const QString &command, const MemoReply &reply);
    /// In the place of an earlier one. False while something else is being transferred.
    bool sendDatabase(const Url &snapshot, const QString &tag);
    /// False, without an error, when there is nothing to do with it yet.
    bool importReceivedFile(const Url &file, Error *error = nullptr);
    /// Tells the other side that the file of the inbox has become a memo, or leaves it for later.
    void acknowledge(const Url &file);

    std::shared_ptr<WatchSession> m_session;
    std::shared_ptr<KTNSSharedObjectSyncWatch> m_syncWatch;
    std::weak_ptr<RootScreens> m_screens;
    RecordingAudioManager::Pointer m_coordinator;
    /// One recording after the other, and one copy of the database.
    std::shared_ptr<DispatchQueue> m_imports, m_snapshots;
    // Guarded by the monitor.
    RecordingList::Pointer m_recordingList;
    std::vector<Block> m_activationHandlers;
    std::vector<std::pair<quint64, std::function<void()>>> m_fileTransferObservers;
    quint64 m_lastObserver = 0;
};
