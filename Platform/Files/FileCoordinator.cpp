#include "Platform/Files/FileCoordinator.h"

#include "Platform/Files/CloudContainer.h"
#include "Platform/Files/FilePresenterList.h"
#include "Platform/Files/FileTree.h"

namespace {
using Place = FileRequest::Place;

Place reading(const Url &url, unsigned options) {
    return {options & FileCoordinator::ReadingResolvesSymbolicLink ? url.resolvingSymlinks() : url, false,
        options};
}

Place writing(const Url &url, unsigned options) {
    return {url, true, options};
}

/// A granted request, from before its accessor runs until after.
class Access : public FileAccess {
public:
    explicit Access(const std::shared_ptr<FileRequest> &request)
        : m_request(request) {
        FilePresenterList::shared().accessBegins(request.get());
    }
    ~Access() override {
        FilePresenterList::shared().accessEnds(m_request.get());
        m_request->end();
    }
    Url url() const override { return url(0); }
    Url url(size_t index) const { return m_request->url(index); }

private:
    const std::shared_ptr<FileRequest> m_request;
};

/// Marks the thread on which an accessor runs.
class Inside {
public:
    explicit Inside(FileRequest &request)
        : m_request(request) {
        m_request.setThreadIsInside(true);
    }
    ~Inside() { m_request.setThreadIsInside(false); }

private:
    FileRequest &m_request;
};

std::shared_ptr<FileRequest> ask(const FileRequest::Owner &owner, const std::vector<Place> &places) {
    auto request = std::make_shared<FileRequest>(owner, places);
    FilePresenterList::shared().ask(request);
    return request;
}

bool needsContent(const Place &place) {
    constexpr unsigned writingWithout =
        FileCoordinator::WritingForDeleting | FileCoordinator::WritingForMoving |
        FileCoordinator::WritingForReplacing | FileCoordinator::WritingContentIndependentMetadataOnly;
    return !(place.options &
             (place.writes ? writingWithout : FileCoordinator::ReadingImmediatelyAvailableMetadataOnly));
}

/// Has the cloud bring what it keeps elsewhere of a granted request's files.
bool fetchContent(const FileRequest &request, Error *error) {
    const std::shared_ptr<CloudContainer> cloud = CloudContainer::shared();
    for (size_t index = 0; cloud && index < request.places().size(); ++index) {
        const Url url = request.url(index);
        if (needsContent(request.places()[index]) &&
            !cloud->waitForDownload(url, *request.owner().coordinator, error))
            return false;
    }
    return true;
}

std::shared_ptr<const FileAccess> begin(const FileRequest::Owner &owner, const Place &place, Error *error) {
    const auto request = ask(owner, {place});
    if (request->wait(error) && fetchContent(*request, error))
        return std::make_shared<Access>(request);
    request->end();
    return nullptr;
}

bool run(const FileRequest::Owner &owner, const std::vector<Place> &places, Error *error,
    const std::function<void(const Access &)> &accessor) {
    const auto request = ask(owner, places);
    if (!request->wait(error) || !fetchContent(*request, error)) {
        request->end();
        return false;
    }
    const Access access(request);
    const Inside inside(*request);
    accessor(access);
    return true;
}
} // namespace

void FileCoordinator::addPresenter(const std::shared_ptr<FilePresenter> &presenter) {
    FilePresenterList::shared().add(presenter);
}

void FileCoordinator::removePresenter(const FilePresenter *presenter) {
    FilePresenterList::shared().remove(presenter);
}

QList<std::shared_ptr<FilePresenter>> FileCoordinator::presenters() {
    return FilePresenterList::shared().presenters();
}

FileCoordinator::FileCoordinator(const std::shared_ptr<FilePresenter> &presenter)
    : m_presenter(presenter)
    , m_cancelled(std::make_shared<std::atomic<bool>>(false)) {}

FileCoordinator::~FileCoordinator() = default;

bool FileCoordinator::read(const Url &url, unsigned options, const Accessor &accessor, Error *error) {
    return run({m_cancelled, m_presenter, m_longestWait}, {reading(url, options)}, error,
        [&](const Access &access) { accessor(access.url()); });
}

bool FileCoordinator::write(const Url &url, unsigned options, const Accessor &accessor, Error *error) {
    return run({m_cancelled, m_presenter, m_longestWait}, {writing(url, options)}, error,
        [&](const Access &access) { accessor(access.url()); });
}

bool FileCoordinator::readAndWrite(const Url &reading, unsigned readingOptions, const Url &writing,
    unsigned writingOptions, const std::function<void(const Url &, const Url &)> &accessor, Error *error) {
    return run({m_cancelled, m_presenter, m_longestWait},
        {::reading(reading, readingOptions), ::writing(writing, writingOptions)}, error,
        [&](const Access &access) { accessor(access.url(0), access.url(1)); });
}

bool FileCoordinator::writeBoth(const Url &first, unsigned firstOptions, const Url &second,
    unsigned secondOptions, const std::function<void(const Url &, const Url &)> &accessor, Error *error) {
    return run({m_cancelled, m_presenter, m_longestWait},
        {writing(first, firstOptions), writing(second, secondOptions)}, error,
        [&](const Access &access) { accessor(access.url(0), access.url(1)); });
}

std::shared_ptr<const FileAccess> FileCoordinator::beginReading(
    const Url &url, unsigned options, Error *error) {
    return begin({m_cancelled, m_presenter, m_longestWait}, reading(url, options), error);
}

std::shared_ptr<const FileAccess> FileCoordinator::beginWriting(
    const Url &url, unsigned options, Error *error) {
    return begin({m_cancelled, m_presenter, m_longestWait}, writing(url, options), error);
}

void FileCoordinator::itemMoved(const Url &from, const Url &to) {
    const QByteArray oldPath = canonicalPath(from.path());
    FilePresenterList::shared().itemMoved(oldPath, canonicalPath(to.path()));
    FileRequest::itemMoved(oldPath, to);
}

void FileCoordinator::itemGainedVersion(const Url &item, const Url &version) {
    FilePresenterList::shared().itemGainedVersion(canonicalPath(item.path()), version);
}

void FileCoordinator::cancel() {
    FileRequest::cancel(m_cancelled);
    CloudContainer::wakeWaiting();
}
