/*
 * Signs in by asking the service for a first token, having a page opened where the user agrees,
 * and trading what the browser brings back for the final fields. Both requests go out through
 * askForToken and both answers come in through answerCame, which tells them apart by their fields.
 * The secret from the first answer signs the second request. Success, failure, refusal and
 * cancelling all go through end, which calls the completion once.
 */
#include "Sonvera/ServiceClients/Evernote/EvernoteSignIn.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "Sonvera/ServiceClients/Evernote/OAuthRequest.h"

/// What the browser must bring back, so that no other page can end the sign-in.
struct EvernoteSignIn::Question {
    std::mutex mutex;
    QString token;

    // Until answerCame has put in a token, every return is turned down. The lock lets a return be
    // judged while the token is being set.
    bool isAnsweredBy(const Fields &fields) {
        const std::lock_guard lock(mutex);
        return !token.isEmpty() && fields.value(u"oauth_token"_s) == token;
    }
};

namespace {
Error failure(EvernoteSessionError::Code code) {
    return Error(EvernoteSessionErrorDomain, code, localizedText(u"Evernote-SignInFailed"_s));
}
} // namespace

QString EvernoteSignIn::Service::address(const QString &path) const {
    const QString plain = u"http://"_s + host + path;
    return isSafeServer(Url::fromString(plain)) ? plain : u"https://"_s + host + path;
}

// From "a=1&b&c=2=3" only a comes out: a part must split at '=' into exactly two, so an '=' within
// a value has to come percent-encoded. Of two parts with the same name the later one stays.
EvernoteSignIn::Fields EvernoteSignIn::fieldsInText(const QString &text) {
    Fields fields;
    for (const QString &part : text.split(u'&')) {
        const QStringList pair = part.split(u'=');
        const QString name = percentDecoded(pair.first());
        const QString value = pair.size() == 2 ? percentDecoded(pair.last()) : QString();
        if (!name.isNull() && !value.isNull())
            fields.insert(name, value);
    }
    return fields;
}

std::shared_ptr<EvernoteSignIn> EvernoteSignIn::start(
    const Service &service, const NoteSession::OpenPage &openPage, const Completion &completion) {
    const auto result = make<EvernoteSignIn>();
    result->m_service = service;
    result->m_openPage = openPage;
    result->m_completion = completion;
    // The object owns itself from here until end takes this back, so the caller may drop the
    // result at once.
    result->m_self = result;
    result->begin();
    return result;
}

void EvernoteSignIn::begin() {
    // Held apart from this object, so that the check given to BrowserReturn doesn't need a living
    // sign-in.
    m_question = std::make_shared<Question>();
    Error error;
    m_return = BrowserReturn::open(
        {.farewell = localizedText(u"Account-SignedInInBrowser"_s),
            .notExpected = localizedText(u"Account-SignInNotExpected"_s)},
        [question = m_question](const Fields &fields) { return question->isAnsweredBy(fields); },
        whileAlive(
            this, [](EvernoteSignIn &self, const Error &reason,
                      const Fields &fields) { reason ? self.end(reason) : self.browserReturned(fields); }),
        &error);
    // Posted, so that start has returned its result before the completion hears of the failure.
    if (!m_return)
        return MainLoop::shared().post(whileAlive(this, [error](EvernoteSignIn &self) { self.end(error); }));
    askForToken(u"oauth_callback"_s, m_return->address(), {});
}

void EvernoteSignIn::askForToken(const QString &name, const QString &value, const QString &token) {
    const OAuthRequest request = {.address = m_service.address(u"/oauth"_s),
        .parameters = {{name, value}},
        .consumerKey = m_service.consumerKey,
        .consumerSecret = m_service.consumerSecret,
        .token = token,
        .tokenSecret = m_tokenSecret};
    // The finished handler isn't told the status, so the response handler leaves it here; it stays
    // 0 if no response came.
    const auto status = std::make_shared<int>(0);
    m_transfer = HttpTransfer::create(
        {.request = request.signedRequest(), .highestWantedStatus = 599, .logsIn = false},
        {.response = [status](const HttpResponse &response) { *status = response.status; },
            .finished = [status, tell = postedWhileAlive(this, &EvernoteSignIn::answerCame)](
                            const Error &error, const QByteArray &data) { tell(error, *status, data); }});
    m_transfer->resume();
}

void EvernoteSignIn::answerCame(const Error &error, int status, const QByteArray &data) {
    if (!m_self)
        return;
    if (error)
        return end(error);
    const QString text = QString::fromUtf8(data);
    const Fields fields = fieldsInText(text);
    const QString token = fields.value(u"oauth_token"_s);
    if (status != 200) {
        const auto logger = KTNSLogger::loggerForIdentifier(u"Evernote"_s);
        logger->error("Received error HTTP response code: %d", status);
        // Never a token.
        if (!text.contains(u"oauth_token"))
            logger->error("%@", text);
        return end(failure(EvernoteSessionError::Refused));
    }
    if (token.isEmpty())
        return end(failure(EvernoteSessionError::BadAnswer));
    if (fields.contains(u"oauth_callback_confirmed"_s)) {
        // This is the first answer. Its secret is kept for signing the second request, and its
        // token must be in place before the page opens, or a quick return would be turned down.
        m_tokenSecret = fields.value(u"oauth_token_secret"_s);
        {
            const std::lock_guard lock(m_question->mutex);
            m_question->token = token;
        }
        return m_openPage(Url::fromString(m_service.address(u"/OAuth.action?oauth_token="_s) +
                                          percentEncoded(token, UrlCharacters::unreserved)));
    }
    // Without the confirmation this is the last answer, which must have all three of these fields.
    for (const char *name : {"edam_noteStoreUrl", "edam_userId", "edam_webApiUrlPrefix"})
        if (!fields.contains(QLatin1StringView(name)))
            return end(failure(EvernoteSessionError::BadAnswer));
    end({}, fields);
}

void EvernoteSignIn::browserReturned(const Fields &fields) {
    const QString verifier = fields.value(u"oauth_verifier"_s);
    // Who refuses comes back without it.
    if (verifier.isEmpty())
        return end({});
    askForToken(u"oauth_verifier"_s, verifier, fields.value(u"oauth_token"_s));
}

void EvernoteSignIn::end(const Error &error, const Fields &fields) {
    // Lets only the first call through. The local copy keeps the object alive to the last line,
    // even if the completion drops the caller's reference.
    const auto self = std::exchange(m_self, nullptr);
    if (!self)
        return;
    if (m_transfer)
        m_transfer->cancel();
    // This may be called by what it ends.
    MainLoop::shared().post([waiting = std::shared_ptr(std::move(m_return))] {});
    std::exchange(m_completion, {})(error, fields);
}
