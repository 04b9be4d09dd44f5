/*
 * Adds factories for the cloud clients to the shared class registry, under their class names as
 * text, so that a client can be made from its name alone. Five of them make a new object at each
 * call. Credential classes and OneDrive's transfer service are registered in the same go.
 */
#include "Sonvera/ServiceClients/RegisterServiceClients.h"

#include "InHouseLibrary/Storage/Remote/KTNSFileManagerOneDrive.h"
#include "Sonvera/ServiceClients/Box/BoxClient.h"
#include "Sonvera/ServiceClients/DropboxClient.h"
#include "Sonvera/ServiceClients/Evernote/EDAMNoteStoreClient.h"
#include "Sonvera/ServiceClients/Evernote/EvernoteSession.h"
#include "Sonvera/ServiceClients/GoogleDriveClient.h"
#include "Sonvera/ServiceClients/OneDriveClient.h"

void registerServiceClients() {
    ClassRegistry &registry = ClassRegistry::shared();
    registry.add(u"BoxClient"_s, [] { return std::make_shared<BoxClient>(); });
    registry.add(u"DropboxClient"_s, [] { return std::make_shared<DropboxClient>(); });
    registry.add(u"GoogleDriveClient"_s, [] { return std::make_shared<GoogleDriveClient>(); });
    registry.add(u"OneDriveClient"_s, [] { return std::make_shared<OneDriveClient>(); });
    registry.add(u"EDAMNoteStoreClient"_s, [] { return std::make_shared<EDAMNoteStoreClient>(); });
    // Hands out the session that sharedSession() answers instead of making one.
    registry.add(u"EvernoteSession"_s, [] { return EvernoteSession::sharedSession(); });
    registerCredentialClasses();
    KTNSFileManagerOneDrive::registerTransferService();
}
