#include "Sonvera/Import/PendingImports.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/Values.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUuid>

#include <cstdio>

namespace {
const QString fetchedSuffix = QStringLiteral(".fetched");

QString folder() {
    return Containers::library() + QStringLiteral("/Imports");
}

/// Without waiting for the disk: what counts is the program's end, not the machine's. Whole or not at all.
void write(const QString &name, const QByteArray &contents) {
    const QString path = folder() + u'/' + name;
    QFile file(path + QStringLiteral(".new"));
    if (file.open(QIODevice::WriteOnly) && file.write(contents) == contents.size() && file.flush())
        std::rename(file.fileName().toUtf8().constData(), path.toUtf8().constData());
}
} // namespace

QString PendingImports::add(const KTACAccount::Pointer &account, const RemoteFile &file) {
    const QString identifier = QUuid::createUuid().toString(QUuid::WithoutBraces);
    QVariantMap values = {
        {QStringLiteral("Account"), account->dictionaryForValuesWithCredential(false)},
        {QStringLiteral("Address"), KT_URLSettingUser(file.url, {}, {}).toString()},
        {QStringLiteral("Name"), file.name},
    };
    if (file.sizeInBytes)
        values.insert(QStringLiteral("Size"), *file.sizeInBytes);
    if (file.modificationDate)
        values.insert(QStringLiteral("Date"), QVariant::fromValue(*file.modificationDate));
    FileManager::defaultManager().createFolder(folder(), true);
    write(identifier, PropertyList::write(values, PropertyList::Format::Binary));
    return identifier;
}

void PendingImports::didFetch(const QString &identifier, const QString &path) {
    write(identifier + fetchedSuffix, path.toUtf8());
}

void PendingImports::remove(const QString &identifier) {
    QFile::remove(folder() + u'/' + identifier);
    QFile::remove(folder() + u'/' + identifier + fetchedSuffix);
}

QList<PendingImports::Entry> PendingImports::all() {
    QList<Entry> entries;
    const FileManager &files = FileManager::defaultManager();
    for (const QString &name : QDir(folder()).entryList(QDir::Files, QDir::Time | QDir::Reversed)) {
        if (name.contains(u'.'))
            continue;
        const QString path = folder() + u'/' + name;
        const QVariantMap values = PropertyList::readFile(path).toMap();
        const QByteArray fetchedPath = files.contentsOfFile(path + fetchedSuffix);
        Entry entry{name, KTACAccount::accountWithDictionary(values.value(QStringLiteral("Account")).toMap()),
            {Url::fromString(values.value(QStringLiteral("Address")).toString()),
                values.value(QStringLiteral("Name")).toString()},
            fetchedPath.isNull() ? QString() : QString::fromUtf8(fetchedPath),
            QFileInfo(path).lastModified()};
        if (const QVariant size = values.value(QStringLiteral("Size")); size.isValid())
            entry.file.sizeInBytes = size.toULongLong();
        if (const QVariant date = values.value(QStringLiteral("Date")); isDate(date))
            entry.file.modificationDate = date.value<Date>();
        entries << entry;
    }
    return entries;
}
