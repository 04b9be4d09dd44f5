/*
 * Talks to the FTP store as a small server with prepared answers and checks which commands arrive.
 * Each test gives the server its answers, calls the store with a URL of that server and then
 * compares results, errors or the recorded commands. Nothing here needs a data connection, so only
 * logins and questions answered on the control connection can succeed.
 */
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerFTP.h"

#include "Tests/Support/ScriptedServer.h"

namespace {
/// Answers commands, and takes no connections for data.
class CommandServer {
public:
    using Answers = QList<std::pair<QByteArray, QByteArray>>;
    explicit CommandServer(const Answers &answers)
        : m_answers(answers)
        , m_server([this](ServerConnection &client) { serve(client); }) {}

    // The login carries its own @, and mid(7) takes the scheme and its slashes off the server's
    // address.
    Url url(const QString &login, const QString &path) const {
        return Url::fromString("ftp://" + login + m_server.address.mid(7) + path);
    }
    // Hands over the commands and forgets them, so each call returns only what came since the last
    // one.
    QByteArrayList commands() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_commands, {});
    }

private:
    void serve(ServerConnection &client) {
        client.write("220 Hello\r\n");
        while (true) {
            QByteArray command;
            // Reads single bytes up to the line's end, so nothing of a following command is
            // swallowed. An empty read means that the client has gone, which ends the session.
            while (!command.endsWith("\r\n")) {
                const QByteArray next = client.read(1);
                if (next.isEmpty())
                    return;
                command += next;
            }
            command.chop(2);
            {
                const std::lock_guard lock(m_mutex);
                m_commands.append(command);
            }
            // The first answer whose key begins the command wins, so keys can be a mere verb or
            // include the argument. Unknown commands get a 500, as from an old server.
            const auto answer = std::ranges::find_if(
                m_answers, [&](const auto &known) { return command.startsWith(known.first); });
            client.write((answer == m_answers.end() ? "500 What?" : answer->second) + "\r\n");
        }
    }

    const Answers m_answers;
    std::mutex m_mutex;
    QByteArrayList m_commands;
    // Declared last, so it is made after the answers, the mutex and the list that its handler
    // uses, and goes before them.
    ScriptedServer m_server;
};

const CommandServer::Answers login = {
    {"USER", "331 And?"}, {"PASS", "230 Come in"}, {"PWD", "257 \"/\""}, {"TYPE", "200 Well"}};

TEST(KTNSFileManagerFTPTest, AsksOldServersForSizeAndDate) {
    CommandServer server(
        login + CommandServer::Answers{{"SIZE a b", "213 1234"}, {"MDTM a b", "213 20240102030405.123"}});
    // The password is decoded exactly once: a%3Ab%2520 becomes a:b%20, not a:b and a space.
    const Url file = server.url("ann:a%3Ab%2520@", "/a%20b");
    // The second round must use the open connection, without a new password, and must not ask
    // again with MLST, which the server answered with 500.
    for (int time = 0; time < 2; ++time) {
        const QVariantMap attributes = KTNSFileManagerFTP::defaultManager()->attributesOfItemAtURL(file);
        EXPECT_EQ(attributes.value(FileAttribute::size), 1234);
        EXPECT_EQ(attributes.value(FileAttribute::type), FileAttribute::typeRegular);
        // 2024-01-02 03:04:05 in UTC; the fraction is dropped.
        EXPECT_EQ(
            attributes.value(FileAttribute::modificationDate).value<Date>(), Date::since1970(1704164645));
        EXPECT_EQ(attributes.value(KTNSFileName), "a b");
        const QByteArrayList commands = server.commands();
        EXPECT_EQ(commands.contains("PASS a:b%20"), time == 0);
        EXPECT_EQ(commands.contains("MLST a b"), time == 0) << "it has said that it doesn't know that";
    }
}

TEST(KTNSFileManagerFTPTest, TellsWhatTheServerSays) {
    // A refused login counts as an error of the URL, a refusal after it as one of FTP. The text is
    // the server's own, without the number.
    const struct {
        CommandServer::Answers answers;
        QString domain, text;
    } cases[] = {
        {{{"USER", "530 Not you"}}, UrlErrorDomain, "Not you"},
        {{{"USER", "331 And?"}, {"PASS", "530 Wrong"}}, UrlErrorDomain, "Wrong"},
        {login + CommandServer::Answers{{"NOOP", "421 Too late"}}, FtpErrorDomain, "Too late"},
    };
    for (const auto &c : cases) {
        CommandServer server(c.answers);
        Error error;
        EXPECT_TRUE(KTNSFileManagerFTP::defaultManager()
                        ->attributesOfItemAtURL(server.url("ann:x@", "/"), &error)
                        .isEmpty());
        EXPECT_EQ(error.domain(), c.domain);
        EXPECT_EQ(error.localizedDescription(), c.text);
    }
}

TEST(KTNSFileManagerFTPTest, LogsInWithTheAccountsEncoding) {
    // The URL is the same both times and holds UTF-8. What goes over the line depends on the
    // account's encoding: ö is sent as C3 B6 or as F6.
    for (const auto &[encoding, user, password] : {std::tuple(TextEncoding::Utf8, "j\xC3\xB6rg", "p\xC3\xA4"),
             std::tuple(TextEncoding::IsoLatin1, "j\xF6rg", "p\xE4")}) {
        CommandServer server(login);
        KTNSFileManagerFTP::defaultManagerWithOptions({{"FileNameEncoding", quint32(encoding)}})
            ->attributesOfItemAtURL(server.url("j%C3%B6rg:p%C3%A4@", "/"));
        const QByteArrayList commands = server.commands();
        EXPECT_TRUE(commands.contains(QByteArray("USER ") + user));
        EXPECT_TRUE(commands.contains(QByteArray("PASS ") + password));
    }
}

TEST(KTNSFileManagerFTPTest, SendsNoLineThatHidesACommand) {
    CommandServer server(login);
    // Decoded, these hold line breaks or a null character in the user, the password or the path.
    // Sent as they are, an%0D%0ADELE%20x would end the USER line and make a DELE command of the
    // rest. Removing, writing and reading must all fail instead.
    for (const auto &[user, path] :
        {std::pair("an%0D%0ADELE%20x:x@", "/a"), std::pair("ann:x%0ADELE%20x@", "/a"),
            std::pair("ann:x@", "/a%0D%0ADELE%20x"), std::pair("ann:x@", "/a%00")}) {
        const Url url = server.url(user, path);
        EXPECT_FALSE(KTNSFileManagerFTP::defaultManager()->removeItemAtURL(url));
        EXPECT_FALSE(KTNSFileManagerFTP::defaultManager()->createFileAtURL(url, MappedFile("x")));
        EXPECT_TRUE(KTNSFileManagerFTP::defaultManager()->contentsAtURL(url).isNull());
        for (const QByteArray &command : server.commands())
            EXPECT_FALSE(command.startsWith("DELE x")) << command.toStdString();
    }
}
} // namespace
