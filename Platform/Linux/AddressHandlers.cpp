#include "Platform/Linux/AddressHandlers.h"

#include <QDesktopServices>
#include <QProcess>
#include <QUrl>

bool isAddressHandled(const Url &url) {
    const QString scheme = url.scheme().toLower();
    if (scheme == u"file" || scheme == u"http" || scheme == u"https")
        return true;
    // Opening answers "done" for anything.
    QProcess question;
    question.start(u"xdg-mime"_s, {u"query"_s, u"default"_s, u"x-scheme-handler/"_s + scheme});
    return !scheme.isEmpty() && question.waitForFinished() &&
           !question.readAllStandardOutput().trimmed().isEmpty();
}

void openAddress(const Url &url) {
    QDesktopServices::openUrl(QUrl::fromEncoded(url.toString().toUtf8()));
}
