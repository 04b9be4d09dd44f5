#pragma once

#include <QByteArray>

/// With Wayland, a program may bring its window to the front only with a token from the one that the user
/// works with: a launcher gives it to what it starts, a notification service to whose notice was clicked. Qt
/// takes it from the environment when the window is activated next.
inline constexpr char activationTokenKey[] = "XDG_ACTIVATION_TOKEN";
inline void takeActivationToken(const QByteArray &token) {
    if (!token.isEmpty())
        qputenv(activationTokenKey, token);
}
