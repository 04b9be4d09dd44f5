/*
 * Looks up the text for a key in KTLibraryBundle's main bundle.
 */
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"

QString localizedText(const QString &key) {
    return KTLibraryBundle::mainBundle()->localizedStringForKey(key);
}
