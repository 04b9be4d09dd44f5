#include "Platform/Network/BrowserSignIn.h"

#include <QCryptographicHash>
#include <QRandomGenerator>

#include <array>

namespace {
QString inAddress(const QByteArray &bytes) {
    return QString::fromLatin1(
        bytes.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals));
}

/// That nobody can guess.
QString secret() {
    std::array<quint32, 8> words;
    QRandomGenerator::system()->generate(words.begin(), words.end());
    return inAddress({reinterpret_cast<const char *>(words.data()), sizeof words});
}
} // namespace

std::shared_ptr<BrowserSignIn> BrowserSignIn::start(
    const Service &service, const OpenPage &openPage, const Completion &completion) {
    const auto result = make<BrowserSignIn>();
    result->m_service = service;
    result->m_completion = completion;
    result->m_self = result;
    result->begin(openPage);
    return result;
}

bool BrowserSignIn::waitForReturn(Error *error) {
    if (!m_service.returnAddress.isNull()) {
        m_returnAddress = m_service.returnAddress;
        m_limit = MainLoop::shared().after(m_service.comingBack.longestWaitSeconds,
            whileAlive(this, [](BrowserSignIn &self) { self.end(Error::url(UrlError::TimedOut)); }));
        return true;
    }
    m_return = BrowserReturn::open(
        m_service.comingBack,
        [state = m_state](const BrowserReturn::Fields &fields) { return fields.value(u"state"_s) == state; },
        whileAlive(this,
            [](BrowserSignIn &self, const Error &reason, const BrowserReturn::Fields &fields) {
                reason ? self.end(reason) : self.browserReturned(fields);
            }),
        error);
    m_returnAddress = m_return ? m_return->address() : QString();
    return bool(m_return);
}

bool BrowserSignIn::resume(const Url &url) {
    const QString address = url.toString();
    const auto fields = BrowserReturn::fieldsOfQuery(url.query());
    if (m_service.returnAddress.isNull() || address.section(u'?', 0, 0) != m_service.returnAddress ||
        fields.value(u"state"_s) != m_state || m_transfer)
        return false;
    browserReturned(fields);
    return true;
}

void BrowserSignIn::begin(const OpenPage &openPage) {
    m_state = secret();
    Error error;
    if (!waitForReturn(&error))
        return MainLoop::shared().post(whileAlive(this, [error](BrowserSignIn &self) { self.end(error); }));
    TokenRequest::Fields fields = {{u"client_id"_s, m_service.keys.clientKey},
        {u"response_type"_s, u"code"_s}, {u"redirect_uri"_s, m_returnAddress}, {u"state"_s, m_state}};
    if (!m_service.keys.scopes.isEmpty())
        fields.append({u"scope"_s, m_service.keys.scopes.join(u' ')});
    if (m_service.takesProof) {
        m_proof = secret();
        fields.append({u"code_challenge"_s,
            inAddress(QCryptographicHash::hash(m_proof.toLatin1(), QCryptographicHash::Sha256))});
        fields.append({u"code_challenge_method"_s, u"S256"_s});
    }
    fields += m_service.fields;
    openPage(Url::fromString(
        m_service.address + (m_service.address.contains(u'?') ? u'&' : u'?') + formText(fields)));
}

void BrowserSignIn::browserReturned(const BrowserReturn::Fields &fields) {
    const QString code = fields.value(u"code"_s);
    const QString refusal = fields.value(u"error"_s);
    if (refusal == u"access_denied")
        return end(Error::cocoa(CocoaError::UserCancelled));
    if (code.isEmpty())
        return end(Error(CloudClientErrorDomain, 400, fields.value(u"error_description"_s, refusal)));
    TokenRequest request = {m_service.tokenAddress, m_service.keys,
        {{u"grant_type"_s, u"authorization_code"_s}, {u"code"_s, code},
            {u"redirect_uri"_s, m_returnAddress}}};
    if (m_service.takesProof)
        request.fields.append({u"code_verifier"_s, m_proof});
    m_transfer = makeTokenTransfer(request, postedWhileAlive(this, &BrowserSignIn::end));
    m_transfer->resume();
}

void BrowserSignIn::end(const Error &error, const CloudLogin &login, const QVariantMap &answer) {
    const auto self = std::exchange(m_self, nullptr);
    if (!self)
        return;
    if (m_transfer)
        m_transfer->cancel();
    // Its port may be the only one that the next sign-in can have.
    m_return.reset();
    std::exchange(m_completion, {})(error, login, answer);
}
