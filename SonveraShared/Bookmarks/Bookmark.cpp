#include "SonveraShared/Bookmarks/Bookmark.h"

#include "InHouseLibrary/Foundation/Values/KTNSNumberFormatter.h"
#include "InHouseLibrary/Interface/Images/KTUIImageUtilities.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/ForeignPicture.h"
#include "Platform/Kernel/Format.h"

#include <QRandomGenerator>
#include <QUuid>

namespace {
constexpr qint32 millisecondsPerSecond = 1000;

thread_local bool equalIgnoresUID = false;
} // namespace

QString Bookmark::generateUID() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
}

QString Bookmark::uidForContent(const QByteArray &content) {
    static const QUuid bookmarks(u"7d0b62a4-6f0c-4f5e-9a55-0c3a1b6b9e21");
    return QUuid::createUuidV5(bookmarks, content).toString(QUuid::WithoutBraces).toUpper();
}

Bookmark::Pointer Bookmark::bookmarkWithTime(
    const MediaTime &time, const QString &text, const QByteArray &imageData, const QString &uid) {
    auto bookmark = make<Bookmark>();
    bookmark->m_uid = uid.isNull() ? generateUID() : uid;
    bookmark->m_time = time;
    bookmark->m_text = text;
    bookmark->m_imageData = imageData;
    return bookmark;
}

Bookmark::Pointer Bookmark::bookmarkWithPosition(
    double position, const QString &text, const QByteArray &imageData, const QString &uid) {
    return bookmarkWithTime(MediaTime::fromSeconds(position, millisecondsPerSecond), text, imageData, uid);
}

QByteArray Bookmark::imageData(Error *error) const {
    if (!m_imageData.isNull() || imageFileName().isEmpty())
        return m_imageData;
    return FileManager::defaultManager().contentsOfFile(absoluteImageFilePath(), error);
}

/// In memory, since the file goes with this bookmark; unless it can't be read for a moment.
Bookmark::Pointer Bookmark::keepingPicture(const Pointer &changed) const {
    Error problem;
    changed->m_imageData = imageData(&problem);
    if (problem && !problem.isNoSuchFile())
        changed->setImageFileName(imageFileName());
    return changed;
}

void Bookmark::setImageFileName(const QString &name) {
    // The name may come from somebody else's file, and the picture is deleted with the bookmark.
    const QString last = name.sliced(name.lastIndexOf(u'/') + 1);
    const bool isName = !last.isEmpty() && last != u"." && last != u".." && !last.contains(QChar::Null);
    const std::lock_guard lock(monitor());
    m_imageFileName = isName ? last : QString();
}

QImage Bookmark::image() const {
    return pictureIn(imageData());
}

QImage Bookmark::imageWithText() const {
    QImage picture = image();
    if (picture.isNull())
        return picture;
    QString time = KTNSNumberFormatter::stringFromTimeInterval(position());
    return KTUIImageUtilities::imageWithText(
        picture, m_text.isEmpty() ? time : time + u": "_s + m_text, Qt::white);
}

Bookmark::Pointer Bookmark::bookmarkByChangingUID(const QString &uid) const {
    return keepingPicture(bookmarkWithTime(m_time, m_text, {}, uid));
}

Bookmark::Pointer Bookmark::bookmarkByChangingTime(const MediaTime &time) const {
    return keepingPicture(bookmarkWithTime(time, m_text, {}, m_uid));
}

Bookmark::Pointer Bookmark::bookmarkByChangingPosition(double position) const {
    return keepingPicture(bookmarkWithPosition(position, m_text, {}, m_uid));
}

Bookmark::Pointer Bookmark::bookmarkByChangingText(const QString &text) const {
    return keepingPicture(bookmarkWithTime(m_time, text, {}, m_uid));
}

Bookmark::Pointer Bookmark::bookmarkByChangingImageData(const QByteArray &data) const {
    return bookmarkWithTime(m_time, m_text, data, m_uid);
}

Bookmark::Pointer Bookmark::bookmarkByChangingImage(const QImage &image) const {
    return bookmarkByChangingImageData(jpegOf(image));
}

Bookmark::Pointer Bookmark::bookmarkByLeavingPictureInFile() const {
    const auto bookmark = bookmarkWithTime(m_time, m_text, {}, m_uid);
    bookmark->setImageFileName(imageFileName());
    return bookmark;
}

QString Bookmark::absoluteImagesFilePath() {
    return Containers::documents() + u'/' + relativeImageFilePath();
}

QString Bookmark::absoluteImageFilePathFromFileName(const QString &name) {
    return name.isEmpty() ? QString() : absoluteImagesFilePath() + u'/' + name;
}

bool Bookmark::createAbsoluteImagesFilePathIfNeeded(Error *error) {
    return FileManager::defaultManager().createFolder(absoluteImagesFilePath(), true, {}, error);
}

QString Bookmark::randomImageFileName() {
    QString date = QDateTime::currentDateTime().toString(u"yyyyMMddHHmmss");
    QString name;
    do {
        name = format("%@%d.%@", date, QRandomGenerator::global()->bounded(INT_MAX), "jpg");
    } while (FileManager::defaultManager().fileExists(absoluteImageFilePathFromFileName(name)));
    return name;
}

bool Bookmark::writeImageDataToFile(Error *error) {
    const std::lock_guard lock(monitor());
    if (!isImageAvailable() || !m_imageFileName.isNull())
        return true;
    if (!createAbsoluteImagesFilePathIfNeeded(error))
        return false;
    auto &files = FileManager::defaultManager();
    for (;;) {
        QString name = randomImageFileName();
        QString path = absoluteImageFilePathFromFileName(name);
        QString temporary = files.createTemporaryFile(path, error);
        Error problem;
        // A move never takes a name that another bookmark got in the meantime.
        if (!temporary.isNull() && files.writeFile(m_imageData, temporary, &problem) &&
            files.moveItem(temporary, path, &problem)) {
            m_imageFileName = name;
            return true;
        }
        files.removeItem(temporary);
        if (!problem.is(CocoaErrorDomain, CocoaError::FileWriteFileExists))
            return problem ? fail(error, problem) : false;
    }
}

int Bookmark::compare(const QVariant &other) const {
    auto bookmark = objectOf<Bookmark>(other);
    auto order = m_time <=> (bookmark ? bookmark->m_time : MediaTime::zero());
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

double Bookmark::distanceTo(const QVariant &other) const {
    auto bookmark = objectOf<Bookmark>(other);
    return position() - (bookmark ? bookmark->position() : other.toDouble());
}

bool Bookmark::isEqualToBookmark(const Bookmark &other) const {
    return isEqualToBookmark(other, equalIgnoresUID);
}

bool Bookmark::isEqualToBookmark(const Bookmark &other, bool ignoreUID) const {
    return m_time == other.m_time && (ignoreUID || m_uid == other.m_uid) && m_text == other.m_text &&
           imageFileName() == other.imageFileName() && m_imageData == other.m_imageData;
}

void Bookmark::withEqualIgnoresUID(const std::function<void()> &function) {
    struct Reset {
        ~Reset() { equalIgnoresUID = false; }
    } reset;
    equalIgnoresUID = true;
    function();
}

QString Bookmark::description() const {
    QString picture;
    if (isImageAvailable()) {
        QSize size = image().size();
        picture = format("<image %.0fx%.0f>", double(size.width()), double(size.height()));
    }
    return format("<%@: %p; %.2f \"%@\"%@>", archivedClassName(), quintptr(this), position(),
        m_text.isNull() ? QString("") : m_text, picture);
}
