#include "SonveraShared/AudioFiles/RecordingFileMP3.h"

#include "Platform/Audio/PackedTags.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Files/FileReading.h"
#include "Platform/Files/FileTree.h"
#include "SonveraShared/AudioFiles/ID3Frames.h"
#include "SonveraShared/AudioFiles/StoredValues.h"

#include <apefooter.h>
#include <apetag.h>
#include <id3v2tag.h>
#include <mpegfile.h>
#include <textidentificationframe.h>
#include <tiostream.h>

namespace {
const char *const titleFrame = "TIT2";
const char *const dateFrame = "TDRC";
const char *const encoderFrame = "TSSE";
const char *const userFrame = "TXXX";
constexpr qsizetype largestTag = (1 << 28) - 1;
const QString dictionaryName = u"com.vexmora.Sonvera.infoDictionary"_s;

QString textOf(const TagLib::String &text) {
    return QString::fromStdString(text.to8Bit(true));
}

TagLib::ID3v2::UserTextIdentificationFrame *dictionaryFrameIn(const TagLib::ID3v2::Tag &tag) {
    for (TagLib::ID3v2::Frame *frame : tag.frameList(userFrame)) {
        auto text = dynamic_cast<TagLib::ID3v2::UserTextIdentificationFrame *>(frame);
        if (text && textOf(text->description()) == dictionaryName)
            return text;
    }
    return nullptr;
}

/// A file for the library, which by itself takes what it can't read for the file's end, and so for one
/// without tags.
class ReadOnlyStream final : public TagLib::IOStream {
public:
    explicit ReadOnlyStream(const DiskFile &file)
        : m_file(file)
        , m_name(systemPath(file.path()))
        , m_reading(file.path(), FileReading::Library::Tags)
        , m_size(canBeRead() ? qint64(file.size(&m_failure).value_or(0)) : 0) {}
    const Error &failure() const { return m_failure; }

    TagLib::FileName name() const override { return m_name.constData(); }
    TagLib::ByteVector readBlock(unsigned long length) override {
        // Block by block, the library looks for a first tag or frame through the whole file. Tags are read at
        // once, or lie at the end.
        constexpr qint64 SearchedBlock = 1024, LongestSearch = 4 << 20;
        if (length <= SearchedBlock && m_place >= LongestSearch && m_place < m_size - LongestSearch)
            return {};
        const qint64 count = std::clamp<qint64>(m_size - m_place, 0, qint64(length));
        TagLib::ByteVector bytes(unsigned(count), '\0');
        if (!m_file.readAt(quint64(m_place), bytes.data(), size_t(count), &m_failure))
            return {};
        m_place += count;
        return bytes;
    }
    void seek(long offset, Position from) override {
        m_place = std::max<qint64>(offset + (from == Current ? m_place : from == End ? m_size : 0), 0);
    }
    long tell() const override { return m_place; }
    long length() override { return m_size; }
    bool isOpen() const override { return m_file.isOpen(); }
    bool readOnly() const override { return true; }
    void writeBlock(const TagLib::ByteVector &) override {}
    void insert(const TagLib::ByteVector &, unsigned long, unsigned long) override {}
    void removeBlock(unsigned long, unsigned long) override {}
    void truncate(long) override {}

private:
    bool canBeRead() {
        return m_reading.isAllowed() ? hasModestTags(m_file, &m_failure)
                                     : fail(&m_failure, Error::fromErrno(EBUSY, m_file.path()));
    }

    const DiskFile &m_file;
    const QByteArray m_name;
    Error m_failure;
    const FileReading m_reading;
    const qint64 m_size;
    qint64 m_place = 0;
};

struct TaggedFile {
    explicit TaggedFile(const DiskFile &file)
        : stream(file)
        , tags(&stream, TagLib::ID3v2::FrameFactory::instance(), false) {}
    bool wasRead(Error *error) const {
        if (stream.failure())
            return fail(error, stream.failure());
        return tags.isValid() || fail(error, Error::cocoa(CocoaError::FileReadCorruptFile));
    }

    ReadOnlyStream stream;
    TagLib::MPEG::File tags;
};

QString textIn(const TagLib::ID3v2::Tag &tag, const char *frame) {
    const auto &frames = tag.frameList(frame);
    return frames.isEmpty() ? QString() : textOf(frames.front()->toString());
}

/// Nothing for a year alone.
std::optional<Date> dateIn(const QString &text) {
    constexpr qsizetype dayOnly = 10;
    // Read as a local time, one that summer time skips wouldn't exist. At ten, it's the same day nearly
    // everywhere.
    const QString time = text.size() == dayOnly ? text + u"T10:00:00Z"_s : text + u'Z';
    QDateTime dateTime = QDateTime::fromString(time, Qt::ISODate);
    if (!dateTime.isValid())
        dateTime = QDateTime::fromString(text, Qt::ISODate);
    return dateTime.isValid() ? std::optional(Date::fromDateTime(dateTime)) : std::nullopt;
}

QVariantMap metadataIn(TagLib::MPEG::File &file) {
    QVariantMap metadata;
    const TagLib::ID3v2::Tag &tag = *file.ID3v2Tag(true);
    // One of blanks names nothing.
    const QString title = textIn(tag, titleFrame), otherTitle = textOf(file.tag()->title());
    const bool hasTitle = !title.trimmed().isEmpty();
    // Tags of other kinds count where that one says nothing.
    if (!hasTitle && !otherTitle.trimmed().isEmpty())
        metadata.insert(RecordingFileMetadataKeyTitle, otherTitle);
    if (auto date = dateIn(textIn(tag, dateFrame)))
        metadata.insert(RecordingFileMetadataKeyDate, QVariant::fromValue(*date));
    auto dictionary = dictionaryFrameIn(tag);
    if (dictionary && dictionary->fieldList().size() > 1)
        metadata.insert(valueInStoredForm(textOf(dictionary->fieldList()[1]).toUtf8()).toMap());
    // One that differs from ours was given later, by a program that keeps our texts.
    if (hasTitle)
        metadata.insert(RecordingFileMetadataKeyTitle, title);
    return metadata;
}

/// What tags of other kinds say, as an ID3v2 tag.
QByteArray convertedTag(const TagLib::MPEG::File &file) {
    TagLib::ID3v2::Tag tag;
    TagLib::Tag::duplicate(file.tag(), &tag);
    const TagLib::ByteVector bytes = tag.render();
    return {bytes.data(), qsizetype(bytes.size())};
}

void setMetadata(ID3Frames &tag, const QVariantMap &metadata, bool isDateNew) {
    const bool isShort = tag.version() == 2;
    const auto set = [&](const char *identifier, const QString &text) {
        tag.remove(identifier);
        tag.addText(identifier, text);
    };
    if (const QString title = metadata.value(RecordingFileMetadataKeyTitle).toString(); !title.isNull())
        set(isShort ? "TT2" : titleFrame, title);
    // Other programs keep a date in less detail, which must not be made up.
    if (QVariant date = metadata.value(RecordingFileMetadataKeyDate); isDateNew && isDate(date)) {
        const QDateTime time = date.value<Date>().toDateTime().toUTC();
        if (tag.version() == 4) {
            set(dateFrame, time.toString(u"yyyy-MM-dd'T'HH:mm:ss"));
        } else {
            set(isShort ? "TYE" : "TYER", time.toString(u"yyyy"));
            set(isShort ? "TDA" : "TDAT", time.toString(u"ddMM"));
            set(isShort ? "TIM" : "TIME", time.toString(u"HHmm"));
        }
    }
    set(isShort ? "TSS" : encoderFrame, u"Sonvera"_s);
    tag.removeUserText(dictionaryName);
    tag.addText(isShort ? "TXX" : userFrame, QString::fromUtf8(storedFormOf(metadata)), dictionaryName);
}

/// The tag of another kind that some programs put at the end and read first, with the new title. Null where
/// the file has none that names one.
QByteArray retitledApeTag(TagLib::MPEG::File &file, const QString &title, quint64 *oldSize) {
    TagLib::APE::Tag *tag = file.APETag();
    if (title.isNull() || !file.hasAPETag() || tag->title().isEmpty() || textOf(tag->title()) == title)
        return {};
    *oldSize = tag->footer()->completeTagSize();
    tag->setTitle(TagLib::String(title.toStdString(), TagLib::String::UTF8));
    const TagLib::ByteVector bytes = tag->render();
    return {bytes.data(), qsizetype(bytes.size())};
}

constexpr quint64 oldTagSize = 128;

/// The old tag at the end of a file, where it has one, which some players read first.
bool setOldTitle(DiskFile &file, const QString &title, Error *error) {
    constexpr qsizetype titleSize = 30;
    const auto whole = file.size(error);
    const quint64 size = whole.value_or(0);
    if (title.isNull() || size < oldTagSize)
        return whole.has_value();
    const QByteArray mark = file.readAt(size - oldTagSize, 3, error);
    if (mark != "TAG")
        return !mark.isNull();
    // A title that the old tag can't hold is better left out than wrong.
    const QByteArray text = QString::fromLatin1(title.toLatin1()) == title ? title.toLatin1() : QByteArray();
    return file.writeAt(size - oldTagSize + 3, text.leftJustified(titleSize, '\0', true), error);
}
} // namespace

QVariantMap RecordingFileMP3::loadMetadataAndReturnError(Error *error) {
    DiskFile file;
    if (!hasFileURL(error) || !file.open(fileURL().path(), DiskFile::Mode::Reading, error))
        return {};
    TaggedFile tagged(file);
    return tagged.wasRead(error) ? metadataIn(tagged.tags) : QVariantMap();
}

bool RecordingFileMP3::saveMetadata(const QVariantMap &changes, Error *error) {
    if (!hasFileURL(error))
        return false;
    const QString path = fileURL().resolvingSymlinks().path();
    DiskFile old, written;
    if (!old.openLocked(path, DiskFile::Mode::Writing, error))
        return false;
    TaggedFile tagged(old);
    const QByteArray header = old.readAt(0, 10, error);
    const auto oldSize = old.size(error);
    if (header.isNull() || !oldSize || !tagged.wasRead(error))
        return false;
    TagLib::MPEG::File &file = tagged.tags;
    const bool hasTag = header.startsWith("ID3") && file.hasID3v2Tag();
    // What follows is other programs', a second tag for one.
    const quint64 audioOffset = hasTag ? ID3Frames::sizeOfTag(header) : 0;
    ID3Frames tag;
    const QByteArray oldTag = hasTag ? old.readAt(0, audioOffset, error) : convertedTag(file);
    if (oldTag.isNull())
        return false;
    if (!tag.parse(oldTag))
        return fail(error, Error::cocoa(CocoaError::FeatureUnsupported, path));
    QVariantMap metadata = metadataIn(file);
    metadata.insert(changes);
    // A year alone is that of the music, and says nothing of the memo.
    const bool hasYear = file.tag()->year() != 0 && !dateIn(textIn(*file.ID3v2Tag(true), dateFrame));
    setMetadata(tag, metadata, changes.contains(RecordingFileMetadataKeyDate) && !hasYear);
    const QByteArray bytes = tag.toBytes();
    if (bytes.size() > largestTag)
        return fail(error, Error::fromErrno(EFBIG, path, true));

    // The library would move the sound inside the file, and a crash would tear it.
    auto &files = FileManager::defaultManager();
    const QString temporary = files.createTemporaryFile(path, error);
    if (temporary.isNull())
        return false;
    const QString title = metadata.value(RecordingFileMetadataKeyTitle).toString();
    const quint64 size = *oldSize, end = size - (file.hasID3v1Tag() ? oldTagSize : 0);
    quint64 apeSize = 0;
    const QByteArray apeTag = retitledApeTag(file, title, &apeSize);
    const quint64 apeOffset = end - apeSize;
    quint64 place = quint64(bytes.size());
    const auto copy = [&](quint64 from, quint64 to) {
        return written.copyFrom(old, from, to - from, std::exchange(place, place + to - from), error);
    };
    const auto mayReplace = [&] {
        return !old.hasChangedSinceLocked() || fail(error, Error::cocoa(CocoaError::FileLocking, path));
    };
    bool isSaved = audioOffset <= apeOffset && apeOffset <= size &&
                   written.open(temporary, DiskFile::Mode::Writing, error) &&
                   written.writeAt(0, bytes, error) && copy(audioOffset, apeOffset) &&
                   written.writeAt(std::exchange(place, place + quint64(apeTag.size())), apeTag, error) &&
                   copy(end, size) && setOldTitle(written, title, error) && written.sync(error) &&
                   mayReplace() && files.replaceItem(path, temporary, error);
    if (!isSaved)
        files.removeItem(temporary);
    return isSaved;
}
