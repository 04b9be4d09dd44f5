#pragma once

/// What the server and its neighbours know of the local network.
class KTNSNetUtilities {
public:
    /// Whether this user's Sonvera has ever used the local network. Kept in the settings.
    static bool hasAccessedLocalNetwork();
    static void setHasAccessedLocalNetwork(bool hasAccessed);
};
