#include "InHouseLibrary/Foundation/Application/LocalizedText.h"
#include "InHouseLibrary/Storage/FileManagerExtensions.h"
#include "InHouseLibrary/Storage/KTNSFileManager.h"
#include "SonveraShared/Model/Recording.h"

#include <QBuffer>

#include <algorithm>

namespace {

constexpr int jpegQuality = 90;
/// Bytes of the largest file that is copied whole.
constexpr quint64 pasteboardLimit = 29'999'999;

struct AudioType {
    QString extension;
    /// Null where files are taken, but never named by a type.
    QString identifier;
};

const QList<AudioType> &audioTypes() {
    static const QList<AudioType> types{
        {QStringLiteral("m4a"), QStringLiteral("public.mpeg-4-audio")},
        {QStringLiteral("wav"), QStringLiteral("com.microsoft.waveform-audio")},
        {QStringLiteral("mp4"), {}},
        {QStringLiteral("aac"), QStringLiteral("public.ac3-audio")},
        {QStringLiteral("mp3"), QStringLiteral("public.mp3")},
        {QStringLiteral("aiff"), QStringLiteral("public.aiff-audio")},
        {QStringLiteral("caf"), QStringLiteral("com.apple.coreaudio-format")},
    };
    return types;
}

/// A temporary file of this name; none when it can't be written.
void addFile(QList<Url> &files, const QString &name, const QString &extension, const QByteArray &content) {
    const Url url = KT_sharedTemporaryFileURLWithName(
        fittingFileName(KTNSFileManager::sanitizeFileName(name), {}, extension));
    if (url && !content.isEmpty() && FileManager::defaultManager().writeFile(content, url.path()))
        files.append(url);
}

} // namespace

QList<Url> Recording::URLsForResourcesIncludingRecording(bool includingRecording) {
    QList<Url> files;
    if (const Url url = currentURL(); url && includingRecording)
        files.append(url);
    const SVTranscription transcription = this->transcription();
    const bool hasText = !transcription.isNull() && !transcription.isEmpty();
    const auto bookmarks = this->bookmarks();
    const QString title = this->title();
    if (!bookmarks->isEmpty())
        addFile(files, hasText ? title + u'_' : title, QStringLiteral("vtt"),
            bookmarks->VTTStringForDuration(duration()).toUtf8());
    for (const auto &bookmark : bookmarks->bookmarks()) {
        QBuffer picture;
        picture.open(QBuffer::WriteOnly);
        if (bookmark->isImageAvailable() && bookmark->imageWithText().save(&picture, "JPEG", jpegQuality))
            addFile(files, title + u'-' + bookmark->HTMLDescriptionIncludingMilliseconds(false),
                QStringLiteral("jpg"), picture.data());
    }
    if (hasText)
        addFile(files, title, QStringLiteral("vtt"), transcription.VTTString().toUtf8());
    return files;
}

bool Recording::isCopyable() const {
    return containsAudio() && !containsSourceFileDescriptions() && !hasReadPreventingProgress() &&
           !UTIForFileExtension(format()).isNull();
}

bool Recording::hasDictionaryForPasteboard() {
    if (!isCopyable() || fileSize() > pasteboardLimit)
        return false;
    // The copy should say what the memo says.
    if (isFileDirty() || areBookmarksDirty())
        commit();
    return true;
}

QVariantMap Recording::dictionaryForPasteboard() {
    const MemoFileAccess file = isCopyable() ? coordinateReadingURLError() : MemoFileAccess();
    const QByteArray content =
        file ? FileManager::defaultManager().contentsOfFile(file.url().path()) : QByteArray();
    return content.isNull() ? QVariantMap() : QVariantMap{{UTIForFileExtension(format()), content}};
}

const QStringList &Recording::recognizedFileExtensions() {
    static const QStringList extensions = [] {
        QStringList extensions;
        for (const AudioType &type : audioTypes())
            extensions.append(type.extension);
        return extensions;
    }();
    return extensions;
}

const QStringList &Recording::recognizedUTIs() {
    static const QStringList identifiers = [] {
        QStringList identifiers;
        for (const AudioType &type : audioTypes())
            if (!type.identifier.isNull())
                identifiers.append(type.identifier);
        return identifiers;
    }();
    return identifiers;
}

bool Recording::fileExtensionIsRecognized(const QString &extension) {
    return recognizedFileExtensions().contains(extension.toLower());
}

bool Recording::UTIIsRecognized(const QString &type) {
    return recognizedUTIs().contains(type.toLower());
}

QString Recording::fileExtensionForUTI(const QString &identifier) {
    for (const AudioType &type : audioTypes())
        if (!identifier.isNull() && type.identifier == identifier)
            return type.extension;
    return {};
}

QString Recording::UTIForFileExtension(const QString &extension) {
    for (const AudioType &type : audioTypes())
        if (type.extension == extension)
            return type.identifier;
    return {};
}

bool Recording::mergeBookmarks(const BookmarkList &others) {
    bool areAllMerged = true;
    QHash<const Object *, Bookmark::Pointer> changed;
    QVariantList added;
    const auto own = bookmarks()->bookmarks();
    for (const auto &other : others.bookmarks()) {
        const auto found = std::find_if(
            own.begin(), own.end(), [&](const auto &bookmark) { return bookmark->uid() == other->uid(); });
        if (found == own.end()) {
            added.append(variantOf(other));
            continue;
        }
        Bookmark::Pointer merged = *found;
        if (merged->text().isEmpty() && !other->text().isEmpty())
            merged = merged->bookmarkByChangingText(other->text());
        else if (!other->text().isEmpty())
            areAllMerged &= merged->text() == other->text();
        const QByteArray picture = merged->imageData(), otherPicture = other->imageData();
        if (picture.isNull() && !otherPicture.isNull())
            merged = merged->bookmarkByChangingImageData(otherPicture);
        else if (!otherPicture.isNull())
            areAllMerged &= picture == otherPicture;
        if (merged != *found)
            changed.insert(found->get(), merged);
    }
    if (changed.isEmpty() && added.isEmpty())
        return areAllMerged;
    {
        const std::lock_guard lock(monitor());
        QVariantList elements = m_bookmarkElements;
        for (QVariant &element : elements)
            if (const auto bookmark = changed.value(objectOf(element).get()))
                element = variantOf(bookmark);
        changeBookmarks(bookmarkListOf(elements + added)->array());
        m_areShownBookmarksBehind = true;
    }
    showBookmarks();
    return areAllMerged;
}

QStringList Recording::updateInfoUsingRecording(const Pointer &other) {
    QStringList names;
    const auto add = [&](bool isSame, const QString &key) {
        if (!isSame)
            names.append(localizedText(key));
    };
    add(mergeBookmarks(*other->bookmarks()), QStringLiteral("Bookmarks"));
    add(title() == other->title(), QStringLiteral("RecordingIdName"));
    // Files keep milliseconds.
    const auto one = date(), another = other->date();
    const bool isSameDate = one && another ? std::abs(one->secondsSince(*another)) < 0.001 : one == another;
    add(isSameDate, QStringLiteral("RecordingIdDate"));
    add(downloaded() == other->downloaded(), QStringLiteral("RecordingIdDownloaded"));
    add(star() == other->star(), QStringLiteral("RecordingIdStar"));
    add(reminderDate() == other->reminderDate(), QStringLiteral("RecordingIdReminder"));
    return names;
}
