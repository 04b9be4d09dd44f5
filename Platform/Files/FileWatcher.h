#pragma once

#include <QByteArray>

#include <functional>
#include <memory>
#include <vector>

/// What happened to an item in a watched folder.
struct FileEvent {
    enum class Kind { Appeared, Changed, Removed, Moved };
    Kind kind = Kind::Changed;
    QByteArray path;
    /// Where a moved item is now.
    QByteArray newPath;
};

/// Tells what any program does to the files of some folders. May be used from any thread.
///
/// A file appears or has changed once its writer has closed it. Hidden files are other files' unfinished
/// forms and are not told of; one that is renamed to a visible name appears there. When the system has lost
/// events, the watched folders themselves count as changed.
class FileWatcher {
public:
    /// Called from a thread of the watcher's or from within catchUp(), one event at a time. It must not call
    /// back.
    using Handler = std::function<void(const FileEvent &)>;
    explicit FileWatcher(Handler handler);
    ~FileWatcher();

    /// Paths are absolute and free of links. False when the folder can't be watched.
    bool watch(const QByteArray &folder, bool withSubfolders);
    /// Ends one watch() of the same arguments. Folders below that others still watch stay watched.
    void unwatch(const QByteArray &folder, bool withSubfolders);
    /// Hands over everything that happened before the call, then calls `then` before anything later is told.
    /// `finished` are the paths that the caller has moved or removed: nothing more comes of that.
    void catchUp(const std::function<void()> &then = {}, const std::vector<QByteArray> &finished = {});

private:
    struct Private;
    std::unique_ptr<Private> d;
};
