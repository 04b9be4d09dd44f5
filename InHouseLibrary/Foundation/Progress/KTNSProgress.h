#pragma once

#include "InHouseLibrary/Foundation/References/KTNSMutableAutoRemovingWeakArray.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "Platform/Kernel/Url.h"

#include <QHash>

class KTNSProgress;

/// Hears of a progress, on the thread that changes it.
class KTNSProgressListeningDelegate {
public:
    virtual ~KTNSProgressListeningDelegate() = default;
    /// Comes once.
    virtual void progressDidFinish(const std::shared_ptr<KTNSProgress> &progress) = 0;
    virtual void progressDidIncreaseBy(const std::shared_ptr<KTNSProgress> &, float) {}
    virtual void progressDidUpdateMaxProgress(const std::shared_ptr<KTNSProgress> &, float) {}
    /// Its isCanceled() may have changed.
    virtual void progressDidChangeCanceled(const std::shared_ptr<KTNSProgress> &) {}
};

/// Does the work that a progress describes.
class KTNSProgressProcessorDelegate {
public:
    virtual ~KTNSProgressProcessorDelegate() = default;
    /// The progress was cancelled: stop, and end it.
    virtual void stopProcessingProgress(const std::shared_ptr<KTNSProgress> &progress) = 0;
};

/// One long operation: how far it is, whether it was cancelled, how it ended.
///
/// Progresses form trees: a parent's values are the sums of its children's, it ends when all of them have
/// ended, and cancelling it reaches them. Cancelling doesn't end a progress: whoever does the work ends it,
/// always, with setProgressFinishedWithError() or setProgressFailedWithError().
///
/// Any thread may use one. Listeners are called on the thread that causes the change. Observable keys:
/// "currentProgress" and "stopped".
class KTNSProgress : public Object, public KTNSProgressListeningDelegate {
public:
    using Pointer = std::shared_ptr<KTNSProgress>;
    using Block = std::function<void(const Pointer &)>;

    /// 0 of 1, not cancelable.
    static Pointer progress() { return make<KTNSProgress>(); }
    static Pointer progressWithParent(const Pointer &parent);
    /// Follows a progress of the platform.
    static Pointer progressWithNSProgress(const std::shared_ptr<PlatformProgress> &progress);
    static Pointer downloadingProgress(const QString &name);
    static Pointer uploadingProgress(const QString &name);
    static Pointer compressingProgress(const QString &name);
    static Pointer decompressingProgress(const QString &name);
    static Pointer downloadingURLProgress(const Url &url);
    static Pointer uploadingURLProgress(const Url &url);
    /// A cancelable step that keeps its parent from ending before it.
    static Pointer subprogressSyncProgress();
    static Pointer finishedProgressWithError(const Error &error);

    float currentProgress() const { return m_currentProgress; }
    virtual void setCurrentProgress(float progress);
    float maxProgress() const { return m_maxProgress; }
    void setMaxProgress(float progress);
    /// 0 to 1; 0 while there is nothing to do.
    float currentProgressPercentage() const;

    QString name() const;
    void setName(const QString &name);
    /// The error recorded here, else that of the platform's progress that is followed.
    Error error() const;
    /// Only stores it; an empty one clears it.
    void setError(const Error &error);
    /// Whether the user may cancel.
    bool isCancelable() const { return m_cancelable; }
    void setCancelable(bool cancelable);
    quint64 tag() const { return m_tag; }
    void setTag(quint64 tag) { m_tag = tag; }
    QVariantMap userInfo() const;
    void setUserInfo(const QVariantMap &userInfo);
    void appendUserInfo(const QVariantMap &userInfo);

    /// Ended, in whatever way.
    bool isStopped() const { return m_stopped; }
    /// Ended at its maximum, without error, and not cancelled.
    bool isComplete() const;
    /// Whether it or a descendant was cancelled.
    bool isCanceled() const { return m_canceled || m_canceledSubprogressesCount > 0; }
    /// Only stores the flag; no worker hears of it.
    void setCanceled(bool canceled);

    /// Does nothing for null. The first child replaces the parent's own values.
    void addSubprogress(const Pointer &child);
    /// Adds a subprogressSyncProgress().
    Pointer addSyncSubprogress();
    QList<Pointer> subprogresses() const;
    /// For a step that may fail: from now on it counts as done, and its error is no longer the parent's.
    void ignoreFailedSubprogress(const Pointer &child);
    /// All descendants, each before its own.
    QList<Pointer> recursiveSubprogresses() const { return recursiveSubprogressesFailed(false); }
    /// Those descendants that aren't complete.
    QList<Pointer> recursiveFailedSubprogresses() const { return recursiveSubprogressesFailed(true); }
    QList<Pointer> recursiveSubprogressesFailed(bool failed) const;
    /// True for itself and all descendants.
    bool hasSubprogress(const Pointer &progress) const;
    Pointer parentProgress() const;
    void updateCurrentProgressFromSubProgresses();

    /// Ends it as done, or as failed when an error is given or was recorded.
    void setProgressFinishedWithError(const Error &error = {});
    /// Ends it as failed; how far it came stays to be seen when there is an error.
    void setProgressFailedWithError(const Error &error = {});
    /// Ends it as it is. Only the first end counts.
    virtual void progressFinished();
    /// Tells the worker and all children; does nothing once stopped.
    void cancel();

    void setProgressProcessorDelegate(const std::shared_ptr<KTNSProgressProcessorDelegate> &delegate);
    /// Called on cancel, after the delegate.
    void setProgressProcessorBlock(const Block &block);

    /// Held weakly, and added once only. Called at once when the progress has stopped.
    void addProgressListeningDelegate(const std::shared_ptr<KTNSProgressListeningDelegate> &delegate);
    void removeProgressListeningDelegate(const std::shared_ptr<KTNSProgressListeningDelegate> &delegate);
    /// Called once, when the progress stops; at once if it has. Answers what removes it.
    quint64 addProgressListeningBlock(const Block &block);
    void removeProgressListeningBlock(quint64 block);
    /// Blocks until the progress stops, for so many seconds at most; 0 for no limit. Not for a thread that
    /// the progress's end needs.
    void waitForFinishWithTimeout(double seconds = 0) const;

    /// Keeps the application at work in the background until the progress stops.
    bool isBackgroundTask() const { return m_isBackgroundTask; }
    void setBackgroundTask(bool backgroundTask);
    /// Counts as a running network activity until it stops.
    bool displaysNetworkActivity() const { return m_displaysNetworkActivity; }
    void setDisplaysNetworkActivity(bool displays);

    /// The living progresses, oldest first. Observable on allProgressesObject() under "allProgresses", on the
    /// main thread; there each is a WeakObject.
    static QList<Pointer> allProgresses();
    static QList<Pointer> progressesWithTag(quint64 tag, bool onlyRootProgresses);
    static const ObjectPointer &allProgressesObject();

    /// A progress of the platform that follows this one, made on first request; cancelling it cancels this
    /// one.
    std::shared_ptr<PlatformProgress> nsprogress();
    /// The progress of the platform that this one follows.
    std::shared_ptr<PlatformProgress> childNSProgress() const;
    void setChildNSProgress(const std::shared_ptr<PlatformProgress> &progress);

    QString description() const override;
    QVariant valueForKey(const QString &key) const override;

    KTNSProgress();
    ~KTNSProgress() override;
    void init();

    // Listens to its children.
    void progressDidFinish(const Pointer &child) override;
    void progressDidIncreaseBy(const Pointer &child, float difference) override;
    void progressDidUpdateMaxProgress(const Pointer &child, float maxProgress) override;
    void progressDidChangeCanceled(const Pointer &child) override;

protected:
    /// Sets it only while it is still `previous`; else answers false and what it is in `previous`. For
    /// figures that another thread may overtake, above all by the end.
    bool replaceCurrentProgress(float &previous, float progress);

private:
    /// What the sums hold of a child.
    struct Share {
        float current = 0, maximum = 0;
        bool isCanceled = false;
    };
    /// Brings the sums up to date with one child, or with all for null.
    void updateFromSubprogress(const KTNSProgress *child);
    void count(const KTNSProgress *child, Share &share);
    void canceledDidChange();
    void currentProgressDidChange(float difference);
    void maxProgressDidChange(float maxProgress);
    void updateProgressWithChildNSProgress();
    void updateNSProgress();
    void endBackgroundTask();
    std::shared_ptr<PlatformProgress> existingNSProgress() const;

    std::atomic<float> m_currentProgress = 0;
    std::atomic<float> m_maxProgress = 1;
    std::atomic<bool> m_stopped = false;
    std::atomic<bool> m_canceled = false;
    std::atomic<bool> m_cancelable = false;
    std::atomic<bool> m_isBackgroundTask = false;
    std::atomic<bool> m_displaysNetworkActivity = false;
    std::atomic<quint64> m_tag = 0;
    std::atomic<qsizetype> m_canceledSubprogressesCount = 0;
    std::atomic<quint64> m_nsprogressUpdates = 0, m_childNSProgressUpdates = 0;
    KTNSMutableAutoRemovingWeakArray<KTNSProgressListeningDelegate> m_listeningDelegates;
    quint64 m_registration = 0;
    // Guarded by the monitor.
    std::vector<std::pair<quint64, Block>> m_listeningBlocks;
    quint64 m_lastBlock = 0;
    QList<Pointer> m_subprogresses;
    QHash<const KTNSProgress *, Share> m_shares;
    double m_sharesCurrent = 0, m_sharesMaximum = 0;
    qsizetype m_fullSharesCount = 0;
    qsizetype m_subprogressesFinishedCount = 0;
    std::weak_ptr<KTNSProgress> m_parentProgress;
    std::weak_ptr<KTNSProgressProcessorDelegate> m_processorDelegate;
    Block m_processorBlock;
    Error m_error;
    QString m_name;
    QVariantMap m_userInfo;
    qint64 m_backgroundTaskIdentifier = 0;
    std::shared_ptr<PlatformProgress> m_nsprogress;
    std::shared_ptr<PlatformProgress> m_childNSProgress;
    Observation m_childFraction, m_childCancelled;
};

inline const QString KTNSProgressKey = u"currentProgress"_s;
