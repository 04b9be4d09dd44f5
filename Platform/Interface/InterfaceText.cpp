/*
 * Looks a key up in the KTLibrary bundle, fetched at the first call; without a bundle the key
 * itself is the text.
 */
#include "Platform/Interface/InterfaceText.h"

#include "Platform/Settings/Bundle.h"
#include "Platform/Settings/ResourceFolder.h"

QString interfaceText(const char *key) {
    static const auto bundle = Bundle::bundleWithPath(resourceFolder() + u"/KTLibrary.bundle"_s);
    return bundle ? bundle->localizedString(QString::fromLatin1(key)) : QString::fromLatin1(key);
}
