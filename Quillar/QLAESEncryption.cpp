#include "Quillar/QLAESEncryption.h"

#include <QtEndian>

#include <cstring>

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/params.h>
#include <openssl/rand.h>

namespace {
constexpr qsizetype verifierSize = 2;
constexpr int iterations = 1000;
constexpr size_t blockSize = 16;

const uchar *unsignedBytes(const QByteArray &data) {
    return reinterpret_cast<const uchar *>(data.constData());
}
} // namespace

bool QLAESEncryption::recognizes(const QLEntryHeader &header) const {
    return header.compressionMethod() == QLEntryHeader::AESMethod && header.encryptionHeader();
}

void QLAESEncryption::setEncryption(bool encrypted, QLEntryHeader &header) const {
    const quint64 flags = header.generalPurposeBitFlag() & ~quint64(QLEntryHeader::Encrypted);
    if (!encrypted) {
        header.setGeneralPurposeBitFlag(flags);
        header.setEncryptionHeader({});
        return;
    }
    header.setGeneralPurposeBitFlag(
        (flags & ~quint64(QLEntryHeader::StronglyEncrypted)) | QLEntryHeader::Encrypted);
    QLEncryptionHeader record;
    record.type = QLEncryptionHeader::AES;
    record.encryptionMethod = 3;
    record.keyBitLength = 256;
    record.version = 2;
    record.compressionMethod = header.compressionMethod();
    header.setEncryptionHeader(record);
    header.setCompressionMethod(QLEntryHeader::AESMethod);
}

void QLAESEncryption::reset() {
    m_encryptionHeader.clear();
    m_encryptionFooter.clear();
    m_passwordVerification.clear();
    m_bytesProcessed = 0;
    m_macStatus = MacStatus::Unknown;
    m_cryptor.reset();
    m_mac.reset();
    m_counter = 0;
    m_keyStreamPosition = m_keyStream.size();
}

void QLAESEncryption::setDecrypts(bool decrypts) {
    if (std::exchange(m_decrypts, decrypts) != decrypts)
        reset();
}

qsizetype QLAESEncryption::saltSize() const {
    const quint64 strength =
        m_header->encryptionHeader() ? m_header->encryptionHeader()->encryptionMethod : 0;
    return strength >= 1 && strength <= 3 ? 4 + 4 * static_cast<qsizetype>(strength) : 0;
}

QByteArray QLAESEncryption::generateSalt(qsizetype length) {
    QByteArray salt(length, Qt::Uninitialized);
    return RAND_bytes(reinterpret_cast<uchar *>(salt.data()), static_cast<int>(length)) == 1 ? salt
                                                                                             : QByteArray();
}

bool QLAESEncryption::computeKeys(const QByteArray &salt) {
    if (!m_passwordVerification.isEmpty())
        return true;
    if (m_password.isNull() || salt.isEmpty())
        return false;
    const qsizetype keySize = 2 * salt.size();
    const QByteArray password = m_password.toUtf8();
    QByteArray keys(2 * keySize + verifierSize, Qt::Uninitialized);
    if (PKCS5_PBKDF2_HMAC_SHA1(password.constData(), static_cast<int>(password.size()), unsignedBytes(salt),
            static_cast<int>(salt.size()), iterations, static_cast<int>(keys.size()),
            reinterpret_cast<uchar *>(keys.data())) != 1)
        return false;

    m_cryptor.reset(EVP_CIPHER_CTX_new());
    const EVP_CIPHER *cipher = keySize == 16   ? EVP_aes_128_ecb()
                               : keySize == 24 ? EVP_aes_192_ecb()
                                               : EVP_aes_256_ecb();
    char digest[] = "SHA1";
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0), OSSL_PARAM_construct_end()};
    const Owned<EVP_MAC, EVP_MAC_free> mac(EVP_MAC_fetch(nullptr, "HMAC", nullptr));
    m_mac.reset(EVP_MAC_CTX_new(mac.get()));
    const bool ready =
        EVP_EncryptInit_ex(m_cryptor.get(), cipher, nullptr, unsignedBytes(keys), nullptr) == 1 &&
        EVP_CIPHER_CTX_set_padding(m_cryptor.get(), 0) == 1 &&
        EVP_MAC_init(m_mac.get(), unsignedBytes(keys) + keySize, static_cast<size_t>(keySize), parameters) ==
            1;
    if (ready)
        m_passwordVerification = keys.right(verifierSize);
    OPENSSL_cleanse(keys.data(), static_cast<size_t>(keys.size()));
    return ready;
}

bool QLAESEncryption::processData(QByteArray &data) {
    auto at = reinterpret_cast<uchar *>(data.data());
    auto left = static_cast<size_t>(data.size());
    while (left > 0) {
        if (m_keyStreamPosition == m_keyStream.size()) {
            // The counter is little-endian and begins with 1.
            m_keyStream.fill(0);
            for (size_t block = 0; block < m_keyStream.size(); block += blockSize)
                qToLittleEndian(++m_counter, m_keyStream.data() + block);
            int length = 0;
            if (EVP_EncryptUpdate(m_cryptor.get(), m_keyStream.data(), &length, m_keyStream.data(),
                    static_cast<int>(m_keyStream.size())) != 1)
                return false;
            m_keyStreamPosition = 0;
        }
        const size_t count = std::min(left, m_keyStream.size() - m_keyStreamPosition);
        const uchar *key = m_keyStream.data() + m_keyStreamPosition;
        for (size_t index = 0; index < count; ++index)
            at[index] ^= key[index];
        at += count;
        left -= count;
        m_keyStreamPosition += count;
    }
    return true;
}

bool QLAESEncryption::updateMAC(const QByteArray &data) {
    return EVP_MAC_update(m_mac.get(), unsignedBytes(data), static_cast<size_t>(data.size())) == 1;
}

QByteArray QLAESEncryption::finalMAC() {
    uchar code[EVP_MAX_MD_SIZE];
    size_t length = 0;
    if (EVP_MAC_final(m_mac.get(), code, &length, sizeof code) != 1)
        return {};
    return QByteArray(reinterpret_cast<const char *>(code), authenticationCodeSize);
}

std::optional<QByteArray> QLAESEncryption::encryptNextData(const QByteArray &data, bool moreDataComing) {
    setDecrypts(false);
    QByteArray output;
    if (m_encryptionHeader.isEmpty()) {
        const QByteArray salt = generateSalt(saltSize());
        if (!computeKeys(salt))
            return {};
        m_encryptionHeader = salt + m_passwordVerification;
        output = m_encryptionHeader;
    }
    QByteArray cipherText = data;
    if (!processData(cipherText) || !updateMAC(cipherText))
        return {};
    output += cipherText;
    if (!moreDataComing) {
        const QByteArray code = finalMAC();
        if (code.isEmpty())
            return {};
        m_macStatus = MacStatus::Correct;
        output += code;
    }
    return output;
}

std::optional<QByteArray> QLAESEncryption::decryptNextData(const QByteArray &data, Error *error) {
    setDecrypts(true);
    const qsizetype headerSize = saltSize() + verifierSize;
    const qsizetype taken = std::min(headerSize - m_encryptionHeader.size(), data.size());
    m_encryptionHeader += data.left(taken);
    if (!canPasswordBeCorrect()) {
        errorWithCode(WrongPassword, error);
        return {};
    }
    if (m_encryptionHeader.size() < headerSize)
        return QByteArray("");

    const auto around = static_cast<quint64>(headerSize + authenticationCodeSize);
    const quint64 cipherTextSize = std::max(m_header->compressedSize(), around) - around;
    const quint64 remaining = cipherTextSize - m_bytesProcessed;
    const auto left = static_cast<quint64>(data.size() - taken);
    QByteArray cipherText = data.mid(taken, static_cast<qsizetype>(std::min(left, remaining)));
    m_encryptionFooter += data.mid(taken + cipherText.size());
    m_bytesProcessed += static_cast<quint64>(cipherText.size());
    if (!updateMAC(cipherText) || !canMACBeCorrect()) {
        errorWithCode(WrongAuthenticationCode, error);
        return {};
    }
    if (!processData(cipherText)) {
        errorWithCode(WrongAuthenticationCode, error);
        return {};
    }
    return cipherText;
}

bool QLAESEncryption::canPasswordBeCorrect() {
    const qsizetype saltSize = this->saltSize();
    if (m_encryptionHeader.size() < saltSize + verifierSize)
        return true;
    return computeKeys(m_encryptionHeader.left(saltSize)) &&
           m_encryptionHeader.mid(saltSize) == m_passwordVerification;
}

bool QLAESEncryption::canMACBeCorrect() {
    if (m_macStatus == MacStatus::Unknown && m_encryptionFooter.size() >= authenticationCodeSize) {
        const QByteArray code = finalMAC();
        const bool matches = m_encryptionFooter.size() == code.size() &&
                             CRYPTO_memcmp(code.constData(), m_encryptionFooter.constData(),
                                 static_cast<size_t>(code.size())) == 0;
        m_macStatus = matches ? MacStatus::Correct : MacStatus::Wrong;
    }
    return m_macStatus != MacStatus::Wrong;
}
