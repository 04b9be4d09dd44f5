#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <functional>

class DispatchQueue;

/// Who shows or uses a file and wants to hear what others do to it. All notices come on its queue.
class FilePresenter {
public:
    virtual ~FilePresenter() = default;
    /// Null while it presents nothing.
    virtual Url presentedItemUrl() const = 0;
    virtual std::shared_ptr<DispatchQueue> presentedItemQueue() const = 0;

    /// Another coordinator is about to read or write: give the file up, then call `ready` (once, any thread).
    virtual void relinquishToReader(const std::function<void()> &ready) { ready(); }
    virtual void relinquishToWriter(const std::function<void()> &ready) { ready(); }
    /// Unsaved changes belong in the file before another one reads it.
    virtual void savePresentedItemChanges(const std::function<void(const Error &)> &done) { done({}); }
    virtual void presentedItemDidMove(const Url &) {}
    /// Also after changes by other programs.
    virtual void presentedItemDidChange() {}
    virtual void accommodatePresentedItemDeletion(const std::function<void(const Error &)> &done) { done({}); }
    virtual void presentedSubitemDidAppear(const Url &) {}
    virtual void presentedSubitemDidChange(const Url &) {}
    virtual void presentedSubitemDidMove(const Url &, const Url &) {}
};

/// Lets threads share files: readers together, a writer alone. A folder's writer excludes what lies inside it.
///
/// Coordinators of one presenter never wait for each other, a read nested in one's own write is granted at once,
/// and metadata-only reads never wait. The accessor gets the place where the file is when its turn comes.
class FileCoordinator : public std::enable_shared_from_this<FileCoordinator> {
public:
    enum ReadingOption : unsigned {
        ReadingWithoutChanges = 1,
        ReadingResolvesSymbolicLink = 2,
        ReadingImmediatelyAvailableMetadataOnly = 4,
        ReadingForUploading = 8,
    };
    enum WritingOption : unsigned {
        WritingForDeleting = 1,
        WritingForMoving = 2,
        WritingForMerging = 4,
        WritingForReplacing = 8,
        WritingContentIndependentMetadataOnly = 16,
    };
    using Accessor = std::function<void(const Url &)>;

    static void addPresenter(const std::shared_ptr<FilePresenter> &presenter);
    static void removePresenter(const FilePresenter *presenter);
    static QList<std::shared_ptr<FilePresenter>> presenters();

    explicit FileCoordinator(const std::shared_ptr<FilePresenter> &presenter = nullptr);
    ~FileCoordinator();

    /// Wait for their turn, run the accessor on this thread and answer true; false, with an error, when cancelled.
    bool read(const Url &url, unsigned options, const Accessor &accessor, Error *error = nullptr);
    bool write(const Url &url, unsigned options, const Accessor &accessor, Error *error = nullptr);
    bool readAndWrite(const Url &reading, unsigned readingOptions, const Url &writing, unsigned writingOptions,
        const std::function<void(const Url &, const Url &)> &accessor, Error *error = nullptr);
    bool writeBoth(const Url &first, unsigned firstOptions, const Url &second, unsigned secondOptions,
        const std::function<void(const Url &, const Url &)> &accessor, Error *error = nullptr);
    /// Runs the accessor on `queue` when its turn comes; `error` is set when it was cancelled.
    void readAsync(const Url &url, unsigned options, const std::shared_ptr<DispatchQueue> &queue,
        const std::function<void(const Url &, const Error &)> &accessor);
    void writeAsync(const Url &url, unsigned options, const std::shared_ptr<DispatchQueue> &queue,
        const std::function<void(const Url &, const Error &)> &accessor);

    /// To be called inside a write that moves the file: those who wait, and presenters, learn the new place.
    void itemMoved(const Url &from, const Url &to);
    /// Ends the waiting of this coordinator's calls, now and later. From any thread.
    void cancel();

private:
    struct Private;
    std::unique_ptr<Private> d;
};
