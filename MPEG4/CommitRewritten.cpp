#include "MPEG4/Document.h"
#include "MPEG4/Fragments.h"
#include "MPEG4/Track.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/BigEndian.h"
#include "Platform/Kernel/Paths.h"

#include <map>

namespace {
bool isLeftOut(BoxType type) {
    return type == fourCharCode("moov") || type == fourCharCode("mdat") || type == fourCharCode("free") ||
           type == fourCharCode("skip") || type == fourCharCode("wide");
}
} // namespace

std::vector<MediaExtent> Mpeg4Document::inPlayingOrder(const std::vector<MediaExtent> &used) const {
    std::vector<MediaExtent> ordered;
    quint64 size = 0, usedSize = 0;
    bool isOrdered = true;
    for (const Box *track : tracksOf(movie())) {
        auto chunks = storedChunks(*track).value_or(std::vector<MediaExtent>());
        isOrdered = isOrdered && std::is_sorted(chunks.begin(), chunks.end(),
                                     [](const MediaExtent &left, const MediaExtent &right) {
                                         return left.offset < right.offset;
                                     });
        for (const MediaExtent &chunk : chunks) {
            if (!ordered.empty() && ordered.back().offset + ordered.back().size == chunk.offset)
                ordered.back().size += chunk.size;
            else
                ordered.push_back(chunk);
            size += chunk.size;
        }
    }
    for (const MediaExtent &extent : used)
        usedSize += extent.size;
    // Chunks that share bytes must stay together.
    return isOrdered || size != usedSize ? used : ordered;
}

bool Mpeg4Document::writeAnew(const QString &path, Box &movie, Error *error) const {
    const auto size = m_file.size(error);
    const auto read = size ? readBoxHeaders(m_file, error) : std::nullopt;
    if (!read)
        return false;
    const quint64 oldSize = *size;
    const std::vector<BoxHeader> &boxes = *read;
    std::vector<BoxHeader> before, behind, media;
    for (const BoxHeader &header : boxes) {
        if (header.type == fourCharCode("mdat"))
            media.push_back(header);
        else if (!isLeftOut(header.type) && !(m_isFragmented && isOfFragments(header.type)))
            (header.type == fourCharCode("ftyp") && before.empty() ? before : behind).push_back(header);
    }
    auto used = usedMedia();
    if (!used) {
        // Nobody knows what it uses, so all of it stays.
        used.emplace();
        for (const BoxHeader &header : media)
            used->push_back({header.contentOffset(), header.contentSize()});
        if (quint64 end = boxes.empty() ? 0 : boxes.back().end(); end < oldSize)
            used->push_back({end, oldSize - end});
    }
    // A file that was cut off ends inside its media.
    std::erase_if(*used, [oldSize](const MediaExtent &extent) { return extent.offset >= oldSize; });
    if (!used->empty())
        used->back().size = std::min(used->back().size, oldSize - used->back().offset);

    auto sizeOf = [](const std::vector<BoxHeader> &boxes) {
        quint64 size = 0;
        for (const BoxHeader &box : boxes)
            size += box.size;
        return size;
    };
    quint64 contentSize = 0;
    std::vector<quint64> addedStarts;
    for (const AddedMedia &added : m_added) {
        addedStarts.push_back(contentSize);
        contentSize += added.size;
    }
    // Some players read on through the file, whatever the tables say.
    const std::vector<MediaExtent> extents = inPlayingOrder(*used);
    std::map<quint64, quint64> starts;
    for (const MediaExtent &extent : extents) {
        starts.emplace(extent.offset, contentSize);
        contentSize += extent.size;
    }
    BigEndianWriter mediaHeader;
    if (contentSize + 8 > UINT32_MAX)
        mediaHeader.u32(1).u32(fourCharCode("mdat")).u64(contentSize + 16);
    else
        mediaHeader.u32(static_cast<quint32>(contentSize + 8)).u32(fourCharCode("mdat"));

    // The tables may take more room with their new offsets, which moves the media again.
    const Box original = movie;
    quint64 contentOffset = 0;
    for (quint64 movieSize = 0; movieSize != movie.size();) {
        movieSize = movie.size();
        contentOffset = sizeOf(before) + movieSize + sizeOf(behind) + quint64(mediaHeader.result().size());
        movie = original;
        moveChunks(movie, [&](quint64 offset) {
            if (const AddedMedia *added = addedAt(offset))
                return contentOffset + addedStarts[static_cast<size_t>(added - m_added.data())] +
                       (offset - added->offset);
            auto next = starts.upper_bound(offset);
            if (next == starts.begin())
                return contentOffset;
            // Past the end of a cut file it stays past the end.
            auto [oldStart, start] = *std::prev(next);
            return contentOffset + start + (offset - oldStart);
        });
    }

    DiskFile file;
    if (!file.open(path, DiskFile::Mode::Writing, error))
        return false;
    quint64 position = 0;
    auto write = [&](const QByteArray &bytes) {
        quint64 at = position;
        position += static_cast<quint64>(bytes.size());
        return file.writeAt(at, bytes, error);
    };
    auto copy = [&](quint64 offset, quint64 size) {
        quint64 at = position;
        position += size;
        return file.copyFrom(m_file, offset, size, at, error);
    };
    auto copyBoxes = [&](const std::vector<BoxHeader> &boxes) {
        return std::all_of(boxes.begin(), boxes.end(), [&](const BoxHeader &box) {
            // One without a size would take in what follows.
            if (box.isOpenEnded && box.size <= UINT32_MAX)
                return write(BigEndianWriter().u32(quint32(box.size))) && copy(box.offset + 4, box.size - 4);
            return copy(box.offset, box.size);
        });
    };
    return copyBoxes(before) && write(movie.toBytes()) && copyBoxes(behind) && write(mediaHeader) &&
           std::all_of(m_added.begin(), m_added.end(),
               [&](const AddedMedia &added) {
                   return added.bytes.isNull() ? copy(added.place, added.size) : write(added.bytes);
               }) &&
           std::all_of(extents.begin(), extents.end(),
               [&](const MediaExtent &extent) { return copy(extent.offset, extent.size); }) &&
           file.sync(error);
}

bool Mpeg4Document::commitRewritten(Error *error) {
    if (!canBeChanged(error))
        return false;
    auto &files = FileManager::defaultManager();
    // A link goes on leading to the memo.
    const QString target = Paths::resolvingSymlinks(path());
    QString temporary = files.createTemporaryFile(target, error);
    if (temporary.isNull())
        return false;
    Box movie = *m_movie;
    layOut(movie);
    const auto mayReplace = [&] {
        return !m_file.hasChangedSinceLocked() || fail(error, Error::cocoa(CocoaError::FileLocking, target));
    };
    if (!writeAnew(temporary, movie, error) || !mayReplace() ||
        !files.replaceItem(target, temporary, error)) {
        files.removeItem(temporary);
        return false;
    }
    // The new file may have been changed before it's locked, so it's read again.
    return open(target, DiskFile::Mode::Writing, error);
}
