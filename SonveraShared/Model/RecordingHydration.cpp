#include "Platform/Kernel/MainLoop.h"
#include "SonveraShared/Model/Recording.h"

bool Recording::isHydrated() const {
    const std::lock_guard lock(monitor());
    return m_isHydrated;
}

void Recording::hydrate() const {
    {
        const std::lock_guard lock(monitor());
        // What was set before the file was read stays.
        if (m_isHydrated || m_isHydratingFromFile || m_fileChanges.areUnsaved())
            return;
    }
    if (!MainLoop::shared().isMainThread() && currentURL())
        loading().hydrateFromCurrentURLAndReturnError();
}

void Recording::forceHydrateFromFile() {
    hydrateFromCurrentURLAndReturnError();
}

bool Recording::hydrateFromCurrentURLAndReturnError(Error *error) {
    return fail(error, Error::cocoa(CocoaError::FeatureUnsupported));
}

void Recording::hydrateFromCurrentURLIfNeededForFileModificationDate(
    const std::optional<Date> &, const HydrationCompletion &completion) {
    if (completion)
        completion(false, Error::cocoa(CocoaError::FeatureUnsupported));
}

std::optional<Date> Recording::fileModificationDateWhenHydrated() const {
    return value(&RecordingRow::fileModified);
}

void Recording::dehydrate() {}
