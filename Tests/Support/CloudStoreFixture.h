#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Tests/Support/CloudServer.h"
#include "Tests/Support/FileManagerContract.h"
#include "Tests/Support/SimulatedAccounts.h"

#include <gtest/gtest.h>

/// Has work done beside the main loop, as the stores of cloud services want it. Their clients' pauses need
/// the loop.
void offMainThread(const std::function<void()> &work, double seconds = 120);

/// The store of a cloud service with its client, a made-up service at the other end, and the account "ann".
/// Each test finds the service empty.
class CloudStoreFixture : public testing::Test {
protected:
    struct Service {
        /// Of the account's URL.
        QString scheme;
        // As the beginnings of "host/path": where logins are renewed, and where items are asked for.
        QString tokenAddress, itemsAddress;
    };
    explicit CloudStoreFixture(const Service &service)
        : m_service(service) {}
    static void SetUpTestSuite() { server = std::make_unique<CloudServer>(); }
    static void TearDownTestSuite() { server.reset(); }
    void SetUp() override;

    void expectContract(
        const std::shared_ptr<KTNSFileManager> &store, unsigned habits, int pageSize = 3) const;
    /// Logins are renewed once for all, and forgotten only when the service takes the refresh token no more;
    /// the client waits as long as the service asks for. The store must be a new one.
    void expectLoginsToBeKept(const std::shared_ptr<KTNSFileManager> &store);

    static inline std::unique_ptr<CloudServer> server;
    const SimulatedAccounts accounts;
    Url root;

private:
    void expectOneRenewal(KTNSFileManager &store);
    void expectLoginToBeForgottenOnlyIfRefused(KTNSFileManager &store);
    void expectPauses(KTNSFileManager &store);

    const Service m_service;
};
