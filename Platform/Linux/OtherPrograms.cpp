/*
 * Hands a local file to the desktop portal's OpenURI interface, as an open descriptor rather than
 * a path, to have it opened or its folder shown.
 */
#include "Platform/Linux/OtherPrograms.h"

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/PortalFile.h"
#include "Platform/Linux/PortalRequest.h"

namespace {
void sendFile(const QString &method, const QString &path, const QVariantMap &options,
    std::function<void(const Error &)> completion) {
    const auto file = portalFile(path);
    if (!file.isValid()) {
        // Posted, so that the completion comes after this call has returned, as it does with an
        // answer from the portal.
        MainLoop::shared().post(
            [path, completion] { completion(Error::cocoa(CocoaError::FileReadNoSuchFile, path)); });
        return;
    }
    PortalRequest::send(u"OpenURI"_s, method, {QVariant::fromValue(file)}, options, std::move(completion));
}
} // namespace

void openWithOtherProgram(const QString &path, std::function<void(const Error &)> completion) {
    sendFile(u"OpenFile"_s, path, {{u"ask"_s, true}}, std::move(completion));
}

void showInFolder(const QString &path, std::function<void(const Error &)> completion) {
    sendFile(u"OpenDirectory"_s, path, {}, std::move(completion));
}
