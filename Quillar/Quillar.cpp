#include "Quillar/Quillar.h"

#include "Platform/Kernel/ClassRegistry.h"
#include "Quillar/QLFileArchive.h"

void registerQuillar() {
    ClassRegistry::shared().add(QStringLiteral("QLFileArchive"), [] { return make<QLFileArchive>(); });
    ClassRegistry::shared().add(QStringLiteral("QLCDHeader"), [] { return make<QLCDHeader>(); });
}
