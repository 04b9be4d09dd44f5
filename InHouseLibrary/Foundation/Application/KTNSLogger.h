#pragma once

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <atomic>

/// Where log messages go. Called on the logger's queue, one call at a time.
class KTNSLoggerDestination : public Object {
public:
    virtual void append(const QString &message, Date date, const QStringList &categories) = 0;
    /// Starts over, as after the log files were deleted.
    virtual void reset() {}
};

/// A file that every message is added to. When it can't be opened, messages to it are dropped.
class KTNSLoggerDestinationFile : public KTNSLoggerDestination {
public:
    static Url defaultURLForLogs();

    void init(const Url &url);
    ~KTNSLoggerDestinationFile() override;
    Url URL() const { return m_url; }
    void append(const QString &message, Date date, const QStringList &categories) override;
    void reset() override;

private:
    void openFile();
    void write(const QString &text);

    Url m_url;
    int m_handle = -1;
};

class KTNSLoggerDestinationNSLog : public KTNSLoggerDestination {
public:
    void append(const QString &message, Date date, const QStringList &categories) override;
};

/// Lower is more severe.
namespace KTNSLogLevel {
inline constexpr qint64 fatal = 2, error = 3, warn = 4, info = 5, debug = 6;
}

/// A named diagnostic trail. A message is written when its level is at or below the threshold, which is 0
/// (nothing) until the logging settings raise it. Writing happens on the logger's queue; callers never wait
/// for it.
///
/// Loggers based on another share its file, queue and threshold, and put their categories before every
/// message.
class KTNSLogger : public Object {
public:
    /// The one logger of this name, made at first use. From any thread.
    static std::shared_ptr<KTNSLogger> loggerForIdentifier(const QString &identifier);
    /// Bases the name's logger on another one; does nothing when the name is in use already.
    static void setupLoggerForIdentifier(
        const QString &identifier, const std::shared_ptr<KTNSLogger> &baseLogger);
    static void resetAllLoggers();
    /// A moment as it stands in log files: UTC, to the microsecond.
    static QString timestamp(Date date = Date::now());
    /// Each category followed by ": ".
    static QString descriptionForCategories(const QStringList &categories);

    void init(const QString &identifier);
    void init(const std::shared_ptr<KTNSLogger> &baseLogger);
    std::shared_ptr<KTNSLogger> loggerWithSubCategory(const QString &category);

    QString identifier() const { return m_identifier; }
    QStringList categories() const;
    std::shared_ptr<KTNSLogger> baseLogger() const { return m_baseLogger; }
    /// To be called before the logger is in use.
    void setBaseLogger(const std::shared_ptr<KTNSLogger> &baseLogger);
    void addCategory(const QString &category);

    qint64 level() const;
    void setLevel(qint64 level);
    bool loggingMessagesForLevel(qint64 messageLevel) const { return level() >= messageLevel; }

    void log(const QString &message, qint64 messageLevel);
    // The text is formatted only when the message is written.
    template <typename Text, typename... Arguments>
    void fatal(const Text &text, const Arguments &...arguments) {
        logFormat(KTNSLogLevel::fatal, text, arguments...);
    }
    template <typename Text, typename... Arguments>
    void error(const Text &text, const Arguments &...arguments) {
        logFormat(KTNSLogLevel::error, text, arguments...);
    }
    template <typename Text, typename... Arguments>
    void warn(const Text &text, const Arguments &...arguments) {
        logFormat(KTNSLogLevel::warn, text, arguments...);
    }
    template <typename Text, typename... Arguments>
    void info(const Text &text, const Arguments &...arguments) {
        logFormat(KTNSLogLevel::info, text, arguments...);
    }
    template <typename Text, typename... Arguments>
    void debug(const Text &text, const Arguments &...arguments) {
        logFormat(KTNSLogLevel::debug, text, arguments...);
    }
    void errorWithError(const Error &error);

    /// Serial; destinations are called on it.
    std::shared_ptr<DispatchQueue> loggingQueue() const { return m_loggingQueue; }
    void addDestination(const std::shared_ptr<KTNSLoggerDestination> &destination);
    void removeDestination(const std::shared_ptr<KTNSLoggerDestination> &destination);
    /// Waits for the queue; not to be called by a destination.
    QList<std::shared_ptr<KTNSLoggerDestination>> allDestinations() const;
    void reset();

    Url defaultURLForFileLog() const;
    std::shared_ptr<KTNSLoggerDestinationFile> firstFileDestination() const;
    bool loggingToFile() const { return firstFileDestination() != nullptr; }
    void setLoggingToFile(bool logging);
    bool loggingToNSLog() const { return firstDestination<KTNSLoggerDestinationNSLog>() != nullptr; }
    void setLoggingToNSLog(bool logging);

private:
    using Destinations = QList<std::shared_ptr<KTNSLoggerDestination>>;

    template <typename Text, typename... Arguments>
    void logFormat(qint64 messageLevel, const Text &text, const Arguments &...arguments) {
        if (loggingMessagesForLevel(messageLevel))
            log(format(text, arguments...), messageLevel);
    }
    template <typename T>
    std::shared_ptr<T> firstDestination() const {
        for (const auto &destination : allDestinations())
            if (auto found = std::dynamic_pointer_cast<T>(destination))
                return found;
        return nullptr;
    }

    QString m_identifier;
    QStringList m_categories;
    std::shared_ptr<Destinations> m_destinations;
    std::shared_ptr<DispatchQueue> m_loggingQueue;
    std::shared_ptr<KTNSLogger> m_baseLogger;
    std::atomic<qint64> m_level = 0;
};
