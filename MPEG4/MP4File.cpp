#include "MPEG4/MP4File.h"

#include "MPEG4/Track.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/BigEndian.h"

namespace {
/// The box of the items in the user's data; null when there is none. Beside it, some programs keep a list
/// whose items are numbers of keys.
Box *itemsBoxIn(Box &userData) {
    for (Box &child : userData.children) {
        const Box *handler = child.type == fourCharCode("meta") ? child.find("hdlr") : nullptr;
        if (child.type == fourCharCode("meta") && (!handler || handler->u32At(8) != fourCharCode("mdta")))
            return &child;
    }
    return nullptr;
}
} // namespace

std::shared_ptr<MP4File> MP4File::open(const Url &url, DiskFile::Mode mode, Error *error) {
    auto file = std::make_shared<MP4File>();
    if (!file->m_document.open(url.path(), mode, error))
        return nullptr;
    file->m_url = url;
    return file;
}

std::shared_ptr<MP4File> MP4File::fileForReadingFromURL(const Url &url, Error *error) {
    return open(url, DiskFile::Mode::Reading, error);
}

std::shared_ptr<MP4File> MP4File::fileForUpdatingURL(const Url &url, Error *error) {
    return open(url, DiskFile::Mode::Writing, error);
}

std::shared_ptr<MP4File> MP4File::fileForWritingToURL(const Url &url, Error *error) {
    bool isThere = FileManager::defaultManager().fileExists(url.path());
    return isThere || Mpeg4Document::create(url.path(), error) ? fileForUpdatingURL(url, error) : nullptr;
}

void MP4File::setChanged() {
    m_isChanged = true;
    m_needsOptimize = true;
}

bool MP4File::close(Error *error) {
    bool isChanged = m_isChanged;
    Error problem;
    bool isSaved = m_needsOptimize ? optimizeFile(&problem) : !isChanged;
    // What others have written isn't in the movie, and writing it anew may have taken minutes.
    if (problem && m_document.hasChangedElsewhere())
        problem = Error::cocoa(CocoaError::FileLocking, m_url.path());
    if (!isSaved && isChanged && !problem.is(CocoaErrorDomain, CocoaError::FileLocking))
        isSaved = m_document.commit(&problem);
    m_document.close();
    m_isChanged = m_needsOptimize = false;
    return isSaved || fail(error, problem);
}

bool MP4File::optimizeFile(Error *error) {
    m_needsOptimize = false;
    m_isChanged = false;
    return m_document.commitRewritten(error);
}

quint32 MP4File::firstAudioOrVideoTrack() const {
    for (const Box *track : tracksOf(m_document.movie())) {
        if (BoxType type = trackTypeOf(*track); type == fourCharCode("soun") || type == fourCharCode("vide"))
            return trackIDOf(*track);
    }
    return 0;
}

quint32 MP4File::firstSubtitleTrack() const {
    for (const Box *track : tracksOf(m_document.movie())) {
        if (quint32 trackID = trackIDOf(*track); trackID && trackTypeOf(*track) == fourCharCode("sbtl"))
            return trackID;
    }
    return 0;
}

QList<MP4MetadataItem> MP4File::metadata() const {
    Box userData = m_document.userData();
    const Box *box = itemsBoxIn(userData);
    const Box *list = box ? box->find("ilst") : nullptr;
    return list ? readMetadataItems(*list) : QList<MP4MetadataItem>();
}

void MP4File::setMetadata(const QList<MP4MetadataItem> &items) {
    setChanged();
    Box userData = m_document.userData();
    if (!itemsBoxIn(userData))
        userData.children.push_back({.type = fourCharCode("meta")});
    Box &metadata = *itemsBoxIn(userData);
    if (metadata.children.empty()) {
        // A header that says whose list it is comes first.
        metadata.content = QByteArray(4, '\0');
        metadata.children.push_back({.type = fourCharCode("hdlr"),
            .content = BigEndianWriter()
                           .u32(0)
                           .u32(0)
                           .u32(fourCharCode("mdir"))
                           .u32(fourCharCode("appl"))
                           .zeros(9)});
    }
    metadata.findOrAdd("ilst") = writeMetadataItems(items);
    m_document.setUserData(userData);
}

QList<MP4MetadataItem> MP4File::metadataMakingUniqueKeysInMetadata(const QList<MP4MetadataItem> &items) {
    QList<MP4MetadataItem> unique;
    QSet<std::pair<QString, QString>> seen;
    for (auto item = items.rbegin(); item != items.rend(); ++item) {
        bool hasName = !item->key().isNull() && !item->keySpace().isNull();
        std::pair name(item->key(), item->keySpace());
        if (hasName && seen.contains(name))
            continue;
        seen.insert(name);
        unique.prepend(*item);
    }
    return unique;
}
