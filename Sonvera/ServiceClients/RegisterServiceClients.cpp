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
    registry.add(QStringLiteral("BoxClient"), [] { return std::make_shared<BoxClient>(); });
    registry.add(QStringLiteral("DropboxClient"), [] { return std::make_shared<DropboxClient>(); });
    registry.add(QStringLiteral("GoogleDriveClient"), [] { return std::make_shared<GoogleDriveClient>(); });
    registry.add(QStringLiteral("OneDriveClient"), [] { return std::make_shared<OneDriveClient>(); });
    registry.add(
        QStringLiteral("EDAMNoteStoreClient"), [] { return std::make_shared<EDAMNoteStoreClient>(); });
    registry.add(QStringLiteral("EvernoteSession"), [] { return EvernoteSession::sharedSession(); });
    registerCredentialClasses();
    KTNSFileManagerOneDrive::registerTransferService();
}
