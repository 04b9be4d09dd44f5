#include "Platform/Settings/FileSecrets.h"

#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/Values.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

// The file: nonce, authentication tag, then the encrypted property list of the items (AES-256-GCM).

namespace {

constexpr int keySize = 32;
constexpr int nonceSize = 12;
constexpr int tagSize = 16;
constexpr int headSize = nonceSize + tagSize;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

unsigned char *bytes(QByteArray &data) {
    return reinterpret_cast<unsigned char *>(data.data());
}
const unsigned char *bytes(const QByteArray &data) {
    return reinterpret_cast<const unsigned char *>(data.constData());
}

QByteArray randomBytes(int size) {
    QByteArray random(size, Qt::Uninitialized);
    return RAND_bytes(bytes(random), size) == 1 ? random : QByteArray();
}

QByteArray encrypted(const QByteArray &plain, const QByteArray &key) {
    QByteArray out = randomBytes(nonceSize);
    if (out.isEmpty())
        return {};
    out.resize(headSize + plain.size());
    const Cipher cipher(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
    int size = 0;
    const bool isDone =
        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(out)) == 1 &&
        EVP_EncryptUpdate(cipher.get(), bytes(out) + headSize, &size, bytes(plain), plain.size()) == 1 &&
        EVP_EncryptFinal_ex(cipher.get(), bytes(out) + headSize + size, &size) == 1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tagSize, bytes(out) + nonceSize) == 1;
    return isDone ? out : QByteArray();
}

/// Null when the data was changed or belongs to another key.
QByteArray decrypted(QByteArray data, const QByteArray &key) {
    if (data.size() < headSize)
        return {};
    QByteArray plain(data.size() - headSize, Qt::Uninitialized);
    const Cipher cipher(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
    int size = 0;
    const bool isSound =
        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(data)) == 1 &&
        EVP_DecryptUpdate(cipher.get(), bytes(plain), &size, bytes(data) + headSize, plain.size()) == 1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tagSize, bytes(data) + nonceSize) == 1 &&
        EVP_DecryptFinal_ex(cipher.get(), bytes(plain) + size, &size) == 1;
    return isSound ? plain : QByteArray();
}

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
    if (key.size() == keySize)
        return key;
    if (key.isNull() ? !error.isNoSuchFile() : !setAside(keyPath()))
        return {};
    key = randomBytes(keySize);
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
    const QVariant list = key.size() == keySize ? PropertyList::read(decrypted(data, key)) : QVariant();
    if (!isList(list))
        return setAside(itemsPath());
    for (const QVariant &element : list.toList()) {
        const QVariantMap map = element.toMap();
        Entry entry;
        const QVariantMap attributes = map.value(QStringLiteral("attributes")).toMap();
        for (auto pair = attributes.cbegin(); pair != attributes.cend(); ++pair)
            entry.attributes.insert(pair.key(), pair.value().toString());
        entry.secret = map.value(QStringLiteral("secret")).toByteArray();
        entry.label = map.value(QStringLiteral("label")).toString();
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
        list.append(QVariantMap{{QStringLiteral("attributes"), attributes},
            {QStringLiteral("secret"), entry.secret}, {QStringLiteral("label"), entry.label}});
    }
    const QByteArray key = keyForWriting();
    const QByteArray data =
        key.isNull() ? QByteArray() : encrypted(PropertyList::write(list, PropertyList::Format::Binary), key);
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
