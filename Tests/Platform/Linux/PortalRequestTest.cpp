#include "Platform/Linux/PortalRequest.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Linux/DesktopMail.h"
#include "Platform/Linux/OtherPrograms.h"
#include "Tests/Support/SessionBus.h"

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusUnixFileDescriptor>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QFileInfo>
#include <QTemporaryDir>

namespace {
/// Answers each question in the next of its ways.
class Portal : public QDBusVirtualObject {
public:
    enum Way : uint { Done, Cancelled, Failed, Refused, Silent };

    bool handleMessage(const QDBusMessage &message, const QDBusConnection &connection) override {
        if (message.member() == u"Get")
            return connection.send(message.createReply(QVariant::fromValue(QDBusVariant(3u))));
        if (message.member() == u"Close") {
            closed = message.path();
            return connection.send(message.createReply());
        }
        called = message.interface() + u'.' + message.member();
        options = qdbus_cast<QVariantMap>(message.arguments().last());
        files.clear();
        const QVariant attached = options.value("attachment_fds");
        for (const auto &file : qdbus_cast<QList<QDBusUnixFileDescriptor>>(attached))
            files << pathOf(file);
        if (message.arguments().size() > 2)
            files << pathOf(message.arguments()[1].value<QDBusUnixFileDescriptor>());
        if (way == Refused)
            return connection.send(
                message.createErrorReply("org.freedesktop.portal.Error.InvalidArgument", "No address"));
        const QString path = "/org/freedesktop/portal/desktop/request/" +
                             message.service().mid(1).replace('.', '_') + '/' +
                             options.value("handle_token").toString();
        if (way != Silent) {
            auto response = QDBusMessage::createSignal(path, "org.freedesktop.portal.Request", "Response");
            response << uint(way) << QVariantMap();
            connection.send(response);
        }
        return connection.send(message.createReply(QVariant::fromValue(QDBusObjectPath(path))));
    }
    QString introspect(const QString &) const override { return {}; }

    Way way = Done;
    QString called, closed;
    QVariantMap options;
    QStringList files;

private:
    static QString pathOf(const QDBusUnixFileDescriptor &file) {
        return QFileInfo("/proc/self/fd/" + QString::number(file.fileDescriptor())).symLinkTarget();
    }
};
} // namespace

TEST(PortalRequest, HandsMailsAndFilesToOtherPrograms) {
    const SessionBus daemon;
    ASSERT_FALSE(daemon.address().isEmpty()) << "dbus-daemon is missing";
    int argc = 1;
    char name[] = "test", *argv[] = {name, nullptr};
    QCoreApplication application(argc, argv);
    const auto isKnown = [] { return MailComposer::create() != nullptr; };
    std::optional<bool> isThere;
    PortalRequest::ask("Email", [&](bool answer) { isThere = answer; });
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return isThere.has_value(); }, 60));
    EXPECT_FALSE(*isThere);

    Portal portal;
    const QString service = "org.freedesktop.portal.Desktop";
    auto bus = QDBusConnection::connectToBus(qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS"), "portal");
    bus.registerVirtualObject("/org/freedesktop/portal/desktop", &portal, QDBusConnection::SubPath);
    bus.registerService(service);
    DesktopMail::askPortal();
    ASSERT_TRUE(MainLoop::shared().runUntil(isKnown, 60));

    const QTemporaryDir folder;
    const QString file = QFileInfo(folder.path()).canonicalFilePath() + "/Talk.m4a";
    FileManager::defaultManager().writeFile("sound", file);
    std::optional<Error> answer;
    const auto completion = [&](const Error &error) { answer = error; };
    const auto wait = [&] { return MainLoop::shared().runUntil([&] { return answer.has_value(); }, 60); };
    const auto compose = [&](Portal::Way way) {
        portal.way = way;
        answer.reset();
        MailComposer::create()->composeMail(
            {{"a@b.c", "d@e.f"}, "Talk", "Text", {file, folder.filePath("gone")}}, completion);
        return way == Portal::Silent || wait();
    };
    ASSERT_TRUE(compose(Portal::Done));
    EXPECT_FALSE(*answer);
    EXPECT_EQ(portal.called, "org.freedesktop.portal.Email.ComposeEmail");
    EXPECT_EQ(portal.options.value("addresses").toStringList(), QStringList({"a@b.c", "d@e.f"}));
    EXPECT_EQ(portal.options.value("subject"), "Talk");
    EXPECT_EQ(portal.options.value("body"), "Text");
    EXPECT_EQ(portal.files, QStringList{file});
    ASSERT_TRUE(compose(Portal::Cancelled));
    EXPECT_TRUE(answer->isCancelled());
    ASSERT_TRUE(compose(Portal::Failed));
    EXPECT_TRUE(answer->is(CocoaErrorDomain, CocoaError::FeatureUnsupported));
    ASSERT_TRUE(compose(Portal::Refused));
    EXPECT_TRUE(answer->is(PosixErrorDomain, EINVAL));

    portal.way = Portal::Done;
    answer.reset();
    openWithOtherProgram(file, completion);
    ASSERT_TRUE(wait());
    EXPECT_FALSE(*answer);
    EXPECT_EQ(portal.called, "org.freedesktop.portal.OpenURI.OpenFile");
    EXPECT_TRUE(portal.options.value("ask").toBool());
    EXPECT_EQ(portal.files, QStringList{file});
    answer.reset();
    showInFolder(folder.filePath("gone"), completion);
    ASSERT_TRUE(wait());
    EXPECT_TRUE(answer->isNoSuchFile());

    // Once the program is locked, nobody is to choose any more.
    compose(Portal::Silent);
    PortalRequest::cancelAll();
    ASSERT_TRUE(answer.has_value());
    EXPECT_TRUE(answer->isCancelled());
    ASSERT_TRUE(MainLoop::shared().runUntil([&] { return !portal.closed.isEmpty(); }, 60));
    EXPECT_TRUE(portal.closed.endsWith(portal.options.value("handle_token").toString()));

    // A portal that ends before its answer doesn't leave anybody waiting.
    compose(Portal::Silent);
    ASSERT_TRUE(MainLoop::shared().runUntil(
        [&] { return portal.way == Portal::Silent && !portal.files.isEmpty(); }, 60));
    bus.unregisterService(service);
    ASSERT_TRUE(wait());
    EXPECT_TRUE(*answer);
}
