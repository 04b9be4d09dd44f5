#include "Quillar/Quillar.h"

#include "Platform/Kernel/ClassRegistry.h"
#include "Quillar/QLFileArchive.h"

void registerQuillar() {
    ClassRegistry::shared().add(QStringLiteral("QLFileArchive"), [] { return make<QLFileArchive>(); });
    ClassRegistry::shared().add(QStringLiteral("QLCDHeader"), [] {
        const auto header = make<QLCDHeader>();
        header->setLastModDate(Date::now());
        return header;
    });
}
