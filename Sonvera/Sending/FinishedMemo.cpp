#include "Sonvera/Sending/FinishedMemo.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Sonvera/Recording/FinishedRecording.h"

namespace {
/// In seconds. Most memos get their names just after they were recorded, and nobody renames them on a server.
constexpr double restOfNames = 10, timeBetweenLooks = 1;

class Wait : public Object {
public:
    void init(const MemoToSend &memo, const KTNSProgress::Pointer &progress) {
        m_progress = progress;
        m_coordinator = memo.coordinator;
        m_recording = memo.memo;
        m_isSentByItself = memo.isSentByItself;
        m_isFollowed = memo.isFollowed;
        m_names = names();
        m_namedAt = memo.since;
    }

    /// On the main thread, like all below but the two that end it.
    void begin() {
        const auto look = whileAlive(this, [](Wait &self) {
            // What has changed may just be changing on.
            MainLoop::shared().post(whileAlive(&self, &Wait::look));
        });
        for (const QString &key : {RecordingAudioManager::recordingKey, RecordingAudioManager::modeKey})
            m_observations.push_back(m_coordinator->observe(key, [look](const Change &) { look(); }));
        for (const QString &key :
            {Recording::totalProgressKey, Recording::sourceFileDescriptionsKey, Recording::deletedKey})
            m_observations.push_back(m_recording->observe(key, [look](const Change &) { look(); }));
        if (m_isSentByItself)
            m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
                AppLifecycle::willQuit, [this](const Notification &) { goBeforeTheEnd(); }));
        this->look();
    }
    void end(const Error &error = {}) {
        {
            const std::lock_guard lock(monitor());
            if (std::exchange(m_hasEnded, true))
                return;
            m_error = error;
        }
        m_end.signal();
    }
    Error wait() {
        m_end.wait();
        const std::lock_guard lock(monitor());
        return m_error;
    }

private:
    void look() {
        if (m_recording->isDeleted() || (m_isFollowed && m_isFollowed()))
            return end(Error::cocoa(CocoaError::UserCancelled));
        if (m_coordinator->isOpenForRecording(*m_recording)) {
            // Its naming begins when it's closed.
            m_namedAt = std::numeric_limits<double>::infinity();
            return;
        }
        if (m_recording->convertionProgress()) {
            m_wasJoined = true;
            return;
        }
        if (m_recording->hasReadPreventingProgress())
            return;
        if (!m_recording->containsSourceFileDescriptions()) {
            if (!m_isSentByItself || (!m_recording->transcriptionProgress() && areNamesAtRest()))
                end();
            return;
        }
        const bool canBeJoined = canJoinTakes(*m_recording);
        if (m_wasJoined || !canBeJoined)
            return end(Error(CocoaErrorDomain, CocoaError::FileReadUnknown,
                localizedText(canBeJoined ? "Send-NotJoined" : "Send-TooLargeForWav")));
        if (!std::exchange(m_hasAsked, true))
            completeRecording(m_coordinator, m_recording);
    }

    /// Nobody names it any more, and a short memo arrives while the program ends.
    void goBeforeTheEnd() {
        if (m_coordinator->isOpenForRecording(*m_recording) || m_recording->transcriptionProgress() ||
            isBeingNamed())
            return;
        // An archive is first packed, and then sent.
        auto whole = m_progress;
        while (const auto parent = whole->parentProgress())
            whole = parent;
        whole->setBackgroundTask(true);
        m_isSentByItself = false;
        look();
    }

    QStringList names() const { return {m_recording->title(), m_recording->tags()}; }
    bool isBeingNamed() const { return memosBeingNamed().contains(m_recording->uid()); }

    /// Looks again soon if they aren't.
    bool areNamesAtRest() {
        const double now = MainLoop::shared().uptime();
        const QStringList former = std::exchange(m_names, names());
        if (m_namedAt > now || m_names != former || isBeingNamed())
            m_namedAt = now;
        if (now - m_namedAt >= restOfNames)
            return true;
        m_nextLook = MainLoop::shared().after(timeBetweenLooks, [this] { look(); });
        return false;
    }

    RecordingAudioManager::Pointer m_coordinator;
    Recording::Pointer m_recording;
    KTNSProgress::Pointer m_progress;
    std::vector<Observation> m_observations;
    std::function<bool()> m_isFollowed;
    bool m_isSentByItself = false, m_hasAsked = false, m_wasJoined = false;
    QStringList m_names;
    double m_namedAt = 0;
    Timer m_nextLook;
    Semaphore m_end;
    // Guarded by the monitor.
    Error m_error;
    bool m_hasEnded = false;
};

} // namespace

bool waitForFinishedMemo(const MemoToSend &memo, const KTNSProgress::Pointer &progress, Error *error) {
    const auto wait = make<Wait>(memo, progress);
    const auto step = KTNSProgress::subprogressSyncProgress();
    step->setProgressProcessorBlock(
        [wait](const auto &) { wait->end(Error::cocoa(CocoaError::UserCancelled)); });
    progress->addSubprogress(step);
    MainLoop::shared().post([wait] { wait->begin(); });
    const Error reason = wait->wait();
    step->setProgressProcessorBlock({});
    step->setProgressFinishedWithError();
    // Its observations belong to the main thread.
    MainLoop::shared().post([wait] {});
    return !reason || fail(error, reason);
}

NamesAtWork &memosBeingNamed() {
    static auto &memos = *new NamesAtWork;
    return memos;
}

std::shared_ptr<const void> nameMemo(const Recording &memo) {
    memosBeingNamed().begin(memo.uid());
    return {nullptr, [uid = memo.uid()](const void *) { memosBeingNamed().end(uid); }};
}
