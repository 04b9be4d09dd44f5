#include "Sonvera/Sending/PendingSends.h"

#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFile>

namespace {
QString folder() {
    return Containers::library() + QStringLiteral("/Sends");
}

/// A memo can be on its way to several accounts.
QString pathOf(const PendingSends::Entry &entry) {
    const QByteArray name = (entry.memo + u'\n' + entry.account).toUtf8();
    return folder() + u'/' +
           QString::fromLatin1(QCryptographicHash::hash(name, QCryptographicHash::Sha256).toHex());
}
} // namespace

void PendingSends::write(const Entry &entry) {
    FileManager &files = FileManager::defaultManager();
    files.createFolder(folder(), true);
    const QVariantMap values = {{QStringLiteral("Memo"), entry.memo},
        {QStringLiteral("Account"), entry.account},
        {QStringLiteral("Name"), entry.name.isNull() ? QStringLiteral("") : entry.name},
        {QStringLiteral("Copy"), entry.copyName.isNull() ? QStringLiteral("") : entry.copyName}};
    files.writeFile(PropertyList::write(values, PropertyList::Format::Binary), pathOf(entry));
}

void PendingSends::remove(const Entry &entry) {
    QFile::remove(pathOf(entry));
}

QList<PendingSends::Entry> PendingSends::all() {
    QList<Entry> entries;
    for (const QString &name : QDir(folder()).entryList(QDir::Files, QDir::Time | QDir::Reversed)) {
        const QVariantMap values = PropertyList::readFile(folder() + u'/' + name).toMap();
        const Entry entry{values[QStringLiteral("Memo")].toString(),
            values[QStringLiteral("Account")].toString(), values[QStringLiteral("Name")].toString(),
            values[QStringLiteral("Copy")].toString()};
        if (!entry.memo.isEmpty())
            entries << entry;
    }
    return entries;
}
