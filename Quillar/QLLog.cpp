#include "Quillar/QLLog.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Settings/Defaults.h"

#include <QCoreApplication>
#include <QFile>

QLLog &QLLog::sharedInstance() {
    static QLLog log;
    return log;
}

QLLog::QLLog()
    : m_pid(QCoreApplication::applicationPid()) {
    const QString toFile = u"QLLogToFile"_s;
    Defaults::standard().registerDefaults({{toFile, false}});
    if (!Defaults::standard().boolean(toFile))
        return;
    const QString folder = Containers::library() + u"/Logs"_s;
    const QString path = folder + QLatin1Char('/') + Identity::bundleIdentifier + u".log"_s;
    // Tried first: a stream that can't be reopened is closed all the same.
    if (!FileManager::defaultManager().createFolder(folder, true) || !QFile(path).open(QIODevice::Append))
        return;
    m_logFilePointer = std::freopen(QFile::encodeName(path).constData(), "a+", stderr);
    if (m_logFilePointer)
        m_logFilePath = path;
}

void QLLog::setMinimumLevel(unsigned level) {
    if (levelToLabel(level).isNull()) {
        logFile(u"QLLog"_s, __LINE__, Error,
            format(
                "Invalid logging level: %u. Old value %@ unchanged.", level, levelToLabel(m_minimumLevel)));
        return;
    }
    m_minimumLevel = level;
}

QString QLLog::levelToLabel(unsigned level) {
    switch (level) {
    case Debug:
        return u"<Debug->"_s;
    case Error:
        return u"<ERROR->"_s;
    case Notice:
        return u"<Notice>"_s;
    default:
        return {};
    }
}

void QLLog::logFile(
    const QString &fileName, unsigned long lineNumber, unsigned level, const QString &message) {
    const QString label = levelToLabel(level);
    if (level < m_minimumLevel || label.isNull())
        return;
    const QString line = format("%@ [%i] %@ %@ (%@:%lu)", Date::now().toDateTime().toString(m_dateFormat),
        m_pid, label, message, fileName.section(QLatin1Char('/'), -1), lineNumber);
    std::fprintf(stderr, "%s\n", line.toUtf8().constData());
    std::fflush(stderr);
}
