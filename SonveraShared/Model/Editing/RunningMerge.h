#pragma once

#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "SonveraShared/Model/Editing/MemoRange.h"

#include <QSet>

/// A new memo that is about to get sound and notes of others. Until they are its own, these are neither
/// deleted nor cut, which people do as soon as they see the new one. Any thread.
class RunningMerge : public std::enable_shared_from_this<RunningMerge> {
public:
    using Pointer = std::shared_ptr<RunningMerge>;

    /// Runs until end() is called.
    static Pointer begin(const QList<MemoRange> &ranges);
    /// With the reason why the new memo has got nothing, if that's so.
    void end(const Error &reason);
    /// Those that need something of the memo.
    static QList<Pointer> runningWith(const Recording &memo);
    /// Until all have ended, or somebody cancels the progress of who waits. Answers one of their reasons.
    static Error wait(const QList<Pointer> &merges, const KTNSProgress::Pointer &progress = nullptr);

private:
    QSet<const Recording *> m_sources;
    Error m_reason;
};

/// Each conversion copies its sources first, and all at once would fill the disk: a few have their turn. Any
/// thread.
class ConversionTurn {
public:
    /// Waits until it comes, or somebody cancels the progress.
    explicit ConversionTurn(const KTNSProgress::Pointer &progress);
    ConversionTurn(const ConversionTurn &) = delete;
    ~ConversionTurn();
    bool hasCome() const { return m_hasCome; }

private:
    bool m_hasCome = false;
};
