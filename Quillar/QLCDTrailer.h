#pragma once

#include "Quillar/QLSource.h"

#include <optional>

/// The record that ends an archive and says where its central directory is.
class QLCDTrailer {
public:
    static constexpr quint64 magicNumber = 0x06054B50;

    /// Searches backwards. None for an archive without entries, which begins with this record.
    static std::optional<quint64> offsetInData(const QLSource &data);
    static std::optional<QLCDTrailer> recordWithData(const QLSource &data);
    static std::optional<QLCDTrailer> recordWithArchivePath(const QString &path);
    static std::optional<QLCDTrailer> recordWithData(const QLSource &data, quint64 offset);

    quint64 thisDiskNumber = 0;
    quint64 diskNumberWithStartOfCentralDirectory = 0;
    quint64 numberOfCentralDirectoryEntriesOnThisDisk = 0;
    quint64 totalNumberOfCentralDirectoryEntries = 0;
    quint64 sizeOfCentralDirectory = 0;
    quint64 offsetOfStartOfCentralDirectory = 0;

    QString comment() const;
    /// A comment that is too long for the record is cut at a character.
    void setComment(const QString &comment);
    /// In the archive's bytes.
    quint64 commentLength() const { return static_cast<quint64>(m_comment.size()); }

    bool useZip64Extensions() const;
    QByteArray data() const;
    quint64 length() const { return 22 + commentLength(); }
    QString description() const;

private:
    // As stored, so that a comment in another encoding comes through an addition.
    QByteArray m_comment = QByteArrayLiteral("Archive created with Quillar");
};

/// The end record of archives that outgrow the plain one.
struct QLCDTrailer64 {
    static constexpr quint64 magicNumber = 0x06064B50;
    static std::optional<QLCDTrailer64> recordWithData(const QLSource &data, quint64 offset);
    static std::optional<QLCDTrailer64> recordWithArchivePath(const QString &path, quint64 offset);

    quint64 sizeOfTrailer = 44;
    quint64 versionMadeBy = 789;
    quint64 versionNeededToExtract = 45;
    quint64 thisDiskNumber = 0;
    quint64 diskNumberWithStartOfCentralDirectory = 0;
    quint64 numberOfCentralDirectoryEntriesOnThisDisk = 0;
    quint64 totalNumberOfCentralDirectoryEntries = 0;
    quint64 sizeOfCentralDirectory = 0;
    quint64 offsetOfStartOfCentralDirectory = 0;

    QByteArray data() const;
    quint64 length() const { return 56; }
    QString description() const;
};

/// Says where the Zip64 end record is; stands right before the plain end record.
struct QLCDTrailer64Locator {
    static constexpr quint64 magicNumber = 0x07064B50;
    static std::optional<QLCDTrailer64Locator> recordWithData(const QLSource &data, quint64 offset);
    /// The length is that of all from the plain end record on.
    static std::optional<QLCDTrailer64Locator> recordWithArchivePath(
        const QString &path, quint64 cdTrailerLength);

    quint64 diskNumberWithStartOfCentralDirectory = 0;
    quint64 offsetOfStartOfCentralDirectoryTrailer64 = 0;
    quint64 numberOfDisks = 1;

    QByteArray data() const;
    quint64 length() const { return 20; }
    QString description() const;
};
