#include "Sonvera/Import/PendingImports.h"

#include "InHouseLibrary/Foundation/Addresses/UrlExtensions.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/Paths.h"
#include "Platform/Kernel/Values.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUuid>

#include <cstdio>

// An entry is a file that is named by its identifier. Nothing waits for the disk: what counts is the
// program's end, not the machine's.

namespace {
/// Of the entry's name, once its file is whole.
const QString fetchedSuffix = u".whole"_s;

QString folder() {
    return Containers::library() + u"/Imports"_s;
}

QString pathOf(const PendingImports::Entry &entry) {
    return folder() + u'/' + entry.identifier;
}

QString identifierIn(const QString &name) {
    return name.section(u'.', 0, 0);
}

void rename(const QString &from, const QString &to) {
    std::rename(from.toUtf8().constData(), to.toUtf8().constData());
}
} // namespace

PendingImports::Entry PendingImports::newEntry(const KTACAccount::Pointer &account, const RemoteFile &file) {
    return {QUuid::createUuid().toString(QUuid::WithoutBraces), account, file};
}

void PendingImports::add(const Entry &entry) {
    const RemoteFile &file = entry.file;
    QVariantMap values = {
        {u"Account"_s, entry.account->dictionaryForValuesWithCredential(false)},
        {u"Address"_s, KT_URLSettingUser(file.url, {}, {}).toString()},
        {u"Name"_s, file.name},
    };
    if (file.sizeInBytes)
        values.insert(u"Size"_s, *file.sizeInBytes);
    if (file.modificationDate)
        values.insert(u"Date"_s, QVariant::fromValue(*file.modificationDate));
    FileManager::defaultManager().createFolder(folder(), true);
    const QByteArray bytes = PropertyList::write(values, PropertyList::Format::Binary);
    // Whole or not at all.
    QFile fresh(pathOf(entry) + u".new"_s);
    if (fresh.open(QIODevice::WriteOnly) && fresh.write(bytes) == bytes.size() && fresh.flush())
        rename(fresh.fileName(), pathOf(entry));
    else
        fresh.remove();
}

QString PendingImports::placeForFile(const Entry &entry) {
    return pathOf(entry) + u".file."_s + Paths::pathExtension(fittingFileName(entry.file.name));
}

void PendingImports::didFetch(const Entry &entry) {
    rename(pathOf(entry), pathOf(entry) + fetchedSuffix);
}

void PendingImports::remove(const Entry &entry) {
    QFile::remove(placeForFile(entry));
    if (!QFile::remove(pathOf(entry) + fetchedSuffix))
        QFile::remove(pathOf(entry));
}

QList<PendingImports::Entry> PendingImports::all() {
    QList<Entry> entries;
    for (const QString &name : QDir(folder()).entryList(QDir::Files, QDir::Time | QDir::Reversed)) {
        const QString identifier = identifierIn(name);
        const bool isFetched = name == identifier + fetchedSuffix;
        if (name != identifier && !isFetched)
            continue;
        const QString path = folder() + u'/' + name;
        const QByteArray bytes = FileManager::defaultManager().contentsOfFile(path);
        if (bytes.isNull())
            continue;
        const QVariantMap values = PropertyList::read(bytes).toMap();
        Entry entry{identifier, KTACAccount::accountWithDictionary(values.value(u"Account"_s).toMap()),
            {Url::fromString(values.value(u"Address"_s).toString()), values.value(u"Name"_s).toString()},
            isFetched, QFileInfo(path).lastModified()};
        if (const QVariant size = values.value(u"Size"_s); size.isValid())
            entry.file.sizeInBytes = size.toULongLong();
        if (const QVariant date = values.value(u"Date"_s); isDate(date))
            entry.file.modificationDate = date.value<Date>();
        entries << entry;
    }
    return entries;
}

void PendingImports::removeLeftovers(const QSet<QString> &keptIdentifiers) {
    QDir imports(folder());
    const QStringList list = imports.entryList(QDir::Files, QDir::NoSort);
    const QSet<QString> names(list.begin(), list.end());
    for (const QString &name : names)
        if (const QString identifier = identifierIn(name); !keptIdentifiers.contains(identifier) &&
                                                           !names.contains(identifier) &&
                                                           !names.contains(identifier + fetchedSuffix))
            imports.remove(name);
}
