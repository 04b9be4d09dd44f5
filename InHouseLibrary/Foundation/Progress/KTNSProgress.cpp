/*
 * Keeps the figures, flags and listeners of an operation and carries changes through the tree. A
 * parent listens to its children as a delegate: a child's change leads to updateFromSubprogress(),
 * which recounts that child's share, stores the new sums and tells the parent's own listeners, so
 * the change climbs to the root. Cancelling runs the other way, from cancel() down through the
 * children. progressFinished() sets m_stopped under the monitor, and adding a listener checks it
 * under the same monitor, so none is missed. Delegates, blocks and workers are called after the
 * monitor is released.
 */
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"

#include "InHouseLibrary/Foundation/Network/KTUINetworkActivityManager.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgressRegistry.h"
#include "InHouseLibrary/Foundation/Progress/ProgressExtensions.h"
#include "Platform/Kernel/AppLifecycle.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <cmath>

namespace {

const QString stoppedKey = u"stopped"_s;

} // namespace

KTNSProgress::KTNSProgress() = default;

// Registers here and not in the constructor, because sharedFrom() needs an object that a shared
// pointer already owns.
void KTNSProgress::init() {
    m_registration = KTNSProgressRegistry::shared()->add(sharedFrom(this));
}

// No shared pointer to this object can be made any more, so the network manager gets the bare one.
// An m_registration of 0 means init() never registered it.
KTNSProgress::~KTNSProgress() {
    if (!m_stopped && (!m_listeningBlocks.empty() || m_listeningDelegates.count() > 0))
        qWarning("KTLibrary: Deallocating a KTNSProgress that still had listeners");
    endBackgroundTask();
    if (m_displaysNetworkActivity)
        KTUINetworkActivityManager::sharedNetworkActivityManager()->activityDidStop(this);
    if (m_registration)
        KTNSProgressRegistry::shared()->remove(m_registration);
}

KTNSProgress::Pointer KTNSProgress::progressWithParent(const Pointer &parent) {
    auto child = progress();
    if (parent)
        parent->addSubprogress(child);
    return child;
}

KTNSProgress::Pointer KTNSProgress::progressWithNSProgress(
    const std::shared_ptr<PlatformProgress> &progress) {
    auto follower = KTNSProgress::progress();
    follower->setChildNSProgress(progress);
    return follower;
}

KTNSProgress::Pointer KTNSProgress::finishedProgressWithError(const Error &error) {
    auto finished = progress();
    finished->setProgressFinishedWithError(error);
    return finished;
}

// Values

void KTNSProgress::setCurrentProgress(float progress) {
    if (m_currentProgress == progress)
        return;
    float previous;
    {
        ChangeScope change(this, KTNSProgressKey);
        // The exchange yields the value this very call replaced, so the differences told by
        // several threads still add up. Going from 0.2 to 0.5 tells 0.3.
        previous = m_currentProgress.exchange(progress);
    }
    currentProgressDidChange(progress - previous);
}

// A failed compare_exchange_strong() writes the value it found into `previous`. If the caller
// expected 0.3 and another thread has set 1, it gets false and 1, and can decide anew.
bool KTNSProgress::replaceCurrentProgress(float &previous, float progress) {
    if (previous == progress)
        return true;
    {
        ChangeScope change(this, KTNSProgressKey);
        if (!m_currentProgress.compare_exchange_strong(previous, progress))
            return false;
    }
    currentProgressDidChange(progress - previous);
    return true;
}

void KTNSProgress::currentProgressDidChange(float difference) {
    if (difference == 0)
        return;
    updateNSProgress();
    // Works on a copy of the list, so a delegate may add or remove listeners while it is being
    // called.
    const auto delegates = m_listeningDelegates.array();
    if (delegates.isEmpty())
        return;
    const auto self = sharedFrom(this);
    for (const auto &delegate : delegates)
        delegate->progressDidIncreaseBy(self, difference);
}

void KTNSProgress::setMaxProgress(float progress) {
    if (m_maxProgress.exchange(progress) != progress)
        maxProgressDidChange(progress);
}

void KTNSProgress::maxProgressDidChange(float maxProgress) {
    updateNSProgress();
    const auto delegates = m_listeningDelegates.array();
    if (delegates.isEmpty())
        return;
    const auto self = sharedFrom(this);
    for (const auto &delegate : delegates)
        delegate->progressDidUpdateMaxProgress(self, maxProgress);
}

float KTNSProgress::currentProgressPercentage() const {
    // Read once, so the value tested against 0 is also the one divided by. 3 of 4 gives 0.75; 5 of
    // 4 is capped at 1.
    const float maximum = m_maxProgress;
    return maximum > 0 ? std::min(m_currentProgress / maximum, 1.0f) : 0;
}

QString KTNSProgress::name() const {
    std::lock_guard lock(monitor());
    return m_name;
}

void KTNSProgress::setName(const QString &name) {
    {
        std::lock_guard lock(monitor());
        m_name = name;
    }
    if (auto outgoing = existingNSProgress())
        outgoing->setLocalizedDescription(name);
}

// An error recorded here wins. The followed progress is asked only after the monitor is released.
Error KTNSProgress::error() const {
    std::shared_ptr<PlatformProgress> followed;
    {
        std::lock_guard lock(monitor());
        if (m_error || !m_childNSProgress)
            return m_error;
        followed = m_childNSProgress;
    }
    return KT_error(followed);
}

void KTNSProgress::setError(const Error &error) {
    std::lock_guard lock(monitor());
    m_error = error;
}

void KTNSProgress::setCancelable(bool cancelable) {
    m_cancelable = cancelable;
    if (auto outgoing = existingNSProgress())
        outgoing->setCancellable(cancelable);
}

QVariantMap KTNSProgress::userInfo() const {
    std::lock_guard lock(monitor());
    return m_userInfo;
}

void KTNSProgress::setUserInfo(const QVariantMap &userInfo) {
    std::lock_guard lock(monitor());
    m_userInfo = userInfo;
}

// Entries whose key is already there are replaced, the others stay.
void KTNSProgress::appendUserInfo(const QVariantMap &userInfo) {
    std::lock_guard lock(monitor());
    m_userInfo.insert(userInfo);
}

// Uses >= because the current value isn't capped at the maximum when set. A stopped 0 of 0 is
// complete too.
bool KTNSProgress::isComplete() const {
    return m_stopped && m_currentProgress >= m_maxProgress && !error() && !isCanceled();
}

// Only a real change of the flag is told to the listening delegates; setting the same value again
// is silent.
void KTNSProgress::setCanceled(bool canceled) {
    if (m_canceled.exchange(canceled) != canceled)
        canceledDidChange();
}

void KTNSProgress::canceledDidChange() {
    const auto delegates = m_listeningDelegates.array();
    if (delegates.isEmpty())
        return;
    const auto self = sharedFrom(this);
    for (const auto &delegate : delegates)
        delegate->progressDidChangeCanceled(self);
}

// Tree

void KTNSProgress::addSubprogress(const Pointer &child) {
    if (!child)
        return;
    const auto self = sharedFrom(this);
    {
        std::lock_guard lock(monitor());
        // A child added twice would count twice in the sums, and the number of finished children
        // could never reach the number of children.
        if (m_shares.contains(child.get()))
            return;
        m_subprogresses.append(child);
        m_shares.insert(child.get(), {});
        // The new share is 0 of 0, which count() regards as full because both are equal. Counting
        // it as full here lets count() take it back: a child at 0 of 1 then changes the number by
        // -1.
        ++m_fullSharesCount;
    }
    {
        // The two monitors are taken one after the other, never one inside the other, so two
        // progresses can't block each other here.
        std::lock_guard lock(child->monitor());
        child->m_parentProgress = self;
    }
    updateFromSubprogress(child.get());
    if (!child->isCancelable())
        setCancelable(false);
    // If the child has already stopped, this calls progressDidFinish() right away, and a parent
    // without other running children ends before this method returns.
    child->addProgressListeningDelegate(self);
    // What changed before this one listened.
    updateFromSubprogress(child.get());
    progressDidChangeCanceled(child);
    // isCanceled() also counts cancelled children, so a new child is cancelled as well when one of
    // its siblings was.
    if (isCanceled())
        child->cancel();
}

QList<KTNSProgress::Pointer> KTNSProgress::subprogresses() const {
    std::lock_guard lock(monitor());
    return m_subprogresses;
}

void KTNSProgress::ignoreFailedSubprogress(const Pointer &child) {
    if (!child || !child->isStopped())
        return;
    // Delegates stay registered after the end, so this rise still reaches the parent and its sums.
    child->setCurrentProgress(child->maxProgress());
    const Error childError = child->error();
    std::lock_guard lock(monitor());
    // The parent may meanwhile hold the error of another child, which has to stay.
    if (m_error == childError)
        m_error = {};
}

// Goes down into complete children too, so a failed step below a complete one is still found.
QList<KTNSProgress::Pointer> KTNSProgress::recursiveSubprogressesFailed(bool failed) const {
    QList<Pointer> found;
    for (const auto &child : subprogresses()) {
        if (!failed || !child->isComplete())
            found.append(child);
        found.append(child->recursiveSubprogressesFailed(failed));
    }
    return found;
}

bool KTNSProgress::hasSubprogress(const Pointer &progress) const {
    if (progress.get() == this)
        return true;
    const auto children = subprogresses();
    return std::any_of(
        children.begin(), children.end(), [&](const auto &child) { return child->hasSubprogress(progress); });
}

KTNSProgress::Pointer KTNSProgress::parentProgress() const {
    std::lock_guard lock(monitor());
    return m_parentProgress.lock();
}

void KTNSProgress::updateCurrentProgressFromSubProgresses() {
    updateFromSubprogress(nullptr);
}

// Adds only the difference from what the share held last, so one child's change costs no walk over
// all. From 0.2 of 1 to 0.5 of 1 adds 0.3 to the current sum. The current value is capped at the
// maximum, or one child's surplus would hide what another lacks. The caller holds the monitor.
void KTNSProgress::count(const KTNSProgress *child, Share &share) {
    const float maximum = child->maxProgress(), current = std::min(child->currentProgress(), maximum);
    m_sharesCurrent += double(current) - double(share.current);
    m_sharesMaximum += double(maximum) - double(share.maximum);
    m_fullSharesCount += int(current == maximum) - int(share.current == share.maximum);
    share.current = current;
    share.maximum = maximum;
}

void KTNSProgress::updateFromSubprogress(const KTNSProgress *child) {
    float total, done, previousDone, previousTotal;
    {
        // Opened before the lock and so closed after it: the change ends when the monitor is free
        // again.
        ChangeScope change(this, KTNSProgressKey);
        // Read, summed and stored in one step: of two threads that do this, the later one has the newer
        // values.
        std::lock_guard lock(monitor());
        if (child) {
            const auto share = m_shares.find(child);
            if (share == m_shares.end())
                return;
            count(child, *share);
        } else {
            for (auto share = m_shares.begin(); share != m_shares.end(); ++share)
                count(share.key(), *share);
        }
        total = float(m_sharesMaximum);
        done = float(m_sharesCurrent);
        // What a child still lacks may be too small for the sum; only full children make a full parent.
        if (m_fullSharesCount == m_shares.size())
            done = total;
        else if (done >= total)
            total = std::nextafter(done, std::numeric_limits<float>::max());
        previousTotal = m_maxProgress.exchange(total);
        previousDone = m_currentProgress.exchange(done);
    }
    // Both values are stored before either is told, so a delegate that hears of the new maximum
    // already reads the matching current value.
    if (total != previousTotal)
        maxProgressDidChange(total);
    currentProgressDidChange(done - previousDone);
}

// The difference is ignored and the child's values are read afresh, so calls that arrive late or
// out of order do no harm to the sums.
void KTNSProgress::progressDidIncreaseBy(const Pointer &child, float) {
    updateFromSubprogress(child.get());
}

void KTNSProgress::progressDidUpdateMaxProgress(const Pointer &child, float) {
    updateFromSubprogress(child.get());
}

void KTNSProgress::progressDidChangeCanceled(const Pointer &child) {
    {
        std::lock_guard lock(monitor());
        const auto share = m_shares.find(child.get());
        const bool isCanceled = child->isCanceled();
        // The share remembers what was last counted, so a repeated call, such as the one from
        // addSubprogress(), doesn't count the same child twice.
        if (share == m_shares.end() || share->isCanceled == isCanceled)
            return;
        share->isCanceled = isCanceled;
        m_canceledSubprogressesCount += isCanceled ? 1 : -1;
    }
    canceledDidChange();
}

void KTNSProgress::progressDidFinish(const Pointer &child) {
    updateFromSubprogress(child.get());
    // Read before the lock, as error() takes the child's own monitor.
    const Error childError = child->error();
    bool isLast;
    {
        std::lock_guard lock(monitor());
        if (childError)
            m_error = childError;
        // Counted under the monitor, so just one child is found to be the last. A sole child that
        // ends before its sibling is added gives 1 == 1 and ends the parent; add all children
        // before the first may end, or hold a place with addSyncSubprogress().
        isLast = ++m_subprogressesFinishedCount == m_subprogresses.size();
    }
    if (isLast)
        progressFinished();
}

// Ending

void KTNSProgress::setProgressFinishedWithError(const Error &newError) {
    if (newError) {
        setError(newError);
        // A failed operation must not look full: 10 of 10 goes back to 0, while 4 of 10 stays.
        if (m_currentProgress >= m_maxProgress)
            setCurrentProgress(0);
    } else if (!error()) {
        setCurrentProgress(m_maxProgress);
    }
    progressFinished();
}

void KTNSProgress::setProgressFailedWithError(const Error &newError) {
    if (newError)
        setError(newError);
    else if (!error() && m_currentProgress == m_maxProgress)
        setCurrentProgress(0);
    progressFinished();
}

void KTNSProgress::progressFinished() {
    if (m_stopped)
        return;
    const auto self = sharedFrom(this);
    QList<std::shared_ptr<KTNSProgressListeningDelegate>> delegates;
    std::vector<std::pair<quint64, Block>> blocks;
    {
        ChangeScope change(this, stoppedKey);
        std::lock_guard lock(monitor());
        // The check above is only a shortcut; this exchange decides which of several threads ends
        // the progress. Taking the listeners in the same locked step means that one added
        // meanwhile is either in these lists or finds m_stopped set.
        if (m_stopped.exchange(true))
            return;
        delegates = m_listeningDelegates.array();
        blocks.swap(m_listeningBlocks);
    }
    endBackgroundTask();
    if (m_displaysNetworkActivity)
        KTUINetworkActivityManager::sharedNetworkActivityManager()->activityDidStop(this);
    // Delegates come before blocks, so a listening parent has been told before the blocks taken
    // here wake a waiting thread.
    for (const auto &delegate : std::as_const(delegates))
        delegate->progressDidFinish(self);
    for (const auto &[number, block] : blocks)
        block(self);
    // The platform's progress learns of any end short of complete as a cancel. Should that come
    // back to cancel(), it does nothing, as m_stopped is set.
    if (auto outgoing = existingNSProgress(); outgoing && !outgoing->isCancelled() && !isComplete())
        outgoing->cancel();
}

void KTNSProgress::cancel() {
    if (m_stopped)
        return;
    const auto self = sharedFrom(this);
    // Set before the worker is called, so it already sees isCanceled() as true.
    setCanceled(true);
    std::shared_ptr<PlatformProgress> followed, outgoing;
    std::shared_ptr<KTNSProgressProcessorDelegate> delegate;
    Block block;
    {
        // Copies what is to be called and releases the monitor, since a worker may end the
        // progress from within its call. Until the progress stops, a further cancel() tells the
        // worker again.
        std::lock_guard lock(monitor());
        followed = m_childNSProgress;
        outgoing = m_nsprogress;
        delegate = m_processorDelegate.lock();
        block = m_processorBlock;
    }
    if (followed && !followed->isCancelled())
        followed->cancel();
    if (outgoing && !outgoing->isCancelled())
        outgoing->cancel();
    if (delegate)
        delegate->stopProcessingProgress(self);
    if (block)
        block(self);
    for (const auto &child : subprogresses())
        child->cancel();
}

void KTNSProgress::setProgressProcessorDelegate(
    const std::shared_ptr<KTNSProgressProcessorDelegate> &delegate) {
    std::lock_guard lock(monitor());
    m_processorDelegate = delegate;
}

void KTNSProgress::setProgressProcessorBlock(const Block &block) {
    Block previous = block; // Its end may end other objects, so it waits for the lock's.
    std::lock_guard lock(monitor());
    m_processorBlock.swap(previous);
}

// Listening

void KTNSProgress::addProgressListeningDelegate(
    const std::shared_ptr<KTNSProgressListeningDelegate> &delegate) {
    if (!delegate)
        return;
    {
        std::lock_guard lock(monitor());
        // Only a delegate that is new to an already stopped progress goes on to be told below; one
        // added a second time isn't told again.
        if (!m_listeningDelegates.addObjectOnce(delegate) || !m_stopped)
            return;
    }
    delegate->progressDidFinish(sharedFrom(this));
}

void KTNSProgress::removeProgressListeningDelegate(
    const std::shared_ptr<KTNSProgressListeningDelegate> &delegate) {
    m_listeningDelegates.removeObject(delegate);
}

// Numbers start at 1. A block that is called at once is not stored, so removing its number later
// does nothing.
quint64 KTNSProgress::addProgressListeningBlock(const Block &block) {
    quint64 number;
    {
        std::lock_guard lock(monitor());
        number = ++m_lastBlock;
        if (!m_stopped) {
            m_listeningBlocks.emplace_back(number, block);
            return number;
        }
    }
    block(sharedFrom(this));
    return number;
}

void KTNSProgress::removeProgressListeningBlock(quint64 number) {
    // Declared before the lock and so destroyed after it: what the block captured is released
    // without the monitor.
    std::pair<quint64, Block> removed;
    std::lock_guard lock(monitor());
    for (auto entry = m_listeningBlocks.begin(); entry != m_listeningBlocks.end(); ++entry) {
        if (entry->first == number) {
            removed = std::move(*entry);
            m_listeningBlocks.erase(entry);
            return;
        }
    }
}

void KTNSProgress::waitForFinishWithTimeout(double seconds) const {
    // Shared with the block, which stays registered after a timeout and may signal when this call
    // has long returned.
    auto stopped = std::make_shared<Semaphore>();
    sharedFrom(const_cast<KTNSProgress *>(this))->addProgressListeningBlock([stopped](const Pointer &) {
        stopped->signal();
    });
    if (seconds > 0)
        stopped->wait(seconds);
    else
        stopped->wait();
}

// Background and network

void KTNSProgress::setBackgroundTask(bool backgroundTask) {
    // Ending is allowed at any time, but a stopped progress starts no task, as its end has already
    // passed.
    if (!backgroundTask) {
        endBackgroundTask();
        return;
    }
    std::lock_guard lock(monitor());
    if (m_stopped || m_isBackgroundTask.exchange(true))
        return;
    // Called under the monitor, so an end from another thread waits until the identifier is
    // stored. name() takes the monitor again, which therefore has to be recursive.
    m_backgroundTaskIdentifier = AppLifecycle::shared()->beginBackgroundTask(
        name(), whileAlive(this, &KTNSProgress::endBackgroundTask));
}

void KTNSProgress::endBackgroundTask() {
    qint64 task;
    {
        std::lock_guard lock(monitor());
        m_isBackgroundTask = false;
        // Taking the identifier and leaving 0 lets the stop, the destructor and
        // setBackgroundTask(false) all come here while the task is ended once.
        task = std::exchange(m_backgroundTaskIdentifier, 0);
    }
    if (task)
        AppLifecycle::shared()->endBackgroundTask(task);
}

void KTNSProgress::setDisplaysNetworkActivity(bool displays) {
    m_displaysNetworkActivity = displays;
    const auto &manager = KTUINetworkActivityManager::sharedNetworkActivityManager();
    // After the stop no activity is started, since progressFinished() would no longer end it.
    if (displays && !m_stopped)
        manager->activityDidStart(sharedFrom(this));
    else
        manager->activityDidStop(this);
}

// Registry

QList<KTNSProgress::Pointer> KTNSProgress::allProgresses() {
    return KTNSProgressRegistry::shared()->progresses();
}

QList<KTNSProgress::Pointer> KTNSProgress::progressesWithTag(quint64 tag, bool onlyRootProgresses) {
    auto progresses = allProgresses();
    progresses.removeIf([&](const Pointer &progress) {
        // A progress whose parent has been destroyed counts as a root, because the parent is held
        // weakly.
        return progress->tag() != tag || (onlyRootProgresses && progress->parentProgress());
    });
    return progresses;
}

const ObjectPointer &KTNSProgress::allProgressesObject() {
    static const auto &object = *new ObjectPointer(KTNSProgressRegistry::shared());
    return object;
}

QString KTNSProgress::description() const {
    // The first match wins, so a cancelled progress with an error shows as cancelled.
    const char *status = isCanceled()   ? " Canceled"
                         : error()      ? " ERROR"
                         : isComplete() ? " Completed"
                         : isStopped()  ? " Stopped"
                                        : "";
    QStringList children;
    for (const auto &child : subprogresses())
        children.append(child->description());
    QString text = QString::asprintf("<KTNSProgress: %p;%s %.2f / %.2f ", static_cast<const void *>(this),
        status, double(currentProgress()), double(maxProgress()));
    text += name() + u';';
    if (!children.isEmpty())
        text += u" subprogresses="_s + children.join(u", "_s) + u';';
    return text + u'>';
}

QVariant KTNSProgress::valueForKey(const QString &key) const {
    if (key == KTNSProgressKey)
        return currentProgress();
    if (key == stoppedKey)
        return isStopped();
    // This and the name can be read by key, but their setters open no ChangeScope.
    if (key == u"maxProgress")
        return maxProgress();
    if (key == u"name")
        return name();
    return Object::valueForKey(key);
}
