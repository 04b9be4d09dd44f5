#pragma once

#include "Sonvera/ServiceClients/Box/BoxAPIQueueManager.h"
#include "Sonvera/ServiceClients/Box/BoxOAuth2Session.h"
#include "Sonvera/ServiceClients/Box/BoxResourceManagers.h"

struct BoxAddresses {
    // Without the version.
    QString api = u"https://api.box.com"_s;
    QString upload = u"https://upload.box.com/api"_s;
    /// Where users sign in.
    QString account = u"https://account.box.com"_s;
};

/// All that the calls of one account need.
struct BoxSDK {
    BoxSDK(const CloudAccess &access, const BoxAddresses &addresses)
        : OAuth2Session(make<BoxParallelOAuth2Session>(access, addresses.api, queueManager))
        , filesManager(make<BoxFilesResourceManager>(addresses.api, OAuth2Session, queueManager))
        , foldersManager(make<BoxFoldersResourceManager>(addresses.api, OAuth2Session, queueManager)) {
        queueManager->setOAuth2Session(OAuth2Session);
        filesManager->setUploadBaseURL(addresses.upload);
    }

    const std::shared_ptr<BoxAPIQueueManager> queueManager = make<BoxParallelAPIQueueManager>();
    const std::shared_ptr<BoxOAuth2Session> OAuth2Session;
    const std::shared_ptr<BoxFilesResourceManager> filesManager;
    const std::shared_ptr<BoxFoldersResourceManager> foldersManager;
};
