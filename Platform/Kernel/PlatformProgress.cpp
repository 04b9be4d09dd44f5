#include "Platform/Kernel/PlatformProgress.h"

#include "Platform/Kernel/Exception.h"

namespace {

const QString fractionKey = u"fractionCompleted"_s;
const QString completedKey = u"completedUnitCount"_s;
const QString totalKey = u"totalUnitCount"_s;
const QString finishedKey = u"finished"_s;
const QString cancelledKey = u"cancelled"_s;
const QString pausedKey = u"paused"_s;
const QString descriptionKey = u"localizedDescription"_s;

/// One lock for all trees: children join and leave them on any thread. Nothing is called while it is held.
std::recursive_mutex &treeLock() {
    static auto &lock = *new std::recursive_mutex;
    return lock;
}

struct CurrentProgress {
    std::shared_ptr<PlatformProgress> progress;
    qint64 pendingUnits;
    bool isTaken;
};
thread_local std::vector<CurrentProgress> currentProgresses;

} // namespace

struct PlatformProgress::Private {
    struct Child {
        std::shared_ptr<PlatformProgress> progress;
        qint64 pendingUnits;
    };
    qint64 total = 0;
    qint64 completed = 0;
    std::weak_ptr<PlatformProgress> parent;
    bool hadParent = false;
    QList<Child> children; // Those that haven't finished.
    bool isCancelled = false;
    bool isPaused = false;
    bool isCancellable = true;
    bool isPausable = false;
    std::function<void()> cancellationHandler;
    QString description;
    QVariantMap userInfo;

    bool isIndeterminate() const { return total < 0 || completed < 0 || (total == 0 && completed == 0); }
    bool isFinished() const { return !isIndeterminate() && completed >= total; }

    QList<std::shared_ptr<PlatformProgress>> unfinished() const {
        std::lock_guard lock(treeLock());
        QList<std::shared_ptr<PlatformProgress>> list;
        for (const Child &child : children)
            list.append(child.progress);
        return list;
    }
};

/// Brackets a change of counts: tells the observers of the progress and of all above it, and gives the units
/// of a child that finished to its parent.
class PlatformProgressChange {
public:
    PlatformProgressChange(PlatformProgress *progress, const QStringList &keys) {
        tell(progress, keys + QStringList{fractionKey, finishedKey});
        for (auto above = progress->parent(); above; above = above->parent()) {
            m_above.append(above);
            tell(above.get(), {completedKey, fractionKey, finishedKey});
        }
        m_progress = progress;
    }
    ~PlatformProgressChange() {
        {
            std::lock_guard lock(treeLock());
            const PlatformProgress *child = m_progress;
            for (const auto &parent : std::as_const(m_above)) {
                if (!child->d->isFinished())
                    break;
                for (qsizetype index = 0; index < parent->d->children.size(); ++index) {
                    if (parent->d->children[index].progress.get() == child) {
                        parent->d->completed += parent->d->children[index].pendingUnits;
                        m_done.append(parent->d->children.takeAt(index).progress);
                        break;
                    }
                }
                child = parent.get();
            }
        }
        for (auto told = m_told.rbegin(); told != m_told.rend(); ++told)
            told->first->didChangeValueForKey(told->second);
    }
    PlatformProgressChange(const PlatformProgressChange &) = delete;
    PlatformProgressChange &operator=(const PlatformProgressChange &) = delete;

private:
    void tell(PlatformProgress *progress, const QStringList &keys) {
        for (const QString &key : keys) {
            progress->willChangeValueForKey(key);
            m_told.emplace_back(progress, key);
        }
    }

    PlatformProgress *m_progress;
    QList<std::shared_ptr<PlatformProgress>> m_above, m_done;
    std::vector<std::pair<PlatformProgress *, QString>> m_told;
};

PlatformProgress::PlatformProgress()
    : d(std::make_unique<Private>()) {}
PlatformProgress::~PlatformProgress() = default;

void PlatformProgress::init(qint64 totalUnitCount) {
    d->total = totalUnitCount;
    if (currentProgresses.empty() || currentProgresses.back().isTaken)
        return;
    auto &current = currentProgresses.back();
    current.isTaken = true;
    current.progress->addChild(sharedFrom(this), current.pendingUnits);
}

void PlatformProgress::becomeCurrent(qint64 pendingUnits) {
    currentProgresses.push_back({sharedFrom(this), pendingUnits, false});
}

void PlatformProgress::resignCurrent() {
    if (currentProgresses.empty() || currentProgresses.back().progress.get() != this)
        assertionFailure(u"Only the thread's current progress can resign"_s);
    const CurrentProgress current = std::move(currentProgresses.back());
    currentProgresses.pop_back();
    if (!current.isTaken)
        setCompletedUnitCount(completedUnitCount() + current.pendingUnits);
}

std::shared_ptr<PlatformProgress> PlatformProgress::current() {
    return currentProgresses.empty() ? nullptr : currentProgresses.back().progress;
}

void PlatformProgress::addChild(const std::shared_ptr<PlatformProgress> &child, qint64 pendingUnits) {
    bool isCancelled, isPaused;
    {
        std::lock_guard lock(treeLock());
        if (child->d->hadParent)
            assertionFailure(u"A progress can have one parent only"_s);
        child->d->hadParent = true;
        child->d->parent = sharedFrom(this);
        d->children.append({child, pendingUnits});
        isCancelled = d->isCancelled;
        isPaused = d->isPaused;
    }
    // The child may have gone some way already.
    PlatformProgressChange(child.get(), {});
    if (isCancelled)
        child->cancel();
    if (isPaused)
        child->pause();
}

std::shared_ptr<PlatformProgress> PlatformProgress::parent() const {
    std::lock_guard lock(treeLock());
    return d->parent.lock();
}

qint64 PlatformProgress::totalUnitCount() const {
    std::lock_guard lock(treeLock());
    return d->total;
}

void PlatformProgress::setTotalUnitCount(qint64 count) {
    PlatformProgressChange change(this, {totalKey});
    std::lock_guard lock(treeLock());
    d->total = count;
}

qint64 PlatformProgress::completedUnitCount() const {
    std::lock_guard lock(treeLock());
    return d->completed;
}

void PlatformProgress::setCompletedUnitCount(qint64 count) {
    PlatformProgressChange change(this, {completedKey});
    std::lock_guard lock(treeLock());
    d->completed = count;
}

double PlatformProgress::fractionCompleted() const {
    std::lock_guard lock(treeLock());
    if (d->total <= 0)
        return d->isFinished() ? 1 : 0;
    double units = double(d->completed);
    for (const auto &child : std::as_const(d->children))
        units += child.progress->fractionCompleted() * double(child.pendingUnits);
    return std::clamp(units / double(d->total), 0.0, 1.0);
}

bool PlatformProgress::isIndeterminate() const {
    std::lock_guard lock(treeLock());
    return d->isIndeterminate();
}

bool PlatformProgress::isFinished() const {
    std::lock_guard lock(treeLock());
    return d->isFinished();
}

void PlatformProgress::cancel() {
    std::function<void()> handler;
    {
        ChangeScope change(this, cancelledKey);
        std::lock_guard lock(treeLock());
        if (!std::exchange(d->isCancelled, true))
            handler = d->cancellationHandler;
    }
    if (handler)
        handler();
    for (const auto &child : d->unfinished())
        child->cancel();
}

bool PlatformProgress::isCancelled() const {
    std::lock_guard lock(treeLock());
    return d->isCancelled;
}

void PlatformProgress::pause() {
    {
        ChangeScope change(this, pausedKey);
        std::lock_guard lock(treeLock());
        d->isPaused = true;
    }
    for (const auto &child : d->unfinished())
        child->pause();
}

void PlatformProgress::resume() {
    {
        ChangeScope change(this, pausedKey);
        std::lock_guard lock(treeLock());
        d->isPaused = false;
    }
    for (const auto &child : d->unfinished())
        child->resume();
}

bool PlatformProgress::isPaused() const {
    std::lock_guard lock(treeLock());
    return d->isPaused;
}

bool PlatformProgress::isCancellable() const {
    std::lock_guard lock(treeLock());
    return d->isCancellable;
}

void PlatformProgress::setCancellable(bool cancellable) {
    std::lock_guard lock(treeLock());
    d->isCancellable = cancellable;
}

bool PlatformProgress::isPausable() const {
    std::lock_guard lock(treeLock());
    return d->isPausable;
}

void PlatformProgress::setPausable(bool pausable) {
    std::lock_guard lock(treeLock());
    d->isPausable = pausable;
}

void PlatformProgress::setCancellationHandler(std::function<void()> handler) {
    bool isLate;
    {
        std::lock_guard lock(treeLock());
        d->cancellationHandler = handler;
        isLate = d->isCancelled;
    }
    if (isLate && handler)
        handler();
}

QString PlatformProgress::localizedDescription() const {
    std::lock_guard lock(treeLock());
    return d->description;
}

void PlatformProgress::setLocalizedDescription(const QString &text) {
    ChangeScope change(this, descriptionKey);
    std::lock_guard lock(treeLock());
    d->description = text;
}

QVariant PlatformProgress::userInfo(const QString &key) const {
    std::lock_guard lock(treeLock());
    return d->userInfo.value(key);
}

void PlatformProgress::setUserInfo(const QVariant &value, const QString &key) {
    std::lock_guard lock(treeLock());
    d->userInfo.insert(key, value);
}

QVariant PlatformProgress::valueForKey(const QString &key) const {
    if (key == fractionKey)
        return fractionCompleted();
    if (key == completedKey)
        return completedUnitCount();
    if (key == totalKey)
        return totalUnitCount();
    if (key == finishedKey)
        return isFinished();
    if (key == cancelledKey)
        return isCancelled();
    if (key == pausedKey)
        return isPaused();
    if (key == descriptionKey)
        return localizedDescription();
    return Object::valueForKey(key);
}
