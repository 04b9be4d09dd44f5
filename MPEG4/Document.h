#pragma once

#include "MPEG4/Box.h"
#include "MPEG4/SampleTable.h"
#include "Platform/Files/DiskFile.h"

#include <functional>
#include <vector>

/// An MPEG-4 file whose movie box may be changed as a tree and is then put into the file by one of two
/// commits.
///
/// At every moment, even after a crash, the file plays and holds the old or the new movie. A file that comes
/// in fragments looks like any other, and is one after the first change. One thread at a time.
///
/// While one is open for writing, another that is opened for writing the same file waits, in this process or
/// any other: each change builds on the one before. On the same thread it fails instead.
class Mpeg4Document {
public:
    /// Makes a file whose movie has no tracks yet. Fails where something stands already.
    static bool create(const QString &path, Error *error = nullptr);
    /// Reads the movie box; of several, the first counts.
    bool open(const QString &path, DiskFile::Mode mode, Error *error = nullptr);
    void close();
    bool isOpen() const { return m_file.isOpen(); }
    /// Why something that the file holds couldn't be read since it was opened. What was answered instead says
    /// nothing about the file, and no commit writes it.
    const Error &readFailure() const { return m_readFailure; }
    /// The same for what makes no sense, such as more texts than the file has room for.
    void refuse() const { m_readFailure = Error::cocoa(CocoaError::FileReadCorruptFile, path()); }
    /// For what is kept of what the file claims.
    ReadingBudget &budget() const { return m_budget; }
    const QString &path() const { return m_file.path(); }

    /// Whether the file still comes in fragments; reads the movie.
    bool isFragmented() const { return movie().find("mvex") || m_isFragmented; }

    /// Read when first asked for. An empty one, and a document that is no longer open, when that fails.
    Box &movie();
    const Box &movie() const { return const_cast<Mpeg4Document *>(this)->movie(); }
    /// The movie's "udta" box, where titles are; one without content when there is none. Who changes no other
    /// box than this saves in a moment, however long the movie is.
    Box userData() const;
    void setUserData(const Box &userData);

    /// Takes the bytes of a new sample, or of several, and answers the offset to put into the sample table.
    /// It holds until the next commit, which gives the samples their place in the file and corrects the
    /// tables.
    quint64 addMedia(const QByteArray &bytes);
    /// The bytes of a sample, added ones included; null when the file doesn't hold them.
    QByteArray readMedia(quint64 offset, quint64 size) const;
    /// Nothing when the track doesn't tell. More than the file can have make the document refuse changes.
    std::optional<std::vector<Mpeg4Sample>> samplesOf(const Box &track) const;
    /// Writes added samples into the file now, so that they take no memory. They count from the next commit
    /// on.
    bool flushMedia(Error *error = nullptr);

    /// Puts the movie into the file without moving a sample. Rewrites the file where that is the only way, as
    /// commitRewritten() does.
    bool commit(Error *error = nullptr);
    /// Writes the file anew beside the old one, the movie first and without media that no track uses, and
    /// puts it in the old one's place. Fails with a locking error when other programs have changed that one
    /// since it was opened.
    bool commitRewritten(Error *error = nullptr);
    /// Whether that would fail so.
    bool hasChangedElsewhere() const { return m_file.hasChangedSinceLocked(); }

private:
    struct AddedMedia {
        quint64 offset = 0;
        quint64 size = 0;
        /// Null once they are in the file, at `place`.
        QByteArray bytes;
        quint64 place = 0;
    };

    bool wasRead(Error *error) const { return !m_readFailure || fail(error, m_readFailure); }
    bool canBeChanged(Error *error) const;
    std::optional<BoxHeader> movieHeader(Error *error) const;
    /// The movie and the boxes in it. A save changes that before it clears what was there, so what was read
    /// in between is whole if it's still the same.
    std::optional<std::vector<BoxHeader>> movieLayout(Error *error) const;
    bool commitUserData(const Box &userData, bool *isDone, Error *error);
    const AddedMedia *addedAt(quint64 offset) const;
    /// Where a track's media lie in the file, in the order of the track. Nothing when it doesn't tell.
    static std::optional<std::vector<MediaExtent>> storedChunks(const Box &track);
    /// Of all tracks, in the file's order, without overlaps. Nothing when one doesn't tell.
    std::optional<std::vector<MediaExtent>> usedMedia() const;
    /// The same media, each track's in its own order where that isn't so.
    std::vector<MediaExtent> inPlayingOrder(const std::vector<MediaExtent> &used) const;
    static void moveChunks(Box &movie, const std::function<quint64(quint64)> &newOffset);

    bool finishEnd(bool *isPossible, Error *error);
    bool append(BoxType type, const std::vector<QByteArray> &parts, quint64 *place, Error *error);
    std::optional<BoxHeader> findRoom(quint64 size, Error *error);
    static void layOut(Box &movie);
    bool placeMovie(Box &movie, quint64 *offset, Error *error);
    bool setType(quint64 boxOffset, BoxType type, Error *error);
    void clearFormerMovies();

    bool writeAnew(const QString &path, Box &movie, Error *error) const;

    DiskFile m_file;
    mutable Error m_readFailure;
    mutable ReadingBudget m_budget;
    std::optional<Box> m_movie;
    /// The movie has the samples of fragments, which the file still needs.
    bool m_isFragmented = false;
    /// What was set while the movie wasn't needed.
    std::optional<Box> m_userData;
    std::vector<AddedMedia> m_added;
    quint64 m_addedEnd = 0;
};
