/*
 * Reads sound files through a table of their packets, decoding one packet at a time into a block
 * from which read() copies. Building a table takes long, so a registry shared by the whole process
 * finds those still in use by the identity and dates of the file. It holds them weakly: a table
 * lives as long as a reader or a kept handle does. Opening goes from the file's state through the
 * registry to the table, and the decoder may wait until the first block is needed.
 */
#include "Platform/Audio/AudioFileReader.h"

#include "Platform/Audio/AudioConverter.h"
#include "Platform/Audio/PacketDecoder.h"
#include "Platform/Audio/PacketTable.h"

#include <algorithm>
#include <compare>
#include <map>
#include <mutex>

#include <sys/stat.h>

namespace {
/// Tells a file, and whether it has changed.
struct FileState {
    // Device and number say which file it is; size and dates say whether its content may differ.
    dev_t device = 0;
    ino_t number = 0;
    off_t size = 0;
    qint64 modified = 0, changed = 0;

    auto operator<=>(const FileState &) const = default;
};

constexpr qint64 second = 1'000'000'000;

qint64 nanoseconds(const timespec &time) {
    return time.tv_sec * second + time.tv_nsec;
}

// Asks the descriptor, not the path, so the answer is about the file that is open even if its name
// has passed to another.
std::optional<FileState> stateOf(const DiskFile &file) {
    struct stat status;
    if (fstat(file.descriptor(), &status) != 0)
        return {};
    return FileState{status.st_dev, status.st_ino, status.st_size, nanoseconds(status.st_mtim),
        nanoseconds(status.st_ctim)};
}

/// Not a file that was changed a moment ago: the clock is too coarse to tell the next change.
bool hasSettled(const FileState &state) {
    // With a change at 10.0 s, the file counts as settled at 11.1 s but not at 10.5 s. A clock
    // that can't be read counts as not settled.
    timespec now;
    return clock_gettime(CLOCK_REALTIME, &now) == 0 && nanoseconds(now) - state.changed > second;
}

/// Nobody hides a change of our own files behind their old date, so they are the same after a move.
FileState ofOwnFile(FileState state) {
    state.changed = 0;
    return state;
}

/// The tables that somebody keeps.
class KnownTables {
public:
    static KnownTables &shared() {
        // Never destroyed, so it can still be used while the program's static objects go away.
        static auto &tables = *new KnownTables;
        return tables;
    }
    std::shared_ptr<const PacketTable> find(const FileState &state) {
        const std::lock_guard lock(m_mutex);
        // Tables from tableOf() are filed under the full state, those from keep() under the state
        // without its change date, so both keys are tried.
        for (const FileState &key : {state, ofOwnFile(state)})
            if (const auto found = m_tables.find(key); found != m_tables.end())
                if (const auto table = found->second.lock())
                    return table;
        return nullptr;
    }
    void add(const FileState &state, const std::shared_ptr<const PacketTable> &table) {
        const std::lock_guard lock(m_mutex);
        // Entries whose table is gone are dropped here, which keeps the map from growing with
        // every file ever opened.
        std::erase_if(m_tables, [](const auto &entry) { return entry.second.expired(); });
        m_tables[state] = table;
    }
    /// What was found in the file that this one is a copy of, dates and all. Null when that one has changed.
    std::shared_ptr<const PacketTable> findForCopy(
        const FileState &copy, const std::shared_ptr<const void> &contents) {
        const std::lock_guard lock(m_mutex);
        // The dates aren't in the map's order of search, so this goes through all entries.
        // Comparing addresses makes sure that the table is the very one the original's reader
        // uses.
        for (const auto &[state, known] : m_tables)
            if (state.size == copy.size && state.modified == copy.modified)
                if (const auto table = known.lock(); table == contents)
                    return table;
        return nullptr;
    }
    /// Held while a file's packets are looked for, which takes long in a long one.
    std::shared_ptr<std::mutex> turnFor(const FileState &state) {
        const std::lock_guard lock(m_mutex);
        // The map holds the mutexes weakly too: one lasts while some caller has it, and callers
        // with the same state meanwhile get the same one.
        std::erase_if(m_turns, [](const auto &entry) { return entry.second.expired(); });
        auto turn = m_turns[state].lock();
        if (!turn)
            m_turns[state] = turn = std::make_shared<std::mutex>();
        return turn;
    }

private:
    std::mutex m_mutex;
    std::map<FileState, std::weak_ptr<const PacketTable>> m_tables;
    std::map<FileState, std::weak_ptr<std::mutex>> m_turns;
};

// Looks for a known table, then waits for its turn and looks again before reading the file, so
// that several readers of one settled file don't all do the long work.
std::shared_ptr<const PacketTable> tableOf(DiskFile &file, Error *error) {
    const auto state = stateOf(file);
    if (const auto table = state ? KnownTables::shared().find(*state) : nullptr)
        return table;
    const bool isSettled = state && hasSettled(*state);
    // A file that hasn't settled gets a mutex of its own: its state can't vouch for its content,
    // so there is nothing to share or wait for.
    const auto turn = isSettled ? KnownTables::shared().turnFor(*state) : std::make_shared<std::mutex>();
    const std::lock_guard lock(*turn);
    // Another reader may have found them meanwhile.
    if (const auto table = isSettled ? KnownTables::shared().find(*state) : nullptr)
        return table;
    const auto table = std::make_shared<PacketTable>();
    if (!table->open(file, error))
        return nullptr;
    // The state is taken again after reading. If the file changed meanwhile, this reader still
    // gets its table, but nobody else finds it.
    if (isSettled && state == stateOf(file))
        KnownTables::shared().add(*state, table);
    return table;
}

std::shared_ptr<const void> keep(
    DiskFile &&file, const FileState &state, const std::shared_ptr<const PacketTable> &table) {
    struct Kept {
        /// While it is open, no other file gets its number.
        DiskFile file;
        std::shared_ptr<const PacketTable> table;
    };
    const auto kept = std::make_shared<Kept>(Kept{std::move(file), table});
    // The pointer filed here leads to the table but shares ownership of the whole Kept. A reader
    // that finds it thus also holds the file open, even after the caller has let go of the handle.
    KnownTables::shared().add(ofOwnFile(state), {kept, table.get()});
    return kept;
}

// One block is decoded at a time, and m_position alone says where reading goes on. seek() merely
// moves it; decodeBlock() later finds out whether the decoder can continue or has to start afresh.
class PacketReader final : public AudioFileReader {
public:
    bool open(const QString &path, Error *error) {
        if (!m_file.open(path, DiskFile::Mode::Reading, error))
            return false;
        m_table = tableOf(m_file, error);
        // Many only ask for format and length, and opening a decoder takes longer than all the rest.
        return m_table && (m_table->wasTried() || m_decoder.open(m_table->codec(), path, error));
    }

    const AudioFileFormat &fileFormat() const override { return m_table->format(); }
    std::shared_ptr<const void> contents() const override { return m_table; }
    int bitRate() const override { return m_table->bitRate(); }
    qint64 length() const override { return m_table->length(); }
    qint64 position() const override { return m_position; }
    void seek(qint64 frame) override { m_position = std::clamp<qint64>(frame, 0, length()); }

    qint64 read(float *samples, qint64 frames, Error *error) override {
        const int channels = format().channels;
        // Stops at the end: with 1000 frames and the position at 900, a request for 500 gives 100,
        // and the next one 0.
        frames = std::min(frames, length() - m_position);
        for (qint64 done = 0; done < frames;) {
            if ((m_position < m_blockStart || m_position >= m_blockEnd) && !decodeBlock(error))
                return -1;
            const qint64 count = std::min(frames - done, m_blockEnd - m_position);
            // The block may hold less than its range. If a stereo packet of 1024 frames gave only
            // 600, reading its last 524 starts at sample 1000, finds 200 and fills up with 848
            // zeros.
            const qint64 from =
                std::min<qint64>((m_position - m_blockStart) * channels, qint64(m_block.size()));
            const qint64 present = std::min<qint64>(count * channels, qint64(m_block.size()) - from);
            float *to = std::copy_n(m_block.data() + from, present, samples + done * channels);
            // A damaged packet is silent for as long as it lasts.
            std::fill_n(to, count * channels - present, 0.0f);
            done += count;
            m_position += count;
        }
        return std::max<qint64>(frames, 0);
    }

    qint64 packetCount() const override { return m_table->count(); }
    qint64 packetAt(qint64 frame) const override { return m_table->indexOf(frame); }
    qint64 firstFrameOf(qint64 packet) const override { return m_table->entry(packet).firstFrame; }
    // Leaves position and decoder alone, so it can be called between reads.
    QByteArray storedPacket(qint64 packet, Error *error) const override {
        const Packet stored = m_table->read(m_file, packet, error);
        return stored ? QByteArray(reinterpret_cast<const char *>(stored->data), stored->size) : QByteArray();
    }
    QByteArray decoderConfiguration() const override {
        const AVCodecParameters &codec = m_table->codec();
        return QByteArray(reinterpret_cast<const char *>(codec.extradata), codec.extradata_size);
    }

private:
    /// Makes the block that holds the position.
    bool decodeBlock(Error *error) {
        // The silence at the beginning needs no decoder: an empty block with a range makes read()
        // fill in zeros.
        if (m_position < m_table->silence()) {
            m_block.clear();
            m_blockStart = 0;
            m_blockEnd = m_table->silence();
            return true;
        }
        const qint64 index = m_table->indexOf(m_position);
        if (index != m_next || !m_decoder.isOpen()) {
            // After a jump, decoding starts some packets early so the decoder can settle. For
            // packet 50 and a preroll of 2 it goes through 48 and 49, and only the sound of 50 is
            // used. In steady reading m_next is already the index, and one packet is decoded.
            m_next = std::max<qint64>(index - m_table->preroll(), 0);
            // A flushed decoder keeps a little of what it was; the first packet must come out as it did at
            // first.
            if (m_next > 0 && m_decoder.isOpen())
                m_decoder.flush();
            else if (!m_decoder.open(m_table->codec(), m_file.path(), error))
                return false;
        }
        for (; m_next <= index; ++m_next) {
            const Packet packet = m_table->read(m_file, m_next, error);
            if (!packet) {
                // No index is -1 and no position lies in an empty range, so the next read has to
                // position the decoder anew.
                m_next = -1;
                m_blockStart = m_blockEnd = 0;
                return false;
            }
            m_decoder.decode(packet.get(), m_block);
        }

        m_blockStart = m_table->entry(index).firstFrame;
        // The range comes from the table, not from what was decoded, so a short packet doesn't
        // shift the sound behind it. The last one ends with the file's length.
        m_blockEnd = index + 1 < m_table->count() ? m_table->entry(index + 1).firstFrame : length();
        // The decoder can give another number of channels than the file's format says; readers get
        // the latter.
        const int channels = format().channels, given = m_decoder.format().channels;
        if (!m_block.empty() && given != channels) {
            std::vector<float> mixed(m_block.size() / size_t(given) * size_t(channels));
            mixChannels(m_block.data(), given, mixed.data(), channels, qint64(m_block.size()) / given);
            m_block = std::move(mixed);
        }
        // Drops the frames at the packet's start that don't belong to the sound, counted in the
        // channels just mixed to: 100 unheard stereo frames are 200 samples. A block shorter than
        // that becomes empty.
        const qint64 unheard = qint64(m_table->entry(index).unheard) * channels;
        m_block.erase(m_block.begin(), m_block.begin() + std::min(unheard, qint64(m_block.size())));
        return true;
    }

    DiskFile m_file;
    std::shared_ptr<const PacketTable> m_table;
    PacketDecoder m_decoder;
    qint64 m_position = 0;
    /// The packet that the decoder may go on with.
    qint64 m_next = 0;
    // Samples from m_blockStart on; what is missing up to m_blockEnd is silence.
    std::vector<float> m_block;
    qint64 m_blockStart = 0, m_blockEnd = 0;
};
} // namespace

std::unique_ptr<AudioFileReader> AudioFileReader::open(const QString &path, Error *error) {
    auto reader = std::make_unique<PacketReader>();
    return reader->open(path, error) ? std::move(reader) : nullptr;
}

// Goes past tableOf() and its wait for the file to settle, so a file can be kept right after it
// was written.
std::shared_ptr<const void> AudioFileReader::keepOwnFile(const QString &path) {
    DiskFile file;
    const auto state = file.open(path, DiskFile::Mode::Reading) ? stateOf(file) : std::nullopt;
    const auto table = std::make_shared<PacketTable>();
    return state && table->open(file) ? keep(std::move(file), *state, table) : nullptr;
}

// Files the original's table under the copy's identity as well. This needs a copy with the same
// size and modification date; otherwise nothing is found and the answer is null.
std::shared_ptr<const void> AudioFileReader::keepOwnCopy(
    const QString &path, const AudioFileReader &original) {
    DiskFile file;
    const auto state = file.open(path, DiskFile::Mode::Reading) ? stateOf(file) : std::nullopt;
    const auto table = state ? KnownTables::shared().findForCopy(*state, original.contents()) : nullptr;
    return table ? keep(std::move(file), *state, table) : nullptr;
}
