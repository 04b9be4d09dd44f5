#pragma once

#include "InHouseLibrary/Foundation/Values/TextExtensions.h"

/// Orders the services found in the network for a list.
template <typename Service>
int localizedCaseInsensitiveCompareByName(const Service &service, const Service &other) {
    return localizedCaseInsensitiveCompare(service.name(), other.name());
}
