#pragma once

#include "Platform/Kernel/Object.h"

#include <QList>

/// The platform's progress object: units done of a total, made up of its own and of its children's.
///
/// Observable keys: "fractionCompleted", "completedUnitCount", "totalUnitCount", "cancelled", "paused",
/// "finished", "localizedDescription". May be used from any thread; handlers run on the thread that asks.
class PlatformProgress : public Object {
public:
    /// A child of the thread's current progress, if there is one, taking that one's pending units.
    void init(qint64 totalUnitCount);

    /// While it is current on this thread, the next progress made here becomes its child for `pendingUnits`.
    void becomeCurrent(qint64 pendingUnits);
    /// Units that no child took count as done.
    void resignCurrent();
    static std::shared_ptr<PlatformProgress> current();
    /// The child counts as `pendingUnits` of this one's units. A progress has one parent for its whole life.
    void addChild(const std::shared_ptr<PlatformProgress> &child, qint64 pendingUnits);
    std::shared_ptr<PlatformProgress> parent() const;

    qint64 totalUnitCount() const;
    void setTotalUnitCount(qint64 count);
    qint64 completedUnitCount() const;
    void setCompletedUnitCount(qint64 count);
    /// 0 to 1, children included. 0 while indeterminate.
    double fractionCompleted() const;
    bool isIndeterminate() const;
    bool isFinished() const;

    // Cancelling, pausing and resuming reach all children.
    void cancel();
    bool isCancelled() const;
    void pause();
    void resume();
    bool isPaused() const;
    bool isCancellable() const;
    void setCancellable(bool cancellable);
    bool isPausable() const;
    void setPausable(bool pausable);
    /// Runs at once where the progress was cancelled before.
    void setCancellationHandler(std::function<void()> handler);

    QString localizedDescription() const;
    void setLocalizedDescription(const QString &text);
    QVariant userInfo(const QString &key) const;
    void setUserInfo(const QVariant &value, const QString &key);

    QVariant valueForKey(const QString &key) const override;

    PlatformProgress();
    ~PlatformProgress() override;

private:
    friend class PlatformProgressChange;
    struct Private;
    std::unique_ptr<Private> d;
};
