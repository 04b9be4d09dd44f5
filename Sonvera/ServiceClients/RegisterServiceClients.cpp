#include "Sonvera/ServiceClients/RegisterServiceClients.h"

#include "Sonvera/ServiceClients/DropboxClient.h"

void registerServiceClients() {
    ClassRegistry &registry = ClassRegistry::shared();
    registry.add(QStringLiteral("DropboxClient"), [] { return std::make_shared<DropboxClient>(); });
}
