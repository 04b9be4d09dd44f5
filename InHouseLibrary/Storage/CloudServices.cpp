#include "InHouseLibrary/Storage/CloudServices.h"

#include "InHouseLibrary/Storage/KTACAccountTypeIdentifiers.h"
#include "InHouseLibrary/Storage/Transfers/KTNSURLSessionRestorationManager.h"

#include <algorithm>

const QList<CloudService> &cloudServices() {
    // Never destroyed: transfers may run until the program has ended.
    static const auto &services = *new QList<CloudService>{
        {{KTACAccountTypeIdentifierDropbox}, u"DropboxClient"_s,
            KTNSURLSessionRestorationManagerRelatedClassDropbox},
        {{KTACAccountTypeIdentifierGoogleDrive}, u"GoogleDriveClient"_s,
            KTNSURLSessionRestorationManagerRelatedClassGoogleDriveSession, {u"result"_s, u"id"_s}},
        {{KTACAccountTypeIdentifierOneDrive, KTACAccountTypeIdentifierSharePoint}, u"OneDriveClient"_s,
            KTNSURLSessionRestorationManagerRelatedClassOneDrive, {u"id"_s}},
        {{KTACAccountTypeIdentifierBox}, u"BoxClient"_s, KTNSURLSessionRestorationManagerRelatedClassBox,
            {u"id"_s}},
        {{KTACAccountTypeIdentifierEvernote}, u"EvernoteSession"_s},
    };
    return services;
}

const CloudService &cloudServiceOf(const QString &accountType) {
    return *std::ranges::find_if(cloudServices(),
        [&](const CloudService &service) { return service.accountTypes.contains(accountType); });
}
