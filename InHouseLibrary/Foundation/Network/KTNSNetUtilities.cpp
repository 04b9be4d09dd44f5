#include "InHouseLibrary/Foundation/Network/KTNSNetUtilities.h"

#include "Platform/Settings/Defaults.h"

namespace {
const QString accessedKey = QStringLiteral("KTNSNetUtilitiesHasAccessedLocalNetwork");
}

bool KTNSNetUtilities::hasAccessedLocalNetwork() {
    return Defaults::standard().boolean(accessedKey);
}

void KTNSNetUtilities::setHasAccessedLocalNetwork(bool accessed) {
    Defaults::standard().set(accessedKey, accessed);
}
