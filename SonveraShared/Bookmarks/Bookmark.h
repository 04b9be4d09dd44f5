#pragma once

#include "InHouseLibrary/Foundation/Collections/KTNSSortedArray.h"
#include "InHouseLibrary/Foundation/Formats/KTNSJSON.h"
#include "InHouseLibrary/Foundation/Formats/KTNSXMLTree.h"
#include "InHouseLibrary/Foundation/Formats/XMLString.h"
#include "Platform/Formats/KeyedArchive.h"
#include "Platform/Kernel/MediaTime.h"

#include <QImage>

/// A moment of a memo, with a text and a JPEG picture where there are any.
///
/// Used as a value: callers make changed copies. Its picture is in memory, in a file, or both; a copy has it
/// in memory.
class Bookmark : public Object,
                 public KTNSComparing,
                 public KTNSDistanceMeasuring,
                 public KTNSJSONProtocol,
                 public XMLWriting,
                 public Archivable {
public:
    using Pointer = std::shared_ptr<Bookmark>;

    static QString generateUID();
    /// For one that other programs have made: always the same for the same content, which should tell all
    /// that the file says, so that no other file's has it.
    static QString uidForContent(const QByteArray &content);
    /// A null UID is replaced by a new one.
    static Pointer bookmarkWithTime(const MediaTime &time, const QString &text,
        const QByteArray &imageData = {}, const QString &uid = {});
    /// The position counts seconds; milliseconds are kept.
    static Pointer bookmarkWithPosition(
        double position, const QString &text, const QByteArray &imageData = {}, const QString &uid = {});

    const QString &uid() const { return m_uid; }
    void setUid(const QString &uid) { m_uid = uid; }
    const MediaTime &time() const { return m_time; }
    void setTime(const MediaTime &time) { m_time = time; }
    /// Null when there is none.
    const QString &text() const { return m_text; }
    void setText(const QString &text) { m_text = text; }
    /// The picture in memory, else the file's, which is read each time. Null when there is none, and, with an
    /// error, when it can't be read.
    QByteArray imageData(Error *error = nullptr) const;
    void setImageData(const QByteArray &data) { m_imageData = data; }
    QString imageFileName() const {
        const std::lock_guard lock(monitor());
        return m_imageFileName;
    }
    /// Only the last part of a path counts: a name can't lead out of the pictures folder.
    void setImageFileName(const QString &name);

    double position() const { return m_time.isNumeric() ? m_time.seconds() : 0; }
    double doubleValue() const { return position(); }
    bool isImageAvailable() const { return !imageFileName().isNull() || !m_imageData.isNull(); }
    QImage image() const;
    /// With time and text drawn on it.
    QImage imageWithText() const;

    Pointer bookmarkByChangingUID(const QString &uid) const;
    Pointer bookmarkByChangingTime(const MediaTime &time) const;
    Pointer bookmarkByChangingPosition(double position) const;
    Pointer bookmarkByChangingText(const QString &text) const;
    Pointer bookmarkByChangingImageData(const QByteArray &data) const;
    Pointer bookmarkByChangingImage(const QImage &image) const;
    /// Without a picture that has no file.
    Pointer bookmarkByLeavingPictureInFile() const;

    static QString relativeImageFilePath() { return u"Images"_s; }
    static QString absoluteImagesFilePath();
    /// Null for a null or empty name.
    static QString absoluteImageFilePathFromFileName(const QString &name);
    QString absoluteImageFilePath() const { return absoluteImageFilePathFromFileName(imageFileName()); }
    static bool createAbsoluteImagesFilePathIfNeeded(Error *error = nullptr);
    static QString randomImageFileName();
    /// Puts the picture into a file of its own, once. On failure it stays in memory only. From any thread;
    /// nothing else changes a bookmark that others have.
    bool writeImageDataToFile(Error *error = nullptr);

    int compare(const QVariant &other) const override;
    double distanceTo(const QVariant &other) const override;
    bool isEqualToBookmark(const Bookmark &other) const;
    bool isEqualToBookmark(const Bookmark &other, bool ignoreUID) const;
    /// While the function runs, comparisons on this thread ignore UIDs.
    static void withEqualIgnoresUID(const std::function<void()> &function);
    QString description() const override;

    /// "1:15 Intro", in one line.
    QString HTMLDescriptionIncludingMilliseconds(bool withMilliseconds) const;

    QString archivedClassName() const override { return u"Bookmark"_s; }
    void encodeWith(ArchiveEncoder &encoder) const override;
    bool initWith(ArchiveDecoder &decoder) override;
    bool KT_initWithDictionary(const QVariantMap &dictionary) override;
    QVariantMap KT_dictionaryRepresentationUsingManager(const KTNSJSONClassManager &manager) const override;
    void KT_appendDictionaryRepresentation(QVariantMap &dictionary) const;
    /// Null when the node describes no bookmark.
    static Pointer bookmarkWithXMLTreeNode(const KTNSXMLTreeNode &node);
    QString XMLString() const override;

private:
    Pointer keepingPicture(const Pointer &changed) const;

    QString m_uid;
    MediaTime m_time = MediaTime::zero();
    QString m_text;
    QByteArray m_imageData;
    /// Guarded by the monitor.
    QString m_imageFileName;
};

/// A text as it stands in one line: line breaks become blanks.
QString inOneLine(const QString &text);
