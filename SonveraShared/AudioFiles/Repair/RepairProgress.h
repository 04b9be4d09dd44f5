#pragma once

#include <QtGlobal>

#include <functional>

/// How far a repair has come. Records nest: each one maps its own units onto a share of its parent's, up to
/// the root, whose callback hears of every change and answers whether to go on.
struct Progress_s {
    quint64 totalUnitCount = 0;
    quint64 completedUnitCount = 0;
    /// The share of this record that the current child step fills.
    quint64 pendingUnitCount = 0;
    /// What was completed when that step began.
    quint64 baseUnitCount = 0;
    /// A child's resigning leaves this record unchanged: it is driven by its own step.
    bool ignoresChildren = false;
    bool isStopRequested = false;
    Progress_s *parent = nullptr;
    std::function<bool(quint64 completed, quint64 total)> callback;
};

using ProgressCallback = std::function<bool(quint64 completed, quint64 total)>;

Progress_s *ProgressInit(Progress_s *progress, quint64 totalUnitCount, Progress_s *parent);
Progress_s *ProgressInitWithBlock(
    Progress_s *progress, quint64 totalUnitCount, const ProgressCallback &callback);
/// Announces a child step that will fill `pendingUnitCount` of the record.
Progress_s *ProgressBecomeCurrentWithPendingUnitCount(Progress_s *progress, quint64 pendingUnitCount);
/// Returns false when the work has to stop.
bool ProgressSetCompletedUnitCount(Progress_s *progress, quint64 completedUnitCount);
/// The child step has ended: its whole share counts as done. Returns false when the work has to stop.
bool ProgressResignCurrent(Progress_s *progress);
