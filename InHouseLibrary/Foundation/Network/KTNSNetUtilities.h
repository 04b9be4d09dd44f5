#pragma once

/// What the local network's users share.
class KTNSNetUtilities {
public:
    /// Whether the program has ever served or searched the local network: the user has then been asked for
    /// it.
    static bool hasAccessedLocalNetwork();
    static void setHasAccessedLocalNetwork(bool accessed);
};
