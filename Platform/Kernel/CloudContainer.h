#pragma once

#include "Platform/Kernel/Url.h"

#include <memory>

/// The folder whose files follow the user to other devices. There is none unless one is set.
class CloudContainer {
public:
    /// May be null.
    static std::shared_ptr<CloudContainer> shared();
    static void setShared(const std::shared_ptr<CloudContainer> &container);

    virtual ~CloudContainer() = default;
    /// Whether the file belongs to the container.
    virtual bool isUbiquitous(const Url &url) const = 0;
    /// Whether this device has the file's newest version.
    virtual bool isDownloadedAndCurrent(const Url &url) const = 0;
};
