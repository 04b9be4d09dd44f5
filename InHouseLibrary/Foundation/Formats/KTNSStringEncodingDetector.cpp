/*
 * Judges whether bytes can stand in an encoding by walking over them one character at a time.
 * detectorFor picks a subclass for the encoding's number, newWithData gives it the text, and
 * acceptData calls advance until a character is refused or the text ends. A subclass decides only
 * how long the next character is, with 0 for a refusal, while the base class keeps the position.
 * Some subclasses remember a mode or byte order from earlier bytes, so one detector serves for a
 * single pass from the start.
 */
#include "InHouseLibrary/Foundation/Formats/KTNSStringEncodingDetector.h"

#include "Platform/Formats/TextEncoding.h"

#include <QChar>
#include <QtEndian>

#include <bitset>

namespace {
// detectorFor handles these beside the constants of TextEncoding. validEncodingsForData tries 7
// but neither 2 nor 6, so those two are judged only when newWithData is asked for them.
constexpr quint32 NextStep = 2, Symbol = 6, NonLossyAscii = 7;
constexpr qsizetype FewBytes = 1024;

constexpr bool isWithin(uchar byte, int first, int last) {
    return byte >= first && byte <= last;
}

/// For encodings in which each byte is a character.
class SingleBytes final : public KTNSStringEncodingDetector {
public:
    using Accepted = std::bitset<256>;
    struct Range {
        int first, last;
    };
    // Exceptions are taken out after all ranges are set, so they win where both name a byte.
    // {0x20, 0xFF} without 0x81, 0x8D, 0x8F to 0x90 and 0x9D leaves 224 - 5 = 219 bytes. The loops
    // count in int because a uchar could never pass 0xFF and end them.
    static Accepted all(std::initializer_list<Range> ranges, std::initializer_list<Range> exceptions = {}) {
        Accepted accepted;
        for (const Range &range : ranges)
            for (int byte = range.first; byte <= range.last; ++byte)
                accepted.set(size_t(byte));
        for (const Range &range : exceptions)
            for (int byte = range.first; byte <= range.last; ++byte)
                accepted.reset(size_t(byte));
        return accepted;
    }

    explicit SingleBytes(const Accepted &accepted)
        : m_accepted(accepted) {}

private:
    // The bit becomes the length: 1 for an accepted byte, 0 for a refusal.
    qsizetype lengthOfSequence(Bytes bytes, qsizetype) override { return m_accepted[bytes[0]]; }
    const Accepted m_accepted;
};

class Utf8 final : public KTNSStringEncodingDetector {
    qsizetype lengthOfSequence(Bytes bytes, qsizetype maxLength) override {
        const uchar lead = bytes[0];
        const qsizetype length = lead < 0xC0   ? 1
                                 : lead < 0xE0 ? 2
                                 : lead < 0xF0 ? 3
                                 : lead < 0xF8 ? 4
                                 : lead < 0xFC ? 5
                                               : 6;
        // Stands before the test of the following bytes, which would otherwise read behind the
        // data when a character is cut off. With E3 81 as the last two bytes, the length is 3 but
        // maxLength 2, so the text is refused.
        if (lead < 0x20 || length > maxLength)
            return 0;
        constexpr qsizetype Tested = 5;
        const bool isWhole =
            std::all_of(bytes + 1, bytes + std::min(length, Tested), [](uchar byte) { return byte & 0x80; });
        return isWhole ? length : 0;
    }
};

class ShiftJis final : public KTNSStringEncodingDetector {
    qsizetype lengthOfSequence(Bytes bytes, qsizetype maxLength) override {
        const bool isLead = isWithin(bytes[0], 0x81, 0x9F) || isWithin(bytes[0], 0xE0, 0xEF);
        const int last = bytes[0] == 0xEF ? 0x9E : 0xFC;
        // The length is tested before the second byte is read, so a lead byte at the very end is
        // refused.
        return isLead && maxLength >= 2 && isWithin(bytes[1], 0x40, last) ? 2 : 0;
    }
};

// Escape sequences switch between one and two bytes for a character, and m_hasTwoBytes carries the
// mode from call to call. 1B 24 42 counts as one step of 3 bytes and turns pairs on, 24 22 is then
// one character of 2 bytes, and 1B 28 42 turns pairs off again.
class Iso2022Jp final : public KTNSStringEncodingDetector {
    qsizetype lengthOfSequence(Bytes bytes, qsizetype maxLength) override {
        if (bytes[0] < 0x20) {
            // Near the end the view is shorter than three bytes and equals none of the sequences,
            // so a cut escape is refused.
            const QByteArrayView escape(bytes, std::min<qsizetype>(maxLength, 3));
            const bool entersTwoBytes = escape == "\x1B$B" || escape == "\x1B$@";
            const bool leavesTwoBytes = escape == "\x1B(B" || escape == "\x1B(J";
            // Only a real change of mode passes: an escape that enters the mode already in force
            // is refused, like any other control character.
            if (m_hasTwoBytes ? !leavesTwoBytes : !entersTwoBytes)
                return 0;
            m_hasTwoBytes = entersTwoBytes;
            return escape.size();
        }
        if (!m_hasTwoBytes)
            return 1;
        return maxLength >= 2 && isWithin(bytes[0], 0x21, 0x7E) && isWithin(bytes[1], 0x21, 0x7E) ? 2 : 0;
    }
    bool m_hasTwoBytes = false;
};

/// UTF-16 and UTF-32, little-endian unless a mark at the beginning says otherwise.
class Unicode final : public KTNSStringEncodingDetector {
    qsizetype lengthOfSequence(Bytes bytes, qsizetype maxLength) override {
        // The mark is looked for once. Later the same bytes are read as an ordinary character.
        if (std::exchange(m_isAtBeginning, false)) {
            const QByteArrayView begin(bytes, std::min<qsizetype>(maxLength, 4));
            if (const qsizetype mark = lengthOfMark(begin))
                return mark;
            // Without a mark, two leading zero bytes would be read as the character 0, which
            // isLegal accepts.
            if (begin.startsWith(QByteArrayView("\0\0", 2)))
                return 0;
        }
        const qsizetype length = m_hasLongUnits ? 4 : 2;
        if (maxLength < length)
            return 0;
        if (m_hasLongUnits)
            return isLegal(read<quint32>(bytes)) ? length : 0;
        const auto unit = read<char16_t>(bytes);
        if (!QChar::isHighSurrogate(unit))
            return isLegal(unit) ? length : 0;
        // With fewer than four bytes left, the 0 is no low surrogate, so a high one at the end is
        // refused. The bytes 3D D8 00 DE give D83D and DE00, together 1F600, and the length 4. A
        // low surrogate without a high one before it fails in isLegal above.
        const char16_t next = maxLength >= 2 * length ? read<char16_t>(bytes + length) : 0;
        return QChar::isLowSurrogate(next) && isLegal(QChar::surrogateToUcs4(unit, next)) ? 2 * length : 0;
    }

    qsizetype lengthOfMark(QByteArrayView begin) {
        if (begin.startsWith("\xFF\xFE")) {
            // Both little-endian marks begin with FF FE, and the two zero bytes behind it decide
            // for UTF-32. The comparison works for longer texts because the caller cuts the view
            // to four bytes. The literal needs its explicit size, since the view would otherwise
            // end at the first zero.
            m_hasLongUnits = begin == QByteArrayView("\xFF\xFE\0\0", 4);
        } else if (begin.startsWith("\xFE\xFF")) {
            m_isBigEndian = true;
        } else if (begin == QByteArrayView("\0\0\xFE\xFF", 4)) {
            m_isBigEndian = m_hasLongUnits = true;
        } else {
            return 0;
        }
        return m_hasLongUnits ? 4 : 2;
    }

    template <typename Unit>
    Unit read(Bytes bytes) const {
        return m_isBigEndian ? qFromBigEndian<Unit>(bytes) : qFromLittleEndian<Unit>(bytes);
    }

    // Unassigned characters count against the text, as bytes in a wrong encoding or order often
    // give them. What is assigned depends on the Unicode tables of the Qt in use. Surrogates have
    // a category of their own and need their own test.
    static bool isLegal(char32_t character) {
        return character <= QChar::LastValidCodePoint && !QChar::isSurrogate(character) &&
               QChar::category(character) != QChar::Other_NotAssigned;
    }

    bool m_isAtBeginning = true, m_isBigEndian = false, m_hasLongUnits = false;
};

// Null for a number without a case, which newWithData passes on to its caller.
std::unique_ptr<KTNSStringEncodingDetector> detectorFor(quint32 encoding) {
    const auto bytes = [](std::initializer_list<SingleBytes::Range> ranges,
                           std::initializer_list<SingleBytes::Range> exceptions = {}) {
        return std::make_unique<SingleBytes>(SingleBytes::all(ranges, exceptions));
    };
    const auto single = [](int byte) { return SingleBytes::Range{byte, byte}; };
    switch (encoding) {
    case TextEncoding::Ascii:
    case NextStep:
    case NonLossyAscii:
    case TextEncoding::MacRoman:
        return bytes({{0x20, 0xFF}});
    case TextEncoding::JapaneseEuc:
        return bytes({{0x20, 0x7F}, {0xA1, 0xFE}});
    case TextEncoding::Utf8:
        return std::make_unique<Utf8>();
    case TextEncoding::IsoLatin1:
        return bytes({{0x20, 0x7E}, {0xA1, 0xFF}});
    case Symbol:
        return bytes({{0x20, 0xFE}});
    case TextEncoding::ShiftJis:
        return std::make_unique<ShiftJis>();
    case TextEncoding::IsoLatin2:
        return bytes({{0x20, 0x7F}, {0xA0, 0xFF}});
    case TextEncoding::Utf16:
        return std::make_unique<Unicode>();
    case TextEncoding::Windows1251:
        // Bytes that a Windows code page leaves free tell these pages apart: 0x98 rules out 1250,
        // 1251 and 1253, but not 1252 or 1254.
        return bytes({{0x20, 0xFF}}, {single(0x98)});
    case TextEncoding::Windows1252:
        return bytes({{0x20, 0xFF}}, {single(0x81), single(0x8D), {0x8F, 0x90}, single(0x9D)});
    case TextEncoding::Windows1253:
        return bytes({{0x20, 0xFF}}, {single(0x81), single(0x88), {0x8C, 0x90}, single(0x98), single(0x9A),
                                         {0x9C, 0x9F}, single(0xAA), single(0xD2), single(0xFF)});
    case TextEncoding::Windows1254:
        return bytes({{0x20, 0xFF}}, {single(0x81), {0x8D, 0x90}, {0x9D, 0x9E}});
    case TextEncoding::Windows1250:
        return bytes({{0x20, 0xFF}}, {single(0x81), single(0x83), single(0x88), single(0x90), single(0x98)});
    case TextEncoding::Iso2022Jp:
        return std::make_unique<Iso2022Jp>();
    default:
        return nullptr;
    }
}
} // namespace

std::unique_ptr<KTNSStringEncodingDetector> KTNSStringEncodingDetector::newWithData(
    const QByteArray &data, quint32 forEncoding) {
    auto detector = detectorFor(forEncoding);
    if (detector) {
        detector->m_data = data;
        detector->m_encoding = forEncoding;
    }
    return detector;
}

QList<quint32> KTNSStringEncodingDetector::validEncodingsForData(const QByteArray &data) {
    QList<quint32> valid;
    // Each number here needs a case in detectorFor, because the result is used without a test for
    // null. Every encoding gets a new detector, since position and mode can't be reset. The order
    // of the numbers is the order of the result.
    for (const quint32 encoding : {4, 3, 5, 7, 8, 9, 10, 11, 12, 13, 14, 15, 21, 30, 1})
        if (newWithData(data, encoding)->acceptData())
            valid.append(encoding);
    return valid;
}

QList<quint32> KTNSStringEncodingDetector::fastValidEncodingsForData(const QByteArray &data) {
    return validEncodingsForData(data.left(FewBytes));
}

bool KTNSStringEncodingDetector::advance(bool *isAtEnd) {
    const qsizetype rest = m_data.size() - m_position;
    // Set before the step, so it tells whether the text had already ended when the call began. The
    // call that reads the last character still reports false, and only the next one reports true.
    if (isAtEnd)
        *isAtEnd = rest == 0;
    const auto *bytes = reinterpret_cast<Bytes>(m_data.constData()) + m_position;
    const qsizetype length = rest > 0 ? lengthOfSequence(bytes, rest) : 0;
    m_position += length;
    return length > 0;
}

bool KTNSStringEncodingDetector::acceptData() {
    bool isAtEnd = false;
    // The loop stops at the end as well as at a refused character, and isAtEnd tells the two
    // apart. Empty data is at its end in the first call and so is valid in every encoding that has
    // a detector.
    while (advance(&isAtEnd)) {
    }
    return isAtEnd;
}
