#include "InHouseLibrary/Services/ProtectedSettings.h"

#include <QStringList>

#include <algorithm>

bool isProtectedSetting(const QString &key) {
    static const QStringList beginnings{u"ApplicationLockCode"_qs, u"KTNSLockCodesManager"_qs, u"HTTP"_qs,
        u"KTACAccountStore"_qs, u"FTPServersArray"_qs, u"DefaultSendServer"_qs};
    return std::ranges::any_of(
        beginnings, [&](const QString &beginning) { return key.startsWith(beginning); });
}
