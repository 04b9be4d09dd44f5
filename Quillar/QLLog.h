#pragma once

#include <QString>

#include <cstdio>

/// The library's own log: lines on the standard error stream, or in a file of the user's log folder when the
/// setting "QLLogToFile" says so.
class QLLog {
public:
    enum Level : unsigned { Debug = 1, Error = 2, Notice = 3 };

    static QLLog &sharedInstance();

    unsigned minimumLevel() const { return m_minimumLevel; }
    /// Debug to Notice; others are refused.
    void setMinimumLevel(unsigned level);
    const QString &dateFormat() const { return m_dateFormat; }
    qint64 pid() const { return m_pid; }
    /// Null unless the log goes to a file.
    const QString &logFilePath() const { return m_logFilePath; }
    FILE *logFilePointer() const { return m_logFilePointer; }

    /// Null for a level that has none.
    static QString levelToLabel(unsigned level);
    void logFile(const QString &fileName, unsigned long lineNumber, unsigned level, const QString &message);

private:
    QLLog();

    unsigned m_minimumLevel = Error;
    QString m_dateFormat = u"yyyy-MM-dd HH:mm:ss.zzz"_s;
    qint64 m_pid;
    QString m_logFilePath;
    FILE *m_logFilePointer = nullptr;
};
