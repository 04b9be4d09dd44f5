/*
 * Turns crashes and caught exceptions into text reports, saves them in a folder and posts them if
 * an address is set. Both ways meet in reportCrash(): KT_sendCrashReportsToURL() feeds it the
 * crash that the recorder hands over at the start, KT_sendReportForException() an exception of the
 * running program. It builds the stack text, derives an identifier from it, saves the report and
 * then posts it. The mail to the support takes the newest file from the same folder, which is
 * thinned out after each save.
 */
#include "InHouseLibrary/Usage/CrashReports.h"

#include "InHouseLibrary/Foundation/Application/DeviceExtensions.h"
#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "InHouseLibrary/Foundation/Values/DataExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "InHouseLibrary/Usage/KTAKAnalyticsHelper.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/DatePattern.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/SystemLog.h"
#include "Platform/Linux/CrashRecorder.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Optional/MailComposer.h"

#include <QSysInfo>
#include <QtEndian>

namespace {
constexpr qsizetype KeptReports = 10;
/// Where no program's own code lies.
constexpr quint64 HighestOwnAddress = 0xFFFFFE;

/// Where reports are posted; null for nowhere.
Url postAddress;

// Empty when the setting is missing, which the callers take to mean that there is no support to
// write to.
QString supportAddress() {
    return KTLibrarySettings::sharedSettings().objectForKey(u"SupportAddress"_s).toString();
}

quint64 hashOf(const QString &text) {
    // Takes the first eight bytes of the digest; the fixed byte order gives the same number on
    // every machine.
    return qFromBigEndian<quint64>(KT_md5Data(text.toUtf8()).constData());
}

QString stackText(const QList<StackFrame> &frames) {
    const bool isReadable =
        KTApplicationUtils::sharedApplicationUtils()->sendStackTraceWithExceptionDescription();
    const auto known = [](const QString &name) { return name.isEmpty() ? u"??"_s : name; };
    QStringList lines;
    for (const StackFrame &frame : frames) {
        const QString image = known(Paths::lastPathComponent(frame.image));
        lines << (isReadable ? format("#%-2lu %#08lx %@()  (%@)", lines.size(), frame.address,
                                   known(frame.function), image)
                             : format("%@(%@) [%#lx]", image, frame.function, frame.address));
    }
    return lines.join(u'\n');
}

/// The same for the same fault in the same version.
quint64 incidentIdentifier(const CrashRecord &crash, const QString &stack) {
    // The length of the stack text counts, too, so a change to the format in stackText() gives
    // known faults new identifiers.
    quint64 identifier = hashOf(Identity::name) + hashOf(crash.exceptionName) + quint64(stack.size());
    std::optional<quint64> previous;
    for (const StackFrame &frame : crash.frames) {
        // Addresses up here can differ from run to run, so such a frame adds just 1. It also ends
        // the chain, so that the next own frame isn't measured against it.
        if (frame.address > HighestOwnAddress) {
            ++identifier;
            previous.reset();
        } else {
            // Distances between neighbouring own frames count, not the addresses. Frames at
            // 0x5000, 0x4000, 0x7F0000000000 and 0x4100 add 1, 4096, 1 and 1, so 4099. A step to a
            // higher address wraps around, which is well defined for unsigned numbers.
            identifier += previous ? *previous - frame.address : 1;
            previous = frame.address;
        }
    }
    return identifier;
}

QStringList deviceLines(const QString &appVersion, const QString &systemVersion, Date date) {
    return {
        "Bundle ID:      " + Identity::bundleIdentifier,
        "Bundle Version: " + appVersion,
        "OS Version:     " + systemVersion,
        "Device Model:   " + KT_platformString(),
        "Date/Time:      " + descriptionOf(QVariant::fromValue(date)),
    };
}

void removeOldCrashReports() {
    const QList<Url> reports = KT_latestCrashReportsURLs();
    // The list begins with the oldest. Of 12 reports, the first two go; with ten or fewer the
    // signed difference is zero or negative and the loop doesn't run.
    for (qsizetype i = 0; i < reports.size() - KeptReports; ++i)
        FileManager::defaultManager().removeItem(reports[i].path());
}

void saveCrashReport(const QString &report, const QString &identifier, Date date) {
    static const DatePattern pattern(u"yyyy-MM-dd-HH-mm"_s, u"en_US_POSIX"_s, u"UTC"_s);
    // The time goes down to the minute, in UTC, so the same fault twice within a minute gets the
    // same file name.
    const Url file =
        KT_crashReportsFolder().appendingPathComponent(format("%@-%@.crash", identifier, pattern.text(date)));
    FileManager::defaultManager().writeFile(report.toUtf8(), file.path());
    removeOldCrashReports();
}

void post(const QString &report, quint64 identifier, const QString &appVersion) {
    const auto encoded = [](const QString &text) { return percentEncoded(text, UrlCharacters::unreserved); };
    HttpTransferOptions options{{postAddress, u"POST"_s}};
    options.request.headers.set(u"Content-Type"_s, u"application/x-www-form-urlencoded"_s);
    // Each text is encoded by itself, so that an & or = in a report can't begin a new field. What
    // is left is plain ASCII, and toLatin1() loses nothing.
    options.request.body = format("app=%@&version=%@&id=%qu&message=%@", encoded(Identity::name),
        encoded(appVersion), identifier, encoded(report))
                               .toLatin1();
    HttpTransfer::create(options, {})->resume();
}

void reportCrash(const CrashRecord &crash) {
    // Must come before the identifier, which takes in the length of this text.
    const QString stack = stackText(crash.frames);
    const quint64 identifier = incidentIdentifier(crash, stack);
    // Versions and date come from the record, not from the running program, which may have been
    // updated since the crash.
    const QStringList lines =
        QStringList{format("Incident Identifier: %qu", identifier), "Bundle Name:    " + Identity::name} +
        deviceLines(crash.appVersion, crash.systemVersion, crash.date) +
        QStringList{u"Report Version: KT102"_s, {}, "Exception: " + crash.exceptionName + ": " + crash.reason,
            {}, stack};
    const QString report = lines.join(u'\n');
    // The file name has the identifier as a signed number, the report as an unsigned one:
    // 18446744073709551615 in the text is -1 in the name. Saving comes before posting, so the
    // report is kept whatever becomes of the transfer.
    saveCrashReport(report, QString::number(qint64(identifier)), crash.date);
    if (postAddress)
        post(report, identifier, crash.appVersion);
}
} // namespace

void KT_sendCrashReportsToURL(const Url &address) {
    // Set first, because reportCrash() reads it, both further down and when the handler is called.
    postAddress = address;
    setCaughtExceptionHandler(KT_sendReportForException);
    const QString folder = KTNSFileManager::appLibraryURL().path();
    // The folder has to be there before the recorder is given a path in it.
    FileManager::defaultManager().createFolder(folder, true);
    const auto crash = CrashRecorder::begin(folder + "/Crash");
    if (!crash)
        return;
    reportCrash(*crash);
    // Analytics usually hasn't started this early, and an event logged now would go nowhere, so it
    // waits for startAnalytics(). If that has already run, the call is dropped.
    KTAKAnalyticsHelper::invokeOnStartup(
        [] { KTAKAnalyticsHelper::logError(u"Error/Crash"_s, u"Exception"_s); });
}

void KT_sendReportForException(const Exception &exception) {
    systemLog("KTLibrary: Reporting exception: %s", exception.what());
    // Here the exception belongs to the running program, so its own version and the present time
    // are right.
    reportCrash({Identity::version, QSysInfo::prettyProductName(), Date::now(), exception.name(),
        exception.reason(), stackFrames(exception.callStackReturnAddresses())});
}

Url KT_crashReportsFolder() {
    return KTNSFileManager::tempFolderURLWithFolderName(u"Crash Logs"_s);
}

QList<Url> KT_latestCrashReportsURLs() {
    const Url folder = KT_crashReportsFolder();
    // A folder that can't be read counts as empty.
    QList<FolderFile> files =
        FileManager::defaultManager().filesInFolder(folder.path()).value_or(QList<FolderFile>());
    // removeOldCrashReports() deletes from the front and the mail takes the last one, so both
    // depend on this order.
    std::sort(files.begin(), files.end(),
        [](const FolderFile &a, const FolderFile &b) { return a.modificationDate < b.modificationDate; });
    QList<Url> reports;
    for (const FolderFile &file : files)
        reports.append(folder.appendingPathComponent(file.name));
    return reports;
}

bool KT_canMailSupport() {
    // The composer is made only to learn whether there is one, and dropped again.
    return !supportAddress().isEmpty() && MailComposer::create();
}

void KT_mailSupportWithLatestCrashReport(std::function<void(const Error &)> completion) {
    const auto composer = MailComposer::create();
    // The setting and the composer are checked anew, so this may be called without
    // KT_canMailSupport(). The completion then runs before this returns.
    if (!composer || supportAddress().isEmpty())
        return completion(Error::cocoa(CocoaError::FeatureUnsupported));
    MailDraft mail{{supportAddress()}, format("[App: %@: In App Support]", Identity::name)};
    // Room for the user's words.
    mail.text = u"\n\n\n\n\n\n"_s +
                deviceLines(Identity::version, QSysInfo::prettyProductName(), Date::now()).join(u'\n');
    if (const QList<Url> reports = KT_latestCrashReportsURLs(); !reports.isEmpty())
        mail.attachedPaths << reports.last().path();
    composer->composeMail(mail, std::move(completion));
}
