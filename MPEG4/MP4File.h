#pragma once

#include "MPEG4/Document.h"
#include "MPEG4/MP4MetadataItem.h"
#include "MPEG4/MP4Subtitle.h"
#include "Platform/Kernel/Url.h"

#include <QSize>

#include <memory>

/// A moment of the file with a title and a picture.
struct MP4Chapter {
    /// In seconds from the start.
    double position = 0;
    QString title;
    /// Null when there is none.
    QByteArray imageData;
};

/// A memo's MPEG-4 file as an object: its metadata items, chapters and subtitle.
///
/// Open, change, close: changes reach the file when it is closed, all or none of them, and what wasn't closed
/// isn't saved. One thread at a time.
class MP4File {
public:
    // Null when the file can't be read as MPEG-4. Updating a file that doesn't exist is an error.
    static std::shared_ptr<MP4File> fileForReadingFromURL(const Url &url, Error *error = nullptr);
    static std::shared_ptr<MP4File> fileForUpdatingURL(const Url &url, Error *error = nullptr);
    /// Like updating, but makes a file without tracks when there is none.
    static std::shared_ptr<MP4File> fileForWritingToURL(const Url &url, Error *error = nullptr);

    const Url &url() const { return m_url; }
    Mpeg4Document &document() { return m_document; }
    const Mpeg4Document &document() const { return m_document; }
    /// Saves what was changed. Afterwards the object finds nothing any more.
    bool close(Error *error = nullptr);

    /// Every change asks for a file written anew, with the movie first and no gaps. Who wants an update in
    /// place, which takes no longer for a large file, withdraws that before closing. Where a second file has
    /// no room, changes are saved in place, too.
    bool isOptimizeNeeded() const { return m_needsOptimize; }
    void setOptimizeNeeded(bool needed) { m_needsOptimize = needed; }
    bool optimizeFile(Error *error = nullptr);

    // The first track of its kind; 0 when there is none.
    quint32 firstAudioOrVideoTrack() const;
    quint32 firstSubtitleTrack() const;

    QList<MP4MetadataItem> metadata() const;
    /// Replaces all items.
    void setMetadata(const QList<MP4MetadataItem> &items);
    /// Of items with one key and key space the last stays, at its place.
    static QList<MP4MetadataItem> metadataMakingUniqueKeysInMetadata(const QList<MP4MetadataItem> &items);

    // What the file says. Where it couldn't be read, they answer as if it said nothing, but the document's
    // readFailure() tells, and nothing is saved any more.

    /// Nothing when the file has no chapter list; an empty one is something else.
    std::optional<QList<MP4Chapter>> chapters() const;
    /// The chapters must be sorted by position. None removes the list.
    bool setChapters(const QList<MP4Chapter> &chapters);
    /// As a chapter keeps it: JPEG data as they are, others as JPEG.
    static QByteArray chapterPictureOf(const QByteArray &picture);
    /// Null when there is none.
    MP4Subtitle subtitle() const;
    /// Null or one without segments removes it.
    bool setSubtitle(const MP4Subtitle &subtitle);
    /// A plain grey picture for chapters without their own.
    static QByteArray defaultImageDataForSize(QSize size);

private:
    static std::shared_ptr<MP4File> open(const Url &url, DiskFile::Mode mode, Error *error);
    void setChanged();
    // `total` is the length of the sound in milliseconds.
    bool addChapters(const QList<MP4Chapter> &chapters, quint64 total);
    bool addSubtitle(const MP4Subtitle &subtitle, quint64 total);

    Url m_url;
    Mpeg4Document m_document;
    bool m_isChanged = false;
    bool m_needsOptimize = false;
};
