#include "InHouseLibrary/Accounts/ServerAccountTypes.h"

#include "InHouseLibrary/Accounts/AccountErrorText.h"
#include "InHouseLibrary/Accounts/AccountQuestion.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Foundation/Progress/KTNSProgress.h"
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Network/FtpTransfer.h"
#include "Tests/Support/FileServer.h"
#include "Tests/Support/ScriptedServer.h"
#include "Tests/Support/WebDavServer.h"

namespace {
KTACAccount::Pointer accountFor(const char *type, const QString &server, const char *password,
    const char *path = "", const char *user = "ann") {
    const auto account = KTACAccount::accountWithAccountTypeIdentifier(type);
    account->setServerAddress(server);
    account->setUsername(user);
    account->setCredential(KTACAccountCredential{.password = password});
    account->setDisplayedPath(path);
    account->setValidateCertificate(true);
    return account;
}

struct Check {
    bool isValid;
    Error error;
};
Check check(const KTACAccount::Pointer &account) {
    const auto progress = KTNSProgress::progress();
    const bool isValid = account->validateAccount(progress);
    EXPECT_TRUE(progress->isStopped());
    return {isValid, progress->error()};
}

TEST(ServerAccountTypesTest, FindsOutHowAWebServerIsReached) {
    WebDavServer server;
    const auto plain = accountFor("WebDAV", server.http, "a b", "\\new: folder\\in it");
    plain->setServerAddress(server.http + "/digest/");
    EXPECT_TRUE(check(plain).isValid);
    EXPECT_FALSE(plain->useSecureConnection());
    EXPECT_EQ(plain->realPath(), "/new_ folder/in it/");
    EXPECT_TRUE(QFileInfo(server.folder() + "/digest/new_ folder/in it").isDir());
    EXPECT_EQ(
        plain->serviceURL().toString(), "http://ann:a%20b@" + server.http + "/digest/new_%20folder/in%20it/");

    // Its certificate is its own.
    const auto secure = accountFor("WebDAV", server.https + "/digest", "a b");
    EXPECT_EQ(check(secure).error.code(), UrlError::ServerCertificateUntrusted);
    EXPECT_TRUE(secure->useSecureConnection());
    EXPECT_FALSE(secure->isSecureConnectionAssumed());
    secure->setValidateCertificate(false);
    EXPECT_TRUE(check(secure).isValid);
    EXPECT_TRUE(secure->useSecureConnection());
    // Nobody else trusts it for that.
    secure->setValidateCertificate(true);
    EXPECT_FALSE(check(secure).isValid);

    const auto wrong = accountFor("WebDAV", server.http + "/basic", "wrong");
    EXPECT_EQ(check(wrong).error.code(), UrlError::UserAuthenticationRequired);
    // Asked for, TLS isn't given up.
    const auto chosen = accountFor("WebDAV", "https://" + server.http + "/basic", "a b");
    EXPECT_EQ(check(chosen).error.code(), UrlError::SecureConnectionFailed);
    EXPECT_TRUE(chosen->useSecureConnection());
    const auto nowhere = accountFor("WebDAV", "nowhere.invalid", "a b");
    EXPECT_FALSE(check(nowhere).isValid);
    EXPECT_TRUE(nowhere->useSecureConnection());
    const auto missing = accountFor("WebDAV", server.http + "/none", "a b");
    EXPECT_FALSE(check(missing).isValid);
}

TEST(ServerAccountTypesTest, AsksBeforeAPasswordGoesOutWithoutTls) {
    WebDavServer server;
    // By this name, it isn't known to be this machine.
    const QString address = "nas.localhost:" + server.http.section(':', -1) + "/basic";
    // Where nobody has answered yet, TLS is only assumed; also by the stored account.
    const auto early = accountFor("WebDAV", "nas.localhost:1", "a b");
    EXPECT_FALSE(AccountQuestion::ofError(check(early).error));
    const auto account = KTACAccount::accountWithDictionary(early->dictionaryForValuesWithCredential(true));
    account->setServerAddress(address);
    const auto question = AccountQuestion::ofError(check(account).error);
    ASSERT_TRUE(question);
    EXPECT_TRUE(account->useSecureConnection());
    account->setOptions(question->answer);
    EXPECT_TRUE(check(account).isValid);
    EXPECT_FALSE(account->useSecureConnection());
    // Nobody is asked for nothing.
    EXPECT_FALSE(AccountQuestion::ofError(check(accountFor("WebDAV", address, "")).error));
}

TEST(ServerAccountTypesTest, NamesTheAddressThatAWebServerWants) {
    const WebDavServer server;
    const QString port = server.http.section(':', -1);
    // This one sends everybody to another host, which gets no password.
    const Error moved = check(accountFor("WebDAV", server.http + "/far", "a b")).error;
    EXPECT_FALSE(isWrongAccountLogin(moved));
    EXPECT_EQ(accountErrorText(moved),
        format(localizedText("Account-Moved"), "http://localhost:" + port + "/digest/file/"));

    ScriptedServer pages([](ServerConnection &connection) {
        const bool isTls = connection.read(1) == "\x16";
        if (!isTls)
            connection.readHead();
        connection.write("HTTP/1.1 405 No\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
        connection.finish();
    });
    const auto account = accountFor("WebDAV", pages.address.mid(7), "a b");
    account->setOptions({{KTACAccountOptionAllowsPlainConnection, true}});
    EXPECT_EQ(accountErrorText(check(account).error), localizedText("Account-NoWebDav"));
}

TEST(ServerAccountTypesTest, KeepsThePasswordWhereTlsBreaksOff) {
    std::mutex mutex;
    QByteArray received;
    ScriptedServer server([&](ServerConnection &connection) {
        // What TLS begins with isn't followed by any answer.
        const QByteArray bytes = connection.read(100);
        const std::lock_guard lock(mutex);
        received += bytes;
    });
    for (const char *type : {"WebDAV", "FTP"}) {
        const auto account = accountFor(type, server.address.mid(7), "secret-word");
        EXPECT_FALSE(check(account).isValid);
        EXPECT_TRUE(account->useSecureConnection());
    }
    const std::lock_guard lock(mutex);
    EXPECT_FALSE(received.isEmpty());
    EXPECT_FALSE(received.contains("secret-word") || received.contains("GET") || received.contains("PASS") ||
                 received.contains(QByteArray("ann:secret-word").toBase64()));
}

TEST(ServerAccountTypesTest, ChecksFtpAndSshServers) {
    if (!FileServer::canStart())
        GTEST_SKIP();
    auto server = std::make_unique<FileServer>();
    const char *password = "a:b%2F 1";
    const auto addressOf = [](const Url &url) { return "127.0.0.1:" + QString::number(url.port()); };
    FtpTransfer::setCertificateAuthorities(server->certificateFile());

    const auto plain = accountFor("FTP", addressOf(server->ftp), password, "sub/folder");
    EXPECT_TRUE(check(plain).isValid);
    EXPECT_FALSE(plain->useSecureConnection());
    EXPECT_TRUE(QFileInfo(server->folder() + "/sub/folder").isDir());
    const auto secure = accountFor("FTP", "localhost:" + QString::number(server->ftps.port()), password);
    EXPECT_TRUE(check(secure).isValid);
    EXPECT_TRUE(secure->useSecureConnection());
    EXPECT_EQ(check(accountFor("FTP", addressOf(server->ftp), "wrong")).error.code(),
        UrlError::UserAuthenticationRequired);

    const auto ssh = accountFor("SFTP", addressOf(server->sftp), password, "memos");
    EXPECT_TRUE(check(ssh).isValid);
    QFile file(server->folder() + "/file");
    EXPECT_TRUE(file.open(QIODevice::WriteOnly));
    EXPECT_FALSE(check(accountFor("SFTP", addressOf(server->sftp), password, "file")).isValid);
    const QString fingerprint = ssh->options().value(KTACAccountTypeSFTPFingerprintKey).toString();
    EXPECT_FALSE(fingerprint.isEmpty());
    // One that was stored unchecked learns its folder and the key when it's used.
    const auto stored = accountFor("SFTP", addressOf(server->sftp), password, "", "bob");
    ASSERT_TRUE(stored->isFolderUnknown());
    EXPECT_TRUE(stored->findFolder(nullptr));
    EXPECT_EQ(stored->realPath(), server->folder() + '/');
    EXPECT_EQ(stored->options(), ssh->options());
    EXPECT_FALSE(stored->isFolderUnknown());
    // Another key is refused until the user agrees to it; a check that fails changes nothing.
    const QString host = KTNSFileManagerSFTP::keyHostOfURL(ssh->serviceURL());
    ssh->setOptions({{KTACAccountTypeSFTPFingerprintKey, "another"}});
    ssh->accountType()->updateAccount(ssh);
    const auto files = ssh->accountType()->fileManagerForAccount(ssh);
    EXPECT_FALSE(files->contentsOfDirectoryAtURL(ssh->serviceURL()));
    EXPECT_FALSE(check(accountFor("SFTP", addressOf(server->sftp), "wrong")).isValid);
    EXPECT_EQ(KTNSFileManagerSFTP::fingerprintForHost(host), "another");
    ssh->setServerAddress("sftp://" + ssh->serverAddress());
    const auto question = AccountQuestion::ofError(check(ssh).error);
    ASSERT_TRUE(question);
    const QString message = QString(question->message).remove(u'\n');
    EXPECT_TRUE(message.contains("another") && message.contains(fingerprint));
    ssh->setOptions(question->answer);
    EXPECT_TRUE(check(ssh).isValid);
    EXPECT_EQ(ssh->options().value(KTACAccountTypeSFTPFingerprintKey).toString(), fingerprint);
    EXPECT_TRUE(files->contentsOfDirectoryAtURL(ssh->serviceURL()));
}
} // namespace
