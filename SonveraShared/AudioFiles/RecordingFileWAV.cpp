#include "SonveraShared/AudioFiles/RecordingFileWAV.h"

#include "Platform/Audio/Riff.h"
#include "Platform/Formats/KeyedArchive.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/ID3Frames.h"
#include "SonveraShared/AudioFiles/Repair/RIFFRepair.h"
#include "SonveraShared/AudioFiles/StoredValues.h"
#include "SonveraShared/Bookmarks/LegacyBookmarkContainers.h"

#include <QtEndian>

namespace {
constexpr quint32 dictionaryChunk = fourCharCode("SVif");
constexpr quint32 bookmarksChunk = fourCharCode("SVbl");
constexpr quint32 transcriptionChunk = fourCharCode("SVtr");
// The roots of archives in old files.
const QString dictionaryRoot = u"d"_s;
const QString bookmarksRoot = u"sa"_s;

constexpr qint64 largestIntactFile = 4096;
// Two places that are closer than this are one.
constexpr double sameMoment = 0.01;
constexpr int unknownSampleRate = 22000;

/// Empty for an invalid value.
QByteArray payloadOf(const QVariant &value) {
    QByteArray payload = value.isValid() ? storedFormOf(value) : QByteArray();
    // Some programs forget the byte that pads an odd chunk.
    if (payload.size() % 2)
        payload += ' ';
    return payload;
}

/// The form of old files keeps a picture once that many bookmarks show, such as the cover of a book.
QByteArray payloadOf(const BookmarkList::Pointer &bookmarks) {
    QSet<QByteArray> pictures;
    for (const auto &bookmark : bookmarks->bookmarks()) {
        const QByteArray picture = bookmark->imageData();
        if (pictures.contains(picture))
            return KeyedArchive::archive(variantOf(bookmarks), bookmarksRoot);
        if (!picture.isEmpty())
            pictures.insert(picture);
    }
    return payloadOf(variantOf(bookmarks));
}

/// Invalid when the chunk isn't there, which is no error, or can't be read.
QVariant valueIn(const RiffFile &file, quint32 chunk, const QString &unarchiveTag, Error *error) {
    Error problem;
    const QByteArray payload = file.chunk(chunk, &problem);
    if (!payload.isNull())
        return valueInStoredForm(payload, unarchiveTag);
    if (!problem.is(OSStatusErrorDomain, RiffFile::InvalidChunkStatus))
        fail(error, problem);
    return {};
}

/// The payload of a list of texts about the file, or of a tag, with the new title where it has one.
QByteArray retitled(const QByteArray &payload, const QString &title) {
    ID3Frames tag;
    if (payload.startsWith("ID3") && payload.size() > 10 && tag.parse(payload)) {
        const QByteArray frame = tag.version() == 2 ? "TT2" : "TIT2";
        if (tag.remove(frame)) {
            tag.addText(frame, title);
            return tag.toBytes();
        }
    }
    if (!payload.startsWith("INFO"))
        return payload;
    QByteArray list = payload.first(4);
    for (qsizetype offset = 4; offset + 8 <= payload.size();) {
        const qsizetype size = qFromLittleEndian<quint32>(payload.constData() + offset + 4);
        const qsizetype next = std::min(offset + 8 + size + (size & 1), payload.size());
        if (payload.sliced(offset, 4) == "INAM") {
            QByteArray text = title.toUtf8() + '\0';
            const quint32 length = qToLittleEndian(quint32(text.size()));
            text.append(text.size() & 1, '\0');
            list += "INAM" + QByteArray(reinterpret_cast<const char *>(&length), 4) + text;
        } else {
            list += payload.sliced(offset, next - offset);
        }
        offset = next;
    }
    return list;
}

/// Other programs show the title that they find in chunks of their own.
bool setForeignTitles(RiffFile &file, const QString &title, Error *error) {
    const auto chunks = file.chunks();
    // From the end: replacing one may move those behind it.
    for (auto chunk = chunks.crbegin(); chunk != chunks.crend(); ++chunk) {
        if (chunk->identifier != fourCharCode("LIST") && chunk->identifier != fourCharCode("id3 ") &&
            chunk->identifier != fourCharCode("ID3 "))
            continue;
        const QByteArray old = file.payloadOf(*chunk, error);
        const QByteArray payload = retitled(old, title);
        if (old.isNull() || (payload != old && !file.replaceChunk(*chunk, payload, error)))
            return false;
    }
    return true;
}

int sampleRateOf(const RiffFile &file) {
    return file.format().sampleRate > 0 ? int(file.format().sampleRate) : unknownSampleRate;
}

/// `old` are those in the file. A marker that stays at its place keeps its number, on which other programs
/// hang notes.
QList<RiffMarker> markersOf(const BookmarkList &bookmarks, int sampleRate, const QList<RiffMarker> &old) {
    QList<RiffMarker> markers;
    QSet<qint32> taken;
    QList<qsizetype> unnumbered;
    for (const auto &bookmark : bookmarks.bookmarks()) {
        RiffMarker marker;
        const MediaTime &time = bookmark->time();
        marker.framePosition =
            time.isNumeric() ? double(__int128(time.value()) * sampleRate / time.timescale()) : 0;
        marker.name = bookmark->text();
        bool isNumber;
        qint32 number = bookmark->uid().toInt(&isNumber);
        if (isNumber && QString::number(number) == bookmark->uid() && !taken.contains(number)) {
            marker.identifier = number;
            taken.insert(number);
        } else {
            unnumbered.append(markers.size());
        }
        markers.append(marker);
    }
    QHash<double, qint32> numbers;
    for (const RiffMarker &marker : old)
        numbers.insert(marker.framePosition, marker.identifier);
    unnumbered.removeIf([&](qsizetype index) {
        const auto number = numbers.constFind(markers[index].framePosition);
        if (number == numbers.cend() || taken.contains(*number))
            return false;
        markers[index].identifier = *number;
        taken.insert(*number);
        return true;
    });
    // The other markers take their place in the list, or the next number that is free.
    qint32 next = 0;
    for (qsizetype index : unnumbered) {
        qint32 number = qint32(index);
        if (taken.contains(number)) {
            number = std::max(next, qint32(markers.size()));
            while (taken.contains(number))
                ++number;
            next = number + 1;
        }
        markers[index].identifier = number;
        taken.insert(number);
    }
    return markers;
}

QList<Bookmark::Pointer> bookmarksOf(const QList<RiffMarker> &markers, int sampleRate) {
    QList<Bookmark::Pointer> bookmarks;
    for (const RiffMarker &marker : markers) {
        bookmarks.append(Bookmark::bookmarkWithTime(MediaTime(qint64(marker.framePosition), sampleRate),
            marker.name, {}, QString::number(marker.identifier)));
    }
    return bookmarks;
}

/// A text as a marker's name gives it back: up to the first zero, and without a byte order mark.
QString asName(const QString &text) {
    return QString::fromUtf8(text.toUtf8().constData());
}

/// The stored bookmarks, and what other programs marked beside them.
std::shared_ptr<BookmarkList> mergedList(
    const BookmarkList &stored, const BookmarkList &marked, qint64 dataSize) {
    QList<Bookmark::Pointer> merged;
    const auto ours = stored.bookmarks(), theirs = marked.bookmarks();
    // Their numbers may be taken among ours. A memo knows by these names which ones it has moved.
    auto addMarked = [&](const Bookmark::Pointer &bookmark) {
        const QStringList content{QString::number(dataSize), bookmark->uid(),
            QString::number(bookmark->position(), 'f', 3), bookmark->text()};
        merged.append(bookmark->bookmarkByChangingUID(Bookmark::uidForContent(content.join(u' ').toUtf8())));
    };
    qsizetype i = 0, j = 0;
    while (i < ours.size() || j < theirs.size()) {
        if (j == theirs.size()) {
            merged.append(ours[i++]);
        } else if (i == ours.size()) {
            addMarked(theirs[j++]);
        } else if (std::abs(ours[i]->position() - theirs[j]->position()) < sameMoment) {
            const QString &text = ours[i]->text(), &name = theirs[j]->text();
            // A name given elsewhere to a bookmark without text is its text now.
            if (text.isEmpty() && !name.isEmpty())
                merged.append(ours[i]->bookmarkByChangingText(name));
            else
                merged.append(ours[i]);
            if (!text.isEmpty() && !name.isEmpty() && asName(text) != name)
                addMarked(theirs[j]);
            ++i;
            ++j;
        } else if (ours[i]->position() < theirs[j]->position()) {
            merged.append(ours[i++]);
        } else {
            addMarked(theirs[j++]);
        }
    }
    return BookmarkList::listWithBookmarks(merged);
}
} // namespace

bool RecordingFileWAV::open(RiffFile &file, bool writing, Error *error) const {
    using enum RiffFile::Access;
    return hasFileURL(error) && file.open(fileURL().path(), writing ? ReadWrite : Read, error);
}

QVariantMap RecordingFileWAV::loadMetadataAndReturnError(Error *error) {
    RiffFile file;
    return open(file, false, error) ? valueIn(file, dictionaryChunk, dictionaryRoot, error).toMap()
                                    : QVariantMap();
}

bool RecordingFileWAV::saveMetadata(const QVariantMap &changes, Error *error) {
    RiffFile file;
    if (!open(file, true, error))
        return false;
    Error problem;
    QVariantMap metadata = valueIn(file, dictionaryChunk, dictionaryRoot, &problem).toMap();
    // What can't be read must not be replaced by the changes alone.
    if (problem)
        return fail(error, problem);
    // A memo that was never renamed has the file's name as its title, which is nobody's wish.
    const QVariant former =
        metadata.value(RecordingFileMetadataKeyTitle, fileURL().deletingPathExtension().lastPathComponent());
    metadata.insert(changes);
    const QString title = metadata.value(RecordingFileMetadataKeyTitle).toString();
    return file.setChunk(dictionaryChunk, payloadOf(metadata), error) &&
           (title.isEmpty() || title == former.toString() || setForeignTitles(file, title, error)) &&
           file.close(error);
}

std::shared_ptr<BookmarkList> RecordingFileWAV::loadBookmarksAndReturnError(Error *error) {
    RiffFile file;
    if (!open(file, false, error))
        return nullptr;
    Error problem;
    auto stored = bookmarkListFromStoredObject(valueIn(file, bookmarksChunk, bookmarksRoot, &problem));
    if (problem) {
        fail(error, problem);
        return nullptr;
    }
    const auto markers = file.markers(error);
    if (!markers || markers->isEmpty())
        return markers ? stored : nullptr;
    auto marked = BookmarkList::listWithBookmarks(bookmarksOf(*markers, sampleRateOf(file)));
    return stored ? mergedList(*stored, *marked, file.dataSize()) : marked;
}

bool RecordingFileWAV::saveBookmarks(const BookmarkList &bookmarks, Error *error) {
    RiffFile file;
    const auto whole = withPictures(bookmarks, error);
    if (!whole || !open(file, true, error))
        return false;
    const QByteArray payload = payloadOf(whole);
    const auto old = file.markers(error);
    if (!old)
        return false;
    const auto markers = markersOf(bookmarks, sampleRateOf(file), *old);
    // Beside the new list, old markers would look like another program's additions.
    bool isSaved = *old == markers ? file.setChunk(bookmarksChunk, payload, error)
                                   : file.setChunkWithoutMarkers(bookmarksChunk, payload, error);
    if (!isSaved)
        return false;
    // The bookmarks are saved; markers that can't be written are told, but no failure.
    file.setMarkers(markers, error);
    return file.close(error);
}

MP4Subtitle RecordingFileWAV::loadTranscriptionAndReturnError(Error *error) {
    RiffFile file;
    if (!open(file, false, error))
        return {};
    QVariantMap dictionary = valueIn(file, transcriptionChunk, {}, error).toMap();
    return dictionary.value(u"class"_s) == u"MP4Subtitle"_s ? MP4Subtitle::fromDictionary(dictionary)
                                                            : MP4Subtitle();
}

bool RecordingFileWAV::saveTranscription(const MP4Subtitle &transcription, Error *error) {
    QVariant value = transcription.isNull() ? QVariant() : transcription.dictionaryRepresentation();
    RiffFile file;
    return open(file, true, error) && file.setChunk(transcriptionChunk, payloadOf(value), error) &&
           file.close(error);
}

bool RecordingFileWAV::needsRepair() const {
    Error problem;
    QVariantMap properties = loadAudioPropertiesAndReturnError(&problem);
    return (!problem || isDamage(problem)) &&
           properties.value(RecordingFileAudioPropertyKeyFileSize).toLongLong() > largestIntactFile &&
           properties.value(RecordingFileAudioPropertyKeyDuration).toDouble() == 0;
}

bool RecordingFileWAV::repairFileAtURL(const Url &url, Error *error) {
    return runRepair([&](const auto &callback) { return RIFFRepair(url.path(), callback, error); });
}
