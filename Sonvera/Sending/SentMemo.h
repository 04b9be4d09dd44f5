#pragma once

#include "InHouseLibrary/Accounts/SendItem.h"
#include "Sonvera/Coordinator/RecordingAudioManager.h"
#include "Sonvera/Sending/PendingSends.h"

/// A memo on its way: its file, with bookmarks, pictures and transcript beside it, as they are when its turn
/// comes. It gets the sent mark when all of it is on a server, unless it has changed meanwhile.
class SentMemo : public SendItem {
public:
    void init(const RecordingAudioManager::Pointer &coordinator, const Recording::Pointer &recording,
        const PendingSends::Entry &resumed = {});

    const Recording::Pointer &recording() const { return m_recording; }
    QString name() const override { return m_recording->title(); }
    double sizeInBytes() const override { return double(m_recording->fileSize()); }
    Contents contents(const KTNSProgress::Pointer &progress, Error *error) override;
    QString descriptionAsHTML() override;
    void didQueue(const QString &destination, const QString &archive) override;
    void willSend(const QString &name) override;
    void willJoinNote(const QString &identifier) override;
    bool isResumed() const override { return m_isResumed; }
    void didSend(bool hasArrived) override;

private:
    /// What of the memo is sent, to tell whether that is still what it has.
    QByteArray state() const;
    /// Keeps on record how far it is.
    void note() const;
    void mark();

    RecordingAudioManager::Pointer m_coordinator;
    Recording::Pointer m_recording;
    PendingSends::Entry m_pending;
    bool m_isResumed = false;
    QByteArray m_sentState;
    QVariant m_fileNumber;
    /// Whether something may have been recorded or cut since.
    std::shared_ptr<std::atomic<bool>> m_hasNewSound = std::make_shared<std::atomic<bool>>(false);
    Observation m_soundChange;
};
