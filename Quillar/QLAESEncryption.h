#pragma once

#include "Quillar/QLEncryption.h"

#include <array>

#include <openssl/evp.h>

/// AES in counter mode with keys derived from the password, a salt and verifier in front of the data, and an
/// authentication code behind it. Written with 256-bit keys, read with any.
class QLAESEncryption : public QLEncryption {
public:
    static constexpr qsizetype authenticationCodeSize = 10;

    std::unique_ptr<QLEncryption> newObject() const override { return std::make_unique<QLAESEncryption>(); }
    quint64 encryptionType() const override { return 2; }
    bool recognizes(const QLEntryHeader &header) const override;
    void setEncryption(bool encrypted, QLEntryHeader &header) const override;
    bool discardsCRC() const override { return true; }
    bool usesCompressionMethodInEncryptionHeader() const override { return true; }

    std::optional<QByteArray> decryptNextData(const QByteArray &data, Error *error) override;
    std::optional<QByteArray> encryptNextData(const QByteArray &data, bool moreDataComing) override;
    bool canPasswordBeCorrect() override;
    bool canMACBeCorrect();
    bool isComplete() const override { return m_macStatus == MacStatus::Correct; }

    /// Empty when the system gives no random numbers.
    static QByteArray generateSalt(qsizetype length);

protected:
    void reset() override;

private:
    enum class MacStatus { Unknown, Correct, Wrong };
    template <typename T, void (*free)(T *)>
    struct Free {
        void operator()(T *context) const { free(context); }
    };
    template <typename T, void (*free)(T *)>
    using Owned = std::unique_ptr<T, Free<T, free>>;

    void setDecrypts(bool decrypts);
    qsizetype saltSize() const;
    bool computeKeys(const QByteArray &salt);
    bool processData(QByteArray &data);
    bool updateMAC(const QByteArray &data);
    QByteArray finalMAC();

    bool m_decrypts = false;
    /// The salt and the verifier, as they stand in front of the data.
    QByteArray m_encryptionHeader;
    QByteArray m_encryptionFooter;
    QByteArray m_passwordVerification;
    quint64 m_bytesProcessed = 0;
    MacStatus m_macStatus = MacStatus::Unknown;
    Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> m_cryptor;
    Owned<EVP_MAC_CTX, EVP_MAC_CTX_free> m_mac;
    quint64 m_counter = 0;
    /// Many blocks of the key stream at once: the cipher is far quicker that way.
    std::array<uchar, 4096> m_keyStream;
    size_t m_keyStreamPosition = sizeof m_keyStream;
};
