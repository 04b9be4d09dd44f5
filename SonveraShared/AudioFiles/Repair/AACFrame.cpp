#include "SonveraShared/AudioFiles/Repair/AACFrame.h"

#include "SonveraShared/AudioFiles/Repair/AACTables.h"
#include "SonveraShared/AudioFiles/Repair/HuffmanTable.h"

#include <algorithm>
#include <array>

namespace {

enum Failure {
    EndOfStream = -2,
    ReservedBit = -3,
    ReservedBand = -4,
    OutOfRange = -5,
    GainControl = -100,
};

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

struct AACICSInfo_s {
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
    const HTTableEntry16_s *entries = nullptr;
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
        HTCreateLengthTable(AACScalfactorCodes, AACScalefactorLengths, nullptr, AACScalefactorCodeCount,
            scalefactors.data(), int(scalefactors.size()));
        int used = 0;
        for (int i = 0; i < 11; ++i) {
            const AACSpectralCodebook &book = AACSpectralCodebooks[i];
            SpectralTable &table = spectral[i];
            table.entries = pool.data() + used;
            table.size = HTCreateLengthTable16(
                book.codes, book.lengths, nullptr, book.count, pool.data() + used, int(pool.size()) - used);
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

    std::array<HTTableEntry_s, 586> scalefactors;
    std::array<HTTableEntry16_s, 3958> pool;
    std::array<SpectralTable, 11> spectral;
};

const Tables &tables() {
    static const Tables built;
    return built;
}

class FrameParser {
public:
    FrameParser(BitReader_s *reader, AACContextType_s *context)
        : m_reader(reader)
        , m_context(context)
        , m_tables(tables()) {}

    int read();

private:
    quint32 bits(quint32 count) {
        if (count == 0)
            return 0;
        m_exhausted |= !BREnsureBits(m_reader, count);
        if (m_exhausted)
            return 0;
        const quint32 value = BRPeekPaddedBits(m_reader, count);
        m_reader->bitPosition += count;
        return value;
    }
    bool flag() { return bits(1) != 0; }
    int skipBytes(quint32 count) { return BRSkipBits(m_reader, qint64(count) * 8) ? 0 : EndOfStream; }
    int scalefactorStep(int *step);

    bool acceptsChannelElement(Element element) const;
    int channelPair();
    int couplingChannel();
    int dataStream();
    int programConfiguration();
    int fill(quint32 count);

    int channelStream(AACICSInfo_s &info, bool isShared);
    int streamInformation(AACICSInfo_s &info);
    void longTermPrediction(const AACICSInfo_s &info);
    int sections(AACICSInfo_s &info);
    int scalefactors(const AACICSInfo_s &info, int globalGain);
    int pulses(const AACICSInfo_s &info);
    int temporalNoiseShaping(const AACICSInfo_s &info);
    int spectrum(const AACICSInfo_s &info);

    BitReader_s *m_reader;
    AACContextType_s *m_context;
    const Tables &m_tables;
    bool m_exhausted = false;
};

int FrameParser::read() {
    m_context->channelElementCount = 0;
    m_context->hasProgramConfiguration = false;
    for (int count = 0; count < maximumElements; ++count) {
        const auto element = Element(bits(3));
        if (m_exhausted)
            return EndOfStream;
        if (element == End)
            return BRSkipBitsToNextByte(m_reader) ? 0 : EndOfStream;
        const quint32 tagOrCount = bits(4);
        if (element <= LowFrequency) {
            if (!acceptsChannelElement(element))
                return OutOfRange;
            ++m_context->channelElementCount;
        }
        int result = 0;
        switch (element) {
        case SingleChannel:
        case LowFrequency: {
            AACICSInfo_s info;
            result = channelStream(info, false);
            break;
        }
        case ChannelPair:
            result = channelPair();
            break;
        case CouplingChannel:
            result = couplingChannel();
            break;
        case DataStream:
            result = dataStream();
            break;
        case ProgramConfiguration:
            m_context->hasProgramConfiguration = true;
            result = programConfiguration();
            break;
        case Fill:
            result = tagOrCount == 0 && count == 0 ? OutOfRange : fill(tagOrCount);
            break;
        case End:
            break;
        }
        if (m_exhausted)
            return EndOfStream;
        if (result != 0)
            return result;
    }
    return OutOfRange;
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

int FrameParser::scalefactorStep(int *step) {
    quint32 symbol = 0;
    const int result = HTReadSymbolFromTable(
        m_tables.scalefactors.data(), int(m_tables.scalefactors.size()), m_reader, &symbol);
    *step = int(symbol) - 60;
    return result;
}

int FrameParser::channelPair() {
    AACICSInfo_s first, second;
    const bool isShared = flag();
    if (isShared) {
        if (const int result = streamInformation(first))
            return result;
        second = first;
        if (first.hasPredictor && m_context->objectType != AACMain && flag())
            longTermPrediction(second);
        const quint32 maskMode = bits(2);
        if (maskMode == 3)
            return ReservedBit;
        if (maskMode == 1)
            for (int i = 0; i < first.groupCount * first.maximumBand; ++i)
                bits(1);
    }
    const int result = channelStream(first, isShared);
    return result ? result : channelStream(second, isShared);
}

int FrameParser::couplingChannel() {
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
    AACICSInfo_s info;
    if (const int result = channelStream(info, false))
        return result;
    for (int list = 1; list < gainLists; ++list) {
        int codewords = 1;
        if (!isIndependent && !flag()) {
            codewords = 0;
            int band = 0;
            for (int i = 0; i < info.sectionCount; ++i) {
                const AACICSInfo_s::Section &section = info.sections[i];
                if (section.bandType != ZeroBand)
                    codewords += section.bandEnd - band;
                band = section.bandEnd == info.maximumBand ? 0 : section.bandEnd;
            }
        }
        for (int step; codewords > 0; --codewords)
            if (const int result = scalefactorStep(&step))
                return result;
    }
    return 0;
}

int FrameParser::dataStream() {
    const bool isAligned = flag();
    quint32 count = bits(8);
    if (count == 255)
        count += bits(8);
    if (isAligned)
        BRSkipBitsToNextByte(m_reader);
    return skipBytes(count);
}

int FrameParser::programConfiguration() {
    bits(2 + 4);
    const quint32 front = bits(4), side = bits(4), back = bits(4);
    const quint32 lowFrequency = bits(2), data = bits(3), coupling = bits(4);
    if (flag())
        bits(4);
    if (flag())
        bits(4);
    if (flag())
        bits(3);
    BRSkipBits(m_reader, (front + side + back + coupling) * 5 + (lowFrequency + data) * 4);
    BRSkipBitsToNextByte(m_reader);
    return skipBytes(bits(8));
}

int FrameParser::fill(quint32 count) {
    if (count == 15)
        count += bits(8) - 1;
    if (count == 0)
        return 0;
    // Band replication belongs to the channels before it.
    const quint32 extension = bits(4);
    if ((extension == 13 || extension == 14) && m_context->channelElementCount == 0)
        return OutOfRange;
    return BRSkipBits(m_reader, qint64(count) * 8 - 4) ? 0 : EndOfStream;
}

int FrameParser::channelStream(AACICSInfo_s &info, bool isShared) {
    const int globalGain = int(bits(8));
    int result = isShared ? 0 : streamInformation(info);
    if (!result)
        result = sections(info);
    if (!result)
        result = scalefactors(info, globalGain);
    if (!result && flag())
        result = pulses(info);
    if (!result && flag())
        result = temporalNoiseShaping(info);
    if (!result && flag())
        result = GainControl;
    return result ? result : spectrum(info);
}

int FrameParser::streamInformation(AACICSInfo_s &info) {
    if (flag())
        return ReservedBit;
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
        return info.maximumBand < info.bands.count ? 0 : OutOfRange;
    }

    info.bands = AACSWBOffset1024[m_context->samplingFrequencyIndex];
    info.maximumBand = int(bits(6));
    if (info.maximumBand >= info.bands.count)
        return OutOfRange;
    info.hasPredictor = flag();
    if (!info.hasPredictor)
        return 0;
    if (m_context->objectType == AACLowComplexity)
        return ReservedBit;
    if (m_context->objectType == AACMain) {
        if (flag()) {
            const quint32 group = bits(5);
            if (group < 1 || group > 30)
                return OutOfRange;
        }
        const int highest = AACMaximumPredictionBands[m_context->samplingFrequencyIndex];
        for (int band = 0; band < std::min(info.maximumBand, highest); ++band)
            bits(1);
    } else if (flag()) {
        longTermPrediction(info);
    }
    return 0;
}

void FrameParser::longTermPrediction(const AACICSInfo_s &info) {
    bits(11 + 3);
    for (int band = 0; band < std::min(info.maximumBand, 40); ++band)
        bits(1);
}

int FrameParser::sections(AACICSInfo_s &info) {
    const quint32 lengthBits = info.isShort ? 3 : 5;
    const quint32 escape = (1u << lengthBits) - 1;
    info.sectionCount = 0;
    for (int group = 0; group < info.groupCount; ++group) {
        for (int band = 0; band < info.maximumBand;) {
            if (info.sectionCount == maximumSections)
                return OutOfRange;
            const quint32 bandType = bits(4);
            if (bandType == ReservedBandType)
                return ReservedBand;
            quint32 length;
            do {
                length = bits(lengthBits);
                band += int(length);
                if (band > info.maximumBand)
                    return OutOfRange;
            } while (length == escape);
            info.sections[info.sectionCount++] = {quint8(bandType), quint8(band)};
        }
    }
    return 0;
}

int FrameParser::scalefactors(const AACICSInfo_s &info, int globalGain) {
    int scalefactor = globalGain;
    bool isFirstNoise = true;
    for (int i = 0, band = 0; i < info.sectionCount; ++i) {
        const AACICSInfo_s::Section &section = info.sections[i];
        for (; band < section.bandEnd; ++band) {
            if (section.bandType == ZeroBand)
                continue;
            if (section.bandType == NoiseBand && isFirstNoise) {
                bits(9);
                isFirstNoise = false;
                continue;
            }
            int step;
            if (const int result = scalefactorStep(&step))
                return result;
            if (section.bandType >= NoiseBand)
                continue;
            scalefactor += step;
            if (scalefactor < 0 || scalefactor > 255)
                return OutOfRange;
        }
        if (band == info.maximumBand)
            band = 0;
    }
    return 0;
}

int FrameParser::pulses(const AACICSInfo_s &info) {
    if (info.isShort)
        return ReservedBand;
    const quint32 count = bits(2) + 1;
    const int startBand = int(bits(6));
    if (startBand >= info.bands.count)
        return OutOfRange;
    quint32 position = info.bands.offsets[startBand];
    for (quint32 i = 0; i < count; ++i) {
        position += bits(5);
        bits(4);
        if (position >= 1024)
            return OutOfRange;
    }
    return 0;
}

int FrameParser::temporalNoiseShaping(const AACICSInfo_s &info) {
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
                return OutOfRange;
            if (order == 0)
                continue;
            bits(1);
            const quint32 compression = bits(1);
            for (quint32 i = 0; i < order; ++i)
                bits(resolution - compression);
        }
    }
    return 0;
}

int FrameParser::spectrum(const AACICSInfo_s &info) {
    for (int i = 0, band = 0, group = 0; i < info.sectionCount; ++i) {
        const AACICSInfo_s::Section &section = info.sections[i];
        if (section.bandType >= 1 && section.bandType <= EscapeBand) {
            const SpectralTable &table = m_tables.spectral[section.bandType - 1];
            const int lines =
                (info.bands.offsets[section.bandEnd] - info.bands.offsets[band]) * info.groupLengths[group];
            for (int line = 0; line < lines; line += table.dimension) {
                quint32 index;
                if (const int result = HTReadSymbolFromTable16(table.entries, table.size, m_reader, &index))
                    return result;
                if (table.isUnsigned)
                    bits(table.nonZeroCounts[index]);
                for (int escapes = table.escapeCounts[index]; escapes > 0; --escapes) {
                    quint32 ones = 0;
                    while (flag())
                        if (++ones > 8)
                            return OutOfRange;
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
    return 0;
}

} // namespace

int AACReadFrame(BitReader_s *reader, AACContextType_s *context) {
    if (context->samplingFrequencyIndex < 0 || context->samplingFrequencyIndex >= AACSamplingFrequencyCount ||
        context->channelConfiguration < 0 || context->channelConfiguration > 7)
        return OutOfRange;
    return FrameParser(reader, context).read();
}

int AACChannelElementCountOf(int channelConfiguration) {
    static constexpr int counts[] = {1, 1, 1, 2, 3, 3, 4, 5};
    return channelConfiguration >= 0 && channelConfiguration <= 7 ? counts[channelConfiguration] : 0;
}
