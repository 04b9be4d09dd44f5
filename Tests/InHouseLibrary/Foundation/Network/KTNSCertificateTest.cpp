/*
 * Follows one host's self-signed identity through its life: kept while young, refused with an
 * error when its key file is missing, and replaced once it is old enough. The manual clock makes
 * months pass at once. The steps build on one stored identity, so their order matters.
 */
#include "InHouseLibrary/Foundation/Network/KTNSCertificate.h"

#include "Platform/Files/Containers.h"
#include "Platform/Kernel/MainLoop.h"

#include <QFile>

#include <gtest/gtest.h>

namespace {
TEST(KTNSCertificate, IsRenewedInTimeAndNeverReplacedUnseen) {
    MainLoop::shared().useManualClock();
    const QString host = u"here.local"_s;
    const TlsIdentity first = KTNSCertificate::selfSignedIdentityForHost(host);
    ASSERT_TRUE(first);
    EXPECT_FALSE(first == KTNSCertificate::selfSignedIdentityForHost(u"there.local"_s));

    const QString secrets = Containers::library() + u"/Secrets/key"_s;
    // With the key file moved away the call must fail and not quietly make another identity. The
    // file goes back before the clock moves, as the later steps compare with `first`.
    ASSERT_TRUE(QFile::rename(secrets, secrets + u'x'));
    Error error;
    EXPECT_FALSE(KTNSCertificate::selfSignedIdentityForHost(host, &error));
    EXPECT_TRUE(error.is(KTNSCertificateErrorDomain, KTNSCertificate::Finding));
    ASSERT_TRUE(QFile::rename(secrets + u'x', secrets));

    // At 274 days the identity is still the same one, at 275 it is new.
    MainLoop::shared().advance(274 * 86400.0);
    EXPECT_TRUE(first == KTNSCertificate::selfSignedIdentityForHost(host));
    MainLoop::shared().advance(86400);
    const TlsIdentity second = KTNSCertificate::selfSignedIdentityForHost(host);
    ASSERT_TRUE(second);
    EXPECT_FALSE(first == second);
    MainLoop::shared().useSystemClock();
}
} // namespace
