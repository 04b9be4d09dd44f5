/*
 * Sends what was written as one POST request and blocks the calling thread until the transfer has
 * finished. The handlers fill a shared outcome and signal its semaphore; flush then turns the
 * outcome into an error or the response data. The handlers must therefore run on another thread
 * than the one that waits.
 */
#include "Sonvera/ServiceClients/Evernote/THTTPClient.h"

#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Format.h"
#include "Platform/Network/HttpTransfer.h"
#include "Platform/Optional/EDAMNoteStore.h"

bool THTTPClient::flush(Error *error, const std::shared_ptr<PlatformProgress> &progress) {
    HttpRequest request = {.url = m_url, .method = u"POST"_s, .timeoutSeconds = double(m_timeout)};
    request.headers.set(u"Content-Type"_s, u"application/x-thrift"_s);
    request.headers.set(u"Accept"_s, u"application/x-thrift"_s);
    request.headers.set(u"User-Agent"_s, m_userAgent.isNull() ? u"Cocoa/THTTPClient"_s : m_userAgent);
    request.headers.set(u"Connection"_s, u"close"_s);
    // The body holds the right to the account.
    request.isSafeOnly = true;

    struct Outcome {
        int status = 0;
        qint64 expected = 0;
        Error error;
        QByteArray data;
        Semaphore ended;
    };
    const auto outcome = std::make_shared<Outcome>();
    HttpTransfer::Handlers handlers = {.response =
                                           [outcome](const HttpResponse &response) {
                                               outcome->status = response.status;
                                               outcome->expected =
                                                   std::max<qint64>(response.expectedContentLength, 0);
                                           },
        .finished =
            [outcome](const Error &reason, const QByteArray &data) {
                outcome->error = reason;
                outcome->data = data;
                outcome->ended.signal();
            }};
    // With no length announced, the total grows with what arrives: 1000 bytes to send and 300
    // received make 1300. With 500 announced it is 1500 until more than that has come.
    if (progress)
        handlers.progress = [progress, outcome](const HttpTransfer::Counts &counts) {
            progress->setTotalUnitCount(counts.toSend + std::max(outcome->expected, counts.received));
            progress->setCompletedUnitCount(counts.sent + counts.received);
        };
    // The body is taken out before the outcome is known, so after a failure it must be written
    // again for another try.
    const auto transfer = HttpTransfer::create(
        // A note that is made twice is two notes.
        {.request = request,
            .body = std::exchange(m_requestData, {}),
            // A note comes with its files.
            .mostBytesInMemory = 512 << 20,
            .logsIn = false,
            .usesNewConnection = true},
        handlers);
    transfer->resume();
    if (progress)
        progress->setCancellationHandler([transfer] { transfer->cancel(); });
    // Cancelling has to lead to the finished handler as well, since nothing else ends this wait.
    outcome->ended.wait();
    // Breaks the ring in which the progress holds the transfer and the transfer's handlers hold
    // the progress.
    if (progress)
        progress->setCancellationHandler({});

    // Looked at before the error, so that a reply with status 500 is reported by its number. 0
    // means that no response came.
    if (outcome->status != 0 && outcome->status != 200)
        return fail(error, Error(EDAMErrorDomain, EDAMError::NoAnswer,
                               format(localizedText("Bad response from HTTP server: %ld"), outcome->status)));
    if (outcome->error)
        return fail(error, Error(EDAMErrorDomain, EDAMError::NoAnswer,
                               localizedText("Could not make HTTP request") + u": "_s +
                                   outcome->error.localizedDescription())
                               .withUnderlying(outcome->error));
    m_responseData = outcome->data;
    return true;
}
