#pragma once

#include "Platform/Kernel/Error.h"
#include "Platform/Kernel/Object.h"
#include "Platform/Kernel/Url.h"

#include <atomic>
#include <functional>
#include <optional>

class DispatchQueue;

/// Who shows or uses a file and wants to hear what others do to it. All notices come on its queue.
class FilePresenter {
public:
    virtual ~FilePresenter() = default;
    /// Null while it presents nothing. What isn't there yet is followed once it is; the first notice is then
    /// that it has changed.
    virtual Url presentedItemUrl() const = 0;
    /// More of them, for one who wants to hear of several folders.
    virtual QList<Url> otherPresentedItemUrls() const { return {}; }
    virtual std::shared_ptr<DispatchQueue> presentedItemQueue() const = 0;

    /// What a presenter wants to do when it has its file back; may be empty. Comes on its queue.
    using Reacquirer = std::function<void()>;
    /// Another coordinator is about to read or write: give the file up, then call `ready` (once, any thread).
    virtual void relinquishToReader(const std::function<void(const Reacquirer &)> &ready) { ready({}); }
    virtual void relinquishToWriter(const std::function<void(const Reacquirer &)> &ready) { ready({}); }
    /// Unsaved changes belong in the file before another one reads it.
    virtual void savePresentedItemChanges(const std::function<void(const Error &)> &done) { done({}); }
    virtual void presentedItemDidMove(const Url &) {}
    /// Also after changes by other programs.
    virtual void presentedItemDidChange() {}
    /// Another device has saved the file at the same time. See CloudContainer.
    virtual void presentedItemDidGainVersion(const Url &) {}
    virtual void accommodatePresentedItemDeletion(const std::function<void(const Error &)> &done) {
        done({});
    }

    // The same for what lies in a presented folder. A removed item counts as changed.
    virtual void accommodatePresentedSubitemDeletion(
        const Url &, const std::function<void(const Error &)> &done) {
        done({});
    }
    virtual void presentedSubitemDidAppear(const Url &) {}
    virtual void presentedSubitemDidChange(const Url &) {}
    virtual void presentedSubitemDidMove(const Url &, const Url &) {}
    virtual void presentedSubitemDidGainVersion(const Url &, const Url &) {}
};

/// An access to a file that lasts as long as this.
class FileAccess {
public:
    virtual ~FileAccess() = default;
    /// Where the file is.
    virtual Url url() const = 0;
};

/// Lets threads share files: readers together, a writer alone. A folder's writer excludes what lies inside
/// it.
///
/// Coordinators of one presenter never wait for each other, a read nested in one's own write is granted at
/// once, and metadata-only reads never wait. The accessor gets the place where the file is when its turn
/// comes. A writer that waits doesn't hold up new readers: a file may be read for hours, and others want to
/// read it too.
///
/// Reading a file that the cloud keeps elsewhere waits until its content is here, and so does writing that
/// doesn't just replace, move or delete it. An error on the way ends the call.
///
/// Presenters hear of what others do, never of what coordinators of their own do. Any error that one answers
/// a coordinator with, ends that call.
class FileCoordinator {
public:
    enum ReadingOption : unsigned {
        ReadingWithoutChanges = 1,
        ReadingResolvesSymbolicLink = 2,
        ReadingImmediatelyAvailableMetadataOnly = 4,
    };
    enum WritingOption : unsigned {
        WritingForDeleting = 1,
        WritingForMoving = 2,
        WritingForMerging = 4,
        WritingForReplacing = 8,
        /// Presenters aren't asked to save or to give the file up.
        WritingContentIndependentMetadataOnly = 16,
    };
    using Accessor = std::function<void(const Url &)>;

    /// The presenter is held weakly. To be called again when its URL has changed, unless it was told so
    /// itself.
    static void addPresenter(const std::shared_ptr<FilePresenter> &presenter);
    static void removePresenter(const FilePresenter *presenter);
    static QList<std::shared_ptr<FilePresenter>> presenters();

    explicit FileCoordinator(const std::shared_ptr<FilePresenter> &presenter = nullptr);
    ~FileCoordinator();

    /// Wait for their turn, run the accessor on this thread and answer true; false, with an error, when
    /// cancelled or refused.
    bool read(const Url &url, unsigned options, const Accessor &accessor, Error *error = nullptr);
    bool write(const Url &url, unsigned options, const Accessor &accessor, Error *error = nullptr);
    bool readAndWrite(const Url &reading, unsigned readingOptions, const Url &writing,
        unsigned writingOptions, const std::function<void(const Url &, const Url &)> &accessor,
        Error *error = nullptr);
    bool writeBoth(const Url &first, unsigned firstOptions, const Url &second, unsigned secondOptions,
        const std::function<void(const Url &, const Url &)> &accessor, Error *error = nullptr);

    /// Wait for their turn, then keep the access until the answer's last copy goes, on whatever thread. Null,
    /// with an error, when cancelled.
    std::shared_ptr<const FileAccess> beginReading(const Url &url, unsigned options, Error *error = nullptr);
    std::shared_ptr<const FileAccess> beginWriting(const Url &url, unsigned options, Error *error = nullptr);

    /// To be called inside a write that moves the file: those who wait, and presenters, learn the new place.
    void itemMoved(const Url &from, const Url &to);
    /// Tells presenters of a version that the cloud has found.
    static void itemGainedVersion(const Url &item, const Url &version);
    /// From now on, calls that block give up after that long, with the Cocoa domain's "file locking". For
    /// work that others wait for, and that can be done later.
    void limitWaits(double seconds) { m_longestWait = seconds; }
    /// Ends this coordinator's calls that wait, and all later ones at once. From any thread.
    void cancel();

private:
    const std::shared_ptr<FilePresenter> m_presenter;
    /// Stands for this coordinator in its requests, which may outlive it.
    const std::shared_ptr<std::atomic<bool>> m_cancelled;
    std::optional<double> m_longestWait;
};
