#include "Platform/Network/BrowserReturn.h"

#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/Identity.h"

#include <QUrlQuery>

#include <array>

#include <arpa/inet.h>
#include <netinet/in.h>

namespace {
constexpr qsizetype longestRequest = 32768;
constexpr int patienceMilliseconds = 10000;
/// A browser may open a few and use one.
constexpr int mostConnections = 16;

/// The address in a browser's request, with its header read to the end; null for anything else.
QByteArray requestedAddress(ServerSocket &browser) {
    QByteArray head;
    std::array<char, 4096> bytes;
    const QDeadlineTimer deadline(patienceMilliseconds);
    while (!head.contains("\r\n\r\n")) {
        const auto count = browser.read(bytes.data(), bytes.size(), deadline);
        if (!count || *count == 0 || head.size() > longestRequest)
            return {};
        head.append(bytes.data(), static_cast<qsizetype>(*count));
    }
    const QByteArrayList line = head.left(head.indexOf('\r')).split(' ');
    return line.size() == 3 && line.first() == "GET" ? line.at(1) : QByteArray();
}

void answer(ServerSocket &browser, const QByteArray &status, const QString &text) {
    const QByteArray page = "<!DOCTYPE html><meta charset=\"utf-8\"><meta name=\"viewport\" "
                            "content=\"width=device-width\"><title>" +
                            Identity::name.toUtf8() + "</title><p>" + text.toHtmlEscaped().toUtf8();
    const QByteArray bytes =
        "HTTP/1.1 " + status +
        "\r\nContent-Type: text/html; charset=utf-8\r\nContent-Length: " + QByteArray::number(page.size()) +
        "\r\nCache-Control: no-store\r\nReferrer-Policy: no-referrer\r\n"
        "Connection: close\r\n\r\n" +
        page;
    browser.write(bytes.constData(), static_cast<size_t>(bytes.size()));
    browser.finish();
}
} // namespace

struct BrowserReturn::State {
    const Options options;
    const Check isAnswer;
    // Main thread only; gone once called.
    Completion completion;

    void end(const Error &error, const Fields &fields) {
        if (const auto call = std::exchange(completion, {}))
            call(error, fields);
    }
};

BrowserReturn::Fields BrowserReturn::fieldsOfQuery(const QString &query) {
    Fields fields;
    // A "+" stands for a blank here.
    const QUrlQuery parts(QString(query).replace(u'+', u"%20"_s));
    for (const auto &[name, value] : parts.queryItems(QUrl::FullyDecoded))
        fields.insert(name, value);
    return fields;
}

std::unique_ptr<BrowserReturn> BrowserReturn::open(
    const Options &options, const Check &isAnswer, const Completion &completion, Error *error) {
    const std::shared_ptr<State> state(new State{options, isAnswer, completion});
    const auto serve = [weak = std::weak_ptr(state)](const std::shared_ptr<ServerSocket> &browser) {
        const QByteArray address = requestedAddress(*browser);
        const auto living = weak.lock();
        if (!living)
            return;
        const qsizetype mark = address.indexOf('?');
        const Fields fields = fieldsOfQuery(QString::fromUtf8(address.mid(mark + 1)));
        if (mark < 0 || address.left(mark) != living->options.place.path.toUtf8() ||
            !living->isAnswer(fields))
            return answer(*browser, "404 Not Found", living->options.notExpected);
        MainLoop::shared().post([weak, fields] {
            if (const auto waiting = weak.lock())
                waiting->end({}, fields);
        });
        answer(*browser, "200 OK", living->options.farewell);
    };
    sockaddr_in loopback{.sin_family = AF_INET};
    loopback.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    std::unique_ptr<BrowserReturn> result(new BrowserReturn(state));
    result->m_listener = ServerListener::open(
        {.address = {reinterpret_cast<const char *>(&loopback), sizeof loopback},
            .port = options.place.port,
            .mostConnections = mostConnections},
        [serve](const std::shared_ptr<ServerSocket> &browser) {
            DispatchQueue::global()->async([serve, browser] { serve(browser); });
        },
        error);
    if (!result->m_listener)
        return nullptr;
    result->m_address =
        u"http://%1:%2%3"_s.arg(options.place.host).arg(result->m_listener->port()).arg(options.place.path);
    result->m_limit = MainLoop::shared().after(
        options.longestWaitSeconds, [state] { state->end(Error::url(UrlError::TimedOut), {}); });
    return result;
}

BrowserReturn::~BrowserReturn() {
    m_state->completion = {};
}
