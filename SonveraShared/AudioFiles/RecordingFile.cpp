#include "SonveraShared/AudioFiles/RecordingFile.h"

#include "InHouseLibrary/Foundation/Application/KTApplicationUtils.h"
#include "Platform/Audio/AudioFileReader.h"
#include "Platform/Files/DiskFile.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/PlatformProgress.h"
#include "SonveraShared/AudioFiles/MemoFormats.h"

#include <mutex>

namespace {
/// The extension that fits the content; null when that is none of those that are known, or there is no such
/// file.
QString extensionOfContent(const QString &path, Error *error) {
    constexpr quint64 signatureSize = 12;
    DiskFile file;
    Error problem;
    const auto size = file.open(path, DiskFile::Mode::Reading, &problem) ? file.size(&problem) : std::nullopt;
    const QByteArray start = size ? file.readAt(0, std::min(*size, signatureSize), &problem) : QByteArray();
    if (problem && !problem.isNoSuchFile())
        fail(error, problem);
    if (quint64(start.size()) < signatureSize)
        return {};
    for (const char *box : {"ftyp", "moov", "mdat", "wide", "free", "skip"})
        if (start.sliced(4, 4) == box)
            return u"m4a"_s;
    if (start.startsWith("RIFF") && start.endsWith("WAVE"))
        return u"wav"_s;
    // Frames of MPEG sound, of which AAC's take the same tags, begin with eleven bits.
    if (start.startsWith("ID3") || (start[0] == '\xff' && (quint8(start[1]) & 0xe0) == 0xe0))
        return u"mp3"_s;
    for (const auto &[signature, extension] : {std::pair("RF64", "rf64"), {"BW64", "bw64"}, {"riff", "w64"},
             {"FORM", "aiff"}, {"caff", "caf"}, {"fLaC", "flac"}, {"OggS", "ogg"}})
        if (start.startsWith(signature))
            return QString::fromLatin1(extension);
    return {};
}

/// Nobody knows in which format it would have to be changed.
class UnreadableFile final : public RecordingFile {
public:
    explicit UnreadableFile(const Error &reason)
        : m_reason(reason) {}
    QVariantMap loadMetadataAndReturnError(Error *error) override { return refuse<QVariantMap>(error); }
    bool saveMetadata(const QVariantMap &, Error *error) override { return refuse<bool>(error); }
    std::shared_ptr<BookmarkList> loadBookmarksAndReturnError(Error *error) override {
        return refuse<std::shared_ptr<BookmarkList>>(error);
    }
    bool saveBookmarks(const BookmarkList &, Error *error) override { return refuse<bool>(error); }
    MP4Subtitle loadTranscriptionAndReturnError(Error *error) override { return refuse<MP4Subtitle>(error); }
    bool saveTranscription(const MP4Subtitle &, Error *error) override { return refuse<bool>(error); }

private:
    template <typename T>
    T refuse(Error *error) const {
        fail(error, m_reason);
        return {};
    }
    const Error m_reason;
};

struct Format {
    RecordingFile::Supports supports;
    RecordingFile::Make make;
};

std::mutex formatsLock;

/// Those that were registered.
std::vector<Format> &formats() {
    // Never destroyed, since files may still be read while the program ends.
    static auto &formats = *new std::vector<Format>;
    return formats;
}

std::shared_ptr<RecordingFile> fileNamed(const Url &url) {
    const SoundFormat *own = MemoFormats::formatForFileExtension(url.pathExtension());
    if (own && own->makeFile)
        return own->makeFile();
    std::vector<Format> known;
    {
        std::lock_guard lock(formatsLock);
        known = formats();
    }
    for (const Format &format : known)
        if (format.supports(url))
            return format.make();
    return std::make_shared<RecordingFile>();
}
} // namespace

void RecordingFile::registerClass(const Supports &supports, const Make &make) {
    std::lock_guard lock(formatsLock);
    formats().push_back({supports, make});
}

std::shared_ptr<RecordingFile> RecordingFile::recordingFileWithURL(const Url &url) {
    // Many files are named after another format, which would write its metadata into their sound.
    const SoundFormat *format = MemoFormats::formatForFileExtension(url.pathExtension());
    Error problem;
    const QString fitting = format && format->isOwn() ? extensionOfContent(url.path(), &problem) : QString();
    auto file = problem            ? std::make_shared<UnreadableFile>(problem)
                : fitting.isNull() ? fileNamed(url)
                                   : fileNamed(url.deletingPathExtension().appendingPathExtension(fitting));
    file->setFileURL(url);
    return file;
}

bool isDamage(const Error &error) {
    return error.domain() == OSStatusErrorDomain ||
           error.is(CocoaErrorDomain, CocoaError::FileReadCorruptFile) ||
           error.is(CocoaErrorDomain, CocoaError::FileReadTooLarge) ||
           error.is(CocoaErrorDomain, CocoaError::FeatureUnsupported);
}

bool RecordingFile::setFileTypeNotSupportedError(Error *error) {
    return fail(error, Error(RecordingFileErrorDomain, 0, u"File type not supported"_s));
}

bool RecordingFile::setFileNotFoundError(Error *error) {
    return fail(error, Error::cocoa(CocoaError::FileNoSuchFile));
}

AudioFileMetadata RecordingFile::readMetadataAndReturnError(Error *error) {
    QVariantMap metadata = loadMetadataAndReturnError(error);
    Error problem;
    const auto bookmarks = loadBookmarksAndReturnError(&problem);
    // A format without room for bookmarks may well hold a title.
    if (problem && problem.domain() != RecordingFileErrorDomain)
        fail(error, problem);
    return {metadata.value(RecordingFileMetadataKeyTitle).toString(),
        dateOf(metadata.value(RecordingFileMetadataKeyDate)),
        metadata.value(RecordingFileMetadataKeyUID).toString(), bookmarks};
}

bool RecordingFile::writeMetadata(const AudioFileMetadata &metadata, Error *error) {
    QVariantMap dictionary;
    if (!metadata.title.isNull())
        dictionary.insert(RecordingFileMetadataKeyTitle, metadata.title);
    if (metadata.date)
        dictionary.insert(RecordingFileMetadataKeyDate, QVariant::fromValue(*metadata.date));
    if (!metadata.uid.isNull())
        dictionary.insert(RecordingFileMetadataKeyUID, metadata.uid);
    return saveMetadata(dictionary, error) &&
           (!metadata.bookmarkList || saveBookmarks(*metadata.bookmarkList, error));
}

QVariantMap RecordingFile::loadAudioPropertiesAndReturnError(Error *error) const {
    if (m_fileURL.isNull())
        return {};
    QVariantMap attributes =
        FileManager::defaultManager().attributesOfItem(m_fileURL.resolvingSymlinks().path(), error);
    if (attributes.isEmpty())
        return {};
    QVariantMap properties{{RecordingFileAudioPropertyKeyFileModificationDate,
                               attributes.value(FileAttribute::modificationDate)},
        {RecordingFileAudioPropertyKeyFileSize, attributes.value(FileAttribute::size)}};
    if (auto audio = AudioFileReader::open(m_fileURL.path(), error)) {
        AudioFormat format = audio->format();
        properties.insert(RecordingFileAudioPropertyKeyDuration, double(audio->length()) / format.sampleRate);
        properties.insert(RecordingFileAudioPropertyKeySampleRate, double(format.sampleRate));
        properties.insert(RecordingFileAudioPropertyKeyNumberOfChannels, quint32(format.channels));
    }
    return properties;
}

QVariantMap RecordingFile::loadMetadataAndReturnError(Error *error) {
    setFileTypeNotSupportedError(error);
    return {};
}

bool RecordingFile::saveMetadata(const QVariantMap &, Error *error) {
    return setFileTypeNotSupportedError(error);
}

std::shared_ptr<BookmarkList> RecordingFile::loadBookmarksAndReturnError(Error *error) {
    setFileTypeNotSupportedError(error);
    return nullptr;
}

bool RecordingFile::saveBookmarks(const BookmarkList &, Error *error) {
    return setFileTypeNotSupportedError(error);
}

MP4Subtitle RecordingFile::loadTranscriptionAndReturnError(Error *error) {
    setFileTypeNotSupportedError(error);
    return {};
}

bool RecordingFile::saveTranscription(const MP4Subtitle &, Error *error) {
    return setFileTypeNotSupportedError(error);
}

bool RecordingFile::updateFormatAndReturnError(Error *) {
    return false;
}

bool RecordingFile::repairFileAtURL(const Url &, Error *) {
    return false;
}

bool RecordingFile::repairFile(const Keeper &keep, Error *error) {
    if (!hasFileURL(error))
        return false;
    auto &files = FileManager::defaultManager();
    const QString path = m_fileURL.resolvingSymlinks().path();
    QString folder = files.createTemporaryFolder(path, error);
    if (folder.isNull())
        return false;
    QString copy = folder + u'/' + m_fileURL.lastPathComponent();
    // What others save meanwhile would be lost with the damaged file. They wait, or another repair does; who
    // only reads doesn't.
    static std::mutex repairing;
    const std::lock_guard lock(repairing);
    DiskFile damaged;
    Error locking;
    damaged.openLocked(path, DiskFile::Mode::Reading, &locking);
    bool isFree = !locking.is(CocoaErrorDomain, CocoaError::FileLocking) || fail(error, locking);
    // A recording that another program still goes on with looks damaged, too.
    const auto mayReplace = [&] {
        return (!damaged.hasChangedSinceLocked() && !DiskFile::isOpenForWriting(path)) ||
               fail(error, Error::cocoa(CocoaError::FileLocking, path));
    };
    const auto isKept = [&] {
        const QString other = folder + u"/Damaged"_s, kept = other + u'/' + m_fileURL.lastPathComponent();
        return !keep || (files.createFolder(other, false, {}, error) && files.keepFile(path, kept, error) &&
                            keep(Url::fromFilePath(kept, false), error));
    };
    bool isRepaired = isFree && files.copyItem(path, copy, error) &&
                      repairFileAtURL(Url::fromFilePath(copy, false), error) && mayReplace() && isKept() &&
                      mayReplace() && files.replaceItem(path, copy, error);
    files.removeItem(folder);
    return isRepaired;
}

bool RecordingFile::runRepair(const RepairRoutine &routine) {
    constexpr qint64 allUnits = 10'000;
    KTThrottledSpan throttled;
    auto progress = make<PlatformProgress>(allUnits);
    quint64 reported = 0;
    bool isRepaired = routine([&](quint64 completed, quint64 total) {
        KTApplicationUtils::throttleCPUIfNeeded();
        quint64 thousandths = total ? quint64(double(completed) / double(total) * 1000) : reported;
        if (thousandths != reported) {
            reported = thousandths;
            progress->setCompletedUnitCount(qint64(double(completed) / double(total) * allUnits));
        }
        return !progress->isCancelled();
    });
    progress->setCompletedUnitCount(allUnits);
    return isRepaired;
}
