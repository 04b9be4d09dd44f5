/*
 * Runs three calls of one client against a local scripted server and compares what arrived with
 * what was written. Body bytes gather over several writes and survive a change of address, so "ab"
 * and "cd" reach /first as "abcd" and nothing goes to /old. A flush empties them even when it
 * fails, or the last request would carry "ef".
 */
#include "Sonvera/ServiceClients/Evernote/THTTPClient.h"

#include "Tests/Support/ScriptedServer.h"

#include <gmock/gmock.h>

#include "Tests/Support/QtPrinters.h"

namespace {
TEST(THTTPClientTest, StartsEachCallAnew) {
    QByteArrayList requests;
    const ScriptedServer server([&](ServerConnection &connection) {
        const QByteArray head = connection.readHead();
        const bool isFirst = head.startsWith("POST /first ");
        requests << head.first(head.indexOf(" HTTP")) + ": " + connection.read(isFirst ? 4 : 1);
        EXPECT_TRUE(head.contains("User-Agent: Test\r\n") && !head.contains("Cookie:")) << head.toStdString();
        connection.write(isFirst ? "HTTP/1.1 200 OK\r\nSet-Cookie: a=b\r\nContent-Length: 2\r\n\r\nOK"
                                 : "HTTP/1.1 500 Error\r\nContent-Length: 0\r\n\r\n");
        connection.finish();
    });
    THTTPClient client(Url::fromString(server.address + "/old"), "Test", 10);
    client.write("ab");
    client.setURL(Url::fromString(server.address + "/first"));
    client.write("cd");
    Error error;
    EXPECT_TRUE(client.flush(&error)) << error.localizedDescription().toStdString();
    EXPECT_EQ(client.responseData(), "OK");
    for (const char *body : {"e", "f"}) {
        client.setURL(Url::fromString(server.address + "/second"));
        client.write(body);
        EXPECT_FALSE(client.flush(&error));
        // The empty 500 answer leaves the last good response in place, so the result of flush()
        // has to be looked at first.
        EXPECT_EQ(client.responseData(), "OK");
    }
    EXPECT_EQ(requests, QByteArrayList({"POST /first: abcd", "POST /second: e", "POST /second: f"}));
}
} // namespace
