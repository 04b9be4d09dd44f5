#pragma once

#include "Platform/Kernel/Url.h"

#include <functional>

// The web services of the program's maker. The library setting "ServicesURL" names their base; while it is
// empty, nothing is ever sent to them.

/// Null when there is none, or when what is sent there could be read on its way. The path begins with "/".
Url KT_servicesURLWithPath(const QString &path, const QString &query = {});
/// Opens the page that puts an icon for the URL's path onto the home screen, if there is such a service.
void KT_addWebClipToHomeScreenWithTitle(const QString &title, const Url &url, quint64 iconId);
/// What is there, if it comes soon and nobody on the way can have changed it; else empty. The completion
/// comes on another thread, and not at all if the program ends first.
void KT_requestDataShortTimeout(const Url &url, std::function<void(const QByteArray &data)> completion);
/// Waits for it: not for the main thread.
QByteArray KT_dataWithContentsOfURLShortTimeout(const Url &url);
