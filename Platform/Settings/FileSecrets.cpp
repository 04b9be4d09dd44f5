#include "Platform/Settings/FileSecrets.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/Values.h"
#include "Platform/Settings/AesGcm.h"

// The file: the encrypted property list of the items.

namespace {

bool writePrivately(const QByteArray &data, const QString &path) {
    return FileManager::defaultManager().writeFile(data, path, nullptr, {{FileAttribute::permissions, 0600}});
}

bool hasAll(const Secrets::Item &item, const Secrets::Attributes &attributes) {
    for (auto pair = attributes.cbegin(); pair != attributes.cend(); ++pair) {
        if (item.attributes.value(pair.key()) != pair.value() || !item.attributes.contains(pair.key()))
            return false;
    }
    return true;
}

} // namespace

QByteArray FileSecrets::keyForWriting() const {
    FileManager &files = FileManager::defaultManager();
    Error error;
    QByteArray key = files.contentsOfFile(keyPath(), &error);
    if (key.size() == AesGcm::keySize)
        return key;
    if (key.isNull() ? !error.isNoSuchFile() : !setAside(keyPath()))
        return {};
    key = AesGcm::randomBytes(AesGcm::keySize);
    return files.createFolder(m_folder, true, {{FileAttribute::permissions, 0700}}) &&
                   writePrivately(key, keyPath())
               ? key
               : QByteArray();
}

bool FileSecrets::load(QList<Entry> *entries) const {
    FileManager &files = FileManager::defaultManager();
    Error error;
    const QByteArray data = files.contentsOfFile(itemsPath(), &error);
    if (data.isNull())
        return error.isNoSuchFile();
    const QByteArray key = files.contentsOfFile(keyPath());
    if (key.isNull())
        return false;
    const QVariant list =
        key.size() == AesGcm::keySize ? PropertyList::read(AesGcm::decrypt(data, key)) : QVariant();
    if (!isList(list))
        return setAside(itemsPath());
    for (const QVariant &element : list.toList()) {
        const QVariantMap map = element.toMap();
        Entry entry;
        const QVariantMap attributes = map.value(u"attributes"_s).toMap();
        for (auto pair = attributes.cbegin(); pair != attributes.cend(); ++pair)
            entry.attributes.insert(pair.key(), pair.value().toString());
        entry.secret = map.value(u"secret"_s).toByteArray();
        entry.label = map.value(u"label"_s).toString();
        entries->append(entry);
    }
    return true;
}

Secrets::Result FileSecrets::save(const QList<Entry> &entries) const {
    QVariantList list;
    for (const Entry &entry : entries) {
        QVariantMap attributes;
        for (auto pair = entry.attributes.cbegin(); pair != entry.attributes.cend(); ++pair)
            attributes.insert(pair.key(), pair.value());
        list.append(QVariantMap{
            {u"attributes"_s, attributes}, {u"secret"_s, entry.secret}, {u"label"_s, entry.label}});
    }
    const QByteArray key = keyForWriting();
    const QByteArray data =
        key.isNull() ? QByteArray()
                     : AesGcm::encrypt(PropertyList::write(list, PropertyList::Format::Binary), key);
    return !data.isNull() && writePrivately(data, itemsPath()) ? Result::Done : Result::Unreachable;
}

Secrets::Result FileSecrets::add(
    const Attributes &attributes, const QByteArray &secret, const QString &label) {
    const std::lock_guard lock(m_mutex);
    QList<Entry> entries;
    if (!load(&entries))
        return Result::Unreachable;
    for (const Entry &entry : entries) {
        if (entry.attributes == attributes)
            return Result::Exists;
    }
    entries.append({{attributes, secret}, label});
    return save(entries);
}

Secrets::Result FileSecrets::find(const Attributes &attributes, QList<Item> *items) {
    const std::lock_guard lock(m_mutex);
    QList<Entry> entries;
    if (!load(&entries))
        return Result::Unreachable;
    items->clear();
    for (const Entry &entry : entries) {
        if (hasAll(entry, attributes))
            items->append(entry);
    }
    return items->isEmpty() ? Result::NotFound : Result::Done;
}

Secrets::Result FileSecrets::update(
    const Attributes &attributes, const QByteArray &secret, const Attributes &changed) {
    const std::lock_guard lock(m_mutex);
    QList<Entry> entries;
    if (!load(&entries))
        return Result::Unreachable;
    for (Entry &entry : entries) {
        if (!hasAll(entry, attributes))
            continue;
        entry.secret = secret;
        entry.attributes.insert(changed);
        return save(entries);
    }
    return Result::NotFound;
}

Secrets::Result FileSecrets::remove(const Attributes &attributes) {
    const std::lock_guard lock(m_mutex);
    QList<Entry> entries;
    if (!load(&entries))
        return Result::Unreachable;
    const auto removed = entries.removeIf([&](const Entry &entry) { return hasAll(entry, attributes); });
    return removed ? save(entries) : Result::NotFound;
}
