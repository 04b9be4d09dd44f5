/*
 * Checks that an exclusive file lock keeps out other lock objects, even in one process, while
 * shared locks can be held together, and that failures are reported as errors.
 */
#include "InHouseLibrary/Foundation/Files/KTNSFileBSDLock.h"

#include <QTemporaryFile>

#include <cerrno>

namespace {
TEST(KTNSFileBSDLockTest, ExcludesOthers) {
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    const Url url = Url::fromFilePath(file.fileName(), false);
    KTNSFileBSDLock exclusive(url), shared(url, KTNSFileBSDLock::Shared), other(url, KTNSFileBSDLock::Shared);
    EXPECT_TRUE(exclusive.tryLock());
    Error error;
    EXPECT_FALSE(shared.tryLock(&error));
    EXPECT_TRUE(error.is(BSDErrorDomain, EWOULDBLOCK));
    EXPECT_FALSE(shared.isLocked());
    exclusive.unlock();
    EXPECT_TRUE(shared.tryLock());
    // Other gets its lock while shared still holds one, and together they keep the exclusive one
    // out.
    EXPECT_TRUE(other.coordinateFileAccess([&] { EXPECT_FALSE(exclusive.tryLock()); }));
    EXPECT_FALSE(other.isLocked());

    KTNSFileBSDLock missing(url.appendingPathExtension("none"));
    // The file doesn't exist, so the block must not run at all.
    EXPECT_FALSE(missing.coordinateFileAccess([] { ADD_FAILURE(); }, &error));
    EXPECT_TRUE(error.isNoSuchFile());
}
} // namespace
