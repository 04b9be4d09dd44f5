/*
 * Keeps a copy of a bundled picture in the caches folder while setNeeded asks for it. Writing and
 * removing go through one serial queue, so they happen in the order they were asked for. The
 * address is filled in back on the main loop, after a successful write, and m_isWritten is called
 * right after it.
 */
#include "Sonvera/Coordinator/LockScreenPicture.h"

#include "InHouseLibrary/Foundation/Application/KTNSLogger.h"
#include "Platform/Files/Containers.h"
#include "Platform/Files/FileManager.h"
#include "Platform/Kernel/DispatchQueue.h"
#include "Platform/Kernel/MainLoop.h"
#include "Platform/Settings/Bundle.h"

namespace {
QString place() {
    return Containers::caches() + u"/Audio-LockScreen-Recording.png"_s;
}

/// Where the program's own files lie, the desktop may not be able to read.
bool write(const QString &path, Error *error) {
    auto &files = FileManager::defaultManager();
    const QByteArray picture = files.contentsOfFile(
        Bundle::mainBundle()->pathForResource(u"Audio-LockScreen-Recording"_s, u"png"_s), error);
    return !picture.isNull() && files.createFolder(Containers::caches(), true, {}, error) &&
           files.writeFile(picture, path, error, {{FileAttribute::permissions, 0600}});
}
} // namespace

LockScreenPicture::LockScreenPicture(std::function<void()> isWritten)
    : m_isWritten(std::move(isWritten))
    , m_queue(DispatchQueue::serial(u"Lock screen"_s)) {}

LockScreenPicture::~LockScreenPicture() {
    setNeeded(false);
}

void LockScreenPicture::setNeeded(bool isNeeded) {
    if (isNeeded == std::exchange(m_isNeeded, isNeeded))
        return;
    // Goes before the removal is queued, so that address() doesn't name a file that is about to
    // disappear.
    m_address->clear();
    if (!isNeeded)
        return m_queue->async([] { FileManager::defaultManager().removeItem(place()); });
    m_queue->async([this, weak = std::weak_ptr(m_address)] {
        const QString path = place();
        Error error;
        if (!write(path, &error))
            return KTNSLogger::loggerForIdentifier(u"Audio"_s)->errorWithError(error);
        MainLoop::shared().post([this, weak, path] {
            // The object may have gone while the file was written. m_address goes with it, so
            // members are touched only once the weak pointer could be locked.
            const auto address = weak.lock();
            if (!address || !m_isNeeded)
                return;
            *address = Url::fromFilePath(path, false).toString();
            m_isWritten();
        });
    });
}
