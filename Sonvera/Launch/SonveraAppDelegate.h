#pragma once

#include "Platform/Interface/Window.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Recording/RecordingSession.h"
#include "SonveraShared/Model/RecordingListWithDBStorage.h"

class ApplicationLock;
class RootViewControllerManager;
struct ScheduledNotice;
struct UserActivity;

/// The running application: its launch, its window, its end, and all that is opened in it. Main thread only.
class SonveraAppDelegate : public Object {
public:
    /// Shows the window, with the memos as soon as they are read; then what the arguments name is opened.
    void launch(const QString &folder, const QStringList &arguments);
    ~SonveraAppDelegate() override;

    /// What the program was started with: addresses, and files seen from the folder. Without any, the window
    /// comes to the front. Waits for the memos.
    void open(const QString &folder, const QStringList &arguments);
    /// Answers whether it's one that the application understands.
    bool openURL(const Url &url);
    /// The same for what the user was doing elsewhere: a new memo, the list, a memo at its position, or what
    /// plays and records.
    bool continueUserActivity(const UserActivity &activity);
    /// A new memo, recording at once. Waits for the others, among which it needs a place.
    void startAutoRecord();

private:
    void loadMemos();
    void memosDidLoad(const Error &error);
    /// What is to be said at a first start, or after an upgrade; then the recording that the settings ask
    /// for.
    void showMessages();
    /// The maker's service, which may have something to tell, too: after that, and not beneath the lock.
    void serviceDidAnswer(const QVariantMap &answer);
    void finishStartup();
    void updateInBackground();
    /// What was being read when the program ended, once nothing else is, and nothing would be lost if that
    /// ended the program again.
    void readSuspects();
    void joinTakes();
    /// Goes on with what m_withoutKeptNotes has: a memo at a time, so that nobody waits for the disk.
    void keepNotes();
    void goOnWithTransfers(int attempt = 1);
    void importFiles(const QList<Url> &files);
    void noticeWasOpened(const QList<ScheduledNotice> &opened);
    /// When the lock is open, and unless that would end a recording.
    void showMemo(const Recording::Pointer &memo, std::function<void()> show);
    void applySettings();
    /// Where the user wants that: only while the program is in front, plays or records.
    void keepScreenOn();
    void serveMemos();
    /// Behind another program's window, the system may end this one without a word.
    void didLeaveFront();
    void didEnterBackground();
    void willTerminate();
    void observe(const QString &notification, void (SonveraAppDelegate::*call)());
    void makeWindow();
    void addShortcuts();
    /// Closes one that was paused. One that is being recorded goes on instead.
    void beginNewMemo();

    RecordingListWithDBStorage::Pointer m_list;
    RecordingAudioManager::Pointer m_coordinator;
    RecordingSession::Pointer m_session;
    std::shared_ptr<RootViewControllerManager> m_screens;
    std::unique_ptr<Window> m_window;
    std::shared_ptr<ApplicationLock> m_lock;
    std::vector<Observation> m_observations;
    Timer m_startup, m_nextAttempt, m_nextNotes, m_nextSuspect;
    QList<Recording::Pointer> m_withoutKeptNotes;
    /// Until the memos are there.
    std::vector<std::function<void()>> m_waiting;
    /// Of the maker's service, until the first messages have been read.
    QVariantMap m_serviceAnswer;
    bool m_areMessagesRead = false, m_isReadingSuspect = false;
    bool m_areMemosLoaded = false, m_hasFinishedStartup = false, m_recordsAtStart = false;
};
