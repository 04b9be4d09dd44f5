/*
 * Finds out whether the desktop has a program for an address, by asking xdg-mime in a process of
 * its own, and hands addresses over to it.
 */
#include "Platform/Linux/AddressHandlers.h"

#include <QDesktopServices>
#include <QProcess>
#include <QStandardPaths>
#include <QUrl>

#include <optional>

namespace {
/// What the desktop calls it, empty for none. Nothing when there is nobody to ask.
std::optional<QString> programForScheme(const QString &scheme) {
    // Opening answers "done" for anything.
    QProcess question;
    question.start(u"xdg-mime"_s, {u"query"_s, u"default"_s, u"x-scheme-handler/"_s + scheme});
    // Also false when xdg-mime can't be started.
    if (!question.waitForFinished())
        return std::nullopt;
    return QString::fromUtf8(question.readAllStandardOutput()).trimmed();
}
} // namespace

bool isAddressHandled(const Url &url) {
    const QString scheme = url.scheme().toLower();
    if (scheme == u"file" || scheme == u"http" || scheme == u"https")
        return true;
    // With nobody to ask, the address counts as not handled; hasBrowser() assumes the opposite.
    return !scheme.isEmpty() && !programForScheme(scheme).value_or(QString()).isEmpty();
}

bool hasBrowser() {
    // These checks come first because they need no other process.
    if (!qEnvironmentVariableIsEmpty("BROWSER") ||
        !QStandardPaths::findExecutable(u"x-www-browser"_s).isEmpty())
        return true;
    const auto program = programForScheme(u"https"_s);
    return !program || !program->isEmpty();
}

void openAddress(const Url &url) {
    QDesktopServices::openUrl(QUrl::fromEncoded(url.toString().toUtf8()));
}
