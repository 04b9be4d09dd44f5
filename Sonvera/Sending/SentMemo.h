#pragma once

#include "InHouseLibrary/Accounts/SendItem.h"
#include "Platform/Kernel/MainLoop.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "SonveraShared/Model/Files/PendingSends.h"

#include <limits>

/// A memo on its way: its file, with bookmarks, pictures and transcript beside it, as they are when its turn
/// comes. It gets the sent mark when all of it is on a server, unless it has changed meanwhile.
class SentMemo : public SendItem {
public:
    void init(const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording,
        const PendingSends::Entry &resumed = {}, bool isLastAttempt = true);
    /// Nobody has asked for it just now: it may take as long as its words and its title do, and a failure is
    /// told once.
    void setSentByItself() {
        m_isSentByItself = true;
        m_since = MainLoop::shared().uptime();
    }
    /// Whether this run of the program is at it.
    static bool isOnItsWay(const PendingSends::Entry &entry);

    const Recording::Pointer &recording() const { return m_recording; }
    QString name() const override { return m_recording->title(); }
    double sizeInBytes() const override { return double(m_recording->fileSize()); }
    Contents contents(const KTNSProgress::Pointer &progress, Error *error) override;
    QString descriptionAsHTML() override;
    void didQueue(const QString &destination, const QString &archive) override;
    void willSend(const QString &name) override;
    bool isResumed() const override { return m_isResumed; }
    bool isUnchanged() const override;
    bool isOutdated() const override { return m_isOutdated; }
    bool isAsGood(const Url &file, const Url &other) const override;
    void didArrive() override;
    void didSend(bool hasArrived, const Error &error) override;
    Retry retry() const override { return m_retry; }

private:
    /// Whether a later one sends the memo to the same place. What is on record is that one's then.
    bool isFollowed() const;
    /// Keeps on record how far it is.
    bool note(Error *error = nullptr) const;
    /// Whether nothing has come to it, or gone, since. It may have another title and other tags.
    bool hasAllThatIsSent() const;
    void mark(const std::shared_ptr<const void> &way);
    void setOnItsWay();
    /// Until the next contents.
    void followMemo();

    RecordingAudioManager::Pointer m_coordinator;
    Recording::Pointer m_recording;
    PendingSends::Entry m_pending;
    bool m_isResumed = false, m_isLastAttempt = true, m_isSentByItself = false;
    /// What an earlier run was to send has had its time, but for the first attempts of a start.
    double m_since = -std::numeric_limits<double>::infinity();
    Retry m_retry = Retry::None;
    /// Until it has ended.
    std::shared_ptr<const void> m_way;
    quint64 m_numberOfWay = 0;
    /// What of the memo is sent, as it notes it.
    QByteArray m_sentState;
    /// Why not all of the memo is among the files.
    Error m_missing;
    /// Whether something may have been recorded or cut since. What an earlier run has packed isn't followed.
    std::shared_ptr<std::atomic<bool>> m_mayHaveNewSound = std::make_shared<std::atomic<bool>>(true);
    std::atomic<bool> m_isOutdated = false;
    std::vector<Observation> m_changes;
};
