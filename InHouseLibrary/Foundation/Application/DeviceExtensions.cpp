/*
 * Answers what device this is: model and mobile network are asked for once per process, and
 * readable names come from a property list among the library's resources.
 */
#include "InHouseLibrary/Foundation/Application/DeviceExtensions.h"

#include "InHouseLibrary/Foundation/Application/KTLibraryBundle.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Linux/DeviceModel.h"
#include "Platform/Linux/NetworkMonitor.h"

QString KT_platformExactString() {
    static const QString model = deviceModel();
    return model;
}

QString KT_platformString() {
    return KT_platformStringForIdentifier(KT_platformExactString());
}

QString KT_platformStringForIdentifier(const QString &identifier) {
    static const QVariantMap names = PropertyList::read(
        KTLibraryBundle::mainBundle()->dataForResource(u"DeviceNames"_s, u"plist"_s).toByteArray())
                                         .toMap();
    // The identifier is also the default, so a model the list lacks shows under its raw
    // identifier.
    return names.value(identifier, identifier).toString();
}

bool KT_hasCellularCabability() {
    static const bool isCellular = hasCellularInterface();
    return isCellular;
}
