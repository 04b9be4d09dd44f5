/*
 * Keeps each note as a binary property list in a named folder of the library container, with its
 * identifier as the file's name. The methods work on the calling thread; the one serial queue is
 * there for callers, who need it to keep writes and removals in order.
 */
#include "Sonvera/Coordinator/NoteFolder.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Formats/PropertyList.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "SonveraShared/Model/Files/MemoWork.h"
#include "SonveraShared/Model/Recording.h"

#include <QDir>

static constexpr QLatin1String Ending(".plist");

const std::shared_ptr<DispatchQueue> &NoteFolder::queue() {
    // Never destroyed: files may be closed until the very end.
    static const auto &queue = *new std::shared_ptr<DispatchQueue>(DispatchQueue::serial(u"Takes"_s));
    return queue;
}

QString NoteFolder::path() const {
    return Containers::library() + u'/' + m_name;
}

QString NoteFolder::pathOf(const QString &identifier) const {
    return path() + u'/' + identifier + Ending;
}

bool NoteFolder::write(const QString &identifier, const QVariantMap &note, Error *error) const {
    // The folder is made on demand with each write. If that fails, nothing is written and the
    // error is that of the folder.
    return FileManager::defaultManager().createFolder(path(), true, {}, error) &&
           PropertyList::writeFile(note, pathOf(identifier), PropertyList::Format::Binary, error);
}

void NoteFolder::remove(const QString &identifier) const {
    FileManager::defaultManager().removeItem(pathOf(identifier));
}

QStringList NoteFolder::identifiers() const {
    QStringList identifiers = QDir(path()).entryList({u"*"_s + Ending}, QDir::Files);
    // "abc.plist" becomes "abc", which pathOf() turns back into the same path.
    for (QString &name : identifiers)
        name.chop(Ending.size());
    return identifiers;
}

std::optional<QVariantMap> NoteFolder::read(const QString &identifier) const {
    Error error;
    const QVariant note = PropertyList::readFile(pathOf(identifier), &error);
    // An empty note is an empty map, which callers can tell from one that couldn't be read.
    if (!error)
        return note.toMap();
    MemoWork::memosLogger()->errorWithError(error);
    return {};
}
