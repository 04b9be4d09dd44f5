/*
 * Translates between the compact tables of a sample table box and a plain list of samples or
 * chunks. Reading combines the sizes, the chunk offsets and the runs of samples per chunk in one
 * walk, then lays durations, rendering offsets and sync marks over the result. Writing goes the
 * other way: it gathers samples into chunks and equal values into runs, and replaces the old
 * tables. Counts of rows are cut to the bytes present, and the small readers only view the box's
 * bytes, so the box must outlive them unchanged.
 */
#include "MPEG4/SampleTable.h"

#include "Platform/Formats/BigEndian.h"

namespace {
// Upper limit for the chunks that writeSamples builds; reading accepts any number.
constexpr quint32 samplesPerChunk = 64;

/// A table of fixed rows behind version, flags and a count, which is cut to what is there.
class Rows {
public:
    // The count is taken from the last four bytes of the header, which is why a table with one
    // more field before its count passes 12.
    Rows(const Box *box, int columns, int headerSize = 8)
        : m_columns(columns) {
        if (!box || box->content.size() < headerSize)
            return;
        m_bytes = QByteArrayView(box->content).sliced(headerSize);
        // A box that claims 1000 rows of two columns but holds 24 bytes behind its header gets 24
        // / 8 = 3 rows.
        m_count = static_cast<quint32>(
            std::min<qsizetype>(box->u32At(headerSize - 4), m_bytes.size() / (4 * columns)));
    }
    quint32 count() const { return m_count; }
    // There is no check here: `row` must be below count(), and `column` below the number of
    // columns.
    quint32 at(quint32 row, int column = 0) const {
        return qFromBigEndian<quint32>(m_bytes.data() + (qsizetype(row) * m_columns + column) * 4);
    }

private:
    QByteArrayView m_bytes;
    int m_columns;
    quint32 m_count = 0;
};

// Hides the two forms of size table, "stsz" with 32 bits or one size for all, and "stz2" with 4, 8
// or 16 bits. When both exist, "stsz" wins.
class Sizes {
public:
    explicit Sizes(const Box &table) {
        if (const Box *box = table.find("stsz")) {
            m_fixed = box->u32At(4);
            // With one size for all there are no rows that could limit the count, so it is taken
            // as claimed. That is why readSamples asks the budget before it reserves room.
            m_count = m_fixed ? box->u32At(8) : Rows(box, 1, 12).count();
            m_bytes = box->content;
            m_bits = 32;
        } else if (const Box *compact = table.find("stz2")) {
            m_bits = static_cast<int>(compact->u32At(4) & 0xff);
            m_bytes = compact->content;
            // Any other width leaves the count at 0, so at() has nothing to read. Three bytes of
            // 4-bit sizes allow at most 3 * 8 / 4 = 6 samples.
            if (m_bits == 4 || m_bits == 8 || m_bits == 16)
                m_count = static_cast<quint32>(std::min<qsizetype>(
                    compact->u32At(8), std::max<qsizetype>(m_bytes.size() - 12, 0) * 8 / m_bits));
        }
    }
    quint32 count() const { return m_count; }
    quint32 at(quint32 sample) const {
        if (m_fixed)
            return m_fixed;
        auto bytes = m_bytes.data() + 12;
        switch (m_bits) {
        case 32:
            return qFromBigEndian<quint32>(bytes + qsizetype(sample) * 4);
        case 16:
            return qFromBigEndian<quint16>(bytes + qsizetype(sample) * 2);
        case 8:
            return quint8(bytes[sample]);
        default:
            // Two sizes share a byte, the earlier one in the upper half: 0x5a gives 5, then 10.
            return sample % 2 ? quint8(bytes[sample / 2]) & 15 : quint8(bytes[sample / 2]) >> 4;
        }
    }
    quint64 sum(quint32 first, quint32 count) const {
        if (m_fixed)
            return quint64(m_fixed) * count;
        quint64 sum = 0;
        for (quint32 i = 0; i < count; ++i)
            sum += at(first + i);
        return sum;
    }

private:
    QByteArrayView m_bytes;
    int m_bits = 0;
    quint32 m_fixed = 0;
    quint32 m_count = 0;
};

/// Calls `visit(offset, first sample, sample count, description)` for each chunk that holds samples.
template <typename Visit>
void forEachChunk(const Box &table, quint32 sampleCount, const Visit &visit) {
    // A run names its first chunk, the samples in each chunk and their description, and holds
    // until the next run's first chunk. With three chunks, ten samples and the runs (1, 4, 1) and
    // (3, 2, 1), the chunks get 4, 4 and 2 samples.
    auto offsets = readChunkOffsets(table);
    Rows runs(table.find("stsc"), 3);
    quint32 sample = 0;
    quint64 chunk = 1;
    for (quint32 run = 0; run < runs.count(); ++run) {
        // Chunks count from 1 and never go back. A run that claims to begin at 0 or at an earlier
        // chunk goes on from the current one, so no chunk is visited twice and `chunk - 1` stays a
        // valid index.
        chunk = std::max<quint64>(chunk, runs.at(run, 0));
        quint64 end = run + 1 < runs.count() ? runs.at(run + 1, 0) : offsets.size() + 1;
        for (; chunk < end && chunk <= offsets.size() && sample < sampleCount; ++chunk) {
            // The last chunk may claim more samples than are left; it gets the rest.
            quint32 count = std::min(runs.at(run, 1), sampleCount - sample);
            visit(offsets[chunk - 1], sample, count, runs.at(run, 2));
            sample += count;
        }
    }
}

/// Writes equal neighbours as one row of a count and the value.
class RunWriter {
public:
    void add(quint32 value) {
        // A count of 0 means that no run is open, so a first value of 0 isn't taken for a
        // repetition of the initial `m_value`.
        if (m_count && value == m_value) {
            ++m_count;
            return;
        }
        finish();
        m_value = value;
        m_count = 1;
    }
    QByteArray box(quint8 version = 0) {
        // The last run is still open here and would be missing from the rows and their count.
        finish();
        return BigEndianWriter().u32(quint32(version) << 24).u32(m_rows).bytes(m_bytes.result());
    }

private:
    void finish() {
        if (!m_count)
            return;
        m_bytes.u32(m_count).u32(m_value);
        ++m_rows;
        m_count = 0;
    }

    BigEndianWriter m_bytes;
    quint32 m_rows = 0;
    quint32 m_count = 0;
    quint32 m_value = 0;
};

void setChild(Box &table, QByteArrayView type, const QByteArray &content) {
    Box &box = table.findOrAdd(type);
    box.content = content;
    // Parsed children and tail belong to the old content and would otherwise stay beside the new.
    box.children.clear();
    box.tail.clear();
}
} // namespace

quint32 sampleCount(const Box &table) {
    return Sizes(table).count();
}

quint64 durationOfSamples(const Box &table) {
    const Rows runs(table.find("stts"), 2);
    quint64 duration = 0;
    // Runs may cover more samples than exist. With four samples, the runs (3, 100) and (5, 10)
    // last 300 + 10 = 310.
    quint32 left = sampleCount(table);
    for (quint32 run = 0; run < runs.count() && left > 0; ++run) {
        const quint32 count = std::min(runs.at(run, 0), left);
        duration += quint64(count) * runs.at(run, 1);
        left -= count;
    }
    return duration;
}

std::vector<quint64> readChunkOffsets(const Box &table) {
    std::vector<quint64> offsets;
    if (const Box *wide = table.find("co64")) {
        // Each 64-bit offset is read as two columns, the upper half first.
        Rows rows(wide, 2);
        offsets.reserve(rows.count());
        for (quint32 i = 0; i < rows.count(); ++i)
            offsets.push_back(quint64(rows.at(i, 0)) << 32 | rows.at(i, 1));
    } else {
        Rows rows(table.find("stco"), 1);
        offsets.reserve(rows.count());
        for (quint32 i = 0; i < rows.count(); ++i)
            offsets.push_back(rows.at(i));
    }
    return offsets;
}

void writeChunkOffsets(Box &table, const std::vector<quint64> &offsets) {
    // A single offset beyond 32 bits makes the whole table wide, since all rows have the same
    // width.
    bool wide =
        std::any_of(offsets.begin(), offsets.end(), [](quint64 offset) { return offset > UINT32_MAX; });
    BigEndianWriter content;
    content.reserve(static_cast<qsizetype>(8 + offsets.size() * (wide ? 8 : 4)));
    content.u32(0).u32(static_cast<quint32>(offsets.size()));
    for (quint64 offset : offsets) {
        if (wide)
            content.u64(offset);
        else
            content.u32(static_cast<quint32>(offset));
    }
    // The box that is there changes its type, so that it keeps its place.
    Box *box = table.find("co64");
    if (!box)
        box = &table.findOrAdd("stco");
    box->type = wide ? fourCharCode("co64") : fourCharCode("stco");
    box->content = content;
}

std::optional<std::vector<MediaExtent>> readChunks(const Box &table) {
    Sizes sizes(table);
    std::vector<MediaExtent> chunks;
    quint32 reached = 0;
    forEachChunk(table, sizes.count(), [&](quint64 offset, quint32 first, quint32 count, quint32) {
        chunks.push_back({offset, sizes.sum(first, count)});
        reached = first + count;
    });
    // Chunks that cover fewer samples than there are sizes leave some without a place, so the
    // whole answer is withheld.
    if (reached < sizes.count())
        return {};
    return chunks;
}

std::optional<std::vector<Mpeg4Sample>> readSamples(const Box &table, ReadingBudget &budget) {
    Sizes sizes(table);
    // The budget comes before reserve(), because a box of a few bytes can claim billions of
    // samples of one size.
    if (!(table.find("stsz") || table.find("stz2")) || !budget.take(sizes.count(), sizeof(Mpeg4Sample)))
        return {};
    std::vector<Mpeg4Sample> samples;
    samples.reserve(sizes.count());
    forEachChunk(
        table, sizes.count(), [&](quint64 offset, quint32 first, quint32 count, quint32 description) {
            for (quint32 i = 0; i < count; ++i) {
                // Samples lie back to back in their chunk: sizes 10 and 20 from offset 1000 give
                // the places 1000 and 1010.
                quint32 size = sizes.at(first + i);
                samples.push_back({.offset = offset, .size = size, .description = description});
                offset += size;
            }
        });
    // Spreads runs over the samples in order. Surplus runs are ignored, and samples that no run
    // reaches keep their defaults.
    auto eachRun = [&](const char *type, auto set) {
        Rows runs(table.find(type), 2);
        size_t sample = 0;
        for (quint32 run = 0; run < runs.count(); ++run) {
            for (quint32 i = 0; i < runs.at(run, 0) && sample < samples.size(); ++i)
                set(samples[sample++], runs.at(run, 1));
        }
    };
    eachRun("stts", [](Mpeg4Sample &sample, quint32 value) { sample.duration = value; });
    eachRun("ctts",
        [](Mpeg4Sample &sample, quint32 value) { sample.renderingOffset = static_cast<qint32>(value); });
    // Without this table every sample stays a sync sample. With it only the listed ones are,
    // numbered from 1; numbers outside the list are passed over.
    if (const Box *syncs = table.find("stss")) {
        for (Mpeg4Sample &sample : samples)
            sample.isSync = false;
        Rows rows(syncs, 1);
        for (quint32 i = 0; i < rows.count(); ++i) {
            if (rows.at(i) >= 1 && rows.at(i) <= samples.size())
                samples[rows.at(i) - 1].isSync = true;
        }
    }
    return samples;
}

void writeSamples(Box &table, const std::vector<Mpeg4Sample> &samples) {
    RunWriter durations, renderingOffsets;
    BigEndianWriter syncs, sizes, runs;
    sizes.reserve(static_cast<qsizetype>(samples.size() * 4));
    std::vector<quint64> offsets;
    quint32 syncCount = 0, runCount = 0;
    bool isShifted = false, isSigned = false, sameSize = true;
    struct Run {
        quint32 samples = 0;
        quint32 description = 0;
        bool operator==(const Run &) const = default;
    } chunk, written;
    // Must run before the next offset is added: until then the number of offsets is the number of
    // the chunk that ends, counted from 1. A chunk like the last one written needs no row, as that
    // row still holds.
    auto finishChunk = [&] {
        if (chunk.samples == 0 || chunk == written)
            return;
        runs.u32(static_cast<quint32>(offsets.size())).u32(chunk.samples).u32(chunk.description);
        ++runCount;
        written = chunk;
    };
    quint64 end = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const Mpeg4Sample &sample = samples[i];
        // A gap, another description or a full chunk begins a new one. 130 adjoining samples
        // become chunks of 64, 64 and 2, with the two rows (1, 64, 1) and (3, 2, 1).
        if (chunk.samples == 0 || sample.offset != end || sample.description != chunk.description ||
            chunk.samples == samplesPerChunk) {
            finishChunk();
            offsets.push_back(sample.offset);
            chunk = {0, sample.description};
        }
        ++chunk.samples;
        end = sample.offset + sample.size;
        durations.add(sample.duration);
        renderingOffsets.add(static_cast<quint32>(sample.renderingOffset));
        isShifted |= sample.renderingOffset != 0;
        isSigned |= sample.renderingOffset < 0;
        sizes.u32(sample.size);
        sameSize &= sample.size == samples.front().size;
        if (sample.isSync) {
            syncs.u32(static_cast<quint32>(i + 1));
            ++syncCount;
        }
    }
    finishChunk();

    auto count = static_cast<quint32>(samples.size());
    setChild(table, "stts", durations.box());
    // Removed first, because the table is only written again when some offset isn't 0. Version 1
    // marks offsets that can be negative.
    table.removeChildren(fourCharCode("ctts"));
    if (isShifted)
        setChild(table, "ctts", renderingOffsets.box(isSigned ? 1 : 0));
    table.removeChildren(fourCharCode("stss"));
    // When all samples are sync samples the table stays away, which says just that; an empty table
    // would say that none is.
    if (syncCount < count)
        setChild(table, "stss", BigEndianWriter().u32(0).u32(syncCount).bytes(syncs.result()));
    setChild(table, "stsc", BigEndianWriter().u32(0).u32(runCount).bytes(runs.result()));
    table.removeChildren(fourCharCode("stz2"));
    // A size of 0 in this field announces a list of sizes, so samples that are all empty need the
    // list.
    bool isFixed = count > 0 && sameSize && samples.front().size > 0;
    BigEndianWriter sizeTable;
    sizeTable.u32(0).u32(isFixed ? samples.front().size : 0).u32(count);
    setChild(table, "stsz", isFixed ? sizeTable : sizeTable.bytes(sizes.result()));
    writeChunkOffsets(table, offsets);
}
