/*
 * Writes log messages to a file or to the system log. The file stays open and each message is
 * appended under monitor(); once the file is too large it is renamed and a fresh one is opened.
 * init must come before append, since it sets the URL that opening and renaming use.
 */
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/SystemLog.h"

#include <QFile>
#include <QSysInfo>

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

namespace {
/// A file that grows beyond that makes way for a new one, and takes the place of the one before it.
constexpr off_t largestFile = 5 << 20;
} // namespace

Url KTNSLoggerDestinationFile::defaultURLForLogs() {
    return Url::fromFilePath(Containers::caches() + u'/' + Identity::bundleIdentifier + u"/Logs"_s, true);
}

void KTNSLoggerDestinationFile::init(const Url &url) {
    m_url = url;
    openFile();
}

KTNSLoggerDestinationFile::~KTNSLoggerDestinationFile() {
    if (m_handle >= 0)
        ::close(m_handle);
}

void KTNSLoggerDestinationFile::openFile() {
    const QByteArray name = QFile::encodeName(m_url.path());
    // Tried without O_CREAT first: a failure here is how a new log is told from one that
    // continues, and only a new one gets the "Log created" line.
    m_handle = ::open(name.constData(), O_WRONLY | O_APPEND | O_CLOEXEC);
    if (m_handle < 0) {
        FileManager::defaultManager().createFolder(m_url.deletingLastPathComponent().path(), true);
        m_handle = ::open(name.constData(), O_WRONLY | O_APPEND | O_CLOEXEC | O_CREAT, 0600);
        write(format("Log created %@\n", KTNSLogger::timestamp()));
    }
    write(format("////////// Log continued %@ //////////\nDevice: %@ (%@ %@) App: %@ (%@)\n",
        KTNSLogger::timestamp(), u"Linux"_s, QSysInfo::currentCpuArchitecture(),
        QSysInfo::prettyProductName(), Identity::bundleIdentifier, Identity::version));
}

void KTNSLoggerDestinationFile::write(const QString &text) {
    const QByteArray bytes = text.toUtf8();
    // A write may take only part of the bytes, so the loop goes on from where it stopped. An
    // interrupted one counts as 0 bytes and is tried again; another error drops the rest of the
    // text.
    for (qsizetype written = 0; m_handle >= 0 && written < bytes.size();) {
        const ssize_t count = ::write(m_handle, bytes.constData() + written, size_t(bytes.size() - written));
        if (count < 0 && errno != EINTR)
            return;
        written += std::max<ssize_t>(count, 0);
    }
}

void KTNSLoggerDestinationFile::append(const QString &message, Date date, const QStringList &categories) {
    const QString line = format(
        "%@: %@%@\n", KTNSLogger::timestamp(date), KTNSLogger::descriptionForCategories(categories), message);
    std::lock_guard lock(monitor());
    write(line);
    // With O_APPEND the seek doesn't change where text goes; it only asks for the size.
    if (m_handle < 0 || ::lseek(m_handle, 0, SEEK_END) <= largestFile)
        return;
    const QByteArray name = QFile::encodeName(m_url.path());
    // The open handle follows the renamed file, so without reset() later lines would still go to
    // the old one. reset() locks monitor() again, which must therefore allow nesting.
    if (::rename(name.constData(), (name + ".1").constData()) == 0)
        reset();
}

void KTNSLoggerDestinationFile::reset() {
    std::lock_guard lock(monitor());
    if (m_handle >= 0)
        ::close(m_handle);
    openFile();
}

void KTNSLoggerDestinationNSLog::append(const QString &message, Date, const QStringList &categories) {
    systemLog("%@%@\n", KTNSLogger::descriptionForCategories(categories), message);
}
