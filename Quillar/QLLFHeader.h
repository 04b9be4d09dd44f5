#pragma once

#include "Quillar/QLEntryHeader.h"
#include "Quillar/QLSource.h"

/// The local header that stands in front of each entry's data.
class QLLFHeader : public QLEntryHeader {
public:
    static constexpr quint64 magicNumber = 0x04034B50;

    static std::optional<QLLFHeader> recordWithData(const QLSource &data, quint64 offset);
    static std::optional<QLLFHeader> recordWithArchivePath(const QString &path, quint64 offset);

    /// Puts both sizes into a Zip64 block whatever they become, so that the header keeps its length when it
    /// is written before they are known.
    void reserveZip64Extensions();

    void parseZip64ExtraField() { walkExtraField({&m_uncompressedSize, &m_compressedSize}, true); }
    QByteArray data();
    quint64 length();
    QString description() const;

private:
    QList<quint64> zip64Values() const override { return {m_uncompressedSize, m_compressedSize}; }
    bool needsZip64Block(quint64 value) const override {
        return m_reservesZip64 || QLEntryHeader::needsZip64Block(value);
    }

    bool m_reservesZip64 = false;
};
