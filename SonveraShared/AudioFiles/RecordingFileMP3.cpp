#include "SonveraShared/AudioFiles/RecordingFileMP3.h"

#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Files/FileTree.h"
#include "SonveraShared/AudioFiles/StoredValues.h"

#include <id3v2header.h>
#include <id3v2tag.h>
#include <mpegfile.h>
#include <textidentificationframe.h>

namespace {
const char *const titleFrame = "TIT2";
const char *const dateFrame = "TDRC";
const char *const encoderFrame = "TSSE";
const char *const userFrame = "TXXX";
const QString dictionaryName = QStringLiteral("com.vexmora.Sonvera.infoDictionary");

TagLib::String tagText(const QString &text) {
    return {text.toStdString(), TagLib::String::UTF8};
}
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

QString textIn(const TagLib::ID3v2::Tag &tag, const char *frame) {
    const auto &frames = tag.frameList(frame);
    return frames.isEmpty() ? QString() : textOf(frames.front()->toString());
}

/// Nothing for a year alone.
std::optional<Date> dateIn(const QString &text) {
    QDateTime dateTime = QDateTime::fromString(text, Qt::ISODate);
    if (!dateTime.isValid())
        return {};
    dateTime.setTimeSpec(Qt::UTC);
    return Date::fromDateTime(dateTime);
}

QVariantMap metadataIn(const TagLib::ID3v2::Tag &tag) {
    QVariantMap metadata;
    if (QString title = textIn(tag, titleFrame); !title.isNull())
        metadata.insert(RecordingFileMetadataKeyTitle, title);
    if (auto date = dateIn(textIn(tag, dateFrame)))
        metadata.insert(RecordingFileMetadataKeyDate, QVariant::fromValue(*date));
    auto dictionary = dictionaryFrameIn(tag);
    if (dictionary && dictionary->fieldList().size() > 1)
        metadata.insert(valueInStoredForm(textOf(dictionary->fieldList()[1]).toUtf8()).toMap());
    return metadata;
}

/// A null text removes the frame.
void setText(TagLib::ID3v2::Tag &tag, const char *frame, const QString &text) {
    tag.removeFrames(frame);
    if (text.isNull())
        return;
    auto added = new TagLib::ID3v2::TextIdentificationFrame(frame, TagLib::String::UTF8);
    added->setText(tagText(text));
    tag.addFrame(added);
}

void setMetadata(TagLib::ID3v2::Tag &tag, const QVariantMap &metadata) {
    setText(tag, titleFrame, metadata.value(RecordingFileMetadataKeyTitle).toString());
    // A year alone is none of our dates, but stays.
    if (QVariant date = metadata.value(RecordingFileMetadataKeyDate); isDate(date))
        setText(tag, dateFrame, date.value<Date>().toDateTime().toUTC().toString(u"yyyy-MM-dd'T'HH:mm:ss"));
    setText(tag, encoderFrame, QStringLiteral("Sonvera"));
    while (auto old = dictionaryFrameIn(tag))
        tag.removeFrame(old);
    auto dictionary = new TagLib::ID3v2::UserTextIdentificationFrame(TagLib::String::UTF8);
    dictionary->setDescription(tagText(dictionaryName));
    dictionary->setText(tagText(QString::fromUtf8(storedFormOf(metadata))));
    tag.addFrame(dictionary);
}
} // namespace

QVariantMap RecordingFileMP3::loadMetadataAndReturnError(Error *error) {
    if (!hasFileURL(error))
        return {};
    TagLib::MPEG::File file(systemPath(fileURL().path()).constData(), false);
    return file.isValid() && file.hasID3v2Tag() ? metadataIn(*file.ID3v2Tag()) : QVariantMap();
}

bool RecordingFileMP3::saveMetadata(const QVariantMap &changes, Error *error) {
    if (!hasFileURL(error))
        return false;
    const QString path = fileURL().resolvingSymlinks().path();
    DiskFile old, written;
    if (!old.openLocked(path, DiskFile::Mode::Writing, error))
        return false;
    TagLib::MPEG::File file(systemPath(path).constData(), false);
    if (!file.isValid())
        return fail(error, Error::cocoa(CocoaError::FileReadCorruptFile, path));
    bool hasTag = old.readAt(0, 3) == "ID3";
    quint64 audioOffset = hasTag ? file.ID3v2Tag()->header()->completeTagSize() : 0;
    bool isOldVersion = hasTag && file.ID3v2Tag()->header()->majorVersion() < 4;
    TagLib::ID3v2::Tag &tag = *file.ID3v2Tag(true);
    QVariantMap metadata = metadataIn(tag);
    metadata.insert(changes);
    setMetadata(tag, metadata);
    TagLib::ByteVector bytes = tag.render(isOldVersion ? TagLib::ID3v2::v3 : TagLib::ID3v2::v4);

    // The library would move the sound inside the file, and a crash would tear it.
    auto &files = FileManager::defaultManager();
    const QString temporary = files.createTemporaryFile(path, error);
    if (temporary.isNull())
        return false;
    quint64 size = old.size();
    bool isSaved = audioOffset <= size && written.open(temporary, DiskFile::Mode::Writing, error) &&
                   written.writeAt(0, QByteArrayView(bytes.data(), bytes.size()), error) &&
                   written.copyFrom(old, audioOffset, size - audioOffset, bytes.size(), error) &&
                   files.replaceItem(path, temporary, error);
    if (!isSaved)
        files.removeItem(temporary);
    return isSaved;
}
