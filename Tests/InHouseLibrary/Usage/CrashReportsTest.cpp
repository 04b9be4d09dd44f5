#include "InHouseLibrary/Usage/CrashReports.h"

#include "InHouseLibrary/Foundation/Application/KTLibrarySettings.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Thread.h"
#include "Platform/Optional/MailComposer.h"
#include "Tests/Support/Mailbox.h"
#include "Tests/Support/Python.h"
#include "Tests/Support/QtPrinters.h"

#include <QProcess>
#include <QTemporaryDir>

#include <gmock/gmock.h>

#include <csignal>

using testing::HasSubstr;

namespace {
constexpr const char *homeVariable = "CRASHED_PROGRAM_HOME", *stepVariable = "CRASHED_PROGRAM_STEP";

std::function<int(int)> overflow = [](int depth) { return overflow(depth + 1) + 1; };

void crash(const QString &how) {
    if (how == u"abort")
        std::abort();
    if (how == u"throw")
        throw Exception(u"Fault"_s, u"100 % \"ä\" & 1+1"_s);
    if (how == u"foreign")
        throw std::runtime_error("No Exception of ours");
    if (how == u"pointer")
        *reinterpret_cast<volatile int *>(quintptr(8)) = 1;
    if (how == u"overflow")
        overflow(0);
}

/// Runs one of the disabled tests below in a process of its own.
void start(QProcess &program, const QString &test, const QString &home, const QString &step) {
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromLatin1(homeVariable), home);
    environment.insert(QString::fromLatin1(stepVariable), step);
    program.setProcessEnvironment(environment);
    program.start(QFile::symLinkTarget(u"/proc/self/exe"_s),
        {"--gtest_filter=CrashedProgram.DISABLED_" + test, u"--gtest_also_run_disabled_tests"_s,
            u"--gtest_catch_exceptions=0"_s});
}

QByteArray fieldOfForm(const char *name, const QByteArray &form) {
    return runPython(QByteArray("import sys, urllib.parse\n"
                                "form = urllib.parse.parse_qs(sys.stdin.read(), strict_parsing=True)\n"
                                "sys.stdout.write(form['") +
                         name + "'][0])",
        form);
}

struct Composer : Object, MailComposer {
    void composeMail(const MailDraft &draft, Completion completion) override {
        mail = draft;
        completion({});
    }
    static inline MailDraft mail;
};
} // namespace

TEST(CrashedProgram, DISABLED_Crashes) {
    qputenv("SONVERA_HOME", qgetenv(homeVariable));
    KT_sendCrashReportsToURL({});
    const QString step = qEnvironmentVariable(stepVariable);
    const QString how = step.section(u' ', 0, 0);
    const auto queue = DispatchQueue::serial(u"crash"_s);
    const auto crashInQueue = [&] { queue->sync([&] { crash(how); }); };
    if (step.endsWith(u"main"))
        crashInQueue();
    newThread(crashInQueue).join();
    MainLoop::shared().runUntil([] { return false; }, 60);
}

TEST(CrashedProgram, DISABLED_StartsAgain) {
    qputenv("SONVERA_HOME", qgetenv(homeVariable));
    KT_sendCrashReportsToURL(Url::fromString(qEnvironmentVariable(stepVariable)));
    MainLoop::shared().runUntil([] { return false; }, 60);
}

TEST(CrashReports, TellAtTheNextStartHowTheProgramCrashed) {
    const struct {
        QString how;
        int signal;
        const char *exception;
        bool isDeep = false;
    } cases[] = {
        {u"abort"_s, SIGABRT, "Exception: Fatal signal exception: Received signal 'Aborted'"},
        {u"throw"_s, SIGABRT, "Exception: Fault: 100 % \"ä\" & 1+1"},
        {u"foreign"_s, SIGABRT, "Exception: std::runtime_error: No Exception of ours"},
        {u"pointer"_s, SIGSEGV, "Received signal 'Segmentation fault'"},
        {u"overflow"_s, SIGSEGV, "Received signal 'Segmentation fault'", true},
    };
    Mailbox mailbox;
    for (const auto &[how, signal, exception, isDeep] : cases) {
        for (const QString &where : {u"main"_s, u"thread"_s}) {
            SCOPED_TRACE(qPrintable(how + u' ' + where));
            const QTemporaryDir home;
            QProcess crashed, next, later;
            start(crashed, u"Crashes"_s, home.path(), how + u' ' + where);
            ASSERT_TRUE(crashed.waitForFinished(-1));
            EXPECT_EQ(crashed.exitStatus(), QProcess::CrashExit);
            EXPECT_EQ(crashed.exitCode(), signal) << crashed.readAllStandardError().constData();

            start(next, u"StartsAgain"_s, home.path(), mailbox.address());
            const QByteArray form = mailbox.next().body;
            next.kill();
            next.waitForFinished(-1);
            const QDir folder(home.filePath("tmp/" + Identity::bundleIdentifier + "/Crash Logs"));
            const QStringList reports = folder.entryList(QDir::Files);
            ASSERT_EQ(reports.size(), 1);
            const QByteArray report =
                FileManager::defaultManager().contentsOfFile(folder.filePath(reports[0]));
            EXPECT_EQ(fieldOfForm("message", form), report);
            EXPECT_TRUE(form.startsWith("app=Sonvera&version=" + Identity::version.toUtf8() + "&id="));
            EXPECT_THAT(report.toStdString(),
                AllOf(HasSubstr(exception),
                    HasSubstr(isDeep ? "#100" : "DispatchQueue::sync()  (libSonveraShared.so)")));
        }
    }
}

TEST(CrashReports, TellOfExceptionsAfterWhichTheProgramGoesOn) {
    Mailbox mailbox;
    KT_sendCrashReportsToURL(Url::fromString(mailbox.address()));
    const auto queue = DispatchQueue::serial(u"reports"_s);
    for (int i = 0; i < 12; ++i) {
        queue->async([&] { throw Exception("Fault " + QString::number(i), {}); });
        queue->drain();
        EXPECT_THAT(fieldOfForm("message", mailbox.next().body).toStdString(),
            HasSubstr("Exception: Fault " + std::to_string(i)));
    }
    const QList<Url> reports = KT_latestCrashReportsURLs();
    ASSERT_EQ(reports.size(), 10);
    const auto textOf = [](const QString &path) {
        return FileManager::defaultManager().contentsOfFile(path).toStdString();
    };
    EXPECT_THAT(textOf(reports.first().path()), HasSubstr("Fault 2"));

    ClassRegistry::shared().add(u"MailComposer"_s, [] { return make<Composer>(); });
    EXPECT_FALSE(KT_canMailSupport());
    KTLibrarySettings::sharedSettings().setObject(u"help@example.com"_s, u"SupportAddress"_s);
    EXPECT_TRUE(KT_canMailSupport());
    KT_mailSupportWithLatestCrashReport([](const Error &) {});
    EXPECT_EQ(Composer::mail.recipients, QStringList{u"help@example.com"_s});
    EXPECT_EQ(Composer::mail.subject, u"[App: Sonvera: In App Support]"_s);
    ASSERT_EQ(Composer::mail.attachedPaths.size(), 1);
    EXPECT_THAT(textOf(Composer::mail.attachedPaths[0]), HasSubstr("Fault 11"));
}
