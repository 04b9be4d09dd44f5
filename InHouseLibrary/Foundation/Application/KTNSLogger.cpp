/*
 * Takes log messages from any thread and passes them to destinations on a serial queue. Loggers
 * are kept by identifier; one based on another uses the same queue and destination list, and its
 * threshold is that of the last logger in the chain of bases. The list is read and changed only on
 * the queue and so needs no lock, while categories have the logger's monitor. The pointers to
 * base, queue and list have no guard, which is why the base must be set before use.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"

#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/SystemLog.h"

namespace {
struct Registry {
    // Recursive, because setupLoggerForIdentifier() calls loggerForIdentifier() with the lock
    // held.
    std::recursive_mutex mutex;
    QHash<QString, std::shared_ptr<KTNSLogger>> loggers;
};

// Never destroyed: components log until the process ends.
Registry &registry() {
    static auto *registry = new Registry;
    return *registry;
}
} // namespace

std::shared_ptr<KTNSLogger> KTNSLogger::loggerForIdentifier(const QString &identifier) {
    std::lock_guard lock(registry().mutex);
    // This inserts an empty entry for a new name, which is filled through the reference before the
    // lock is released.
    auto &logger = registry().loggers[identifier];
    if (!logger)
        logger = make<KTNSLogger>(identifier);
    return logger;
}

void KTNSLogger::setupLoggerForIdentifier(
    const QString &identifier, const std::shared_ptr<KTNSLogger> &baseLogger) {
    std::lock_guard lock(registry().mutex);
    // The lock lasts from this check to the last step, so no other thread can fetch the logger
    // before it has its base.
    if (registry().loggers.contains(identifier))
        return;
    const auto logger = loggerForIdentifier(identifier);
    logger->setBaseLogger(baseLogger);
    // Must follow setBaseLogger(), which replaces the categories with those of the base.
    logger->addCategory(identifier);
}

void KTNSLogger::resetAllLoggers() {
    std::lock_guard lock(registry().mutex);
    // Loggers with a base share its destinations, which would otherwise be reset several times.
    for (const auto &logger : std::as_const(registry().loggers))
        if (!logger->m_baseLogger)
            logger->reset();
}

QString KTNSLogger::timestamp(Date date) {
    // Rounded once, in microseconds, so that a fraction never becomes a whole second of seven digits.
    const qint64 microseconds = std::llround(date.secondsSince1970() * 1e6);
    // Rounds down, so the fraction is never negative, even before 1970: -0.25 seconds become
    // second -1 and 750000 microseconds, written as 23:59:59.750000.
    const qint64 seconds = qint64(std::floor(double(microseconds) / 1e6));
    return QDateTime::fromSecsSinceEpoch(seconds, Qt::UTC).toString(u"yyyy-MM-dd HH:mm:ss") + u'.' +
           QString::number(microseconds - seconds * 1000000).rightJustified(6, u'0');
}

QString KTNSLogger::descriptionForCategories(const QStringList &categories) {
    return categories.isEmpty() ? QString() : categories.join(u": ") + u": "_s;
}

void KTNSLogger::init(const QString &identifier) {
    m_identifier = identifier;
    m_destinations = std::make_shared<Destinations>();
    m_loggingQueue = DispatchQueue::serial(u"com.vexmora.ktlibrary.ktnslogger."_s + identifier);
}

void KTNSLogger::init(const std::shared_ptr<KTNSLogger> &baseLogger) {
    setBaseLogger(baseLogger);
}

std::shared_ptr<KTNSLogger> KTNSLogger::loggerWithSubCategory(const QString &category) {
    // A new logger at each call, which the registry doesn't know. It starts with a copy of the
    // categories, so those added to this one later don't reach it.
    auto logger = make<KTNSLogger>(sharedFrom(this));
    logger->addCategory(category);
    return logger;
}

void KTNSLogger::setBaseLogger(const std::shared_ptr<KTNSLogger> &baseLogger) {
    // A ring of bases would keep level() and setLevel() going round without end.
    for (const KTNSLogger *logger = baseLogger.get(); logger; logger = logger->m_baseLogger.get())
        if (logger == this)
            assertionFailure(u"Cyclic reference found in base loggers."_s);
    m_baseLogger = baseLogger;
    m_identifier = baseLogger->m_identifier;
    // Both share the list itself, not a copy, so a destination added through either one serves
    // both.
    m_destinations = baseLogger->m_destinations;
    m_loggingQueue = baseLogger->m_loggingQueue;
    // Read before this logger's monitor is taken, so that two monitors are never held at once.
    const QStringList categories = baseLogger->categories();
    std::lock_guard lock(monitor());
    m_categories = categories;
}

QStringList KTNSLogger::categories() const {
    std::lock_guard lock(monitor());
    return m_categories;
}

void KTNSLogger::addCategory(const QString &category) {
    std::lock_guard lock(monitor());
    m_categories.append(category);
}

qint64 KTNSLogger::level() const {
    const KTNSLogger *root = this;
    while (root->m_baseLogger)
        root = root->m_baseLogger.get();
    return root->m_level.load(std::memory_order_relaxed);
}

void KTNSLogger::setLevel(qint64 level) {
    // The threshold belongs to the root, so setting it here changes it for every logger based on
    // that root.
    if (m_baseLogger)
        m_baseLogger->setLevel(level);
    else
        m_level.store(level, std::memory_order_relaxed);
}

void KTNSLogger::log(const QString &message, qint64 messageLevel) {
    // With a threshold of 4, warn (4) and error (3) pass and info (5) is dropped.
    if (!loggingMessagesForLevel(messageLevel))
        return;
    // The date is taken now, so waiting in the queue doesn't shift it. The captured pointer keeps
    // the logger alive until the message is written; the categories are read only then.
    m_loggingQueue->async([logger = sharedFrom(this), message, date = Date::now()] {
        const QStringList categories = logger->categories();
        for (const auto &destination : std::as_const(*logger->m_destinations))
            destination->append(message, date, categories);
    });
}

void KTNSLogger::errorWithError(const Error &error) {
    log(error ? descriptionOf(QVariant::fromValue(error)) : u"Error"_s, KTNSLogLevel::error);
}

void KTNSLogger::addDestination(const std::shared_ptr<KTNSLoggerDestination> &destination) {
    // Queued behind the messages logged before, which therefore don't reach the new destination.
    m_loggingQueue->async(
        [destinations = m_destinations, destination] { destinations->append(destination); });
}

void KTNSLogger::removeDestination(const std::shared_ptr<KTNSLoggerDestination> &destination) {
    // Messages already in the queue still reach the destination before it goes.
    m_loggingQueue->async(
        [destinations = m_destinations, destination] { destinations->removeAll(destination); });
}

QList<std::shared_ptr<KTNSLoggerDestination>> KTNSLogger::allDestinations() const {
    Destinations copy;
    // Waits for additions and removals queued earlier, so the copy includes them.
    m_loggingQueue->sync([&] { copy = *m_destinations; });
    return copy;
}

void KTNSLogger::reset() {
    m_loggingQueue->async([destinations = m_destinations] {
        for (const auto &destination : std::as_const(*destinations))
            destination->reset();
    });
}

Url KTNSLogger::defaultURLForFileLog() const {
    return KTNSLoggerDestinationFile::defaultURLForLogs().appendingPathComponent(m_identifier);
}

std::shared_ptr<KTNSLoggerDestinationFile> KTNSLogger::firstFileDestination() const {
    return firstDestination<KTNSLoggerDestinationFile>();
}

void KTNSLogger::setLoggingToFile(bool logging) {
    // Switching on twice in a row adds one file only, since this lookup waits for the first
    // addition.
    const auto current = firstFileDestination();
    if (logging && !current)
        addDestination(make<KTNSLoggerDestinationFile>(defaultURLForFileLog()));
    else if (!logging && current)
        removeDestination(current);
}

void KTNSLogger::setLoggingToNSLog(bool logging) {
    const auto current = firstDestination<KTNSLoggerDestinationNSLog>();
    if (logging && !current)
        addDestination(make<KTNSLoggerDestinationNSLog>());
    else if (!logging && current)
        removeDestination(current);
}
