#include "MPEG4/Document.h"

#include "MPEG4/Fragments.h"
#include "MPEG4/Track.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/BigEndian.h"

namespace {
// Offsets of added media start far behind the end of any file.
constexpr quint64 firstAddedOffset = quint64(1) << 62;
constexpr quint64 largestMovie = quint64(1) << 29;
// Others may be saving the file.
constexpr int readingAttempts = 3;
} // namespace

bool Mpeg4Document::create(const QString &path, Error *error) {
    constexpr quint32 timescale = 1000;
    Box type{.type = fourCharCode("ftyp"),
        .content = BigEndianWriter().bytes("M4A ").u32(0).bytes("M4A mp42isom")};
    // Normal speed and full volume; the first track will be number 1.
    Box header{.type = fourCharCode("mvhd"),
        .content = BigEndianWriter()
                       .zeros(12)
                       .u32(timescale)
                       .u32(0)
                       .u32(0x10000)
                       .u16(0x100)
                       .zeros(10)
                       .bytes(unityMatrix())
                       .zeros(24)
                       .u32(1)};
    Box movie{.type = fourCharCode("moov"), .children = {header}};
    auto &files = FileManager::defaultManager();
    const QString temporary = files.createTemporaryFile(path, error);
    if (temporary.isNull())
        return false;
    DiskFile file;
    bool isMade = file.open(temporary, DiskFile::Mode::Writing, error) &&
                  file.writeAt(0, type.toBytes() + movie.toBytes(), error) && file.sync(error) &&
                  files.moveItem(temporary, path, error);
    if (!isMade)
        files.removeItem(temporary);
    return isMade;
}

bool Mpeg4Document::open(const QString &path, DiskFile::Mode mode, Error *error) {
    close();
    if (mode == DiskFile::Mode::Reading ? !m_file.open(path, mode, error)
                                        : !m_file.openLocked(path, mode, error))
        return false;
    if (movieHeader(error))
        return true;
    close();
    return false;
}

void Mpeg4Document::close() {
    m_file.close();
    m_readFailure = {};
    m_movie.reset();
    m_isFragmented = false;
    m_userData.reset();
    m_added.clear();
    m_addedEnd = firstAddedOffset;
}

std::optional<BoxHeader> Mpeg4Document::movieHeader(Error *error) const {
    const Error damage = Error::cocoa(CocoaError::FileReadCorruptFile, path());
    Error problem;
    // While another puts a new movie in front of the old one, who reads may come too late for both.
    for (int attempt = 0; attempt < readingAttempts; ++attempt) {
        problem = damage;
        const auto boxes = readBoxHeaders(m_file, &problem);
        for (const BoxHeader &header : boxes.value_or(std::vector<BoxHeader>())) {
            if (header.type == fourCharCode("moov") && header.size <= largestMovie)
                return header;
            if (header.type == fourCharCode("moov"))
                break;
        }
    }
    fail(error, problem);
    return {};
}

std::optional<std::vector<BoxHeader>> Mpeg4Document::movieLayout(Error *error) const {
    const auto movie = movieHeader(error);
    auto boxes = movie ? readBoxHeaders(m_file, error, movie->contentOffset(), movie->end()) : std::nullopt;
    if (boxes)
        boxes->insert(boxes->begin(), *movie);
    return boxes;
}

Box &Mpeg4Document::movie() {
    if (!m_movie) {
        Error problem;
        for (int attempt = 0; attempt < readingAttempts && !m_movie; ++attempt) {
            problem = Error::cocoa(CocoaError::FileReadCorruptFile, path());
            const auto layout = movieLayout(&problem);
            m_budget = ReadingBudget(m_file.size().value_or(0));
            m_movie = Box::parse(
                layout ? m_file.readAt(layout->front().offset, layout->front().size, &problem) : QByteArray(),
                m_budget);
            if (m_movie && movieLayout(nullptr) != layout)
                m_movie.reset();
        }
        if (!m_movie) {
            // Nothing may be written from what couldn't be read.
            m_readFailure = problem;
            m_file.close();
            m_movie = Box{.type = fourCharCode("moov")};
        }
        m_isFragmented = m_movie->find("mvex") && joinFragments(*m_movie, m_file, m_budget, &m_readFailure);
        if (m_userData)
            setUserData(*std::exchange(m_userData, {}));
    }
    return *m_movie;
}

Box Mpeg4Document::userData() const {
    Box none{.type = fourCharCode("udta")};
    if (m_userData)
        return *m_userData;
    if (m_movie) {
        const Box *box = m_movie->find("udta");
        return box ? *box : none;
    }
    for (int attempt = 0; attempt < readingAttempts; ++attempt) {
        const auto layout = movieLayout(nullptr);
        if (!layout)
            break;
        const auto header = std::find_if(layout->begin(), layout->end(),
            [](const BoxHeader &box) { return box.type == fourCharCode("udta"); });
        if (header == layout->end())
            return none;
        const auto box = Box::parse(m_file.readAt(header->offset, header->size));
        if (box && movieLayout(nullptr) == layout)
            return *box;
    }
    // What can't be read isn't nothing: no one may save without it.
    const Box *box = movie().find("udta");
    return box ? *box : none;
}

void Mpeg4Document::setUserData(const Box &userData) {
    if (m_movie)
        m_movie->findOrAdd("udta") = userData;
    else
        m_userData = userData;
}

quint64 Mpeg4Document::addMedia(const QByteArray &bytes) {
    auto size = static_cast<quint64>(bytes.size());
    m_added.push_back({.offset = m_addedEnd, .size = size, .bytes = bytes});
    m_addedEnd += size;
    return m_added.back().offset;
}

const Mpeg4Document::AddedMedia *Mpeg4Document::addedAt(quint64 offset) const {
    auto next = std::upper_bound(m_added.begin(), m_added.end(), offset,
        [](quint64 offset, const AddedMedia &added) { return offset < added.offset; });
    return next == m_added.begin() ? nullptr : &*std::prev(next);
}

QByteArray Mpeg4Document::readMedia(quint64 offset, quint64 size) const {
    const auto read = [&](quint64 place) {
        Error problem;
        const QByteArray bytes = m_file.readAt(place, size, &problem);
        // A file that was cut off has less than it lists, which is no failure.
        if (problem && !problem.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile))
            m_readFailure = problem;
        return bytes;
    };
    if (offset < firstAddedOffset)
        return read(offset);
    const AddedMedia *added = addedAt(offset);
    if (!added || offset - added->offset > added->size || size > added->size - (offset - added->offset))
        return {};
    quint64 start = offset - added->offset;
    if (added->bytes.isNull())
        return read(added->place + start);
    return added->bytes.sliced(static_cast<qsizetype>(start), static_cast<qsizetype>(size));
}

std::optional<std::vector<Mpeg4Sample>> Mpeg4Document::samplesOf(const Box &track) const {
    const Box *table = sampleTableOf(track);
    // The list is soon let go.
    ReadingBudget budget = m_budget;
    auto samples = table ? readSamples(*table, budget) : std::nullopt;
    if (!samples && table && sampleCount(*table) > 0)
        refuse();
    return samples;
}

bool Mpeg4Document::canBeChanged(Error *error) const {
    // Reading the movie may fail.
    const bool hasFragments = movie().find("mvex");
    if (!wasRead(error))
        return false;
    if (!isOpen())
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, path()));
    const auto boxes = readBoxHeaders(m_file, error);
    if (!boxes)
        return false;
    // Fragments that couldn't be joined find their samples by their place behind the movie. Behind too
    // many boxes, nobody would find a new movie.
    if (hasFragments || (!m_isFragmented && boxes->size() >= mostBoxes / 2))
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path()));
    return true;
}

std::optional<std::vector<MediaExtent>> Mpeg4Document::storedChunks(const Box &track) {
    if (!isSelfContained(track) || !sampleTableOf(track))
        return std::vector<MediaExtent>();
    auto chunks = readChunks(*sampleTableOf(track));
    if (chunks)
        std::erase_if(*chunks,
            [](const MediaExtent &chunk) { return chunk.size == 0 || chunk.offset >= firstAddedOffset; });
    return chunks;
}

std::optional<std::vector<MediaExtent>> Mpeg4Document::usedMedia() const {
    std::vector<MediaExtent> used;
    for (const Box *track : tracksOf(movie())) {
        auto chunks = storedChunks(*track);
        if (!chunks)
            return {};
        used.insert(used.end(), chunks->begin(), chunks->end());
    }
    std::sort(used.begin(), used.end(),
        [](const MediaExtent &left, const MediaExtent &right) { return left.offset < right.offset; });
    std::vector<MediaExtent> merged;
    for (const MediaExtent &chunk : used) {
        if (merged.empty() || chunk.offset > merged.back().offset + merged.back().size) {
            merged.push_back(chunk);
            continue;
        }
        quint64 end = std::max(merged.back().offset + merged.back().size, chunk.offset + chunk.size);
        merged.back().size = end - merged.back().offset;
    }
    return merged;
}

void Mpeg4Document::moveChunks(Box &movie, const std::function<quint64(quint64)> &newOffset) {
    for (Box *track : tracksOf(movie)) {
        Box *table = sampleTableOf(*track);
        if (!table || !isSelfContained(*track))
            continue;
        auto offsets = readChunkOffsets(*table);
        auto moved = offsets;
        std::transform(offsets.begin(), offsets.end(), moved.begin(), newOffset);
        if (moved != offsets)
            writeChunkOffsets(*table, moved);
    }
}
