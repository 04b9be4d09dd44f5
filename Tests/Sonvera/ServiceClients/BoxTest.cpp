// Labels: threads
#include "InHouseLibrary/Storage/Remote/KTNSFileManagerBox.h"
#include "Sonvera/ServiceClients/Box/BoxClient.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Tests/Support/CloudStoreFixture.h"

#include <QTemporaryDir>

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

// The store and its client, with a made-up service at the other end, which numbers files and folders alike.

namespace {
const QString api = QStringLiteral("api.box.com/2.0/");

class BoxTest : public CloudStoreFixture {
protected:
    BoxTest()
        : CloudStoreFixture({"box", "api.box.com/oauth2/token", api}) {
        ClassRegistry::shared().add("BoxClient", [] {
            return std::make_shared<BoxClient>(
                BoxAddresses{server->address("api.box.com"), server->address("upload.box.com/api")});
        });
    }

    const std::shared_ptr<KTNSFileManagerBox> store = make<KTNSFileManagerBox>();
};

TEST_F(BoxTest, KeepsTheContract) {
    expectContract(store, StoreUnderTest::RefusesFileSystem | StoreUnderTest::RefusesAttributes);
}

TEST_F(BoxTest, KeepsLogins) {
    expectLoginsToBeKept(store);
}
} // namespace
