#pragma once

#include "Quillar/QLEncryption.h"

#include <array>

/// The cipher that zip archives had first: three keys, and twelve bytes in front of the data by which a wrong
/// password mostly shows.
///
/// The password counts in UTF-8. Some archives were made with the low bytes of its characters instead.
class QLTraditionalEncryption : public QLEncryption {
public:
    std::unique_ptr<QLEncryption> newObject() const override {
        return std::make_unique<QLTraditionalEncryption>();
    }
    quint64 encryptionType() const override { return 1; }
    bool recognizes(const QLEntryHeader &header) const override;
    void setEncryption(bool encrypted, QLEntryHeader &header) const override;
    bool requiresCRCInHeader() const override { return true; }
    bool useOtherPasswordForm() override;

    std::optional<QByteArray> decryptNextData(const QByteArray &data, Error *error) override;
    std::optional<QByteArray> encryptNextData(const QByteArray &data, bool moreDataComing) override;
    bool canPasswordBeCorrect() override;
    bool isComplete() const override { return m_headerCount == m_encryptionHeader.size(); }

protected:
    void reset() override;

private:
    void updateKeys(uchar plain);
    uchar nextKeyByte() const;

    std::array<quint32, 3> m_keys = {};
    std::array<uchar, 12> m_encryptionHeader = {};
    size_t m_headerCount = 0;
    bool m_usesLowBytes = false;
};
