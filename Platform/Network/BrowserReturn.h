#pragma once

#include "Platform/Kernel/MainLoop.h"
#include "Platform/Kernel/Url.h"
#include "Platform/Network/ServerSocket.h"

/// Waits for the user's browser to come back from a service's page, to an address on this machine. For the
/// main thread; ends when it goes.
class BrowserReturn {
public:
    struct Place {
        /// As the service knows the address: some take no other than the registered one.
        QString host = u"127.0.0.1"_s;
        /// 0 for a free one.
        quint16 port = 0;
        QString path = u"/"_s;
    };
    struct Options {
        Place place = {};
        /// What the user then reads in the browser.
        QString farewell = {};
        /// The same for who brings no answer to our question, but maybe to a former one.
        QString notExpected = {};
        double longestWaitSeconds = 900;
    };
    using Fields = QHash<QString, QString>;
    /// Of an address.
    static Fields fieldsOfQuery(const QString &query);
    /// Whether the browser brings the answer to our question: any page could send it here. On another thread.
    using Check = std::function<bool(const Fields &fields)>;
    /// Once, with UrlError::TimedOut when the user takes too long.
    using Completion = std::function<void(const Error &error, const Fields &fields)>;

    /// Null when the port is taken, for instance.
    static std::unique_ptr<BrowserReturn> open(
        const Options &options, const Check &isAnswer, const Completion &completion, Error *error);
    ~BrowserReturn();

    /// Where the service is to send the browser.
    const QString &address() const { return m_address; }

private:
    struct State;
    explicit BrowserReturn(const std::shared_ptr<State> &state)
        : m_state(state) {}

    const std::shared_ptr<State> m_state;
    QString m_address;
    std::unique_ptr<ServerListener> m_listener;
    Timer m_limit;
};
