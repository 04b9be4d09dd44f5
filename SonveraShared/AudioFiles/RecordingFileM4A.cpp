#include "SonveraShared/AudioFiles/RecordingFileM4A.h"

#include "MPEG4/MP4File.h"
#include "MPEG4/Track.h"
#include "SonveraShared/AudioFiles/BookmarkArchive.h"
#include "SonveraShared/AudioFiles/Repair/M4ARepair.h"
#include "SonveraShared/AudioFiles/StoredValues.h"

namespace {
const QString ownKeySpace = u"com.vexmora.Sonvera"_s;
const QString titleKey = u"@nam"_s;
const QString dateKey = u"@day"_s;
const QString encoderKey = u"@too"_s;
const QString coverKey = u"covr"_s;
const QString dictionaryKey = u"infoDictionary"_s;
const QString identifiersKey = u"bookmarkIdentifiers"_s;
const QString longTextsKey = u"longBookmarkTexts"_s;
// The roots of archives in old files.
const QString dictionaryRoot = u"d"_s;
const QString identifiersRoot = u"a"_s;

/// In bytes. A chapter holds no more of a bookmark's text.
constexpr qsizetype longestTitle = 0xffff;

// A recording that was just begun has no sound, but no damage either.
constexpr qint64 smallestDamagedFile = 2001;

bool isOwn(const MP4MetadataItem &item, const QString &key) {
    return item.key() == key && item.keySpace() == ownKeySpace;
}

/// Other programs write our texts back as texts.
QByteArray storedFormIn(const MP4MetadataItem &item) {
    return isText(item.value()) ? item.stringValue().toUtf8() : item.dataValue();
}

QVariantMap metadataIn(const QList<MP4MetadataItem> &items) {
    QVariantMap own;
    QString title;
    std::optional<Date> date;
    for (const MP4MetadataItem &item : items) {
        if (item.key() == titleKey && !item.stringValue().trimmed().isEmpty())
            title = item.stringValue();
        else if (item.key() == dateKey && item.dateValue())
            date = item.dateValue();
        else if (own.isEmpty() && isOwn(item, dictionaryKey))
            own = valueInStoredForm(storedFormIn(item), dictionaryRoot).toMap();
    }
    // What differs from ours was given later, by a program that keeps our items. Its dates are whole seconds.
    if (!title.isEmpty())
        own.insert(RecordingFileMetadataKeyTitle, title);
    const QVariant ownDate = own.value(RecordingFileMetadataKeyDate);
    if (date && (!isDate(ownDate) || std::abs(ownDate.value<Date>().secondsSince(*date)) >= 1))
        own.insert(RecordingFileMetadataKeyDate, QVariant::fromValue(*date));
    return own;
}

/// What a file says is worth nothing where it couldn't be read.
bool wasRead(const MP4File &file, Error *error) {
    const Error &problem = file.document().readFailure();
    return !problem || fail(error, problem);
}

/// Replaces an item of ours, which comes last then. Others may have several of one key.
void setItem(QList<MP4MetadataItem> &items, const MP4MetadataItem &item) {
    items.removeIf([&](const MP4MetadataItem &old) {
        return old.key() == item.key() && old.keySpace() == item.keySpace();
    });
    items.append(item);
}

bool isCover(const MP4MetadataItem &item) {
    return item.key() == coverKey && item.keySpace() == MP4MetadataItem::itunesKeySpace;
}

/// Whether the covers are but pictures of these bookmarks.
bool haveCoverOfBookmarks(const QList<MP4MetadataItem> &items, const QList<MP4Chapter> &chapters) {
    return std::all_of(items.begin(), items.end(), [&](const MP4MetadataItem &item) {
        if (!isCover(item))
            return true;
        const QByteArray picture = MP4File::chapterPictureOf(item.dataValue());
        return std::any_of(chapters.begin(), chapters.end(),
            [&](const MP4Chapter &chapter) { return !picture.isEmpty() && chapter.imageData == picture; });
    });
}

QVariant ownValueIn(const QList<MP4MetadataItem> &items, const QString &key, const QString &root) {
    const auto item = std::find_if(
        items.begin(), items.end(), [&](const MP4MetadataItem &item) { return isOwn(item, key); });
    return item == items.end() ? QVariant() : valueInStoredForm(storedFormIn(*item), root);
}

/// One for each bookmark, or nothing.
QStringList identifiersIn(const QList<MP4MetadataItem> &items) {
    const QVariantList identifiers = ownValueIn(items, identifiersKey, identifiersRoot).toList();
    return std::all_of(identifiers.begin(), identifiers.end(), isText) ? QVariant(identifiers).toStringList()
                                                                       : QStringList();
}
/// What a memo's file holds beside its sound.
struct Content {
    explicit Content(const Url &url) {
        if (const auto file = MP4File::fileForReadingFromURL(url, &problem)) {
            metadata = file->metadata();
            chapters = file->chapters().value_or(QList<MP4Chapter>());
            subtitle = file->subtitle();
            wasRead(*file, &problem);
        }
    }
    /// Not for damage, which leaves what can be read of it.
    bool wasReached(Error *error) const { return !problem || isDamage(problem) || fail(error, problem); }

    Error problem;

    QList<MP4MetadataItem> metadata;
    QList<MP4Chapter> chapters;
    MP4Subtitle subtitle;
};

/// Damaged files give anything for a text.
bool isLegible(QStringView text) {
    return std::all_of(text.begin(), text.end(), [](QChar letter) {
        return letter != QChar::ReplacementCharacter && (letter >= u' ' || letter.isSpace());
    });
}

bool areWhole(const QList<MP4Chapter> &chapters) {
    for (qsizetype i = 0; i < chapters.size(); ++i)
        if (!isLegible(chapters[i].title) || (i > 0 && chapters[i].position <= chapters[i - 1].position))
            return false;
    return true;
}

/// Gives a repaired file back what could still be read of the damaged one and didn't survive.
bool restoreContent(const Url &url, const Content &old, Error *error) {
    const Content repaired(url);
    if (!repaired.wasReached(error))
        return false;
    const auto positions = [](const QList<MP4Chapter> &chapters) {
        QList<double> positions;
        for (const MP4Chapter &chapter : chapters)
            positions.append(chapter.position);
        return positions;
    };
    const bool isMetadataLost = repaired.metadata.isEmpty() && !old.metadata.isEmpty();
    const bool areChaptersLost = !old.chapters.isEmpty() && areWhole(old.chapters) &&
                                 (repaired.chapters.size() < old.chapters.size() ||
                                     (repaired.chapters.size() == old.chapters.size() &&
                                         positions(repaired.chapters) != positions(old.chapters)));
    const auto segments = old.subtitle.segments();
    const bool isSubtitleLost =
        repaired.subtitle.isEmpty() && !old.subtitle.isEmpty() &&
        std::all_of(segments.begin(), segments.end(),
            [](const MP4SubtitleSegment &segment) { return isLegible(segment.substring); });
    if (!isMetadataLost && !areChaptersLost && !isSubtitleLost)
        return true;
    const auto file = MP4File::fileForUpdatingURL(url, error);
    if (!file)
        return false;
    if (isMetadataLost)
        file->setMetadata(old.metadata);
    if (areChaptersLost)
        file->setChapters(old.chapters);
    if (isSubtitleLost)
        file->setSubtitle(old.subtitle);
    return file->close(error);
}
} // namespace

std::shared_ptr<MP4File> RecordingFileM4A::fileForReading(Error *error) const {
    return hasFileURL(error) ? MP4File::fileForReadingFromURL(fileURL(), error) : nullptr;
}

std::shared_ptr<MP4File> RecordingFileM4A::fileForUpdating(Error *error) const {
    return hasFileURL(error) ? MP4File::fileForUpdatingURL(fileURL(), error) : nullptr;
}

QVariantMap RecordingFileM4A::loadMetadataAndReturnError(Error *error) {
    const auto file = fileForReading(error);
    const QVariantMap metadata = file ? metadataIn(file->metadata()) : QVariantMap();
    return file && wasRead(*file, error) ? metadata : QVariantMap();
}

bool RecordingFileM4A::saveMetadata(const QVariantMap &changes, Error *error) {
    auto file = fileForUpdating(error);
    if (!file)
        return false;
    auto items = file->metadata();
    QVariantMap metadata = metadataIn(items);
    metadata.insert(changes);
    auto add = [&](const QString &key, const QVariant &value) {
        // Other programs keep a year alone as the date, which is none of ours, but must not be lost.
        const bool isKept = std::any_of(items.begin(), items.end(), [&](const MP4MetadataItem &item) {
            return item.key() == key && (!value.isValid() || (key == dateKey && !item.dateValue()));
        });
        if (!isKept)
            setItem(items, {key, MP4MetadataItem::itunesKeySpace, value});
    };
    add(titleKey, metadata.value(RecordingFileMetadataKeyTitle));
    add(dateKey, metadata.value(RecordingFileMetadataKeyDate));
    add(encoderKey, u"Sonvera"_s);
    setItem(items, {dictionaryKey, ownKeySpace, storedFormOf(metadata)});
    file->setMetadata(items);
    // In place: a new title must not cost writing the memo anew.
    file->setOptimizeNeeded(false);
    return file->close(error);
}

std::shared_ptr<BookmarkList> RecordingFileM4A::loadBookmarksAndReturnError(Error *error) {
    auto file = fileForReading(error);
    auto chapters = file ? file->chapters() : std::nullopt;
    const auto items = chapters ? file->metadata() : QList<MP4MetadataItem>();
    QStringList identifiers = identifiersIn(items);
    const QVariantMap longTexts = ownValueIn(items, longTextsKey, {}).toMap();
    if (!file || !wasRead(*file, error) || !chapters)
        return nullptr;
    // Until they are saved, a memo knows by them which ones it has moved.
    if (identifiers.size() < chapters->size()) {
        QByteArray all = QByteArray::number(movieDuration(file->document().movie()));
        for (const MP4Chapter &chapter : *chapters)
            all += '\n' + QByteArray::number(chapter.position, 'f', 3) + ' ' + chapter.title.toUtf8();
        const QByteArray content = Bookmark::uidForContent(all).toLatin1();
        while (identifiers.size() < chapters->size())
            identifiers.append(Bookmark::uidForContent(content + QByteArray::number(identifiers.size())));
    }
    QList<Bookmark::Pointer> bookmarks;
    for (const MP4Chapter &chapter : *chapters) {
        // A chapter always has a title; an empty one stands for none.
        QString text = chapter.title.isEmpty() ? QString() : chapter.title;
        const QString &identifier = identifiers[bookmarks.size()];
        // Unless another program has given it another one.
        if (const QString whole = longTexts.value(identifier).toString();
            !text.isEmpty() && whole.startsWith(text))
            text = whole;
        bookmarks.append(
            Bookmark::bookmarkWithPosition(chapter.position, text, chapter.imageData, identifier));
    }
    return BookmarkList::listWithBookmarks(bookmarks);
}

bool RecordingFileM4A::saveBookmarks(const BookmarkList &bookmarks, Error *error) {
    const auto whole = withPictures(bookmarks, error);
    const auto file = whole ? fileForUpdating(error) : nullptr;
    if (!file)
        return false;
    QList<MP4Chapter> chapters;
    QVariantList identifiers;
    QVariantMap longTexts;
    QByteArray cover;
    for (const auto &bookmark : whole->bookmarks()) {
        QByteArray picture = bookmark->imageData();
        chapters.append({bookmark->position(), bookmark->text(), picture});
        identifiers.append(bookmark->uid());
        if (bookmark->text().toUtf8().size() > longestTitle)
            longTexts.insert(bookmark->uid(), bookmark->text());
        if (cover.isEmpty())
            cover = picture;
    }
    auto items = file->metadata();
    // A cover that somebody chose stays.
    const bool ownsCover = haveCoverOfBookmarks(items, file->chapters().value_or(QList<MP4Chapter>()));
    if (!file->setChapters(chapters))
        return setFileTypeNotSupportedError(error);
    setItem(items, {identifiersKey, ownKeySpace, storedFormOf(identifiers)});
    items.removeIf([](const MP4MetadataItem &item) { return isOwn(item, longTextsKey); });
    if (!longTexts.isEmpty())
        items.append({longTextsKey, ownKeySpace, storedFormOf(longTexts)});
    if (ownsCover)
        items.removeIf(isCover);
    if (ownsCover && !cover.isEmpty())
        items.append({coverKey, MP4MetadataItem::itunesKeySpace, cover});
    file->setMetadata(items);
    return file->close(error);
}

MP4Subtitle RecordingFileM4A::loadTranscriptionAndReturnError(Error *error) {
    const auto file = fileForReading(error);
    const MP4Subtitle subtitle = file ? file->subtitle() : MP4Subtitle();
    return file && wasRead(*file, error) ? subtitle : MP4Subtitle();
}

bool RecordingFileM4A::saveTranscription(const MP4Subtitle &transcription, Error *error) {
    auto file = fileForUpdating(error);
    return file && (file->setSubtitle(transcription) || setFileTypeNotSupportedError(error)) &&
           file->close(error);
}

bool RecordingFileM4A::needsUpdateFormat() const {
    auto file = fileForReading(nullptr);
    if (!file || file->chapters())
        return false;
    auto tracks = tracksOf(std::as_const(*file).document().movie());
    return wasRead(*file, nullptr) && !tracks.empty() &&
           !referencesOf(*tracks.front(), fourCharCode("chap")).empty();
}

bool RecordingFileM4A::updateFormatAndReturnError(Error *error) {
    if (!needsUpdateFormat())
        return false;
    auto file = fileForUpdating(error);
    if (!file)
        return false;
    file->setChapters({});
    file->setOptimizeNeeded(false);
    return file->close(error);
}

bool RecordingFileM4A::needsRepair() const {
    Error problem;
    QVariantMap properties = loadAudioPropertiesAndReturnError(&problem);
    // A damaged table may claim more than any memory holds.
    const bool isTooMuch = problem.is(PosixErrorDomain, ENOMEM);
    if (!properties.contains(RecordingFileAudioPropertyKeyFileSize) ||
        (problem && !isDamage(problem) && !isTooMuch))
        return false;
    QVariant duration = properties.value(RecordingFileAudioPropertyKeyDuration);
    return !duration.isValid() ||
           (duration.toDouble() == 0 &&
               properties.value(RecordingFileAudioPropertyKeyFileSize).toLongLong() >= smallestDamagedFile);
}

bool RecordingFileM4A::repairFileAtURL(const Url &url, Error *error) {
    const Content old(url);
    return old.wasReached(error) && runRepair([&](const auto &callback) {
        return M4ARepair(url.path(), callback, quint32(expectedSampleRate()), error);
    }) && restoreContent(url, old, error);
}

QVariantMap RecordingFileMP4::loadMetadataAndReturnError(Error *error) {
    RecordingFileM4A file;
    file.setFileURL(fileURL());
    Error problem;
    const QVariantMap metadata = file.loadMetadataAndReturnError(&problem);
    if (problem && !isDamage(problem))
        fail(error, problem);
    else
        setFileTypeNotSupportedError(error);
    QVariantMap foreign;
    for (const QString &key : {RecordingFileMetadataKeyTitle, RecordingFileMetadataKeyDate})
        if (metadata.contains(key))
            foreign.insert(key, metadata.value(key));
    return foreign;
}
