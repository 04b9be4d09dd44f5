#pragma once

#include "Platform/Files/FileRequest.h"
#include "Platform/Files/FileWatcher.h"

/// Who presents which file, what they are asked before somebody else uses it, and what they hear afterwards.
class FilePresenterList {
public:
    static FilePresenterList &shared();

    void add(const std::shared_ptr<FilePresenter> &presenter);
    /// Answers whether it was there.
    bool remove(const FilePresenter *presenter);
    QList<std::shared_ptr<FilePresenter>> presenters();

    /// Asks those whom the request concerns to give the file up; it waits for their answers.
    void ask(const std::shared_ptr<FileRequest> &request);
    // What happens to the files in between is the request's doing: its own presenter doesn't hear of it.
    void accessBegins(const FileRequest *request);
    void accessEnds(const FileRequest *request);
    void itemMoved(const QByteArray &from, const QByteArray &to);
    void itemGainedVersion(const QByteArray &path, const Url &version);

private:
    struct Entry {
        const FilePresenter *key;
        std::weak_ptr<FilePresenter> presenter;
        std::shared_ptr<DispatchQueue> queue;
        QByteArray path;
        /// The same as the presenter writes it, perhaps through links.
        QString givenPath;
        // What is watched for it: the folder around the item, or the nearest one that exists, and the item
        // where it is a folder.
        QByteArray watchedParent;
        QByteArray watchedFolder;
    };
    struct Access {
        const FileRequest *request;
        std::weak_ptr<FilePresenter> presenter;
        std::vector<QByteArray> paths;
        /// Of which the file system tells but one half, or that it doesn't know as moves.
        std::vector<std::pair<QByteArray, QByteArray>> moves;
    };
    using Notice = std::function<void(FilePresenter &)>;
    static Url urlFor(const Entry &entry, const QByteArray &path);

    std::shared_ptr<FileWatcher> watcher();
    /// What it presents now, not watched yet.
    static std::vector<Entry> entriesOf(const std::shared_ptr<FilePresenter> &presenter);
    /// Does nothing for one that isn't there any more.
    void watch(const std::shared_ptr<FilePresenter> &presenter);
    void watch(Entry &entry);
    void stopWatching(const Entry &entry);
    /// Other folders may have come into being on the way to what it presents, or have gone. On its queue.
    void watchAnew(const Entry &entry, Notice then);
    void tell(FileEvent event);
    static void tell(const Entry &entry, Notice notice);
    void tellMove(Entry &entry, const FileEvent &event);
    void tellOther(const Entry &entry, const FileEvent &event);
    /// Whether the item, or a folder above it, came or went.
    static bool isOnTheWay(const Entry &entry, const FileEvent &event);

    /// Never held while the watcher is called, which holds a lock of its own when it calls tell().
    std::mutex m_mutex;
    std::vector<Entry> m_entries;
    std::vector<Access> m_accesses;
    /// Made for the first presenter and kept: another one may be about to enter while the last one leaves.
    std::shared_ptr<FileWatcher> m_watcher;
};
