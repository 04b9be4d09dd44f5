#include "Platform/Linux/X11Desktop.h"

#include <QGuiApplication>

#include <cstring>
#include <xcb/xcb.h>

namespace {

xcb_connection_t *connection() {
    const auto *x11 = qApp ? qApp->nativeInterface<QNativeInterface::QX11Application>() : nullptr;
    return x11 ? x11->connection() : nullptr;
}

xcb_window_t rootOf(xcb_connection_t *connection) {
    return xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
}

xcb_atom_t atomOf(xcb_connection_t *connection, const char *name) {
    const auto cookie = xcb_intern_atom(connection, false, uint16_t(std::strlen(name)), name);
    const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> reply(
        xcb_intern_atom_reply(connection, cookie, nullptr), &std::free);
    return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

xcb_client_message_event_t messageOf(xcb_window_t window, xcb_atom_t type, uint8_t format) {
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = format;
    message.window = window;
    message.type = type;
    return message;
}

void send(xcb_connection_t *connection, uint32_t mask, const xcb_client_message_event_t &message) {
    xcb_send_event(connection, false, rootOf(connection), mask, reinterpret_cast<const char *>(&message));
}

} // namespace

void X11Desktop::activate(WId window) {
    auto *x11 = connection();
    if (!x11)
        return;
    constexpr uint32_t byUser = 2;
    auto message = messageOf(xcb_window_t(window), atomOf(x11, "_NET_ACTIVE_WINDOW"), 32);
    message.data.data32[0] = byUser;
    message.data.data32[1] = XCB_CURRENT_TIME;
    send(x11, XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT, message);
    xcb_flush(x11);
}

bool X11Desktop::isComposited() {
    auto *x11 = connection();
    if (!x11)
        return true;
    const auto cookie = xcb_get_selection_owner(x11, atomOf(x11, "_NET_WM_CM_S0"));
    const std::unique_ptr<xcb_get_selection_owner_reply_t, decltype(&std::free)> reply(
        xcb_get_selection_owner_reply(x11, cookie, nullptr), &std::free);
    return reply && reply->owner != XCB_WINDOW_NONE;
}

QByteArray X11Desktop::startupIdentifier() {
    return qgetenv("DESKTOP_STARTUP_ID");
}

void X11Desktop::endStartup(const QByteArray &identifier) {
    auto *x11 = connection();
    if (!x11 || identifier.isEmpty())
        return;
    QByteArray quoted = identifier;
    quoted.replace('\\', "\\\\").replace('"', "\\\"");
    // The text ends with a zero, and the pieces belong together by the window that they name.
    const QByteArray text = "remove: ID=\"" + quoted + '"' + '\0';
    const xcb_window_t sender = xcb_generate_id(x11);
    xcb_create_window(x11, XCB_COPY_FROM_PARENT, sender, rootOf(x11), -1, -1, 1, 1, 0,
        XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
    auto message = messageOf(sender, atomOf(x11, "_NET_STARTUP_INFO_BEGIN"), 8);
    const xcb_atom_t more = atomOf(x11, "_NET_STARTUP_INFO");
    constexpr qsizetype pieceSize = sizeof message.data.data8;
    for (qsizetype start = 0; start < text.size(); start += pieceSize) {
        const QByteArray piece = text.mid(start, pieceSize).leftJustified(pieceSize, '\0');
        std::memcpy(message.data.data8, piece.constData(), size_t(pieceSize));
        send(x11, XCB_EVENT_MASK_PROPERTY_CHANGE, message);
        message.type = more;
    }
    xcb_destroy_window(x11, sender);
    xcb_flush(x11);
}
