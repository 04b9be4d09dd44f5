#include "InHouseLibrary/Services/ProtectedSettings.h"

#include <QStringList>

#include <algorithm>

bool isProtectedSetting(const QString &key) {
    static const QStringList beginnings{u"ApplicationLockCode"_s, u"KTNSLockCodesManager"_s, u"HTTP"_s,
        u"KTACAccountStore"_s, u"FTPServersArray"_s, u"DefaultSendServer"_s};
    return std::ranges::any_of(
        beginnings, [&](const QString &beginning) { return key.startsWith(beginning); });
}
