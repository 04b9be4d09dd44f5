// Labels: threads
#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/Exception.h"
#include "Platform/Kernel/MainLoop.h"

#include <limits>

namespace {
class Lines : public KTNSLoggerDestination {
public:
    void append(const QString &message, Date, const QStringList &categories) override {
        lines += KTNSLogger::descriptionForCategories(categories) + message;
    }
    // Has no lock, so tests read it after allDestinations(), which waits until the messages logged
    // so far have been delivered.
    QStringList lines;
};

// Leaves out empty lines, so the counts in the tests cover only lines with text.
QStringList fileLines(const std::shared_ptr<KTNSLogger> &logger) {
    logger->allDestinations(); // Waits for what was logged so far.
    const QByteArray text =
        FileManager::defaultManager().contentsOfFile(logger->defaultURLForFileLog().path());
    return QString::fromUtf8(text).split(u'\n', Qt::SkipEmptyParts);
}
} // namespace

// A threshold of 3 passes the messages numbered 2 and 3 but not 4, while 0 and 1 pass none. The
// largest qint64 must pass all five; narrowed to 32 bits it would become -1.
TEST(KTNSLogger, WritesWhatTheThresholdLetsThrough) {
    const struct {
        qint64 threshold;
        QStringList written;
    } cases[] = {
        {0, {}},
        {1, {}},
        {3, {u"f 2"_s, u"e 3"_s}},
        {std::numeric_limits<qint64>::max(), {u"f 2"_s, u"e 3"_s, u"w 4"_s, u"i 5"_s, u"d 6"_s}},
    };
    for (const auto &[threshold, written] : cases) {
        // A new logger for each case, so that neither a destination nor a threshold is left over
        // from the case before.
        auto logger = make<KTNSLogger>(u"Levels"_s);
        auto lines = make<Lines>();
        logger->addDestination(lines);
        logger->setLevel(threshold);
        logger->fatal("f %d", 2);
        logger->error("e %d", 3);
        logger->warn("w %d", 4);
        logger->info("i %d", 5);
        logger->debug("d %d", 6);
        logger->allDestinations();
        EXPECT_EQ(lines->lines, written) << threshold;
    }
}

// A logger based on another answers with the base's identifier and keeps its own name as a
// category. Audio is the base of Framework, which is the base of Recorder, so the line written
// through Recorder starts with "Framework: Recorder: " and lands in Audio's file.
TEST(KTNSLogger, BasedLoggersShareFileAndThresholdAndAddTheirCategories) {
    const auto audio = KTNSLogger::loggerForIdentifier(u"Audio"_s);
    KTNSLogger::setupLoggerForIdentifier(u"Framework"_s, audio);
    const auto framework = KTNSLogger::loggerForIdentifier(u"Framework"_s);
    const auto recorder = framework->loggerWithSubCategory(u"Recorder"_s);
    EXPECT_EQ(framework->identifier(), u"Audio"_s);
    // The name is in use, so this changes nothing.
    KTNSLogger::setupLoggerForIdentifier(u"Framework"_s, KTNSLogger::loggerForIdentifier(u"Memos"_s));
    EXPECT_EQ(framework->baseLogger(), audio);

    audio->setLoggingToFile(true);
    // The file is already switched on through the base, so this must not add a second destination,
    // which would write each line twice.
    recorder->setLoggingToFile(true);
    EXPECT_EQ(audio->allDestinations().size(), 1);
    recorder->setLevel(6);
    EXPECT_EQ(audio->level(), 6);
    // A fixed date makes the whole line predictable, down to the microseconds. In UTC it is
    // 14:07:09 on 5 March 2024.
    MainLoop::shared().useManualClock(Date::since1970(1709647629.123456));
    recorder->info("begins");
    const QStringList lines = fileLines(audio);
    MainLoop::shared().useSystemClock();
    ASSERT_EQ(lines.size(), 4);
    EXPECT_TRUE(lines[0].startsWith(u"Log created "));
    EXPECT_TRUE(lines[1].startsWith(u"////////// Log continued "));
    EXPECT_EQ(lines[3], u"2024-03-05 14:07:09.123456: Framework: Recorder: begins"_s);

    // Recorder already rests on audio through framework, so this would close a circle of base
    // loggers.
    EXPECT_THROW(audio->setBaseLogger(recorder), Exception);
}

TEST(KTNSLogger, StartsItsFileAnewAfterTheFolderIsDeleted) {
    const auto logger = KTNSLogger::loggerForIdentifier(u"Deleted"_s);
    logger->setLoggingToFile(true);
    logger->setLevel(6);
    logger->info("lost");
    // Three opening lines and the message. Reading them also waits for the message to be written
    // before the folder is deleted.
    EXPECT_EQ(fileLines(logger).size(), 4);
    ASSERT_TRUE(
        FileManager::defaultManager().removeItem(KTNSLoggerDestinationFile::defaultURLForLogs().path()));
    KTNSLogger::resetAllLoggers();
    const QStringList lines = fileLines(logger);
    // Only the opening lines are there: the message went with the old file, and nothing has been
    // logged since the reset.
    ASSERT_EQ(lines.size(), 3);
    EXPECT_TRUE(lines[0].startsWith(u"Log created "));
}

// Logs twelve messages of 1,048,576 letters each, more than one file may hold. At the end the
// current file has its three opening lines and messages 10 and 11, which makes five, and message 9
// is in the former file.
TEST(KTNSLogger, KeepsOneFormerFileOfLimitedSize) {
    const auto logger = KTNSLogger::loggerForIdentifier(u"Long"_s);
    logger->setLoggingToFile(true);
    logger->setLevel(6);
    const QString megabyte(1 << 20, u'x');
    for (int i = 0; i < 12; ++i)
        logger->info("%d %@", i, megabyte);
    const QStringList lines = fileLines(logger);
    EXPECT_TRUE(lines[0].startsWith(u"Log created "));
    EXPECT_TRUE(lines.last().contains(u" 11 x"));
    EXPECT_EQ(lines.size(), 5);
    const auto &files = FileManager::defaultManager();
    const QString path = logger->defaultURLForFileLog().path();
    EXPECT_TRUE(files.contentsOfFile(path + u".1"_s).contains(" 9 x"));
    // The former file is replaced when the next one is put aside, and not renamed once more.
    EXPECT_FALSE(files.fileExists(path + u".1.1"_s));
}

// The destination is added once, on this thread. The 4 × 250 messages reach it only if the name
// gives every thread the same logger and the children pass their messages on to it.
TEST(KTNSLogger, ManyThreadsGetOneLoggerAndLoseNoLine) {
    auto lines = make<Lines>();
    KTNSLogger::loggerForIdentifier(u"Threads"_s)->addDestination(lines);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([] {
            const auto logger = KTNSLogger::loggerForIdentifier(u"Threads"_s);
            logger->setLevel(6);
            const auto child = logger->loggerWithSubCategory(u"Child"_s);
            for (int line = 0; line < 250; ++line)
                child->debug("%d", line);
        });
    for (std::thread &thread : threads)
        thread.join();
    // Comes after the joins, when each message has been handed over, and waits until the last of
    // them is delivered.
    KTNSLogger::loggerForIdentifier(u"Threads"_s)->allDestinations();
    EXPECT_EQ(lines->lines.size(), 1000);
}
