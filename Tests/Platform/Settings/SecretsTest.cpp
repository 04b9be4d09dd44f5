#include "Platform/Settings/Secrets.h"

#include "Platform/Files/Containers.h"
#include "Platform/Settings/FileSecrets.h"
#include "Platform/Settings/ServiceSecrets.h"

#include <QDir>
#include <QDirIterator>
#include <QProcess>
#include <QTemporaryDir>

#include <sys/stat.h>

using Result = Secrets::Result;
using Attributes = Secrets::Attributes;

namespace {

Attributes item(const char *service, const char *account) {
    return {{u"service"_s, QString::fromUtf8(service)}, {u"account"_s, QString::fromUtf8(account)}};
}

/// What every store must do.
void checkContract(Secrets &secrets) {
    const QByteArray binary("p\0\xff\n", 4);
    QList<Secrets::Item> items;
    EXPECT_EQ(secrets.find(item("mail", "ann"), &items), Result::NotFound);
    EXPECT_EQ(secrets.add(item("mail", "ann"), binary, u"Mail"_s), Result::Done);
    EXPECT_EQ(secrets.add(item("mail", "ann"), "other", u"Mail"_s), Result::Exists);
    EXPECT_EQ(secrets.add(item("mail", "bob"), "", u"Mail"_s), Result::Done);
    EXPECT_EQ(secrets.add({{u"service"_s, u"mail"_s}}, "part", {}), Result::Done);

    ASSERT_EQ(secrets.find(item("mail", "ann"), &items), Result::Done);
    ASSERT_EQ(items.size(), 1);
    EXPECT_EQ(items[0].secret, binary);
    EXPECT_EQ(items[0].attributes, item("mail", "ann"));
    EXPECT_EQ(secrets.find({{u"service"_s, u"mail"_s}}, &items), Result::Done);
    EXPECT_EQ(items.size(), 3);

    EXPECT_EQ(secrets.update(item("mail", "ann"), "new", {{u"class"_s, u"1"_s}}), Result::Done);
    EXPECT_EQ(secrets.update(item("mail", "zoe"), "new"), Result::NotFound);
    EXPECT_EQ(secrets.find(item("mail", "ann"), &items), Result::Done);
    EXPECT_EQ(items[0].secret, "new");
    EXPECT_EQ(items[0].attributes.value(u"class"_s), u"1"_s);

    EXPECT_EQ(secrets.remove(item("mail", "bob")), Result::Done);
    EXPECT_EQ(secrets.remove(item("mail", "bob")), Result::NotFound);
    EXPECT_EQ(secrets.find(item("mail", "bob"), &items), Result::NotFound);
}

bool appearsBelow(const QString &folder, const QByteArray &text) {
    QDirIterator files(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        QFile file(files.next());
        if (file.open(QIODevice::ReadOnly) && file.readAll().contains(text))
            return true;
    }
    return false;
}

TEST(FileSecrets, KeepsItemsEncryptedAndPrivate) {
    QTemporaryDir folder;
    const QString path = folder.filePath(u"Secrets"_s);
    FileSecrets first(path);
    checkContract(first);
    first.add(item("web", "ann"), "correct horse battery", u"Web"_s);

    FileSecrets second(path);
    QList<Secrets::Item> items;
    ASSERT_EQ(second.find(item("web", "ann"), &items), Result::Done);
    EXPECT_EQ(items[0].secret, "correct horse battery");
    EXPECT_FALSE(appearsBelow(path, "horse"));
    EXPECT_FALSE(appearsBelow(path, "account"));
    for (const char *name : {"/items", "/key"}) {
        struct stat info;
        ASSERT_EQ(stat((path + name).toUtf8().constData(), &info), 0);
        EXPECT_EQ(info.st_mode & 0777, 0600u) << name;
    }
}

TEST(FileSecrets, ALostKeyIsNoMissingItemAndADamagedFileIsSetAside) {
    QTemporaryDir folder;
    FileSecrets secrets(folder.path());
    QList<Secrets::Item> items;
    const QString itemsPath = folder.filePath(u"items"_s);
    const QString keyPath = folder.filePath(u"key"_s);
    secrets.add(item("a", "b"), "c", {});

    ASSERT_TRUE(QFile::rename(keyPath, keyPath + u'x'));
    EXPECT_EQ(secrets.find(item("a", "b"), &items), Result::Unreachable);
    EXPECT_EQ(secrets.add(item("c", "d"), "e", {}), Result::Unreachable);
    EXPECT_EQ(secrets.remove(item("a", "b")), Result::Unreachable);
    ASSERT_TRUE(QFile::rename(keyPath + u'x', keyPath));
    EXPECT_EQ(secrets.find(item("a", "b"), &items), Result::Done);

    for (const QString &path : {itemsPath, keyPath}) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        const char first = file.read(1)[0];
        file.seek(0);
        file.putChar(char(first ^ 1));
        file.resize(file.size() - (path == keyPath));
        file.close();
        EXPECT_EQ(secrets.find(item("a", "b"), &items), Result::NotFound);
        EXPECT_EQ(secrets.add(item("a", "b"), "c", {}), Result::Done);
        EXPECT_EQ(secrets.find(item("a", "b"), &items), Result::Done);
        EXPECT_TRUE(QFile::exists(path + u".damaged"_s));
    }
}

/// A session bus with a Secret Service of its own. Nothing on this bus is started on demand.
class PrivateKeyring {
public:
    PrivateKeyring() {
        QFile settings(folder.filePath(u"bus.conf"_s));
        settings.open(QIODevice::WriteOnly);
        settings.write(
            "<busconfig><type>session</type><listen>unix:path=" + folder.filePath(u"bus"_s).toUtf8() +
            "</listen><auth>EXTERNAL</auth><policy context='default'><allow send_destination='*' "
            "eavesdrop='true'/>"
            "<allow eavesdrop='true'/>"
            "<allow own='*'/></policy></busconfig>");
        settings.close();
        QProcess bus;
        bus.start(u"dbus-daemon"_s, {u"--config-file="_s + settings.fileName(), u"--fork"_s,
                                        u"--print-address=1"_s, u"--print-pid=1"_s});
        bus.waitForFinished();
        address = bus.readLine().trimmed();
        busProcess = bus.readLine().trimmed().toInt();
        qputenv("DBUS_SESSION_BUS_ADDRESS", address);
        start();
    }
    ~PrivateKeyring() {
        stop();
        if (busProcess > 0)
            kill(busProcess, SIGTERM);
        qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    }

    void start(bool unlocks = true) {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert(u"HOME"_s, folder.path());
        environment.insert(u"XDG_DATA_HOME"_s, folder.filePath(u"data"_s));
        environment.insert(u"XDG_RUNTIME_DIR"_s, folder.path());
        daemon.setProcessEnvironment(environment);
        daemon.start(u"gnome-keyring-daemon"_s,
            {u"--foreground"_s, u"--components=secrets"_s, unlocks ? u"--unlock"_s : u"--start"_s});
        daemon.write("lock");
        daemon.waitForBytesWritten();
        daemon.closeWriteChannel();
        QProcess::execute(
            u"gdbus"_s, {u"wait"_s, u"--session"_s, u"--timeout=30"_s, u"org.freedesktop.secrets"_s});
    }
    void stop() {
        daemon.terminate();
        daemon.waitForFinished();
    }

    QTemporaryDir folder;

private:
    QProcess daemon;
    QByteArray address;
    int busProcess = 0;
};

TEST(Secrets, UseTheSecretServiceAndStayWithIt) {
    EXPECT_EQ(ServiceSecrets::availability(), ServiceSecrets::Availability::Absent);
    QList<Secrets::Item> items;
    // A bus that can't be reached now decides nothing.
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere/bus");
    EXPECT_EQ(Secrets::shared().add(item("x", "y"), "z", {}), Result::Unreachable);
    PrivateKeyring keyring;
    ASSERT_EQ(ServiceSecrets::availability(), ServiceSecrets::Availability::Present);
    Secrets &secrets = Secrets::shared();
    checkContract(secrets);
    EXPECT_FALSE(QFile::exists(Containers::library() + u"/Secrets"_s));

    keyring.stop();
    EXPECT_EQ(secrets.find(item("mail", "ann"), &items), Result::Unreachable);
    EXPECT_EQ(Secrets::shared().add(item("x", "y"), "z", {}), Result::Unreachable);
    // One that was never unlocked doesn't find what it has.
    keyring.start(false);
    EXPECT_EQ(secrets.find(item("mail", "ann"), &items), Result::Unreachable);
    EXPECT_EQ(secrets.find(item("mail", "nobody"), &items), Result::Unreachable);
    keyring.stop();
    keyring.start();
    ASSERT_EQ(secrets.find(item("mail", "ann"), &items), Result::Done);
    EXPECT_EQ(items[0].secret, "new");
    EXPECT_FALSE(appearsBelow(keyring.folder.filePath(u"data"_s), "new"));

    // What isn't in sight may yet be there, until every keyring is open.
    EXPECT_EQ(secrets.find(item("mail", "nobody"), &items), Result::NotFound);
    keyring.stop();
    const QString usual = keyring.folder.filePath(u"data/keyrings/login.keyring"_s);
    const QString other = keyring.folder.filePath(u"data/keyrings/other.keyring"_s);
    ASSERT_TRUE(QFile::rename(usual, other));
    keyring.start();
    EXPECT_EQ(secrets.find(item("mail", "ann"), &items), Result::NotInSight);
    EXPECT_EQ(secrets.put(item("mail", "nobody"), "1", {}), Result::Done);
    EXPECT_EQ(secrets.remove(item("mail", "nobody")), Result::Done);
    keyring.stop();
    // Nor does it mean anything that there is no keyring at all.
    ASSERT_TRUE(QFile::rename(other, keyring.folder.filePath(u"away"_s)) && QFile::remove(usual));
    keyring.start(false);
    EXPECT_EQ(secrets.find(item("mail", "ann"), &items), Result::NotInSight);

    // Without a record, and no way to make one, no store is taken.
    const QString mark = Containers::library() + u"/SecretService"_s;
    ASSERT_TRUE(QFile::remove(mark));
    const QString library = Containers::library();
    ASSERT_TRUE(QFile::rename(library, library + u'x'));
    QFile obstacle(library);
    ASSERT_TRUE(obstacle.open(QIODevice::WriteOnly));
    EXPECT_EQ(Secrets::shared().find(item("mail", "ann"), &items), Result::Unreachable);
    ASSERT_TRUE(obstacle.remove());
    ASSERT_TRUE(QFile::rename(library + u'x', library));

    // Another machine's choice isn't this one's, and stays valid there. Earlier ones named no machine.
    const auto choicesAfter = [&](const QByteArray &earlier) {
        QFile file(mark);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(earlier) > 0);
        file.close();
        Secrets::shared();
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    };
    const QByteArray both = choicesAfter("elsewhere\n");
    EXPECT_TRUE(both.startsWith("elsewhere\n") && both.size() > 20);
    EXPECT_EQ(choicesAfter(both), both);
    const QByteArray address = qgetenv("DBUS_SESSION_BUS_ADDRESS");
    qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    EXPECT_EQ(choicesAfter("chosen\n"), "chosen\n");
    EXPECT_FALSE(QFile::exists(library + u"/Secrets"_s));
    EXPECT_EQ(choicesAfter("elsewhere\n"), "elsewhere\n");
    EXPECT_EQ(Secrets::shared().add(item("mail", "zoe"), "1", {}), Result::Done);
    // Secrets that are in files stay there, whatever the bus offers.
    qputenv("DBUS_SESSION_BUS_ADDRESS", address);
    EXPECT_EQ(Secrets::shared().find(item("mail", "zoe"), &items), Result::Done);
    // Nor do they take the place of the service on a machine that has chosen it.
    EXPECT_EQ(choicesAfter(both), both);
    EXPECT_NE(Secrets::shared().find(item("mail", "zoe"), &items), Result::Done);
}

} // namespace
