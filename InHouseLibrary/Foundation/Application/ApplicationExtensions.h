#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Url.h"

#include <functional>

// What the library adds to the running application.

/// Opens the address in the program that the user has for it. The completion comes on the main thread and
/// says whether there is one.
void KT_openURL(const Url &url, std::function<void(bool success)> completion = {});
/// The same for a page in which the user signs in. Where there is no browser, it calls on the main thread.
void KT_openSignInPage(const Url &page, std::function<void(const Error &error)> failed);
/// Takes a moment: not for the main thread.
bool KT_canOpenURL(const Url &url);

class Bundle;
/// For each key its text in each localization of the bundle that has the table; a table that lacks it has the
/// key itself.
QHash<QString, QHash<QString, QString>> KT_localizedStringDictionaryForKeys(
    const Bundle &bundle, const QStringList &keys, const QString &table = {});
