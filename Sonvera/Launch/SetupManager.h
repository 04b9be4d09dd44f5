#pragma once

#include "SonveraShared/Model/RecordingListWithDBStorage.h"

class NotificationManagerBadgeDelegate;

/// Sets up what the whole application shares, and brings what older versions have left up to date.
class SetupManager : public Object {
public:
    static const std::shared_ptr<SetupManager> &sharedManager();

    /// Loads the memos, on a queue, and then links the watch, if there is one. Does its work once; the
    /// completion comes on the main thread each time, with an error while the memos can't be read. Main
    /// thread.
    void genericSetupWithCompletion(const std::function<void(const Error &)> &completion);

    /// Whether the program runs for the first time. Stays true until the next start.
    bool isFirstRun() const { return m_isFirstRun; }
    /// Whether an upgrade leaves it to the user who transcribes. Until the next start; known once the memos
    /// are.
    bool asksForTranscription() const { return m_asksForTranscription; }

    void init();

private:
    class Badge;
    /// Steps that are taken once, however often the program starts; false when one has to be tried again. Not
    /// for the main thread.
    [[nodiscard]] bool prepareFolders(Error *error);
    void upgrade(const RecordingListWithDBStorage::Pointer &list);

    std::shared_ptr<NotificationManagerBadgeDelegate> m_badge;
    Observation m_usageChoice;
    bool m_isFirstRun = false, m_asksForTranscription = false;
    bool m_isDone = false, m_isWatchLinked = false;
};
