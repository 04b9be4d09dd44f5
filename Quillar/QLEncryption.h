#pragma once

#include "Platform/Kernel/Error.h"
#include "Quillar/QLEntryHeader.h"

#include <memory>
#include <vector>

/// Encrypts or decrypts the data of one entry, chunk by chunk, in one direction. This base changes nothing.
///
/// The header belongs to the caller and must outlive the object. One object of each scheme stands in a
/// registry, which answers the scheme that an entry uses.
class QLEncryption {
public:
    enum ErrorCode : qint64 { WrongPassword = 1, WrongAuthenticationCode = 2 };

    /// Adds a scheme unless one of its type is there. To be called before archives are used.
    static void registerEncryption(std::unique_ptr<const QLEncryption> scheme);
    static const std::vector<std::unique_ptr<const QLEncryption>> &encryptionClasses();
    static bool fileHasThisEncryption(const QLEntryHeader &header);
    /// 0 when no scheme recognises the header.
    static quint64 encryptionTypeFromHeader(const QLEntryHeader &header);
    static std::unique_ptr<QLEncryption> encryptionWithTypeFromHeader(
        QLEntryHeader &header, const QString &password);
    static std::unique_ptr<QLEncryption> encryptionWithType(
        quint64 type, const QString &password, QLEntryHeader &header);

    virtual ~QLEncryption() = default;

    virtual std::unique_ptr<QLEncryption> newObject() const { return std::make_unique<QLEncryption>(); }
    virtual quint64 encryptionType() const { return 0; }
    virtual bool recognizes(const QLEntryHeader &) const { return false; }
    /// Marks the header as that of an encrypted entry, or of a plain one.
    virtual void setEncryption(bool, QLEntryHeader &) const {}
    /// Whether the entry's CRC is written as 0 and not compared.
    virtual bool discardsCRC() const { return false; }
    /// Whether the CRC must be known before encrypting.
    virtual bool requiresCRCInHeader() const { return false; }
    virtual bool usesCompressionMethodInEncryptionHeader() const { return false; }

    /// Setting it begins anew.
    void setPassword(const QString &password);
    /// Begins anew with the password in another encoding that archives may have been made with. False when
    /// there is none left.
    virtual bool useOtherPasswordForm() { return false; }
    void adaptHeaderForEncryption(bool encrypted) { setEncryption(encrypted, *m_header); }

    /// The plain bytes of the next chunk; none with an error.
    virtual std::optional<QByteArray> decryptNextData(const QByteArray &data, Error *) { return data; }
    /// The bytes to store; none when the system gives no random numbers, or no keys follow from the password.
    virtual std::optional<QByteArray> encryptNextData(const QByteArray &data, bool) { return data; }
    /// True until enough was seen to tell.
    virtual bool canPasswordBeCorrect() { return true; }
    /// After the last chunk: whether everything that belongs to an encrypted entry has come, and was right.
    virtual bool isComplete() const { return true; }

    static bool errorWithCode(ErrorCode code, Error *error);

protected:
    virtual void reset() {}

    QString m_password;
    QLEntryHeader *m_header = nullptr;
};
