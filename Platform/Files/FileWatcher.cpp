#include "Platform/Files/FileWatcher.h"

#include "Platform/Files/FileTree.h"
#include "Platform/Kernel/Thread.h"

#include <QSet>

#include <cerrno>
#include <mutex>
#include <set>
#include <thread>
#include <unordered_map>
#include <vector>

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <unistd.h>

namespace {
constexpr uint32_t watchedEvents = IN_CREATE | IN_CLOSE_WRITE | IN_ATTRIB | IN_MOVED_FROM | IN_MOVED_TO |
                                   IN_DELETE | IN_ONLYDIR | IN_DONT_FOLLOW;
// How long the second half of a rename may come after the first.
constexpr int renamePauseMilliseconds = 5;

struct WatchedFolder {
    QByteArray path;
    /// Names told of, so that a file renamed onto another one is a change and not a new file.
    std::set<QByteArray> names;
};

struct Root {
    QByteArray path;
    bool withSubfolders;
    bool operator==(const Root &) const = default;
};
} // namespace

struct FileWatcher::Private {
    struct Event {
        int watch;
        uint32_t mask;
        uint32_t cookie;
        QByteArray name;
    };

    const Handler handler;
    const int events = ::inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
    const int stop = ::eventfd(0, EFD_CLOEXEC);
    std::mutex mutex;
    std::vector<Root> roots;
    std::unordered_map<int, WatchedFolder> folders;
    /// Read, in their order.
    std::vector<Event> untold;
    std::thread thread;

    bool isWanted(const QByteArray &folder) const {
        for (const Root &root : roots) {
            if (root.path == folder || (root.withSubfolders && isBelow(folder, root.path)))
                return true;
        }
        return false;
    }

    bool add(const QByteArray &path, bool tellItems) {
        const int watch = ::inotify_add_watch(events, path.constData(), watchedEvents);
        if (watch < 0)
            return false;
        const auto known = folders.find(watch);
        const bool isNew = known == folders.end() || known->second.path != path;
        if (isNew)
            folders[watch] = {path, {}};
        // Listed after the watch began: nothing can slip in between.
        QList<QByteArray> names, itsFolders;
        readNames(path, names, &itsFolders);
        const QSet<QByteArray> subfolders(itsFolders.begin(), itsFolders.end());
        for (const QByteArray &name : names) {
            const QByteArray item = path + '/' + name;
            const bool isFolder = subfolders.contains(name);
            if (!isFolder && name.startsWith('.'))
                continue;
            if (isNew)
                folders[watch].names.insert(name);
            if (isNew && tellItems)
                handler({FileEvent::Kind::Appeared, item, {}});
            if (isFolder && isWanted(item))
                add(item, tellItems);
        }
        return true;
    }

    void dropUnwanted() {
        for (auto entry = folders.begin(); entry != folders.end();) {
            if (isWanted(entry->second.path)) {
                ++entry;
                continue;
            }
            ::inotify_rm_watch(events, entry->first);
            entry = folders.erase(entry);
        }
    }

    void moveFolders(const QByteArray &from, const QByteArray &to) {
        for (auto &[watch, folder] : folders) {
            if (folder.path == from || isBelow(folder.path, from))
                folder.path = to + folder.path.mid(from.size());
        }
        dropUnwanted();
    }

    /// All that the system has ready.
    void read() {
        alignas(inotify_event) char buffer[16384];
        ssize_t size = 0;
        while ((size = ::read(events, buffer, sizeof buffer)) > 0 || (size < 0 && errno == EINTR))
            for (ssize_t at = 0; at < size;) {
                const auto event = reinterpret_cast<const inotify_event *>(buffer + at);
                untold.push_back({event->wd, event->mask, event->cookie,
                    event->len ? QByteArray(event->name) : QByteArray()});
                at += static_cast<ssize_t>(sizeof(inotify_event)) + event->len;
            }
    }

    /// Whether the second half of a rename may be about to come: the system tells them one after the other.
    bool endsInHalfRename(const std::vector<QByteArray> &finished = {}) const {
        if (untold.empty() || !(untold.back().mask & IN_MOVED_FROM))
            return false;
        const auto folder = folders.find(untold.back().watch);
        return folder != folders.end() &&
               std::ranges::find(finished, folder->second.path + '/' + untold.back().name) == finished.end();
    }

    bool hasMoreSoon() const {
        pollfd ready = {events, POLLIN, 0};
        return ::poll(&ready, 1, renamePauseMilliseconds) > 0;
    }

    void tellAll() {
        const std::vector<Event> all = std::exchange(untold, {});
        std::set<uint32_t> arrived;
        for (auto event = all.begin(); event != all.end(); ++event) {
            if (event->mask & IN_Q_OVERFLOW) {
                for (const Root &root : std::vector(roots))
                    handler({FileEvent::Kind::Changed, root.path, {}});
                continue;
            }
            if (event->mask & IN_IGNORED) {
                tellLost(event->watch);
                continue;
            }
            if (event->name.isEmpty() || !folders.contains(event->watch))
                continue;
            if (event->mask & IN_MOVED_FROM) {
                const auto arrival = std::find_if(event + 1, all.end(), [&](const Event &other) {
                    return (other.mask & IN_MOVED_TO) && other.cookie == event->cookie;
                });
                if (arrival != all.end() && folders.contains(arrival->watch)) {
                    arrived.insert(event->cookie);
                    tellMove(*event, *arrival);
                    continue;
                }
            } else if ((event->mask & IN_MOVED_TO) && arrived.contains(event->cookie)) {
                continue;
            }
            tell(*event);
        }
    }

    /// The folder itself has gone. The one around it tells that, where it's watched, too.
    void tellLost(int watch) {
        const auto lost = folders.find(watch);
        if (lost == folders.end())
            return;
        const QByteArray path = lost->second.path;
        folders.erase(lost);
        if (std::none_of(folders.begin(), folders.end(),
                [parent = parentOf(path)](const auto &folder) { return folder.second.path == parent; }))
            handler({FileEvent::Kind::Removed, path, {}});
    }

    void tell(const Event &event) {
        WatchedFolder &folder = folders[event.watch];
        const QByteArray path = folder.path + '/' + event.name;
        const bool isFolder = event.mask & IN_ISDIR;
        if (!isFolder && event.name.startsWith('.'))
            return;
        if (event.mask & (IN_DELETE | IN_MOVED_FROM)) {
            if (folder.names.erase(event.name))
                handler({FileEvent::Kind::Removed, path, {}});
            if (isFolder && (event.mask & IN_MOVED_FROM))
                forgetBelow(path);
            return;
        }
        struct stat status;
        // A new file is told of when its writer closes it; links are never closed.
        if ((event.mask & IN_CREATE) && !isFolder &&
            (!isThere(path, &status) || (S_ISREG(status.st_mode) && status.st_nlink == 1)))
            return;
        if (event.mask & IN_ATTRIB && !folder.names.contains(event.name))
            return;
        const bool isNew = folder.names.insert(event.name).second;
        // What was made just before its folder was listed has been told of already.
        if (isNew || !(event.mask & IN_CREATE))
            handler({isNew ? FileEvent::Kind::Appeared : FileEvent::Kind::Changed, path, {}});
        if (isFolder && (event.mask & (IN_CREATE | IN_MOVED_TO)) && isWanted(path))
            add(path, true);
    }

    void tellMove(const Event &departure, const Event &arrival) {
        WatchedFolder &source = folders[departure.watch];
        WatchedFolder &target = folders[arrival.watch];
        const QByteArray from = source.path + '/' + departure.name;
        const QByteArray to = target.path + '/' + arrival.name;
        const bool wasKnown = source.names.erase(departure.name);
        const bool isFolder = departure.mask & IN_ISDIR;
        if (!isFolder && arrival.name.startsWith('.')) {
            if (wasKnown)
                handler({FileEvent::Kind::Removed, from, {}});
            return;
        }
        const bool replaces = !target.names.insert(arrival.name).second;
        if (wasKnown && !replaces) {
            handler({FileEvent::Kind::Moved, from, to});
        } else {
            if (wasKnown)
                handler({FileEvent::Kind::Removed, from, {}});
            handler({replaces ? FileEvent::Kind::Changed : FileEvent::Kind::Appeared, to, {}});
        }
        if (isFolder) {
            moveFolders(from, to);
            if (isWanted(to))
                add(to, false);
        }
    }

    void forgetBelow(const QByteArray &path) {
        for (auto entry = folders.begin(); entry != folders.end();) {
            if (entry->second.path != path && !isBelow(entry->second.path, path)) {
                ++entry;
                continue;
            }
            ::inotify_rm_watch(events, entry->first);
            entry = folders.erase(entry);
        }
    }

    void run() {
        pollfd waiting[] = {{events, POLLIN, 0}, {stop, POLLIN, 0}};
        for (;;) {
            if (::poll(waiting, 2, -1) < 0 && errno != EINTR)
                return;
            if (waiting[1].revents)
                return;
            // Who changes thousands of files isn't held up by waking this thread for each.
            std::this_thread::sleep_for(std::chrono::milliseconds(renamePauseMilliseconds));
            std::unique_lock lock(mutex);
            read();
            // Without the mutex: whoever has moved the file is going to catch up.
            while (endsInHalfRename()) {
                lock.unlock();
                const bool hasMore = hasMoreSoon();
                lock.lock();
                if (!hasMore)
                    break;
                read();
            }
            tellAll();
        }
    }
};

FileWatcher::FileWatcher(Handler handler)
    : d(new Private{std::move(handler)}) {
    d->thread = newThread([this] { d->run(); });
}

FileWatcher::~FileWatcher() {
    ::eventfd_write(d->stop, 1);
    d->thread.join();
    ::close(d->events);
    ::close(d->stop);
}

bool FileWatcher::watch(const QByteArray &folder, bool withSubfolders) {
    const std::lock_guard lock(d->mutex);
    d->roots.push_back({folder, withSubfolders});
    if (d->add(folder, false))
        return true;
    d->roots.pop_back();
    return false;
}

void FileWatcher::unwatch(const QByteArray &folder, bool withSubfolders) {
    const std::lock_guard lock(d->mutex);
    const auto root = std::find(d->roots.begin(), d->roots.end(), Root{folder, withSubfolders});
    if (root == d->roots.end())
        return;
    d->roots.erase(root);
    d->dropUnwanted();
}

void FileWatcher::catchUp(const std::function<void()> &then, const std::vector<QByteArray> &finished) {
    const std::lock_guard lock(d->mutex);
    d->read();
    while (d->endsInHalfRename(finished) && d->hasMoreSoon())
        d->read();
    d->tellAll();
    if (then)
        then();
}
