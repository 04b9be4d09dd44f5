/*
 * Finds the Exif block in JPEG data and turns the tags it knows into a map of named values.
 * exifDataFromJpegData walks the segments up to the block; exifDictionaryFromExifData checks the
 * header and starts an ExifReader at the first directory. From there readDirectory takes entries
 * through entryAt and hands them to read, which stores values in the shared result or descends
 * into linked directories. Offsets count from the start of the TIFF data, six bytes into the
 * block. As some tags only fill gaps and others overwrite, the result depends on the order of
 * reading.
 */
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"

#include "Platform/Kernel/SystemLog.h"

#include <QSet>
#include <QStringDecoder>
#include <QTransform>
#include <QtEndian>

#include <bit>
#include <cmath>

namespace {

// Levels 0 to 4 are read. A directory that follows another counts as a level deeper, just like a
// nested one, so this also bounds the recursion along a chain.
constexpr int MostLevels = 5;
// With at most 8 bytes per component, a value stays within 512 KiB.
constexpr quint32 MostComponents = 65536;
// By number, from 0 on.
constexpr int FormatSizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};

// Takes the numbers imageOrientationFromExifOrientation gives, 0 to 7. From 4 on the picture is
// first flipped left to right and then turned as for the number less 4: 6 means flipped, then a
// quarter turn counterclockwise.
QImage turned(const QImage &image, int orientation) {
    if (orientation < 4) {
        constexpr int angles[] = {0, 180, -90, 90};
        return image.transformed(QTransform().rotate(angles[orientation]));
    }
    return turned(image.mirrored(true, false), orientation - 4);
}

/// Reads directories, each once, and never beyond the data.
class ExifReader {
public:
    ExifReader(const QByteArray &tiff, bool isBigEndian)
        : m_tiff(tiff)
        , m_isBigEndian(isBigEndian) {}

    // Answers 0 where the number would reach beyond the data. Callers can therefore read from a
    // value that is shorter than its format demands.
    template <typename T>
    T number(QByteArrayView data, qsizetype place = 0) const {
        if (place < 0 || place + qsizetype(sizeof(T)) > data.size())
            return 0;
        return m_isBigEndian ? qFromBigEndian<T>(data.data() + place)
                             : qFromLittleEndian<T>(data.data() + place);
    }

    void readDirectory(quint32 offset, int level);
    QVariantMap result;

private:
    // The value is a view into m_tiff, so an entry must not outlive the reader. The link is the
    // same last four bytes read as an offset, whether or not they are one.
    struct Entry {
        quint16 tag = 0, format = 0;
        QByteArrayView value;
        quint32 link = 0;
    };
    std::optional<Entry> entryAt(qsizetype place);
    void read(const Entry &entry, int level);
    double valueOf(const Entry &entry) const;
    void readLinked(const Entry &entry, int level);
    void readComment(const Entry &entry);
    void readThumbnail(double offset, double length);

    // Invalid values are dropped, which lets text signal a failure by an empty QVariant. With
    // onlyIfAbsent the value found first stays; otherwise the latest one wins.
    void set(const char *key, const QVariant &value, bool onlyIfAbsent = false) {
        const QString name = QString::fromLatin1(key);
        if (value.isValid() && !(onlyIfAbsent && result.contains(name)))
            result.insert(name, value);
    }
    void noteOffset(quint32 offset) {
        if (offset > result.value(u"LargestExifOffset"_s).toUInt())
            set("LargestExifOffset", offset);
    }
    // Bytes that aren't valid UTF-8 give an invalid variant, which set ignores.
    static QVariant text(QByteArrayView bytes, qsizetype most = 1 << 16) {
        bytes = bytes.first(std::min(most, bytes.size()));
        // What follows the end isn't part of the text.
        if (const auto end = std::find(bytes.begin(), bytes.end(), '\0'); end != bytes.end())
            bytes = bytes.first(end - bytes.begin());
        QStringDecoder decoder(QStringDecoder::Utf8);
        const QString decoded = decoder(bytes);
        return decoder.hasError() ? QVariant() : decoded;
    }

    const QByteArray m_tiff;
    const bool m_isBigEndian;
    QSet<quint32> m_visited;
};

// An entry has twelve bytes: tag at 0, format at 2, number of components at 4, and at 8 the value
// or the offset to it. Nothing is answered for an entry that can't be read, and readDirectory goes
// on with the next one.
std::optional<ExifReader::Entry> ExifReader::entryAt(qsizetype place) {
    const QByteArrayView data(m_tiff);
    Entry entry{
        number<quint16>(data, place), number<quint16>(data, place + 2), {}, number<quint32>(data, place + 8)};
    const quint32 components = number<quint32>(data, place + 4);
    if (entry.format >= std::size(FormatSizes)) {
        systemLog("KTLibrary: Illegal number format %d for tag %04x in Exif", entry.format, entry.tag);
        return std::nullopt;
    }
    if (components > MostComponents) {
        systemLog("KTLibrary: Too many components %d for tag %04x in Exif", components, entry.tag);
        return std::nullopt;
    }
    const qsizetype size = qsizetype(components) * FormatSizes[entry.format];
    // Up to four bytes lie in the entry itself: two 16-bit numbers do, three need an offset. A
    // size of 0 still gives the four bytes. The slice stays within the data because readDirectory
    // has checked that all its entries do.
    if (size <= 4) {
        entry.value = data.sliced(place + 8, size > 0 ? size : 4);
        return entry;
    }
    // Widened before the addition, as the sum of two 32-bit numbers could wrap around and pass the
    // check.
    if (qsizetype(entry.link) + size > data.size()) {
        systemLog("KTLibrary: Illegal value pointer for tag %04x in Exif", entry.tag);
        return std::nullopt;
    }
    noteOffset(entry.link);
    entry.value = data.sliced(entry.link, size);
    return entry;
}

// Reads only the first component. Text and other formats without a number are logged and count as
// 0.
double ExifReader::valueOf(const Entry &entry) const {
    const QByteArrayView value = entry.value;
    switch (entry.format) {
    case 1:
        return number<quint8>(value);
    case 6:
        return number<qint8>(value);
    case 3:
        return number<quint16>(value);
    case 8:
        return number<qint16>(value);
    case 4:
        return number<quint32>(value);
    case 9:
        return number<qint32>(value);
    // Two numbers, dividend and divisor: 1 and 125 give 0.008. A divisor of 0 gives 0 instead of
    // infinity.
    case 5: {
        const quint32 divisor = number<quint32>(value, 4);
        return divisor == 0 ? 0 : double(number<quint32>(value)) / divisor;
    }
    case 10: {
        const qint32 divisor = number<qint32>(value, 4);
        return divisor == 0 ? 0 : double(number<qint32>(value)) / divisor;
    }
    case 11:
        // The bytes are put in order as an integer first and then reinterpreted, not converted, as
        // a float.
        return std::bit_cast<float>(number<quint32>(value));
    case 12:
        return std::bit_cast<double>(number<quint64>(value));
    default:
        systemLog("KTLibrary: Illegal format code %d in Exif header", entry.format);
        return 0;
    }
}

void ExifReader::readLinked(const Entry &entry, int level) {
    if (entry.link > m_tiff.size())
        systemLog("KTLibrary: Illegal Exif or interop ofset directory link");
    else
        readDirectory(entry.link, level + 1);
}

void ExifReader::readComment(const Entry &entry) {
    QByteArrayView comment = entry.value;
    // Eight bytes of prefix, then UTF-16 in the byte order of the TIFF data.
    if (comment.size() >= 8 && comment.startsWith("UNICODE")) {
        QStringDecoder decoder(m_isBigEndian ? QStringDecoder::Utf16BE : QStringDecoder::Utf16LE);
        // Without a terminating null indexOf answers -1, and left(-1) keeps the whole string.
        const QString decoded = decoder(comment.sliced(8));
        set("Comments", decoded.left(decoded.indexOf(QChar(0))), true);
        return;
    }
    // The first eight bytes name the encoding, or say nothing.
    const bool isAscii = comment.size() >= 6 && comment.startsWith("ASCII");
    if (isAscii || comment.startsWith(QByteArray(8, '\0'))) {
        qsizetype start = isAscii ? 5 : 0;
        // Skips the padding after the name: in "ASCII", three nulls and "Hello", start moves from
        // 5 to 8. The limit keeps a longer run of blanks from being skipped entirely.
        const qsizetype last = isAscii ? std::min<qsizetype>(comment.size(), 10) : 8;
        while (start < last && (comment[start] == '\0' || comment[start] == ' '))
            ++start;
        if (start == comment.size())
            return;
        comment = comment.sliced(start);
    }
    const QVariant decoded = text(comment);
    if (!decoded.toString().isEmpty())
        set("Comments", decoded, true);
}

void ExifReader::read(const Entry &entry, int level) {
    const auto number = [&] { return float(valueOf(entry)); };
    const auto integer = [&] {
        const double value = valueOf(entry);
        // Converting a double beyond the range of qint64 is undefined, so it is clamped first;
        // infinity and NaN become 0.
        return std::isfinite(value) ? qint64(std::clamp(value, -1e15, 1e15)) : 0;
    };
    // Turns a logarithmic aperture into an f-number, 2 to the power of half the value: 4 gives 4.0
    // and 5 about 5.66.
    const auto aperture = [&] { return float(std::exp2(valueOf(entry) / 2)); };
    switch (entry.tag) {
    case 0x010f:
        return set("CameraMake", text(entry.value, 31));
    case 0x0110:
        return set("CameraModel", text(entry.value, 39));
    case 0x0112: {
        // The first orientation met is the picture's, and any later one is taken for the
        // thumbnail's. This relies on the main directory being read first.
        const bool isThumbnails = result.contains(u"Orientation"_s);
        return set(isThumbnails ? "ThumbnailOrientation" : "Orientation",
            float(KTUIImageUtilities::imageOrientationFromExifOrientation(valueOf(entry))));
    }
    case 0x011a:
    case 0x011b:
        // Only the main directory counts. A resolution for one axis also serves the other until
        // that one brings its own, in whichever order they come.
        if (level == 0) {
            const bool isX = entry.tag == 0x011a;
            set(isX ? "xResolution" : "yResolution", number());
            set(isX ? "yResolution" : "xResolution", number(), true);
        }
        return;
    case 0x0128:
        if (level == 0)
            set("ResolutionUnit", integer());
        return;
    case 0x0132:
    // These two only fill a gap, while 0x9003 overwrites, so the latter wins wherever it stands.
    case 0x9004:
        return set("DateTime", text(entry.value, 19), true);
    case 0x9003:
        return set("DateTime", text(entry.value, 19));
    case 0x829a:
        return set("ExposureTime", number());
    case 0x829d:
        return set("ApertureFNumber", number());
    case 0x8769:
    case 0xa005:
        return readLinked(entry, level);
    case 0x8822:
        return set("ExposureProgram", integer());
    // The link is only checked; the directory behind it isn't read.
    case 0x8825:
        if (entry.link > m_tiff.size())
            systemLog("KTLibrary: Illegal GPS directory link in Exif");
        return;
    case 0x8827:
        // Values below 50 are taken as a coded scale: 2 becomes 400, while 100 stays 100.
        return set("ISOequivalent", integer() < 50 ? integer() * 200 : integer());
    case 0x9201:
        // The exposure is stored as a logarithm: 7 means 2 to the power of -7, about 0.0078
        // seconds. The direct value of 0x829a takes precedence, before or after.
        return set("ExposureTime", float(std::exp2(-valueOf(entry))), true);
    case 0x9202:
    case 0x9205:
        return set("ApertureFNumber", aperture(), true);
    case 0x9204:
        return set("ExposureBias", number());
    case 0x9206:
        return set("Distance", number());
    case 0x9207:
        return set("MeteringMode", integer());
    case 0x9208:
        return set("LightSource", integer());
    case 0x9209:
        return set("FlashUsed", valueOf(entry) != 0);
    case 0x920a:
        return set("FocalLength", number());
    case 0x9286:
        return readComment(entry);
    case 0x9c9c:
        if (entry.value.size() >= 2) {
            // Read as little-endian whatever the byte order of the other data.
            QStringDecoder decoder(QStringDecoder::Utf16LE);
            const QString decoded = decoder(entry.value);
            set("Comments", decoded.left(decoded.indexOf(QChar(0))), true);
        }
        return;
    case 0xa215:
        return set("ISOequivalent", integer(), true);
    case 0xa402:
        return set("ExposureMode", integer());
    case 0xa403:
        return set("Whitebalance", integer());
    case 0xa404:
        return set("DigitalZoomRatio", number());
    case 0xa405:
        // Negative numbers become 0 first, as they would turn into huge ones when made unsigned.
        return set("FocalLength35mmEquiv", quint64(std::max<qint64>(0, integer())));
    case 0xa40c:
        return set("DistanceRange", quint64(std::max<qint64>(0, integer())));
    default:
        return;
    }
}

void ExifReader::readThumbnail(double offset, double length) {
    if (offset <= 0 || offset >= m_tiff.size() || length <= 0)
        return;
    // Only logged: mid shortens the piece to what is there, and a truncated picture may still
    // decode.
    if (offset + length > m_tiff.size())
        systemLog("KTLibrary: Thumbnail incorrectly placed in header");
    const QImage image = QImage::fromData(m_tiff.mid(qsizetype(offset), qsizetype(length)));
    if (image.isNull())
        return;
    // Without an orientation of its own the thumbnail is turned like the picture.
    const QVariant own = result.value(u"ThumbnailOrientation"_s);
    const QVariant orientation = own.isValid() ? own : result.value(u"Orientation"_s);
    set("Thumbnail", turned(image, orientation.toInt()));
}

// Reads the entries, then the directory that follows, then the thumbnail. On a structural error it
// logs or returns, and what is already in the result stays.
void ExifReader::readDirectory(quint32 offset, int level) {
    if (level >= MostLevels) {
        systemLog("KTLibrary: Maximum Exif directory nesting exceeded (corrupt Exif header)");
        return;
    }
    const qsizetype size = m_tiff.size();
    // Directories that lead to each other are read once.
    if (qsizetype(offset) + 2 > size || m_visited.contains(offset))
        return;
    m_visited.insert(offset);
    const int count = number<quint16>(m_tiff, offset);
    const qsizetype end = qsizetype(offset) + 2 + 12 * qsizetype(count);
    // Four bytes for the link to the next directory should follow the entries, but data ending
    // right there or two bytes later is accepted too. Three entries at offset 8 end at 46, so a
    // size of 46, 48 or from 50 on passes, and 47 or 49 doesn't.
    if (end > size - 4 && end != size && end != size - 2) {
        systemLog("KTLibrary: Illegally sized Exif subdirectory (%d entries)", count);
        return;
    }
    // Offset and length come as separate entries in either order, so they are kept until all
    // entries are read.
    double thumbnailOffset = 0, thumbnailLength = 0;
    for (qsizetype place = qsizetype(offset) + 2; place < end; place += 12) {
        const auto entry = entryAt(place);
        if (!entry)
            continue;
        if (entry->tag == 0x0201)
            thumbnailOffset = valueOf(*entry);
        else if (entry->tag == 0x0202)
            thumbnailLength = valueOf(*entry);
        else
            read(*entry, level);
    }
    if (end + 4 <= size) {
        const quint32 next = number<quint32>(m_tiff, end);
        if (next != 0)
            noteOffset(next);
        // A link that points less than twenty bytes past the end is ignored without a message.
        if (next != 0 && next <= size)
            readDirectory(next, level + 1);
        else if (next >= size + 20)
            systemLog("KTLibrary: Illegal subdirectory link in Exif header");
    }
    readThumbnail(thumbnailOffset, thumbnailLength);
}

} // namespace

// Maps the Exif numbers 1 to 8 to the order used by turned: 6 becomes 3, a quarter turn clockwise,
// and 2 becomes 4, flipped only. Anything outside, NaN included, gives 0, upright.
int KTUIImageUtilities::imageOrientationFromExifOrientation(double orientation) {
    constexpr int orientations[] = {0, 0, 4, 1, 5, 6, 3, 7, 2};
    return orientation >= 1 && orientation < 9 ? orientations[int(orientation)] : 0;
}

QByteArray KTUIImageUtilities::exifDataFromJpegData(const QByteArray &data) {
    if (!data.startsWith("\xff\xd8"))
        return {};
    qsizetype place = 2;
    while (true) {
        place = data.indexOf('\xff', place);
        // A marker may be preceded by several 0xff bytes as filling; afterwards place stands on
        // the marker itself.
        while (place >= 0 && place < data.size() && data[place] == '\xff')
            ++place;
        if (place < 0 || place + 3 > data.size())
            return {};
        const uchar marker = uchar(data[place]);
        const int length = qFromBigEndian<quint16>(data.constData() + place + 1);
        // Only application segments, 0xe0 to 0xef, are passed over; the search ends at the first
        // other marker. The length includes its own two bytes, so 2 would mean an empty segment.
        if (marker < 0xe0 || marker > 0xef || length <= 2 || place + 1 + length > data.size())
            return {};
        // Other programs keep things of their own in segments of this kind.
        const QByteArray payload = data.mid(place + 3, length - 2);
        // The length is given because the name contains a null, at which a plain C string would
        // end.
        if (marker == 0xe1 && payload.startsWith(QByteArray("Exif\0", 5)))
            return payload;
        // One byte of marker plus the length: with a length of 16, place moves on by 17.
        place += 1 + length;
    }
}

QVariantMap KTUIImageUtilities::exifDictionaryFromJpegData(const QByteArray &data) {
    return exifDictionaryFromExifData(exifDataFromJpegData(data));
}

QVariantMap KTUIImageUtilities::exifDictionaryFromExifData(const QByteArray &data) {
    // The TIFF data begins after six bytes of prefix. mid gives an empty array for shorter data,
    // so this may come before the check of the size.
    const QByteArray tiff = data.mid(6);
    const bool isBigEndian = tiff.startsWith(QByteArray("MM\0*", 4));
    // 14 bytes are the prefix and the eight-byte TIFF header, whose last four bytes hold the
    // offset of the first directory.
    if (data.size() < 14 || !data.startsWith(QByteArray("Exif\0", 5)) ||
        (!isBigEndian && !tiff.startsWith(QByteArray("II*\0", 4))))
        return {};
    ExifReader reader(tiff, isBigEndian);
    reader.readDirectory(reader.number<quint32>(tiff, 4), 0);
    return reader.result;
}
