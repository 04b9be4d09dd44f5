/*
 * Sends requests through HttpTransfer for whoever holds the shared session, which can be swapped
 * for another at run time. Both kinds of request go through start(), which joins the response and
 * the end of a transfer into one completion. Data comes back in memory, a download as a temporary
 * file that passes to the receiver.
 */
#include "InHouseLibrary/Usage/Prompts/KTNSURLSessionService.h"

#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "Platform/Network/HttpTransfer.h"

namespace {
std::mutex mutex;

std::shared_ptr<KTNSURLSessionService> &current() {
    // The pointer is allocated once and never deleted, so it still exists for callers that run
    // during static destruction. Callers hold the mutex, since the reference returned is also what
    // gets overwritten.
    static auto &session = *new std::shared_ptr<KTNSURLSessionService>(make<KTNSURLSessionService>());
    return session;
}

/// The completion gets the response, too.
void start(const HttpTransferOptions &options,
    std::function<void(const QByteArray &, const HttpResponse &, const Error &)> completion) {
    // Shared by both callbacks; it keeps its default values when the transfer ends without a
    // response.
    const auto response = std::make_shared<HttpResponse>();
    HttpTransfer::create(
        options, {.response = [response](const HttpResponse &given) { *response = given; },
                     .finished = [response, completion = std::move(completion)](const Error &error,
                                     const QByteArray &data) { completion(data, *response, error); }})
        ->resume();
}
} // namespace

std::shared_ptr<KTNSURLSessionService> KTNSURLSessionService::sharedSession() {
    const std::lock_guard lock(mutex);
    return current();
}

void KTNSURLSessionService::setSharedSession(const std::shared_ptr<KTNSURLSessionService> &session) {
    const std::lock_guard lock(mutex);
    current() = session;
}

void KTNSURLSessionService::requestData(const HttpRequest &request, DataCompletion completion) {
    start({request}, std::move(completion));
}

void KTNSURLSessionService::requestDownload(const HttpRequest &request, DownloadCompletion completion) {
    const Url file = KT_sharedTemporaryFileURLWithName(request.url.lastPathComponent());
    start({.request = request, .destinationFile = file.path()},
        [file, completion = std::move(completion)](
            const QByteArray &, const HttpResponse &response, const Error &error) {
            // The file on disk decides, not the error. Without one the receiver gets a null link
            // and could not clean up, so that is done here.
            const bool isThere = KT_fileExistsAtURL(file);
            if (!isThere)
                KT_removeTemporaryFileURL(file);
            completion(isThere ? file : Url(), response, error);
        });
}
