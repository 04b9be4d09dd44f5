#include "MPEG4/Document.h"
#include "Platform/Formats/BigEndian.h"

// How a movie changes inside its file: the new one is written as a "free" box, which every reader skips, and
// synced. Then its type becomes "moov". Where two movies stand, the first counts, so whichever it is, the
// file is whole. Last, the old one goes. Each of these steps is one write of four bytes.

namespace {
// Room for a longer title next time. In steps, so that a movie fits the place of the one before it.
constexpr quint64 spareRoom = 512;
constexpr quint64 roomStep = 1024;
// Beyond that, keeping it twice costs more than it saves.
constexpr quint64 largestDoubledUserData = 1 << 18;
// Disks write such blocks whole or not at all.
constexpr quint64 sectorSize = 512;

bool isFree(const BoxHeader &header) {
    return (header.type == fourCharCode("free") || header.type == fourCharCode("skip")) &&
           header.headerSize == 8;
}

bool overlaps(const std::vector<MediaExtent> &used, quint64 offset, quint64 end) {
    return std::any_of(used.begin(), used.end(), [&](const MediaExtent &extent) {
        return extent.offset < end && offset < extent.offset + extent.size;
    });
}

/// Whether a size field there reaches the disk in one piece.
bool isWrittenWhole(quint64 offset) {
    return offset % sectorSize <= sectorSize - 4;
}

/// Makes a box larger by a free box at its end. It takes 8 bytes at least.
void pad(Box &box, quint64 bytes) {
    if (bytes > 0)
        box.children.push_back(
            {.type = fourCharCode("free"), .content = QByteArray(static_cast<qsizetype>(bytes - 8), '\0')});
}

bool fits(quint64 size, quint64 room) {
    return room == size || room >= size + 8;
}

QByteArray sizeField(quint64 size) {
    return BigEndianWriter().u32(static_cast<quint32>(size));
}
} // namespace

bool Mpeg4Document::setType(quint64 boxOffset, BoxType type, Error *error) {
    return m_file.writeAt(boxOffset + 4, BigEndianWriter().u32(type).result(), error) && m_file.sync(error);
}

/// Makes sure that the file ends with a box of known size. Not possible where media lie behind the last whole
/// box, as in a file that was cut off.
bool Mpeg4Document::finishEnd(bool *isPossible, Error *error) {
    *isPossible = false;
    const auto size = m_file.size(error);
    const auto boxes = size ? readBoxHeaders(m_file, error) : std::nullopt;
    if (!boxes || boxes->empty())
        return boxes.has_value();
    const BoxHeader &last = boxes->back();
    if (last.isOpenEnded) {
        if (last.size > UINT32_MAX)
            return true;
        *isPossible = true;
        return m_file.writeAt(last.offset, sizeField(last.size), error);
    }
    if (last.end() < *size) {
        auto used = usedMedia();
        if (!used || overlaps(*used, last.end(), UINT64_MAX))
            return true;
        *isPossible = true;
        return m_file.truncate(last.end(), error);
    }
    *isPossible = true;
    return true;
}

/// Adds a box at the end of a file that finishEnd() has prepared; media go into the media box that stands
/// there.
bool Mpeg4Document::append(BoxType type, const std::vector<QByteArray> &parts, quint64 *place, Error *error) {
    const auto oldSize = m_file.size(error);
    const auto boxes = oldSize ? readBoxHeaders(m_file, error) : std::nullopt;
    if (!boxes)
        return false;
    const quint64 end = *oldSize;
    quint64 size = 0;
    for (const QByteArray &part : parts)
        size += static_cast<quint64>(part.size());
    quint64 boxOffset = end, boxSize = size + 8;
    if (type == fourCharCode("mdat") && !boxes->empty() && boxes->back().type == type &&
        boxes->back().headerSize == 8 && boxes->back().size + size <= UINT32_MAX) {
        boxOffset = boxes->back().offset;
        boxSize = boxes->back().size + size;
    }
    if (boxSize > UINT32_MAX)
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path()));

    // Without a size the box reaches to the end of the file, however much of it is written.
    bool isWritten = m_file.writeAt(boxOffset, BigEndianWriter().u32(0).u32(type).result(), error);
    *place = std::max(end, boxOffset + 8);
    quint64 position = *place;
    for (const QByteArray &part : parts) {
        isWritten = isWritten && m_file.writeAt(position, part, error);
        position += static_cast<quint64>(part.size());
    }
    if (isWritten && m_file.writeAt(boxOffset, sizeField(boxSize), error))
        return true;
    // A full disk needs the room.
    m_file.truncate(end);
    return false;
}

bool Mpeg4Document::flushMedia(Error *error) {
    auto first = std::find_if(
        m_added.begin(), m_added.end(), [](const AddedMedia &added) { return !added.bytes.isNull(); });
    if (first == m_added.end())
        return true;
    if (!canBeChanged(error))
        return false;
    bool isPossible;
    if (!finishEnd(&isPossible, error))
        return false;
    // Added samples stay in memory until the file is rewritten.
    if (!isPossible)
        return true;
    AddedMedia all{.offset = first->offset};
    std::vector<QByteArray> parts;
    for (auto added = first; added != m_added.end(); ++added) {
        parts.push_back(added->bytes);
        all.size += added->size;
    }
    if (!append(fourCharCode("mdat"), parts, &all.place, error))
        return false;
    m_added.erase(first, m_added.end());
    m_added.push_back(all);
    // What comes next may lie elsewhere, so no chunk may reach across.
    ++m_addedEnd;
    m_file.noteOwnChanges();
    return true;
}

/// A free box that takes a movie of `size` bytes, or nothing. Neighbours are joined where that helps.
std::optional<BoxHeader> Mpeg4Document::findRoom(quint64 size, Error *error) {
    std::vector<BoxHeader> rooms;
    const auto read = readBoxHeaders(m_file, error);
    if (!read)
        return {};
    const std::vector<BoxHeader> &boxes = *read;
    for (size_t i = 0; i < boxes.size(); ++i) {
        if (!isFree(boxes[i]))
            continue;
        bool isJoined = i > 0 && isFree(boxes[i - 1]) && isWrittenWhole(rooms.back().offset) &&
                        rooms.back().size + boxes[i].size <= UINT32_MAX;
        if (isJoined)
            rooms.back().size += boxes[i].size;
        else
            rooms.push_back(boxes[i]);
    }
    std::erase_if(rooms, [size](const BoxHeader &room) { return !fits(size, room.size); });
    if (rooms.empty())
        return {};
    auto used = usedMedia();
    if (!used)
        return {};
    std::erase_if(rooms, [&](const BoxHeader &room) { return overlaps(*used, room.offset, room.end()); });
    auto room = std::min_element(rooms.begin(), rooms.end(),
        [](const BoxHeader &left, const BoxHeader &right) { return left.size < right.size; });
    if (room == rooms.end())
        return {};
    bool isWhole = std::any_of(boxes.begin(), boxes.end(),
        [&](const BoxHeader &box) { return box.offset == room->offset && box.size == room->size; });
    // On the disk before the headers inside are overwritten.
    if (!isWhole && !(m_file.writeAt(room->offset, sizeField(room->size), error) && m_file.sync(error)))
        return {};
    return *room;
}

/// Leaves out old gaps and makes the two places for the user data.
void Mpeg4Document::layOut(Box &movie) {
    movie.hasWideSize = false;
    movie.removeChildren(fourCharCode("free"));
    auto isUserData = [](const Box &child) { return child.type == fourCharCode("udta"); };
    auto place = std::find_if(movie.children.begin(), movie.children.end(), isUserData);
    if (place == movie.children.end())
        return;
    Box userData = std::move(*place);
    movie.children.erase(place);
    userData.removeChildren(fourCharCode("free"));
    // Some programs read no further than to a list of QuickTime's own.
    place = std::find_if(movie.children.begin(), movie.children.end(),
        [](const Box &child) { return child.type == fourCharCode("meta"); });
    if (userData.size() > largestDoubledUserData) {
        movie.children.insert(place, std::move(userData));
        return;
    }
    quint64 size = (userData.size() + spareRoom + roomStep - 1) / roomStep * roomStep;
    pad(userData, size - userData.size());
    const Box hiding{.type = fourCharCode("free"), .content = QByteArray(static_cast<qsizetype>(size), '\0')};
    movie.children.insert(place, {{.type = fourCharCode("free")}, std::move(userData), hiding});
}

/// Replaces the user data alone, where the movie has a place for it.
bool Mpeg4Document::commitUserData(const Box &userData, bool *isDone, Error *error) {
    *isDone = false;
    const auto movie = movieHeader(error);
    const auto read =
        movie ? readBoxHeaders(m_file, error, movie->contentOffset(), movie->end()) : std::nullopt;
    if (!read)
        return false;
    const std::vector<BoxHeader> &boxes = *read;
    auto isUserData = [](const BoxHeader &box) { return box.type == fourCharCode("udta"); };
    auto seen = std::find_if(boxes.begin(), boxes.end(), isUserData);
    if (std::count_if(boxes.begin(), boxes.end(), isUserData) != 1 || seen == boxes.begin())
        return true;
    const BoxHeader &cover = *std::prev(seen);
    if (!isFree(cover) || !isWrittenWhole(cover.offset))
        return true;
    Box written = userData;
    written.hasWideSize = false;
    written.removeChildren(fourCharCode("free"));
    quint64 place, room, coverSize;
    QByteArray behind;
    if (cover.size == 8) {
        auto hiding = std::next(seen);
        if (hiding == boxes.end() || !isFree(*hiding))
            return true;
        place = hiding->contentOffset();
        room = hiding->contentSize();
        coverSize = 8 + seen->size + 8;
    } else {
        if (cover.size < 16)
            return true;
        place = cover.contentOffset();
        room = cover.contentSize() - 8;
        coverSize = 8;
        // This free box will hide what is seen now.
        behind = BigEndianWriter().u32(static_cast<quint32>(8 + seen->size)).u32(fourCharCode("free"));
    }
    if (!fits(written.size(), room) || coverSize > UINT32_MAX)
        return true;
    pad(written, room - written.size());
    *isDone = m_file.writeAt(place, written.toBytes() + behind, error) && m_file.sync(error) &&
              m_file.writeAt(cover.offset, sizeField(coverSize), error) && m_file.sync(error);
    if (*isDone) {
        m_file.clear(seen->offset, seen->size);
        clearFormerMovies();
    }
    m_file.noteOwnChanges();
    return *isDone;
}

/// What the user has taken away isn't for whoever gets the file. All is saved, whatever becomes of this.
void Mpeg4Document::clearFormerMovies() {
    const auto boxes = readBoxHeaders(m_file, nullptr);
    for (const BoxHeader &box : boxes.value_or(std::vector<BoxHeader>())) {
        const auto inside =
            isFree(box) ? readBoxHeaders(m_file, nullptr, box.contentOffset(), box.end()) : std::nullopt;
        if (!inside || inside->empty() || inside->front().type != fourCharCode("mvhd"))
            continue;
        // Its tables may be large, and tell nothing.
        for (const BoxHeader &part : *inside)
            if (part.type == fourCharCode("udta") || isFree(part))
                m_file.clear(part.contentOffset(), part.contentSize());
    }
}

/// Writes the movie as a free box and answers where.
bool Mpeg4Document::placeMovie(Box &movie, quint64 *offset, Error *error) {
    quint64 size = movie.size();
    Error problem;
    auto room = findRoom(size, &problem);
    if (problem)
        return fail(error, problem);
    // A movie that gets media will get more. With some room, two places serve a long recording in turn.
    quint64 growth = m_added.empty() ? 0 : size / 2 + 4096;
    pad(movie, room ? room->size - size : growth);
    QByteArray content = movie.toBytes().sliced(8);
    if (room) {
        *offset = room->offset;
        return m_file.writeAt(room->contentOffset(), content, error);
    }
    quint64 place;
    if (!append(fourCharCode("free"), {content}, &place, error))
        return false;
    *offset = place - 8;
    return true;
}

bool Mpeg4Document::commit(Error *error) {
    if (!wasRead(error))
        return false;
    if (!m_movie && m_added.empty()) {
        bool isDone = !m_userData;
        if (!isDone && !commitUserData(*m_userData, &isDone, error))
            return false;
        if (isDone) {
            m_userData.reset();
            return true;
        }
    }
    if (!canBeChanged(error))
        return false;
    bool isPossible = false;
    if (!m_isFragmented && !finishEnd(&isPossible, error))
        return false;
    if (!isPossible)
        return commitRewritten(error);
    if (!flushMedia(error))
        return false;

    // What a crash has left behind the movie that counts.
    std::optional<BoxHeader> old;
    const auto boxes = readBoxHeaders(m_file, error);
    if (!boxes)
        return false;
    for (const BoxHeader &header : *boxes) {
        if (header.type != fourCharCode("moov"))
            continue;
        if (!old)
            old = header;
        else if (!setType(header.offset, fourCharCode("free"), error))
            return false;
    }
    if (!old)
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, path()));

    Box movie = *m_movie;
    layOut(movie);
    moveChunks(movie, [this](quint64 offset) {
        const AddedMedia *added = addedAt(offset);
        return added ? added->place + (offset - added->offset) : offset;
    });
    quint64 offset;
    if (!placeMovie(movie, &offset, error) || !m_file.sync(error) ||
        !setType(offset, fourCharCode("moov"), error))
        return false;
    bool isOldGone = old->end() == m_file.size() ? m_file.truncate(old->offset, error) && m_file.sync(error)
                                                 : setType(old->offset, fourCharCode("free"), error);
    // The new one counts already when it comes first.
    if (!isOldGone && old->offset < offset)
        return false;
    clearFormerMovies();
    m_movie = std::move(movie);
    m_added.clear();
    m_file.noteOwnChanges();
    return true;
}
