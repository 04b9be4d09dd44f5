/*
 * Keeps one yes-or-no flag under a single key of the standard settings, which is read anew at each
 * question.
 */
#include "InHouseLibrary/Server/KTNSNetUtilities.h"

#include "Platform/Kernel/Defaults.h"

namespace {
const QString accessedKey = QStringLiteral("KTNSNetUtilitiesHasAccessedLocalNetwork");
}

bool KTNSNetUtilities::hasAccessedLocalNetwork() {
    return Defaults::standard().boolean(accessedKey);
}

void KTNSNetUtilities::setHasAccessedLocalNetwork(bool accessed) {
    Defaults::standard().set(accessedKey, accessed);
}
