#pragma once

#include <QtGlobal>

#include <functional>
#include <memory>

/// Hears how far a repair has come, and answers whether to go on.
using ProgressCallback = std::function<bool(quint64 completed, quint64 total)>;

/// A stretch of the way that a repair has to go. Whoever works on one can't tell where on the whole way it
/// lies.
class RepairProgress {
public:
    /// The whole way.
    explicit RepairProgress(const ProgressCallback &callback = {})
        : m_whole(std::make_shared<Whole>(callback)) {}
    /// From one fraction of this stretch to another.
    RepairProgress part(double from, double to) const;

    /// Going back counts as standing still. False when the work has to stop.
    bool report(quint64 completed, quint64 total) const;
    bool isStopped() const { return m_whole->isStopped; }

private:
    struct Whole {
        explicit Whole(const ProgressCallback &callback)
            : callback(callback) {}
        const ProgressCallback callback;
        quint64 completed = 0;
        bool isStopped = false;
    };
    std::shared_ptr<Whole> m_whole;
    double m_from = 0, m_to = 1;
};
