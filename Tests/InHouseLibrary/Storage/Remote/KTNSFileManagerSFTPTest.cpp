#include "InHouseLibrary/Storage/Remote/KTNSFileManagerSFTP.h"

#include "Tests/Support/FileServer.h"

#include <gtest/gtest.h>

#include "Tests/Support/QtPrinters.h"

namespace {
std::shared_ptr<KTNSFileManagerSFTP> manager() {
    return KTNSFileManagerSFTP::defaultManager();
}

TEST(KTNSFileManagerSFTPTest, RefusesAnotherKeyThanTheFirst) {
    if (!FileServer::canStart())
        GTEST_SKIP() << "Only root can start the server";
    const FileServer server, other;
    const QString host = KTNSFileManagerSFTP::keyHostOfURL(server.sftp);
    EXPECT_TRUE(KTNSFileManagerSFTP::fingerprintForHost(host).isNull());
    // Each port has a key of its own.
    EXPECT_TRUE(manager()->contentsOfDirectoryAtURL(server.sftp));
    EXPECT_TRUE(manager()->contentsOfDirectoryAtURL(other.sftp));
    const QString first = KTNSFileManagerSFTP::fingerprintForHost(host);
    EXPECT_EQ(first.size(), 59) << first.toStdString();
    EXPECT_NE(first, KTNSFileManagerSFTP::fingerprintForHost(KTNSFileManagerSFTP::keyHostOfURL(other.sftp)));

    KTNSFileManagerSFTP::setFingerprint("AA:BB", host);
    Error error;
    EXPECT_FALSE(manager()->contentsOfDirectoryAtURL(server.sftp, &error));
    EXPECT_TRUE(error.is("KTNSFileManagerSFTPErrorDomain", 101));
    EXPECT_EQ(KTNSFileManagerSFTP::fingerprintForHost(host), "AA:BB");
    KTNSFileManagerSFTP::setFingerprint({}, host);
    EXPECT_TRUE(manager()->contentsOfDirectoryAtURL(server.sftp));
    EXPECT_EQ(KTNSFileManagerSFTP::fingerprintForHost(host), first);
}

TEST(KTNSFileManagerSFTPTest, TakesNoSessionForAProofOfAnotherPassword) {
    if (!FileServer::canStart())
        GTEST_SKIP() << "Only root can start the server";
    const FileServer server;
    EXPECT_TRUE(manager()->contentsOfDirectoryAtURL(server.sftp));
    Error error;
    EXPECT_FALSE(manager()->contentsOfDirectoryAtURL(
        Url::fromString(QString(server.sftp.toString()).replace("%201@", "%202@")), &error));
    EXPECT_EQ(error.domain(), "libssh2");
}
} // namespace
