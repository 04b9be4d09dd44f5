/*
 * Moves one file's progress along by one of two routes. A cloud item is followed by a metadata
 * query, whose notifications bring percentages, the end or an error. Any other file is followed by
 * write events that read its size, with a timer's estimate filling the time until the first real
 * figure. Finishing stops the observers, and a file that was followed by its size also feeds an
 * average speed for its direction, shared by all instances, from which later estimates are made.
 * Notifications, timer and finishing may meet on different threads, so the monitor guards the
 * observers and the timer.
 */
#include "InHouseLibrary/Storage/Local/KTNSUbiquitousItemProgress.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/MetadataQuery.h"
#include "Platform/Files/WriteEvents.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/NotificationCenter.h"
#include "Platform/Kernel/SystemLog.h"

std::atomic<double> KTNSUbiquitousItemProgressAverageDownloadBytesPerSecond = 0;
std::atomic<double> KTNSUbiquitousItemProgressAverageUploadBytesPerSecond = 0;

namespace {
/// Faster than any transfer: the file was there already.
constexpr double fastestBytesPerSecond = 30'000'000;
// The speed assumed for a file that isn't local while no average has been learnt.
constexpr double slowBytesPerSecond = 100'000;
// Becomes the average when the first transfer measured was too fast to be believed.
constexpr double bytesPerSecondAfterFastStart = 1'000'000;
} // namespace

bool KTNSUbiquitousItemProgress::init(const Url &url, qint64 type) {
    if (!url)
        return false;
    KTNSProgress::init();
    m_url = url;
    m_type = type;
    m_isLocalURL = FileManager::defaultManager().isOnLocalVolume(url.path());
    // Needs the URL, the type and m_isLocalURL set, as the observers and the estimate read them
    // from here on.
    setupAndStartObserving();
    setName(format(
        localizedText(type == Download ? "DownloadingFile" : "UploadingFile"), url.lastPathComponent()));
    return true;
}

KTNSUbiquitousItemProgress::~KTNSUbiquitousItemProgress() {
    stopObserving();
}

// A running timer keeps the interval it was made with, so it is replaced. That happens after the
// lock is released, because setupProgressUpdateTimer() takes the monitor itself.
void KTNSUbiquitousItemProgress::setRefreshInterval(double seconds) {
    m_refreshInterval = seconds;
    bool isEstimating;
    {
        const std::lock_guard lock(monitor());
        if (m_query)
            m_query->setNotificationBatchingInterval(seconds);
        isEstimating = m_progressUpdateTimer.isValid();
    }
    if (isEstimating)
        setupProgressUpdateTimer();
}

// For a file outside the cloud nothing is started; the progress just fails if the file's
// attributes can't be read.
void KTNSUbiquitousItemProgress::startCoordinatingURL() {
    Error error;
    const auto container = CloudContainer::shared();
    const bool isInCloud = container && container->isUbiquitous(m_url);
    if (isInCloud ? !container->startDownloading(m_url, &error)
                  : KT_attributesOfItemAtURL(m_url, &error).isEmpty())
        setProgressFailedWithError(error);
    // Whatever error the query reports from now on belongs to the new transfer.
    m_hasOldError = false;
}

void KTNSUbiquitousItemProgress::setCurrentProgress(float progress) {
    KTNSProgress::setCurrentProgress(progress);
    endEstimate();
}

/// A figure takes the estimate's place, but never that of the end, which may come on another thread just now.
void KTNSUbiquitousItemProgress::showFigure(float figure) {
    // The estimate goes first, so that its timer can't write over the figure. A figure lower than
    // the estimate is taken too, so the progress may step back here.
    endEstimate();
    float shown = currentProgress();
    while (shown < maxProgress() && !replaceCurrentProgress(shown, figure)) {
    }
}

void KTNSUbiquitousItemProgress::progressFinished() {
    KTNSProgress::progressFinished();
    bool hasGrown;
    {
        // Must be read before stopObserving() empties m_writes. That also keeps a second call from
        // counting the same transfer twice. Cloud items are left out: their maximum isn't set from
        // the file's size, so it would give no bytes per second.
        const std::lock_guard lock(monitor());
        hasGrown = m_writes.has_value();
    }
    if (hasGrown)
        updateAverageSpeedForFinishingNow();
    stopObserving();
}

void KTNSUbiquitousItemProgress::setupAndStartObserving() {
    m_startTime = MainLoop::shared().uptime();
    if (KT_isUbiquitous(m_url))
        setupAndStartQuery();
    else
        setupAndStartWriteEvents();
}

// Everything is moved out under the lock but stopped and destroyed after it, since the handlers
// take the monitor themselves. A second call, such as the destructor's after finishing, finds
// nothing left to do.
void KTNSUbiquitousItemProgress::stopObserving() {
    std::shared_ptr<MetadataQuery> query;
    std::optional<Observation> writes;
    Observation gathered, updated;
    Timer timer;
    {
        const std::lock_guard lock(monitor());
        std::swap(query, m_query);
        std::swap(writes, m_writes);
        std::swap(gathered, m_gathered);
        std::swap(updated, m_updated);
        std::swap(timer, m_progressUpdateTimer);
    }
    if (query)
        query->stop();
}

// The cloud's figures

void KTNSUbiquitousItemProgress::setupAndStartQuery() {
    if (const auto container = CloudContainer::shared()) {
        const CloudTransfer transfer =
            m_type == Upload ? container->upload(m_url) : container->download(m_url);
        // The query would report an earlier failure at once and end this progress before its
        // transfer had begun. Hence this is settled before the query starts.
        m_hasOldError = transfer.error && !transfer.isRunning;
    }
    const auto query = make<MetadataQuery>();
    query->setNotificationBatchingInterval(m_refreshInterval);
    query->setSearchScopes({m_url});
    const auto notified = whileAlive(this, &KTNSUbiquitousItemProgress::queryNotification);
    NotificationCenter &center = NotificationCenter::defaultCenter();
    {
        // Both observers are in place before start(), so the first gathering can't be missed.
        const std::lock_guard lock(monitor());
        m_query = query;
        m_gathered = center.addObserver(NSMetadataQueryDidFinishGatheringNotification, notified, query);
        m_updated = center.addObserver(NSMetadataQueryDidUpdateNotification, notified, query);
    }
    if (!query->start()) {
        systemLog("Not started");
        setProgressFailedWithError(Error::cocoa(CocoaError::UbiquityServerNotAvailable, m_url.path()));
    }
}

void KTNSUbiquitousItemProgress::queryNotification() {
    std::shared_ptr<MetadataQuery> query;
    {
        const std::lock_guard lock(monitor());
        // This copy keeps the query alive if stopObserving() takes the member away meanwhile. Null
        // means that observing has already ended.
        query = m_query;
    }
    if (!query)
        return;
    // Holds the results still while they are read; enableUpdates() at the end lets the next
    // changes in.
    query->disableUpdates();
    const auto results = query->results();
    if (results.isEmpty())
        setProgressFailedWithError(Error::cocoa(CocoaError::FileNoSuchFile, m_url.path()));
    for (const auto &item : results) {
        if (item->valueForAttribute(NSMetadataItemPathKey) != m_url.path())
            break;
        const bool isUpload = m_type == Upload;
        // A download is done only at the status Current. A local copy that is older than the
        // cloud's doesn't count.
        const bool isDone = isUpload
                                ? item->valueForAttribute(NSMetadataUbiquitousItemIsUploadedKey).toBool()
                                : item->valueForAttribute(NSMetadataUbiquitousItemDownloadingStatusKey) ==
                                      NSMetadataUbiquitousItemDownloadingStatusCurrent;
        if (isDone) {
            setProgressFinishedWithError();
            continue;
        }
        const QVariant percent =
            item->valueForAttribute(isUpload ? NSMetadataUbiquitousItemPercentUploadedKey
                                             : NSMetadataUbiquitousItemPercentDownloadedKey);
        // Percentages run from 0 to 100: with a maximum of 200, 25 percent shows as 50.
        if (percent.isValid())
            showFigure(percent.toFloat() / 100 * maxProgress());
        const QVariant error =
            item->valueForAttribute(isUpload ? NSMetadataUbiquitousItemUploadingErrorKey
                                             : NSMetadataUbiquitousItemDownloadingErrorKey);
        const bool isRunning = item->valueForAttribute(isUpload ? NSMetadataUbiquitousItemIsUploadingKey
                                                                : NSMetadataUbiquitousItemIsDownloadingKey)
                                   .toBool();
        // An old error is passed over until a look finds it gone or the transfer running. After
        // that, an error with no transfer running fails the progress.
        if (!error.isValid() || isRunning)
            m_hasOldError = false;
        else if (!m_hasOldError)
            setProgressFailedWithError(error.value<Error>());
    }
    query->enableUpdates();
}

// Other files

void KTNSUbiquitousItemProgress::setupAndStartWriteEvents() {
    // Comes first because the estimate needs the size: without it, setupProgressUpdateTimer()
    // starts no timer.
    setMaxProgressFromFileSize();
    auto writes = observeWrites(
        m_url.path(), whileAlive(this, &KTNSUbiquitousItemProgress::setCurrentProgressFromFileSize));
    // Without write events there is neither a growing figure nor an estimate. The call still makes
    // the progress fail if the file can't be read.
    if (!writes) {
        startCoordinatingURL();
        return;
    }
    {
        const std::lock_guard lock(monitor());
        m_writes = std::move(writes);
    }
    setupProgressUpdateTimer();
}

void KTNSUbiquitousItemProgress::setMaxProgressFromFileSize() {
    const auto size = KT_attributesOfItemAtURLCoordinately(m_url).value(FileAttribute::size).toFloat();
    // An empty or unreadable file leaves the maximum as it was.
    if (size > 0)
        setMaxProgress(size);
}

void KTNSUbiquitousItemProgress::setCurrentProgressFromFileSize() {
    const auto size = KT_attributesOfItemAtURL(m_url).value(FileAttribute::size).toFloat();
    // A write event that arrives after the end must not move the progress any more.
    if (size > 0 && !isStopped())
        showFigure(size);
}

// The estimate

void KTNSUbiquitousItemProgress::setupProgressUpdateTimer() {
    // A maximum of 1 or less means that no useful size in bytes is known, so there is nothing to
    // estimate against.
    if (maxProgress() <= 1)
        return;
    Timer timer = MainLoop::shared().repeat(m_refreshInterval,
        whileAlive(this, &KTNSUbiquitousItemProgress::setCurrentProgressBaseOnElapsedTime));
    const std::lock_guard lock(monitor());
    // Checked under the monitor, so that no timer is left behind once stopObserving() has cleared
    // them. The timer not kept, old or new, goes away with the local variable, after the lock is
    // released.
    if (!isStopped())
        std::swap(timer, m_progressUpdateTimer);
}

void KTNSUbiquitousItemProgress::endEstimate() {
    Timer timer;
    const std::lock_guard lock(monitor());
    std::swap(timer, m_progressUpdateTimer);
}

void KTNSUbiquitousItemProgress::setCurrentProgressBaseOnElapsedTime() {
    // Read before the timer is checked: if a real figure comes in between, the replacement below
    // no longer finds this value and leaves the figure alone.
    float shown = currentProgress();
    {
        const std::lock_guard lock(monitor());
        if (!m_progressUpdateTimer.isValid())
            return;
    }
    // The estimate itself never exceeds half, so more than that is a real figure.
    if (shown > 0.5f * maxProgress())
        return;
    double speed = averageSpeed();
    if (speed == 0)
        speed = m_isLocalURL ? fastestBytesPerSecond : slowBytesPerSecond;
    // With a maximum of 1,000,000 and no average yet, a file that isn't local is taken to have
    // moved 400,000 bytes after 4 seconds and shows 200,000. From 10 seconds on it stays at
    // 500,000, half the maximum.
    const double bytes = speed * (MainLoop::shared().uptime() - m_startTime);
    replaceCurrentProgress(shown, float(std::min(bytes, double(maxProgress())) * 0.5));
}

void KTNSUbiquitousItemProgress::updateAverageSpeedForFinishingNow() {
    // Unfinished transfers and local volumes would distort the average, and without a size there
    // is no speed to work out.
    if (maxProgress() <= 1 || !isComplete() || m_isLocalURL)
        return;
    const double speed = double(maxProgress()) / (MainLoop::shared().uptime() - m_startTime);
    std::atomic<double> &average = averageSpeed();
    // The newest transfer weighs 0.3: an average of 200,000 and a speed of 400,000 give 260,000. A
    // speed above the limit, even an infinite one when no time has passed, leaves an existing
    // average untouched.
    if (speed <= fastestBytesPerSecond)
        average = average == 0 ? speed : 0.3 * speed + 0.7 * average;
    else if (average == 0)
        average = bytesPerSecondAfterFastStart;
}

std::atomic<double> &KTNSUbiquitousItemProgress::averageSpeed() const {
    return m_type == Download ? KTNSUbiquitousItemProgressAverageDownloadBytesPerSecond
                              : KTNSUbiquitousItemProgressAverageUploadBytesPerSecond;
}
