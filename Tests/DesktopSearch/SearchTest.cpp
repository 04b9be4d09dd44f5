/*
 * Checks that the desktop finds memos over D-Bus and that the registration script behaves with
 * files that are there already. The fixture registers the program in a temporary folder, starts a
 * private bus that reads the service files from there, and opens the database which the tests
 * fill. A question sent to the bus makes it start the program, which answers from its own process,
 * so whatever it should see must be on the disk first. The registration test needs no bus: it runs
 * the script in an environment of its own and looks at the desktop entry and at xdg-mime's
 * answers.
 */
#include "InHouseLibrary/Services/KTNSLockCodesManager.h"
#include "SonveraShared/Model/Files/GroupContainerManager.h"
#include "SonveraShared/Model/RecordingDatabase.h"
#include "SonveraShared/Model/TagList.h"
#include "Tests/Support/QtPrinters.h"
#include "Tests/Support/TestFiles.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {
// Waits for the script to end, so its files are in place on return. A failure is noted with the
// script's error output, but the test goes on.
void registerProgram(const QString &program, const QProcessEnvironment &environment) {
    QProcess registration;
    registration.setProcessEnvironment(environment);
    registration.start(sourceFile(u"Scripts/register-with-desktop"_s), {program});
    EXPECT_TRUE(registration.waitForFinished(-1));
    EXPECT_EQ(registration.exitCode(), 0) << registration.readAllStandardError().constData();
}

/// A session bus that starts the program as the desktop's does.
class SearchTest : public testing::Test {
protected:
    SearchTest() {
        // Nobody's path is that simple.
        const QString programs = m_folder.filePath(u"My $programs\\ and 100% \"more\""_s);
        // Links to the folder of the running test, so the Sonvera program is expected beside the
        // test's own executable.
        QFile::link(QFileInfo(QFile::symLinkTarget(u"/proc/self/exe"_s)).absolutePath(), programs);
        auto environment = QProcessEnvironment::systemEnvironment();
        // The script writes below this folder, and the bus gets its services from dbus-1/services
        // in it. Both must mean the same folder.
        environment.insert(u"XDG_DATA_HOME"_s, m_folder.path());
        environment.insert(u"PATH"_s, u"/usr/bin:/bin"_s);
        registerProgram(programs + u"/Sonvera"_s, environment);

        QFile configuration(m_folder.filePath(u"bus.conf"_s));
        EXPECT_TRUE(configuration.open(QFile::WriteOnly));
        configuration.write(
            "<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen><servicedir>" +
            m_folder.path().toUtf8() +
            "/dbus-1/services</servicedir><policy context='default'><allow send_destination='*'/>"
            "<allow own='*'/><allow eavesdrop='true'/></policy></busconfig>");
        configuration.close();
        // Programs that the bus starts inherit its environment, so this must be set before the
        // start.
        m_bus.setProcessEnvironment(environment);
        m_bus.start(u"dbus-daemon"_s,
            {"--config-file=" + configuration.fileName(), u"--nofork"_s, u"--print-address"_s});
        // The daemon prints its address once it listens. Reading that line is both the way to find
        // it and the sign that it's ready.
        EXPECT_TRUE(m_bus.waitForReadyRead(-1));
        m_connection =
            QDBusConnection::connectToBus(QString::fromUtf8(m_bus.readLine()).trimmed(), u"search"_s);
        EXPECT_TRUE(m_connection.isConnected());
        m_database = RecordingDatabase::open(GroupContainerManager::databaseURL().path());
    }
    ~SearchTest() override {
        // A connection closes when the last object that refers to it is gone, so the member must
        // let go of it before the disconnection.
        m_connection = QDBusConnection(u"none"_s);
        QDBusConnection::disconnectFromBus(u"search"_s);
        m_bus.terminate();
        m_bus.waitForFinished(-1);
    }

    // The title is the identifier, too. Titles must therefore differ within a test, and the
    // identifiers that the shell gets can be compared with titles.
    void add(const QString &title, Date date, const QStringList &tags = {}, const QString &transcript = {},
        const QString &bookmarks = {}) {
        RecordingRow row;
        row.uid = row.title = title;
        row.date = date;
        row.tags = TagList::stringFromTags(tags);
        EXPECT_TRUE(m_database->addRow(row, transcript, bookmarks));
    }

    // Blocks until the answer is there, which for the first question includes starting the
    // program. An error is noted as a failure and, like an empty answer, gives an invalid value,
    // which the callers turn into an empty list.
    QVariant ask(const QString &interface, const QString &member, const QVariantList &arguments) {
        auto question =
            QDBusMessage::createMethodCall(u"com.vexmora.Sonvera2.Search"_s, u"/Search"_s, interface, member);
        question.setArguments(arguments);
        const QDBusMessage answer = m_connection.call(question);
        EXPECT_EQ(answer.type(), QDBusMessage::ReplyMessage) << answer.errorMessage().toStdString();
        return answer.arguments().value(0);
    }
    QStringList shellFinds(const QStringList &words) {
        // The braces make the list of words a single argument instead of one argument for each
        // word.
        return ask(u"org.gnome.Shell.SearchProvider2"_s, u"GetInitialResultSet"_s, {words}).toStringList();
    }
    QStringList runnerFinds(const QString &text) {
        // Qt knows no type for this list of structures and hands it over undecoded, so it's read
        // by hand in the order of its fields.
        const auto matches = ask(u"org.kde.krunner1"_s, u"Match"_s, {text}).value<QDBusArgument>();
        QStringList titles;
        for (matches.beginArray(); !matches.atEnd();) {
            QString id, title;
            matches.beginStructure();
            matches >> id >> title;
            // Skips the fields after the title, whatever their number and types.
            while (!matches.atEnd())
                matches.asVariant();
            matches.endStructure();
            titles << title;
        }
        return titles;
    }

    RecordingDatabase::Pointer m_database;

private:
    // Declared first and so destroyed last, when the bus that reads from it has ended.
    QTemporaryDir m_folder;
    QProcess m_bus;
    // There is no default constructor. No connection has this name yet, so the object is
    // unconnected until the constructor replaces it.
    QDBusConnection m_connection{u"search"_s};
};
} // namespace

TEST_F(SearchTest, TheDesktopFindsMemosWhileSonveraHasThemOpen) {
    // The dates set the order in which the shell's results are expected, the newest first: Meeting
    // at 2 comes before Café at 1.
    add(u"Café"_s, Date(1), {u"Holiday"_s});
    add(u"Meeting"_s, Date(2), {}, u"We'll meet in the café at noon"_s);
    add(u"Lecture"_s, Date(3), {}, {}, u"Noon break"_s);
    add(u"会議のメモ"_s, Date(0));
    // Case and accents don't matter, the beginning of a word is enough, and title, tags,
    // transcript and bookmarks are all searched. Several words must all occur: "noon" finds two
    // memos, "noon" with "meet" just one. Quotation marks and commas around words are ignored, and
    // a blank finds nothing.
    const std::pair<QStringList, QStringList> cases[] = {
        {{u"cafe"_s}, {u"Meeting"_s, u"Café"_s}},
        {{u"CAFÉ"_s}, {u"Meeting"_s, u"Café"_s}},
        {{u"noon"_s}, {u"Lecture"_s, u"Meeting"_s}},
        {{u"noon"_s, u"meet"_s}, {u"Meeting"_s}},
        {{u"holi"_s}, {u"Café"_s}},
        {{u"“We’ll"_s, u"meet,”"_s}, {u"Meeting"_s}},
        {{u"'; DROP"_s}, {}},
        {{u" "_s}, {}},
    };
    for (const auto &[words, memos] : cases) {
        SCOPED_TRACE(qPrintable(words.join(u' ')));
        EXPECT_EQ(shellFinds(words), memos);
    }
    // What has the text in its title comes first.
    EXPECT_THAT(runnerFinds(u"café"_s), ElementsAre(u"Café"_s, u"Meeting"_s));
    // Two Latin letters are too few for the runner, though "cafe" would match, while two Chinese
    // characters are enough.
    EXPECT_THAT(runnerFinds(u"ca"_s), IsEmpty());
    EXPECT_THAT(runnerFinds(u"会議"_s), ElementsAre(u"会議のメモ"_s));

    const auto metas =
        ask(u"org.gnome.Shell.SearchProvider2"_s, u"GetResultMetas"_s, {QStringList{u"Lecture"_s}});
    const auto memo = qdbus_cast<QList<QVariantMap>>(metas).value(0);
    EXPECT_EQ(memo[u"name"_s], u"Lecture"_s);
    EXPECT_FALSE(memo[u"description"_s].toString().isEmpty());

    // It doesn't ask for a code.
    Defaults::standard().set(KTUILockViewControllerCodeKey, u"1234"_s);
    // The program that answers is another process and can see the code only once it's written out.
    ASSERT_TRUE(Defaults::standard().synchronize());
    // The same word has found two memos above, so the code alone makes the difference.
    EXPECT_THAT(shellFinds({u"noon"_s}), IsEmpty());
}

TEST(DesktopRegistration, LeavesSoundToItsPlayerAndComesBackAfterAnOlderVersion) {
    const QTemporaryDir folder;
    auto environment = QProcessEnvironment::systemEnvironment();
    // With all four set, neither the script nor xdg-mime meets the applications and defaults of
    // whoever runs the test.
    for (const QString &name : {u"DATA_HOME"_s, u"STATE_HOME"_s, u"CONFIG_HOME"_s, u"DATA_DIRS"_s}) {
        ASSERT_TRUE(QDir(folder.path()).mkpath(name + u"/applications"_s));
        environment.insert(u"XDG_"_s + name, folder.filePath(name));
    }
    environment.insert(u"PATH"_s, u"/usr/bin:/bin"_s);
    // Stands for a player installed for the whole system, outside the folder that the script
    // writes to.
    QFile player(folder.filePath(u"DATA_DIRS/applications/player.desktop"_s));
    ASSERT_TRUE(player.open(QFile::WriteOnly));
    player.write("[Desktop Entry]\nType=Application\nName=Player\nExec=true %U\nMimeType=audio/mpeg;\n");
    player.close();
    const auto opens = [&](const QString &type) {
        QProcess question;
        question.setProcessEnvironment(environment);
        question.start(u"xdg-mime"_s, {u"query"_s, u"default"_s, type});
        EXPECT_TRUE(question.waitForFinished(-1));
        return QString::fromUtf8(question.readAll()).trimmed();
    };
    const QString entry = u"com.vexmora.Sonvera2.desktop"_s;
    registerProgram(u"/new/Sonvera"_s, environment);
    EXPECT_EQ(opens(u"audio/mpeg"_s), u"player.desktop"_s);
    EXPECT_EQ(opens(u"x-scheme-handler/sonvera"_s), entry);

    // Those wrote their own over it. What the user has changed stays.
    QFile placed(folder.filePath(u"DATA_HOME/applications/"_s + entry));
    // Each case goes on from the file that the last one left. First the program's path is an old
    // one and must be put right; then the user starts the program through env, and last through a
    // script that doesn't name it, and both lines must stay.
    const struct {
        QByteArray former, change, then;
    } cases[] = {
        {"/new/Sonvera", "/old/Sonvera", "Exec=/new/Sonvera %U"},
        {"Exec=/new/Sonvera %U", "Exec=env A=1 /new/Sonvera %U", "Exec=env A=1 /new/Sonvera %U"},
        {"env A=1 /new/Sonvera", "my-script", "Exec=my-script %U"},
    };
    for (const auto &[former, change, then] : cases) {
        ASSERT_TRUE(placed.open(QFile::ReadOnly));
        const QByteArray text = placed.readAll().replace(former, change);
        placed.close();
        ASSERT_TRUE(placed.open(QFile::WriteOnly | QFile::Truncate));
        placed.write(text);
        placed.close();
        registerProgram(u"/new/Sonvera"_s, environment);
        ASSERT_TRUE(placed.open(QFile::ReadOnly));
        // The line breaks on both sides make sure that the whole line matches, not just a part of
        // a longer one.
        EXPECT_TRUE(placed.readAll().contains('\n' + then + '\n')) << change.constData();
        placed.close();
    }
}
