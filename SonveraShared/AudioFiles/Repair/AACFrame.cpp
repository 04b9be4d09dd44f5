#include "SonveraShared/AudioFiles/Repair/AACFrame.h"

#include "SonveraShared/AudioFiles/Repair/AACTables.h"
#include "SonveraShared/AudioFiles/Repair/HuffmanTable.h"

#include <algorithm>
#include <array>

namespace {

enum Element {
    SingleChannel,
    ChannelPair,
    CouplingChannel,
    LowFrequency,
    DataStream,
    ProgramConfiguration,
    Fill,
    End,
};

enum BandType { ZeroBand = 0, EscapeBand = 11, ReservedBandType = 12, NoiseBand = 13, IntensityBand = 14 };

constexpr int eightShortWindows = 2;
constexpr int maximumSections = 120;
// Four element types with sixteen instance tags each.
constexpr int maximumChannelElements = 64;
// Noise may go on with fillers for long.
constexpr int maximumElements = 128;

struct ChannelStream {
    bool isShort = false;
    int maximumBand = 0;
    int windowCount = 1;
    int groupCount = 1;
    std::array<quint8, 8> groupLengths = {1};
    AACBandTable bands = {};
    bool hasPredictor = false;
    struct Section {
        quint8 bandType;
        quint8 bandEnd;
    };
    int sectionCount = 0;
    std::array<Section, maximumSections> sections;
};

struct SpectralTable {
    const HuffmanEntry<quint16> *entries = nullptr;
    int size = 0;
    bool isUnsigned = false;
    int dimension = 0;
    // By index: how many of its values aren't zero, and how many are 16, which in codebook 11 announces an
    // escape.
    std::array<quint8, 289> nonZeroCounts = {};
    std::array<quint8, 289> escapeCounts = {};
};

struct Tables {
    Tables() {
        makeHuffmanTable(AACScalfactorCodes, AACScalefactorLengths, AACScalefactorCodeCount,
            scalefactors.data(), int(scalefactors.size()));
        int used = 0;
        for (int i = 0; i < 11; ++i) {
            const AACSpectralCodebook &book = AACSpectralCodebooks[i];
            SpectralTable &table = spectral[i];
            table.entries = pool.data() + used;
            table.size = makeHuffmanTable(
                book.codes, book.lengths, book.count, pool.data() + used, int(pool.size()) - used);
            table.isUnsigned = book.isUnsigned;
            table.dimension = book.dimension;
            used += table.size;
            for (int index = 0; index < book.count; ++index) {
                for (int digits = index, k = 0; k < book.dimension; ++k, digits /= book.base) {
                    table.nonZeroCounts[index] += digits % book.base != 0;
                    table.escapeCounts[index] += i + 1 == EscapeBand && digits % book.base == 16;
                }
            }
        }
    }

    std::array<HuffmanEntry<quint32>, 586> scalefactors;
    std::array<HuffmanEntry<quint16>, 3958> pool;
    std::array<SpectralTable, 11> spectral;
};

const Tables &tables() {
    static const Tables built;
    return built;
}

class FrameParser {
public:
    FrameParser(BitReader &reader, AACContext *context)
        : m_reader(reader)
        , m_context(context)
        , m_tables(tables()) {}

    bool read();

private:
    quint32 bits(quint32 count) {
        if (count == 0)
            return 0;
        m_exhausted |= !m_reader.ensure(count);
        if (m_exhausted)
            return 0;
        const quint32 value = m_reader.peekPadded(count);
        m_reader.consume(count);
        return value;
    }
    bool flag() { return bits(1) != 0; }
    bool skipBytes(quint32 count) { return m_reader.skip(qint64(count) * 8); }
    bool scalefactorStep(int *step);

    bool acceptsChannelElement(Element element) const;
    bool channelPair();
    bool couplingChannel();
    bool dataStream();
    bool programConfiguration();
    bool fill(quint32 count);

    bool channelStream(ChannelStream &info, bool isShared);
    bool streamInformation(ChannelStream &info);
    void longTermPrediction(const ChannelStream &info);
    bool sections(ChannelStream &info);
    bool scalefactors(const ChannelStream &info, int globalGain);
    bool pulses(const ChannelStream &info);
    bool temporalNoiseShaping(const ChannelStream &info);
    bool spectrum(const ChannelStream &info);

    BitReader &m_reader;
    AACContext *m_context;
    const Tables &m_tables;
    bool m_exhausted = false;
};

bool FrameParser::read() {
    m_context->channelElementCount = 0;
    m_context->hasProgramConfiguration = false;
    for (int count = 0; count < maximumElements; ++count) {
        const auto element = Element(bits(3));
        if (m_exhausted)
            return false;
        if (element == End)
            return m_reader.skipToNextByte();
        const quint32 tagOrCount = bits(4);
        if (element <= LowFrequency) {
            if (!acceptsChannelElement(element))
                return false;
            ++m_context->channelElementCount;
        }
        bool isValid = true;
        switch (element) {
        case SingleChannel:
        case LowFrequency: {
            ChannelStream info;
            isValid = channelStream(info, false);
            break;
        }
        case ChannelPair:
            isValid = channelPair();
            break;
        case CouplingChannel:
            isValid = couplingChannel();
            break;
        case DataStream:
            isValid = dataStream();
            break;
        case ProgramConfiguration:
            m_context->hasProgramConfiguration = true;
            isValid = programConfiguration();
            break;
        case Fill:
            isValid = (tagOrCount > 0 || count > 0) && fill(tagOrCount);
            break;
        case End:
            break;
        }
        if (m_exhausted || !isValid)
            return false;
    }
    return false;
}

// The position of an element in the frame says which channels it carries, whatever its tag.
bool FrameParser::acceptsChannelElement(Element element) const {
    static constexpr Element orders[8][5] = {
        {},
        {SingleChannel, End},
        {ChannelPair, End},
        {SingleChannel, ChannelPair, End},
        {SingleChannel, ChannelPair, SingleChannel, End},
        {SingleChannel, ChannelPair, ChannelPair, End},
        {SingleChannel, ChannelPair, ChannelPair, LowFrequency, End},
        {SingleChannel, ChannelPair, ChannelPair, ChannelPair, LowFrequency},
    };
    const int position = m_context->channelElementCount;
    if (m_context->channelConfiguration == 0)
        return position < maximumChannelElements;
    if (position >= 5)
        return false;
    const Element expected = orders[m_context->channelConfiguration][position];
    return element == expected || (expected == LowFrequency && element == SingleChannel);
}

bool FrameParser::scalefactorStep(int *step) {
    quint32 symbol = 0;
    const bool isValid =
        readHuffmanSymbol(m_tables.scalefactors.data(), int(m_tables.scalefactors.size()), m_reader, &symbol);
    *step = int(symbol) - 60;
    return isValid;
}

bool FrameParser::channelPair() {
    ChannelStream first, second;
    const bool isShared = flag();
    if (isShared) {
        if (!streamInformation(first))
            return false;
        second = first;
        if (first.hasPredictor && m_context->objectType != AACMain && flag())
            longTermPrediction(second);
        const quint32 maskMode = bits(2);
        if (maskMode == 3)
            return false;
        if (maskMode == 1)
            for (int i = 0; i < first.groupCount * first.maximumBand; ++i)
                bits(1);
    }
    return channelStream(first, isShared) && channelStream(second, isShared);
}

bool FrameParser::couplingChannel() {
    const bool isIndependent = flag();
    int gainLists = 0;
    for (quint32 left = bits(3) + 1; left > 0; --left) {
        ++gainLists;
        const bool isPair = flag();
        bits(4);
        if (isPair && bits(2) == 3)
            ++gainLists;
    }
    bits(4);
    ChannelStream info;
    if (!channelStream(info, false))
        return false;
    for (int list = 1; list < gainLists; ++list) {
        int codewords = 1;
        if (!isIndependent && !flag()) {
            codewords = 0;
            int band = 0;
            for (int i = 0; i < info.sectionCount; ++i) {
                const ChannelStream::Section &section = info.sections[i];
                if (section.bandType != ZeroBand)
                    codewords += section.bandEnd - band;
                band = section.bandEnd == info.maximumBand ? 0 : section.bandEnd;
            }
        }
        for (int step; codewords > 0; --codewords)
            if (!scalefactorStep(&step))
                return false;
    }
    return true;
}

bool FrameParser::dataStream() {
    const bool isAligned = flag();
    quint32 count = bits(8);
    if (count == 255)
        count += bits(8);
    if (isAligned)
        m_reader.skipToNextByte();
    return skipBytes(count);
}

bool FrameParser::programConfiguration() {
    bits(2 + 4);
    const quint32 front = bits(4), side = bits(4), back = bits(4);
    const quint32 lowFrequency = bits(2), data = bits(3), coupling = bits(4);
    if (flag())
        bits(4);
    if (flag())
        bits(4);
    if (flag())
        bits(3);
    m_reader.skip((front + side + back + coupling) * 5 + (lowFrequency + data) * 4);
    m_reader.skipToNextByte();
    return skipBytes(bits(8));
}

bool FrameParser::fill(quint32 count) {
    if (count == 15)
        count += bits(8) - 1;
    if (count == 0)
        return true;
    // Band replication belongs to the channels before it.
    const quint32 extension = bits(4);
    if ((extension == 13 || extension == 14) && m_context->channelElementCount == 0)
        return false;
    return m_reader.skip(qint64(count) * 8 - 4);
}

bool FrameParser::channelStream(ChannelStream &info, bool isShared) {
    const int globalGain = int(bits(8));
    if ((!isShared && !streamInformation(info)) || !sections(info) || !scalefactors(info, globalGain) ||
        (flag() && !pulses(info)) || (flag() && !temporalNoiseShaping(info)))
        return false;
    const bool hasGainControl = flag();
    return !hasGainControl && spectrum(info);
}

bool FrameParser::streamInformation(ChannelStream &info) {
    if (flag())
        return false;
    info.isShort = bits(2) == eightShortWindows;
    bits(1);
    if (info.isShort) {
        info.bands = AACSWBOffset128[m_context->samplingFrequencyIndex];
        info.maximumBand = int(bits(4));
        const quint32 grouping = bits(7);
        info.windowCount = 8;
        for (int window = 1; window < 8; ++window) {
            if (grouping >> (7 - window) & 1)
                ++info.groupLengths[info.groupCount - 1];
            else
                info.groupLengths[info.groupCount++] = 1;
        }
        return info.maximumBand < info.bands.count;
    }

    info.bands = AACSWBOffset1024[m_context->samplingFrequencyIndex];
    info.maximumBand = int(bits(6));
    if (info.maximumBand >= info.bands.count)
        return false;
    info.hasPredictor = flag();
    if (!info.hasPredictor)
        return true;
    if (m_context->objectType == AACLowComplexity)
        return false;
    if (m_context->objectType == AACMain) {
        if (flag()) {
            const quint32 group = bits(5);
            if (group < 1 || group > 30)
                return false;
        }
        const int highest = AACMaximumPredictionBands[m_context->samplingFrequencyIndex];
        for (int band = 0; band < std::min(info.maximumBand, highest); ++band)
            bits(1);
    } else if (flag()) {
        longTermPrediction(info);
    }
    return true;
}

void FrameParser::longTermPrediction(const ChannelStream &info) {
    bits(11 + 3);
    for (int band = 0; band < std::min(info.maximumBand, 40); ++band)
        bits(1);
}

bool FrameParser::sections(ChannelStream &info) {
    const quint32 lengthBits = info.isShort ? 3 : 5;
    const quint32 escape = (1u << lengthBits) - 1;
    info.sectionCount = 0;
    for (int group = 0; group < info.groupCount; ++group) {
        for (int band = 0; band < info.maximumBand;) {
            if (info.sectionCount == maximumSections)
                return false;
            const quint32 bandType = bits(4);
            if (bandType == ReservedBandType)
                return false;
            quint32 length;
            do {
                length = bits(lengthBits);
                band += int(length);
                if (band > info.maximumBand)
                    return false;
            } while (length == escape);
            info.sections[info.sectionCount++] = {quint8(bandType), quint8(band)};
        }
    }
    return true;
}

bool FrameParser::scalefactors(const ChannelStream &info, int globalGain) {
    int scalefactor = globalGain;
    bool isFirstNoise = true;
    for (int i = 0, band = 0; i < info.sectionCount; ++i) {
        const ChannelStream::Section &section = info.sections[i];
        for (; band < section.bandEnd; ++band) {
            if (section.bandType == ZeroBand)
                continue;
            if (section.bandType == NoiseBand && isFirstNoise) {
                bits(9);
                isFirstNoise = false;
                continue;
            }
            int step;
            if (!scalefactorStep(&step))
                return false;
            if (section.bandType >= NoiseBand)
                continue;
            scalefactor += step;
            if (scalefactor < 0 || scalefactor > 255)
                return false;
        }
        if (band == info.maximumBand)
            band = 0;
    }
    return true;
}

bool FrameParser::pulses(const ChannelStream &info) {
    if (info.isShort)
        return false;
    const quint32 count = bits(2) + 1;
    const int startBand = int(bits(6));
    if (startBand >= info.bands.count)
        return false;
    quint32 position = info.bands.offsets[startBand];
    for (quint32 i = 0; i < count; ++i) {
        position += bits(5);
        bits(4);
        if (position >= 1024)
            return false;
    }
    return true;
}

bool FrameParser::temporalNoiseShaping(const ChannelStream &info) {
    const quint32 highestOrder = info.isShort ? 7 : m_context->objectType == AACMain ? 20 : 12;
    for (int window = 0; window < info.windowCount; ++window) {
        const quint32 filters = bits(info.isShort ? 1 : 2);
        if (filters == 0)
            continue;
        const quint32 resolution = bits(1) + 3;
        for (quint32 filter = 0; filter < filters; ++filter) {
            bits(info.isShort ? 4 : 6);
            const quint32 order = bits(info.isShort ? 3 : 5);
            if (order > highestOrder)
                return false;
            if (order == 0)
                continue;
            bits(1);
            const quint32 compression = bits(1);
            for (quint32 i = 0; i < order; ++i)
                bits(resolution - compression);
        }
    }
    return true;
}

bool FrameParser::spectrum(const ChannelStream &info) {
    for (int i = 0, band = 0, group = 0; i < info.sectionCount; ++i) {
        const ChannelStream::Section &section = info.sections[i];
        if (section.bandType >= 1 && section.bandType <= EscapeBand) {
            const SpectralTable &table = m_tables.spectral[section.bandType - 1];
            const int lines =
                (info.bands.offsets[section.bandEnd] - info.bands.offsets[band]) * info.groupLengths[group];
            for (int line = 0; line < lines; line += table.dimension) {
                quint32 index;
                if (!readHuffmanSymbol(table.entries, table.size, m_reader, &index))
                    return false;
                if (table.isUnsigned)
                    bits(table.nonZeroCounts[index]);
                for (int escapes = table.escapeCounts[index]; escapes > 0; --escapes) {
                    quint32 ones = 0;
                    while (flag())
                        if (++ones > 8)
                            return false;
                    bits(ones + 4);
                }
            }
        }
        band = section.bandEnd;
        if (band == info.maximumBand) {
            band = 0;
            ++group;
        }
    }
    return true;
}

} // namespace

bool readAACFrame(BitReader &reader, AACContext *context) {
    if (context->samplingFrequencyIndex < 0 || context->samplingFrequencyIndex >= AACSamplingFrequencyCount ||
        context->channelConfiguration < 0 || context->channelConfiguration > 7)
        return false;
    return FrameParser(reader, context).read();
}

int channelElementCountOf(int channelConfiguration) {
    static constexpr int counts[] = {1, 1, 1, 2, 3, 3, 4, 5};
    return channelConfiguration >= 0 && channelConfiguration <= 7 ? counts[channelConfiguration] : 0;
}
