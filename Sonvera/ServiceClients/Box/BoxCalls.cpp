/*
 * Makes a call and blocks the thread until its outcome is known, repeating it after a refused
 * token, a 202 or a failure that m_pauses lets it try again. run() hands its blocks to the start
 * function, and startTransfer() puts such blocks into an operation and enqueues it. What fails for
 * good goes through errorOf(), which makes an error for the caller of it.
 */
#include "Sonvera/ServiceClients/Box/BoxCalls.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Sonvera/ServiceClients/ServiceConnection.h"

#include <algorithm>

Error BoxCalls::errorOf(const HttpResponse &response, const Error &error) const {
    if (error.domain() != BoxClientErrorDomain)
        return error;
    // The codes from 20000 on concern the token. Why the session couldn't renew it says more than
    // the refusal, which is otherwise told as a 401.
    if (error.code() >= BoxClientError::TokenRejectedAndReenqueued) {
        const Error reason = m_sdk.OAuth2Session->refreshError();
        return reason ? reason : refusalOf(401, {}, false);
    }
    // An answer of status 200 that isn't JSON ends as CannotParseResponse, with the code 10000
    // beneath it.
    return response.status >= 400
               ? refusalOf(response.status, error.userInfo().value(BoxClientJSONErrorResponseKey),
                     response.wasSentTwice)
               : Error::url(UrlError::CannotParseResponse).withUnderlying(error);
}

bool BoxCalls::run(
    const std::function<Operation(const Blocks &)> &start, Error *error, const Progress &progress) {
    struct Outcome {
        HttpResponse response;
        Error error;
        Semaphore ended;
    };
    BoxOAuth2Session &session = *m_sdk.OAuth2Session;
    QString rejectedToken;
    bool mayBeDone = false;
    for (int tries = 1;; ++tries) {
        if (!m_pauses.pass(error, progress))
            return false;
        // Else a whole file may go up in vain.
        if (!session.isAuthorized())
            session.performRefreshTokenGrant(session.accessToken());
        // Each try has its own outcome, shared with the blocks, as the operation may keep those
        // longer than this round lasts.
        const auto outcome = std::make_shared<Outcome>();
        const auto failure = [outcome](const HttpResponse &response, const Error &reason) {
            // The copy tells the outcome.
            if (reason.is(BoxClientErrorDomain, BoxClientError::TokenRejectedAndReenqueued))
                return;
            outcome->response = response;
            outcome->error = reason;
            outcome->ended.signal();
        };
        const Operation operation = start({[outcome] { outcome->ended.signal(); }, failure, rejectedToken});
        // Cancelling the operation also cancels a copy it has enqueued, so the wait ends whichever
        // of the two is running.
        progress->setCancellationHandler([operation] { operation->cancel(); });
        outcome->ended.wait();
        progress->setCancellationHandler({});
        if (!outcome->error)
            return true;
        if (progress->isCancelled())
            return fail(error, Error::url(UrlError::Cancelled));
        if (outcome->error.is(BoxClientErrorDomain, BoxClientError::TokenRejected)) {
            // The session has been asked for another token by now. As the next try carries the
            // refused one, a second refusal comes as TokenRejectedAgain and doesn't lead here
            // again.
            rejectedToken = operation->OAuth2AccessToken();
            continue;
        }
        HttpResponse &response = outcome->response;
        // If the first try ended with 503 and the second with 409, the first may have done the
        // work after all. The mark lets errorOf() pass that on.
        response.wasSentTwice |= mayBeDone;
        const bool isHarmless = operation->call().HTTPMethod == u"GET";
        if (response.status == 202) {
            if (!ServicePauses::waitAsWanted(response.headers, tries, error, progress))
                return false;
        } else if (!m_pauses.begin({response.status, response.headers, isHarmless}, tries)) {
            return fail(error, errorOf(response, outcome->error));
        }
        mayBeDone |= response.status >= 500;
    }
}

void BoxCalls::startTransfer(
    const Operation &operation, const Blocks &blocks, qint64 bytesBefore, const Progress &progress) const {
    operation->failure = blocks.failure;
    operation->setRejectedToken(blocks.rejectedToken);
    // The total is set once, by the first count that knows it, if the caller hasn't. With 90 bytes
    // before, 15 done and a total of 100, the sum of 105 is cut to 100.
    operation->progress = [progress, bytesBefore](qint64 total, qint64 done) {
        if (progress->totalUnitCount() < 0 && total > 0)
            progress->setTotalUnitCount(total);
        // A form has some more than the file.
        if (progress->totalUnitCount() >= 0)
            progress->setCompletedUnitCount(std::min(bytesBefore + done, progress->totalUnitCount()));
    };
    m_sdk.queueManager->enqueueOperation(operation);
}
