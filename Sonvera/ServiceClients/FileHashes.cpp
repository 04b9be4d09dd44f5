/*
 * Hashes local files in the forms in which services report theirs. readBlocks walks through a
 * DiskFile and hands its bytes to a lambda, which keeps the running state of one hash from block
 * to block. The result is used only if the end was reached, so a part of a file never passes for
 * the whole.
 */
#include "Sonvera/ServiceClients/FileHashes.h"

#include <QCryptographicHash>

#include <algorithm>
#include <array>
#include <functional>

#include <openssl/evp.h>

namespace {
// 4194304 bytes, the block of Dropbox's scheme. Another size would change dropboxContentHash, but
// not the other two, which don't depend on where the blocks are cut.
constexpr quint64 blockSize = 4 << 20;

/// False when the file can't be read to its end.
bool readBlocks(const DiskFile &file, const std::function<void(const QByteArray &block)> &take) {
    const auto size = file.size();
    for (quint64 place = 0; size && place < *size; place += blockSize) {
        const QByteArray block = file.readAt(place, std::min(blockSize, *size - place));
        if (block.isNull())
            return false;
        take(block);
    }
    // An empty file has a size of 0, so it counts as read and gets the hash of no bytes.
    return size.has_value();
}
} // namespace

Sha1::Sha1()
    : m_context(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
    EVP_DigestInit_ex(m_context.get(), EVP_sha1(), nullptr);
}

void Sha1::add(const QByteArray &bytes) {
    EVP_DigestUpdate(m_context.get(), bytes.constData(), static_cast<size_t>(bytes.size()));
}

QByteArray Sha1::result() {
    QByteArray digest(EVP_MAX_MD_SIZE, Qt::Uninitialized);
    unsigned size = 0;
    EVP_DigestFinal_ex(m_context.get(), reinterpret_cast<unsigned char *>(digest.data()), &size);
    return digest.first(size);
}

QString dropboxContentHash(const DiskFile &file) {
    constexpr auto method = QCryptographicHash::Sha256;
    QCryptographicHash whole(method);
    const bool isRead = readBlocks(
        file, [&](const QByteArray &block) { whole.addData(QCryptographicHash::hash(block, method)); });
    return isRead ? QString::fromLatin1(whole.result().toHex()) : QString();
}

QString quickXorHash(const DiskFile &file) {
    // Each byte goes 11 bits further into a ring of 160 bits, so every 160th goes to the same place.
    constexpr size_t bits = 160, shift = 11;
    // XOR works in any order, so bytes that share a place are first gathered in one cell. The
    // shifting is then done 160 times, not once for each byte.
    std::array<quint8, bits> sums = {};
    size_t index = 0;
    quint64 length = 0;
    const bool isRead = readBlocks(file, [&](const QByteArray &block) {
        length += static_cast<quint64>(block.size());
        for (const char byte : block) {
            sums[index] ^= static_cast<quint8>(byte);
            index = index + 1 == bits ? 0 : index + 1;
        }
    });
    if (!isRead)
        return {};
    std::array<quint8, bits / 8> ring = {};
    for (size_t place = 0; place < bits; ++place) {
        const size_t bit = place * shift % bits;
        // Cell 15 starts at bit 165 % 160 = 5, so its upper 5 bits go over into the next byte.
        // Cell 29 starts at bit 159, and its upper 7 bits go round from byte 19 to byte 0.
        const unsigned value = unsigned(sums[place]) << bit % 8;
        ring[bit / 8] ^= static_cast<quint8>(value);
        ring[(bit / 8 + 1) % ring.size()] ^= static_cast<quint8>(value >> 8);
    }
    // The end takes the length, the lowest byte first.
    for (size_t byte = 0; byte < sizeof(quint64); ++byte)
        ring[ring.size() - sizeof(quint64) + byte] ^= static_cast<quint8>(length >> 8 * byte);
    return QString::fromLatin1(
        QByteArray(reinterpret_cast<const char *>(ring.data()), ring.size()).toBase64());
}

QString sha1Hash(const DiskFile &file) {
    Sha1 whole;
    const bool isRead = readBlocks(file, [&](const QByteArray &block) { whole.add(block); });
    return isRead ? QString::fromLatin1(whole.result().toHex()) : QString();
}
