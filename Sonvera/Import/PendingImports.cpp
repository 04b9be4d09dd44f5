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
const QString fetchedSuffix = u".fetched"_s;

QString folder() {
    return Containers::library() + u"/Imports"_s;
}

/// Without waiting for the disk: what counts is the program's end, not the machine's. Whole or not at all.
void write(const QString &name, const QByteArray &contents) {
    const QString path = folder() + u'/' + name;
    QFile file(path + u".new"_s);
    if (file.open(QIODevice::WriteOnly) && file.write(contents) == contents.size() && file.flush())
        std::rename(file.fileName().toUtf8().constData(), path.toUtf8().constData());
}
} // namespace

QString PendingImports::add(const KTACAccount::Pointer &account, const RemoteFile &file) {
    const QString identifier = QUuid::createUuid().toString(QUuid::WithoutBraces);
    QVariantMap values = {
        {u"Account"_s, account->dictionaryForValuesWithCredential(false)},
        {u"Address"_s, KT_URLSettingUser(file.url, {}, {}).toString()},
        {u"Name"_s, file.name},
    };
    if (file.sizeInBytes)
        values.insert(u"Size"_s, *file.sizeInBytes);
    if (file.modificationDate)
        values.insert(u"Date"_s, QVariant::fromValue(*file.modificationDate));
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
        Entry entry{name, KTACAccount::accountWithDictionary(values.value(u"Account"_s).toMap()),
            {Url::fromString(values.value(u"Address"_s).toString()), values.value(u"Name"_s).toString()},
            fetchedPath.isNull() ? QString() : QString::fromUtf8(fetchedPath),
            QFileInfo(path).lastModified()};
        if (const QVariant size = values.value(u"Size"_s); size.isValid())
            entry.file.sizeInBytes = size.toULongLong();
        if (const QVariant date = values.value(u"Date"_s); isDate(date))
            entry.file.modificationDate = date.value<Date>();
        entries << entry;
    }
    return entries;
}
