/*
 * Encrypts and decrypts byte arrays with AES-256-GCM through OpenSSL. What encrypt() returns is
 * laid out as nonce, tag, ciphertext, and decrypt() takes that same layout apart. Both want a key
 * of keySize bytes, such as keyFromPassword() derives. A null array stands for failure throughout.
 */
#include "Platform/Settings/AesGcm.h"

#include <memory>

#include <openssl/evp.h>
#include <openssl/rand.h>

namespace {

constexpr int nonceSize = 12;
constexpr int tagSize = 16;
constexpr int headSize = nonceSize + tagSize;
// Goes into the derived key: with another count, the same password and salt give another key, and
// data encrypted before no longer opens.
constexpr int passwordRounds = 100000;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

unsigned char *bytes(QByteArray &data) {
    return reinterpret_cast<unsigned char *>(data.data());
}
const unsigned char *bytes(const QByteArray &data) {
    return reinterpret_cast<const unsigned char *>(data.constData());
}

} // namespace

QByteArray AesGcm::randomBytes(int size) {
    QByteArray random(size, Qt::Uninitialized);
    return RAND_bytes(bytes(random), size) == 1 ? random : QByteArray();
}

QByteArray AesGcm::keyFromPassword(const QByteArray &password, const QByteArray &salt) {
    QByteArray key(keySize, Qt::Uninitialized);
    const bool isDone = PKCS5_PBKDF2_HMAC(password.constData(), int(password.size()), bytes(salt),
                            int(salt.size()), passwordRounds, EVP_sha256(), keySize, bytes(key)) == 1;
    return isDone ? key : QByteArray();
}

QByteArray AesGcm::encrypt(const QByteArray &plain, const QByteArray &key) {
    // A fresh nonce for each call, since GCM must not meet one twice under the same key.
    QByteArray out = randomBytes(nonceSize);
    if (out.isEmpty() || key.size() != keySize)
        return {};
    // Resizing keeps the nonce in front: 5 plain bytes make 12 + 16 + 5 = 33.
    out.resize(headSize + plain.size());
    const Cipher cipher(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
    int size = 0;
    const bool isDone =
        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(out)) == 1 &&
        EVP_EncryptUpdate(cipher.get(), bytes(out) + headSize, &size, bytes(plain), int(plain.size())) == 1 &&
        EVP_EncryptFinal_ex(cipher.get(), bytes(out) + headSize + size, &size) == 1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tagSize, bytes(out) + nonceSize) == 1;
    return isDone ? out : QByteArray();
}

QByteArray AesGcm::decrypt(const QByteArray &data, const QByteArray &key) {
    if (data.size() < headSize || key.size() != keySize)
        return {};
    QByteArray plain(data.size() - headSize, Qt::Uninitialized);
    QByteArray tag = data.sliced(nonceSize, tagSize);
    const Cipher cipher(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
    int size = 0;
    // The tag has to be set before the final step, which compares it. The plain bytes are written
    // earlier, so they are handed out only if that step succeeds.
    const bool isSound =
        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(data)) == 1 &&
        EVP_DecryptUpdate(cipher.get(), bytes(plain), &size, bytes(data) + headSize, int(plain.size())) ==
            1 &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tagSize, bytes(tag)) == 1 &&
        EVP_DecryptFinal_ex(cipher.get(), bytes(plain) + size, &size) == 1;
    return isSound ? plain : QByteArray();
}
