/*
 * Fetches a login and stores it in m_login before calling complete(), since that runs
 * performCompletionCallback(), which passes m_login on to the completion.
 */
#include "Sonvera/ServiceClients/Box/BoxAPIOAuth2ToJSONOperation.h"

void BoxAPIOAuth2ToJSONOperation::init(
    const TokenRequest &request, const std::function<void(const Error &, const CloudLogin &)> &completion) {
    m_request = request;
    m_completion = completion;
}

std::shared_ptr<HttpTransfer> BoxAPIOAuth2ToJSONOperation::makeTransfer(Error *) {
    return makeTokenTransfer(m_request,
        [self = sharedFrom(this)](const Error &error, const CloudLogin &login, const QVariantMap &) {
            self->m_login = login;
            self->complete(error);
        });
}
