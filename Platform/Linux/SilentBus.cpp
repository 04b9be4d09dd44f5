#include "Platform/Linux/SilentBus.h"

#include <QByteArray>

#include <chrono>
#include <future>

#include <gio/gio.h>

namespace {
constexpr std::chrono::seconds longestWait(2);
/// Refuses each connection at once.
constexpr const char *deafAddress = "unix:path=/dev/null";

/// Greets a bus on a thread of its own.
class Greeting {
public:
    Greeting(const char *variable, const QByteArray &usualAddress)
        : m_variable(variable)
        , m_address(qEnvironmentVariableIsEmpty(variable) ? usualAddress : qgetenv(variable))
        , m_answer(std::async(std::launch::async, [this] { greet(); })) {}
    ~Greeting() {
        g_cancellable_cancel(m_waiting);
        m_answer.wait();
        g_object_unref(m_waiting);
    }

    /// A bus that refuses has answered, too.
    bool isAnsweredBefore(std::chrono::steady_clock::time_point time) const {
        return m_answer.wait_until(time) == std::future_status::ready;
    }
    const char *variable() const { return m_variable; }

private:
    void greet() const {
        constexpr auto flags = GDBusConnectionFlags(
            G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        if (GDBusConnection *bus = g_dbus_connection_new_for_address_sync(
                m_address.constData(), flags, nullptr, m_waiting, nullptr))
            g_object_unref(bus);
    }

    const char *m_variable;
    QByteArray m_address;
    GCancellable *m_waiting = g_cancellable_new();
    std::future<void> m_answer;
};
} // namespace

void avoidSilentBuses() {
    const Greeting greetings[] = {
        {"DBUS_SESSION_BUS_ADDRESS", "unix:path=" + qgetenv("XDG_RUNTIME_DIR") + "/bus"},
        {"DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/run/dbus/system_bus_socket"},
    };
    const auto latest = std::chrono::steady_clock::now() + longestWait;
    for (const Greeting &greeting : greetings)
        if (!greeting.isAnsweredBefore(latest))
            qputenv(greeting.variable(), deafAddress);
}
