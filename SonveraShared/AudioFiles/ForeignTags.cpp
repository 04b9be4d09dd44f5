#include "SonveraShared/AudioFiles/ForeignTags.h"

#include "MPEG4/MP4File.h"
#include "MPEG4/Track.h"
#include "Platform/Audio/Riff.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/SystemPath.h"
#include "SonveraShared/AudioFiles/ID3Frames.h"
#include "SonveraShared/AudioFiles/RecordingFile.h"

#include <attachedpictureframe.h>
#include <fileref.h>
#include <id3v2tag.h>
#include <mp4file.h>
#include <mpegfile.h>
#include <tpropertymap.h>

namespace {
const QString ownKeySpace = u"com.vexmora.Sonvera"_s;

bool isOwn(const MP4MetadataItem &item) {
    // The last one says where the sound begins and ends.
    static const QStringList keys{u"@nam"_s, u"@too"_s, u"iTunSMPB"_s};
    return item.keySpace() == ownKeySpace || keys.contains(item.key());
}

/// Whether there is nothing to be taken over, rather than nothing that can be read now.
bool hasNoTags(const Error &problem, Error *error) {
    return problem.isNoSuchFile() || isDamage(problem) || fail(error, problem);
}

bool copyMpeg4(const Url &from, const Url &to, Error *error) {
    Error problem;
    const auto old = MP4File::fileForReadingFromURL(from, &problem);
    if (!old)
        return hasNoTags(problem, error);
    const auto file = MP4File::fileForUpdatingURL(to, error);
    if (!file)
        return false;
    QList<MP4MetadataItem> items = old->metadata();
    items.removeIf(isOwn);
    const auto chapters = old->chapters().value_or(QList<MP4Chapter>());
    items.removeIf([&](const MP4MetadataItem &item) {
        return item.key() == u"covr" && std::ranges::any_of(chapters, [&](const MP4Chapter &chapter) {
            return !chapter.imageData.isEmpty() &&
                   chapter.imageData == MP4File::chapterPictureOf(item.dataValue());
        });
    });
    Box userData = old->document().userData();
    userData.removeChildren(fourCharCode("chpl"));
    file->document().setUserData(userData);
    file->setMetadata(items);
    if (const Box *list = old->document().movie().find("meta"))
        file->document().movie().findOrAdd("meta") = *list;
    if (const Error &failure = old->document().readFailure(); failure && !isDamage(failure))
        return fail(error, failure);
    return file->close(error);
}

bool copyRiff(const Url &from, const Url &to, Error *error) {
    RiffFile old, file;
    Error problem;
    if (!old.open(from.path(), RiffFile::Access::Read, &problem))
        return hasNoTags(problem, error);
    if (!file.open(to.path(), RiffFile::Access::ReadWrite, error))
        return false;
    constexpr quint32 list = fourCharCode("LIST");
    // These chunks are about the samples, or the memo's own.
    static const QSet<quint32> left{fourCharCode("fmt "), fourCharCode("data"), fourCharCode("fact"),
        fourCharCode("cue "), fourCharCode("plst"), fourCharCode("smpl"), fourCharCode("PEAK"),
        fourCharCode("levl"), fourCharCode("SVif"), fourCharCode("SVbl"), fourCharCode("SVtr")};
    for (const RiffFile::Chunk &chunk : old.chunks()) {
        if (left.contains(chunk.identifier) || RiffFile::isFiller(chunk.identifier) ||
            file.hasChunk(chunk.identifier))
            continue;
        const QByteArray payload = old.payloadOf(chunk, error);
        if (payload.isNull() || ((chunk.identifier != list || payload.startsWith("INFO")) &&
                                    !file.setChunk(chunk.identifier, payload, error)))
            return false;
    }
    return file.close(error);
}

/// The tag at the start of a file; empty without one. Nothing when it can't be read.
std::optional<QByteArray> id3TagOf(const DiskFile &file, Error *error) {
    constexpr quint64 headerSize = 10;
    const auto size = file.size(error);
    const QByteArray header = size ? file.readAt(0, std::min(*size, headerSize), error) : QByteArray();
    const quint64 tagSize =
        quint64(header.size()) == headerSize && header.startsWith("ID3") ? ID3Frames::sizeOfTag(header) : 0;
    const QByteArray tag = header.isNull() ? header : file.readAt(0, tagSize <= *size ? tagSize : 0, error);
    return tag.isNull() ? std::nullopt : std::optional(tag);
}

bool copyId3(const Url &from, const Url &to, Error *error) {
    DiskFile old, file, written;
    ID3Frames tag;
    Error problem;
    const auto oldTag =
        old.open(from.path(), DiskFile::Mode::Reading, &problem) ? id3TagOf(old, &problem) : std::nullopt;
    if (!oldTag)
        return hasNoTags(problem, error);
    if (oldTag->isEmpty() || !tag.parse(*oldTag))
        return true;
    for (const char *frame : {"TIT2", "TSSE", "TLEN", "CHAP", "CTOC", "SYLT", "ETCO", "MLLT", "SYTC", "POSS",
             "SEEK", "ASPI", "TT2", "TSS", "TLE", "SLT", "ETC", "MLL", "STC"})
        tag.remove(frame);
    tag.removeUserText(ownKeySpace + u".infoDictionary"_s);
    auto &files = FileManager::defaultManager();
    const QByteArray bytes = tag.toBytes();
    const QString temporary = files.createTemporaryFile(to.path(), error);
    const bool isCopied = !temporary.isNull() && file.open(to.path(), DiskFile::Mode::Reading, error) &&
                          written.open(temporary, DiskFile::Mode::Writing, error) &&
                          written.writeAt(0, bytes, error);
    const auto newTag = isCopied ? id3TagOf(file, error) : std::nullopt;
    const auto size = newTag ? file.size(error) : std::nullopt;
    const auto soundOffset = newTag ? quint64(newTag->size()) : 0;
    const bool isDone =
        size && written.copyFrom(file, soundOffset, *size - soundOffset, quint64(bytes.size()), error) &&
        files.replaceItem(to.path(), temporary, error);
    if (!isDone && !temporary.isNull())
        files.removeItem(temporary);
    return isDone;
}

struct Picture {
    TagLib::ByteVector data;
    bool isPng = false;
};

QList<Picture> picturesIn(TagLib::File *file) {
    QList<Picture> pictures;
    if (auto *mpeg4 = dynamic_cast<TagLib::MP4::File *>(file)) {
        for (const auto &cover : mpeg4->tag()->item("covr").toCoverArtList())
            pictures.append({cover.data(), cover.format() == TagLib::MP4::CoverArt::PNG});
    } else if (auto *mpeg = dynamic_cast<TagLib::MPEG::File *>(file)) {
        for (TagLib::ID3v2::Frame *frame : mpeg->ID3v2Tag(true)->frameList("APIC"))
            if (const auto *picture = dynamic_cast<TagLib::ID3v2::AttachedPictureFrame *>(frame))
                pictures.append({picture->picture(), picture->mimeType().find("png") >= 0});
    }
    return pictures;
}

void setPictures(TagLib::File *file, const QList<Picture> &pictures) {
    if (auto *mpeg4 = dynamic_cast<TagLib::MP4::File *>(file)) {
        TagLib::MP4::CoverArtList covers;
        for (const Picture &picture : pictures)
            covers.append(
                {picture.isPng ? TagLib::MP4::CoverArt::PNG : TagLib::MP4::CoverArt::JPEG, picture.data});
        if (!covers.isEmpty())
            mpeg4->tag()->setItem("covr", covers);
    } else if (auto *mpeg = dynamic_cast<TagLib::MPEG::File *>(file)) {
        for (const Picture &picture : pictures) {
            auto frame = std::make_unique<TagLib::ID3v2::AttachedPictureFrame>();
            frame->setMimeType(picture.isPng ? "image/png" : "image/jpeg");
            frame->setType(TagLib::ID3v2::AttachedPictureFrame::FrontCover);
            frame->setPicture(picture.data);
            mpeg->ID3v2Tag(true)->addFrame(frame.release());
        }
    }
}

/// The library may write the new file in place: nobody knows it yet.
bool copyCommonTags(const Url &from, const Url &to, Error *error) {
    const TagLib::FileRef old(systemPath(from.path()).constData(), false);
    if (old.isNull())
        return true;
    TagLib::PropertyMap texts = old.file()->properties();
    for (const char *own :
        {"TITLE", "ENCODING", "ENCODEDBY", "LENGTH", "ITUNSMPB", "COM.VEXMORA.SONVERA.INFODICTIONARY"})
        texts.erase(own);
    const auto pictures = picturesIn(old.file());
    if (texts.isEmpty() && pictures.isEmpty())
        return true;
    TagLib::FileRef file(systemPath(to.path()).constData(), false);
    if (file.isNull())
        return true;
    file.file()->setProperties(texts);
    setPictures(file.file(), pictures);
    auto *mpeg = dynamic_cast<TagLib::MPEG::File *>(file.file());
    const bool isSaved = mpeg ? mpeg->save(TagLib::MPEG::File::ID3v2) : file.save();
    return isSaved || fail(error, Error::cocoa(CocoaError::FileWriteUnknown, to.path()));
}
} // namespace

bool takeForeignTags(const Url &from, const Url &to, Error *error) {
    const QString extension = to.pathExtension().toLower();
    if (extension != from.pathExtension().toLower())
        return copyCommonTags(from, to, error);
    return extension == u"m4a"   ? copyMpeg4(from, to, error)
           : extension == u"wav" ? copyRiff(from, to, error)
           : extension == u"mp3" ? copyId3(from, to, error)
                                 : true;
}
