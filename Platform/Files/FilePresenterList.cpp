#include "Platform/Files/FilePresenterList.h"

#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/DispatchQueue.h"

#include <algorithm>

namespace {
void runOn(const std::shared_ptr<DispatchQueue> &queue, std::function<void()> job) {
    if (queue->isCurrent())
        job();
    else
        queue->async(std::move(job));
}

/// The folder around the item, or the first above it that exists.
QByteArray nearestFolder(const QByteArray &path) {
    QByteArray folder = parentOf(path);
    while (folder.size() > 1 && !isThere(folder))
        folder = parentOf(folder);
    return folder;
}

/// One presenter's answer to a request. One that never comes, because the presenter has died or has dropped
/// the block, counts as a yes.
class Answer {
public:
    Answer(const std::shared_ptr<FileRequest> &request, const std::shared_ptr<DispatchQueue> &queue)
        : m_request(request)
        , m_queue(queue) {}
    ~Answer() { give({}); }
    void give(const Error &error) {
        if (!m_isGiven.exchange(true))
            m_request->answer(error);
    }
    void reacquireAtEnd(const FilePresenter::Reacquirer &reacquirer) {
        if (reacquirer)
            m_request->atEnd([queue = m_queue, reacquirer] { queue->async(reacquirer); });
    }

private:
    const std::shared_ptr<FileRequest> m_request;
    const std::shared_ptr<DispatchQueue> m_queue;
    std::atomic<bool> m_isGiven = false;
};
} // namespace

FilePresenterList &FilePresenterList::shared() {
    static FilePresenterList &list = *new FilePresenterList; // Its thread may outlast static objects.
    return list;
}

std::shared_ptr<FileWatcher> FilePresenterList::watcher() {
    const std::lock_guard lock(m_mutex);
    return m_watcher;
}

void FilePresenterList::add(const std::shared_ptr<FilePresenter> &presenter) {
    remove(presenter.get());
    const std::vector<Entry> entries = entriesOf(presenter);
    std::shared_ptr<FileWatcher> watcher;
    {
        const std::lock_guard lock(m_mutex);
        if (!m_watcher)
            m_watcher = std::make_shared<FileWatcher>([this](const FileEvent &event) { tell(event); });
        watcher = m_watcher;
    }
    // Not of what happened before; but what happens while the folders are being watched leads to another
    // look.
    watcher->catchUp([&] {
        const std::lock_guard lock(m_mutex);
        m_entries.insert(m_entries.end(), entries.begin(), entries.end());
    });
    watch(presenter);
}

std::vector<FilePresenterList::Entry> FilePresenterList::entriesOf(
    const std::shared_ptr<FilePresenter> &presenter) {
    std::vector<Entry> entries;
    for (const Url &url : QList<Url>{presenter->presentedItemUrl()} + presenter->otherPresentedItemUrls()) {
        const bool isFile = url.isFileUrl();
        entries.push_back({presenter.get(), presenter, presenter->presentedItemQueue(),
            isFile ? canonicalPath(url.path()) : QByteArray(), isFile ? url.path() : QString(), {}, {}});
    }
    return entries;
}

void FilePresenterList::watch(const std::shared_ptr<FilePresenter> &presenter) {
    std::vector<Entry> entries = entriesOf(presenter);
    for (Entry &entry : entries)
        if (!entry.path.isEmpty())
            watch(entry);
    {
        // The former ones are watched until the new ones are, so that nothing slips in between.
        const std::lock_guard lock(m_mutex);
        const auto former = std::stable_partition(m_entries.begin(), m_entries.end(),
            [&](const Entry &entry) { return entry.key != presenter.get(); });
        // Unless it has been removed meanwhile.
        if (former != m_entries.end()) {
            std::vector<Entry> replaced(former, m_entries.end());
            m_entries.erase(former, m_entries.end());
            m_entries.insert(m_entries.end(), entries.begin(), entries.end());
            entries = std::move(replaced);
        }
    }
    for (const Entry &entry : entries)
        stopWatching(entry);
}

void FilePresenterList::watch(Entry &entry) {
    const std::shared_ptr<FileWatcher> watcher = this->watcher();
    // Folders may come and go between the look and the watch.
    for (QByteArray folder = nearestFolder(entry.path); folder != entry.watchedParent;
         folder = nearestFolder(entry.path)) {
        stopWatching(entry);
        entry.watchedParent = watcher->watch(folder, false) ? folder : QByteArray();
        if (entry.watchedParent.isEmpty() && isThere(folder))
            break;
    }
    struct stat status;
    if (isThere(entry.path, &status) && S_ISDIR(status.st_mode) && watcher->watch(entry.path, true))
        entry.watchedFolder = entry.path;
}

void FilePresenterList::watchAnew(const Entry &entry, Notice then) {
    entry.queue->async([this, weak = entry.presenter, then = std::move(then)] {
        const auto presenter = weak.lock();
        if (!presenter)
            return;
        watch(presenter);
        if (then)
            then(*presenter);
    });
}

bool FilePresenterList::remove(const FilePresenter *presenter) {
    std::vector<Entry> removed;
    bool wasThere = false;
    {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_entries, [&](const Entry &entry) {
            if (entry.key != presenter && !entry.presenter.expired())
                return false;
            wasThere |= entry.key == presenter;
            removed.push_back(entry);
            return true;
        });
    }
    for (const Entry &entry : removed)
        stopWatching(entry);
    return wasThere;
}

void FilePresenterList::stopWatching(const Entry &entry) {
    const std::shared_ptr<FileWatcher> watcher = this->watcher();
    if (watcher && !entry.watchedParent.isEmpty())
        watcher->unwatch(entry.watchedParent, false);
    if (watcher && !entry.watchedFolder.isEmpty())
        watcher->unwatch(entry.watchedFolder, true);
}

QList<std::shared_ptr<FilePresenter>> FilePresenterList::presenters() {
    std::vector<Entry> entries;
    {
        const std::lock_guard lock(m_mutex);
        entries = m_entries;
    }
    QList<std::shared_ptr<FilePresenter>> result;
    for (const Entry &entry : entries) {
        if (auto presenter = entry.presenter.lock())
            result.append(presenter);
    }
    return result;
}

void FilePresenterList::ask(const std::shared_ptr<FileRequest> &request) {
    for (const FileRequest::Place &place : request->places()) {
        if (place.writes && (place.options & FileCoordinator::WritingContentIndependentMetadataOnly))
            continue;
        std::vector<Entry> asked;
        {
            const std::lock_guard lock(m_mutex);
            std::copy_if(
                m_entries.begin(), m_entries.end(), std::back_inserter(asked), [&](const Entry &entry) {
                    const bool deletesBelow = place.writes &&
                                              (place.options & FileCoordinator::WritingForDeleting) &&
                                              isBelow(place.path, entry.path);
                    return !isSamePresenter(entry.presenter, request->owner().presenter) &&
                           !place.path.isEmpty() &&
                           (entry.path == place.path || (place.writes && isBelow(entry.path, place.path)) ||
                               deletesBelow);
                });
        }
        for (const Entry &entry : asked) {
            request->awaitAnswer();
            const auto answer = std::make_shared<Answer>(request, entry.queue);
            runOn(entry.queue, [=, weak = entry.presenter, queue = entry.queue, path = entry.path] {
                const auto presenter = weak.lock();
                if (!presenter)
                    return;
                const auto done = [answer](const Error &error) { answer->give(error); };
                const bool deletes = place.writes && (place.options & FileCoordinator::WritingForDeleting);
                if (isBelow(place.path, path)) {
                    presenter->accommodatePresentedSubitemDeletion(place.url, done);
                    return;
                }
                const auto relinquished = [=](const FilePresenter::Reacquirer &reacquirer) {
                    answer->reacquireAtEnd(reacquirer);
                    runOn(queue, [=] {
                        constexpr unsigned keeping =
                            FileCoordinator::WritingForMoving | FileCoordinator::WritingForMerging;
                        if (deletes)
                            presenter->accommodatePresentedItemDeletion(done);
                        else if (place.writes ? (place.options & keeping) != 0
                                              : !(place.options & FileCoordinator::ReadingWithoutChanges))
                            presenter->savePresentedItemChanges(done);
                        else
                            done({});
                    });
                };
                if (place.writes)
                    presenter->relinquishToWriter(relinquished);
                else
                    presenter->relinquishToReader(relinquished);
            });
        }
    }
}

void FilePresenterList::accessBegins(const FileRequest *request) {
    const std::shared_ptr<FileWatcher> watcher = this->watcher();
    std::vector<QByteArray> paths;
    for (const FileRequest::Place &place : request->places()) {
        if (place.writes)
            paths.push_back(place.path);
    }
    if (!watcher || paths.empty())
        return;
    watcher->catchUp([&] {
        const std::lock_guard lock(m_mutex);
        m_accesses.push_back({request, request->owner().presenter, paths, {}});
    });
}

void FilePresenterList::accessEnds(const FileRequest *request) {
    const auto isIts = [&](const Access &access) { return access.request == request; };
    std::vector<QByteArray> paths;
    {
        const std::lock_guard lock(m_mutex);
        const auto access = std::find_if(m_accesses.begin(), m_accesses.end(), isIts);
        if (access == m_accesses.end())
            return;
        paths = access->paths;
    }
    const auto forget = [&] {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_accesses, isIts);
    };
    if (const std::shared_ptr<FileWatcher> watcher = this->watcher())
        watcher->catchUp(forget, paths);
    else
        forget();
}

void FilePresenterList::itemMoved(const QByteArray &from, const QByteArray &to) {
    const std::lock_guard lock(m_mutex);
    for (Access &access : m_accesses) {
        if (std::find(access.paths.begin(), access.paths.end(), from) == access.paths.end())
            continue;
        access.paths.push_back(to);
        access.moves.emplace_back(from, to);
    }
}

void FilePresenterList::itemGainedVersion(const QByteArray &path, const Url &version) {
    const std::lock_guard lock(m_mutex);
    for (const Entry &entry : m_entries) {
        if (entry.path == path)
            tell(entry,
                [version](FilePresenter &presenter) { presenter.presentedItemDidGainVersion(version); });
        else if (!entry.path.isEmpty() && isBelow(path, entry.path))
            tell(entry, [item = urlFor(entry, path), version](FilePresenter &presenter) {
                presenter.presentedSubitemDidGainVersion(item, version);
            });
    }
}

void FilePresenterList::tell(FileEvent event) {
    const std::lock_guard lock(m_mutex);
    for (const Access &access : m_accesses) {
        for (const auto &[from, to] : access.moves) {
            if (event.kind == FileEvent::Kind::Removed && event.path == from)
                event = {FileEvent::Kind::Moved, from, to};
            else if (event.kind != FileEvent::Kind::Moved && event.path == to)
                return;
        }
    }
    for (Entry &entry : m_entries) {
        const bool isItsOwn = std::any_of(m_accesses.begin(), m_accesses.end(), [&](const Access &access) {
            return isSamePresenter(access.presenter, entry.presenter) &&
                   std::any_of(access.paths.begin(), access.paths.end(), [&](const QByteArray &path) {
                       return path == event.path || isBelow(event.path, path);
                   });
        });
        if (entry.path.isEmpty())
            continue;
        if (isItsOwn) {
            if (isOnTheWay(entry, event))
                watchAnew(entry, {});
            continue;
        }
        if (event.kind == FileEvent::Kind::Moved)
            tellMove(entry, event);
        else
            tellOther(entry, event);
    }
}

void FilePresenterList::tell(const Entry &entry, Notice notice) {
    const auto call = [weak = entry.presenter, notice = std::move(notice)] {
        if (const auto presenter = weak.lock())
            notice(*presenter);
    };
    entry.queue->async(call);
}

Url FilePresenterList::urlFor(const Entry &entry, const QByteArray &path) {
    if (path == entry.path || isBelow(path, entry.path))
        return Url::fromFilePath(entry.givenPath + textOf(path.mid(entry.path.size())));
    const QByteArray parent = parentOf(entry.path);
    if (isBelow(path, parent))
        return Url::fromFilePath(textOf(parentOf(entry.givenPath.toUtf8()) + path.mid(parent.size())));
    return Url::fromFilePath(textOf(path));
}

void FilePresenterList::tellMove(Entry &entry, const FileEvent &event) {
    if (entry.path == event.path || isBelow(entry.path, event.path)) {
        const QByteArray newPath = event.newPath + entry.path.mid(event.path.size());
        const Url url = urlFor(entry, newPath);
        entry.path = newPath;
        entry.givenPath = url.path();
        entry.queue->async([this, weak = entry.presenter, url] {
            const auto presenter = weak.lock();
            if (!presenter)
                return;
            presenter->presentedItemDidMove(url);
            // The presenter may have a new folder to be watched.
            watch(presenter);
        });
        return;
    }
    const bool leaves = isBelow(event.path, entry.path);
    const bool arrives = isBelow(event.newPath, entry.path);
    if (leaves && arrives)
        tell(entry, [from = urlFor(entry, event.path), to = urlFor(entry, event.newPath)](
                        FilePresenter &presenter) { presenter.presentedSubitemDidMove(from, to); });
    else if (leaves)
        tellOther(entry, {FileEvent::Kind::Removed, event.path, {}});
    else if (arrives || entry.path == event.newPath || isBelow(entry.path, event.newPath))
        tellOther(entry, {FileEvent::Kind::Appeared, event.newPath, {}});
}

bool FilePresenterList::isOnTheWay(const Entry &entry, const FileEvent &event) {
    return event.kind != FileEvent::Kind::Changed &&
           (entry.path == event.path || isBelow(entry.path, event.path));
}

void FilePresenterList::tellOther(const Entry &entry, const FileEvent &event) {
    if (isOnTheWay(entry, event)) {
        const bool isGone = event.kind == FileEvent::Kind::Removed;
        watchAnew(entry, [isGone, path = entry.path](FilePresenter &presenter) {
            if (isGone || isThere(path))
                presenter.presentedItemDidChange();
        });
    } else if (entry.path == event.path) {
        tell(entry, [](FilePresenter &presenter) { presenter.presentedItemDidChange(); });
    } else if (isBelow(event.path, entry.path) && event.kind == FileEvent::Kind::Appeared) {
        tell(entry, [url = urlFor(entry, event.path)](
                        FilePresenter &presenter) { presenter.presentedSubitemDidAppear(url); });
    } else if (isBelow(event.path, entry.path)) {
        tell(entry, [url = urlFor(entry, event.path)](
                        FilePresenter &presenter) { presenter.presentedSubitemDidChange(url); });
    }
}
