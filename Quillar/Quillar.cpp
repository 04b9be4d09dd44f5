#include "Quillar/Quillar.h"

#include "Platform/Kernel/ClassRegistry.h"
#include "Quillar/QLFileArchive.h"

void registerQuillar() {
    ClassRegistry::shared().add(u"QLFileArchive"_s, [] { return make<QLFileArchive>(); });
    ClassRegistry::shared().add(u"QLCDHeader"_s, [] {
        const auto header = make<QLCDHeader>();
        header->setLastModDate(Date::now());
        return header;
    });
}
