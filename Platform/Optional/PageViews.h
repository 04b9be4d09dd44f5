#pragma once

#include "Platform/Kernel/ClassRegistry.h"

#include <QStringList>

/// Counts how long screens are looked at. The class registry knows the one of this program as
/// "KTAKAnalyticsHelper"; without it, nothing is counted.
class PageViews {
public:
    virtual ~PageViews() = default;
    static std::shared_ptr<PageViews> shared() {
        return ClassRegistry::shared().make<PageViews>(QStringLiteral("KTAKAnalyticsHelper"));
    }
    /// A screen is named by its path.
    virtual void logPageViewStart(const QStringList &path) = 0;
    virtual void logPageViewEnd(const QStringList &path) = 0;
};
