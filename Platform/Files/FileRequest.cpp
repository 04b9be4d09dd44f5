#include "Platform/Files/FileRequest.h"

#include "Platform/Files/FileTree.h"

#include <algorithm>

/// All requests that wait or are granted, oldest first, and the lock of their fields.
struct FileRequest::Line {
    std::mutex mutex;
    std::vector<FileRequest *> requests;

    /// Gives everybody a turn who can have it now.
    void reconsider() {
        for (FileRequest *request : requests) {
            if (request->m_state == State::Waiting && request->resolve())
                request->m_changed.notify_all();
        }
    }
};

FileRequest::Line &FileRequest::line() {
    static Line &line = *new Line; // Requests may end after static objects have gone.
    return line;
}

FileRequest::FileRequest(const Owner &owner, const std::vector<Place> &places)
    : m_owner(owner)
    , m_places(places) {
    for (Place &place : m_places) {
        const bool atHand =
            !place.writes && (place.options & FileCoordinator::ReadingImmediatelyAvailableMetadataOnly);
        if (place.url.isFileUrl() && !atHand)
            place.path = canonicalPath(place.url.path());
    }
}

FileRequest::~FileRequest() {
    end();
}

bool FileRequest::mustWaitFor(const FileRequest &other) const {
    if (other.m_state != State::Granted || other.m_owner.coordinator == m_owner.coordinator ||
        isSamePresenter(m_owner.presenter, other.m_owner.presenter) ||
        (m_thread != std::thread::id() && other.m_thread == m_thread))
        return false;
    const auto excludes = [](const Place &writer, const Place &place) {
        return writer.writes && !writer.path.isEmpty() &&
               (writer.path == place.path || isBelow(place.path, writer.path));
    };
    return std::any_of(m_places.begin(), m_places.end(), [&](const Place &mine) {
        return std::any_of(other.m_places.begin(), other.m_places.end(),
            [&](const Place &theirs) { return excludes(mine, theirs) || excludes(theirs, mine); });
    });
}

/// With the lock held: whether the state is settled now.
bool FileRequest::resolve() {
    if (*m_owner.coordinator)
        m_error = Error::cocoa(CocoaError::UserCancelled, m_places.front().url.path());
    if (m_error) {
        m_state = State::Failed;
        return true;
    }
    const auto &requests = line().requests;
    if (m_awaitedAnswers > 0 || std::any_of(requests.begin(), requests.end(),
                                    [&](FileRequest *other) { return mustWaitFor(*other); }))
        return false;
    m_state = State::Granted;
    return true;
}

bool FileRequest::wait(Error *error) {
    std::unique_lock lock(line().mutex);
    m_thread = std::this_thread::get_id();
    m_state = State::Waiting;
    line().requests.push_back(this);
    const auto isSettled = [&] { return m_state != State::Waiting; };
    if (!resolve() && !m_owner.longestWait) {
        m_changed.wait(lock, isSettled);
    } else if (!m_changed.wait_for(
                   lock, std::chrono::duration<double>(m_owner.longestWait.value_or(0)), isSettled)) {
        m_error = Error::cocoa(CocoaError::FileLocking, m_places.front().url.path());
        m_state = State::Failed;
    }
    m_thread = {};
    return m_state == State::Granted || fail(error, m_error);
}

void FileRequest::setThreadIsInside(bool isInside) {
    const std::lock_guard lock(line().mutex);
    m_thread = isInside ? std::this_thread::get_id() : std::thread::id();
}

void FileRequest::end() {
    std::vector<std::function<void()>> calls;
    {
        const std::lock_guard lock(line().mutex);
        if (m_state == State::Made || m_state == State::Ended)
            return;
        m_state = State::Ended;
        std::erase(line().requests, this);
        calls = std::exchange(m_atEnd, {});
        line().reconsider();
    }
    for (const auto &call : calls)
        call();
}

Url FileRequest::url(size_t index) const {
    const std::lock_guard lock(line().mutex);
    return m_places.at(index).url;
}

void FileRequest::awaitAnswer() {
    const std::lock_guard lock(line().mutex);
    ++m_awaitedAnswers;
}

void FileRequest::atEnd(std::function<void()> call) {
    {
        const std::lock_guard lock(line().mutex);
        if (m_state != State::Ended) {
            m_atEnd.push_back(std::move(call));
            return;
        }
    }
    call();
}

void FileRequest::answer(const Error &error) {
    const std::lock_guard lock(line().mutex);
    --m_awaitedAnswers;
    if (error && !m_error)
        m_error = error;
    line().reconsider();
}

void FileRequest::cancel(const std::shared_ptr<std::atomic<bool>> &coordinator) {
    const std::lock_guard lock(line().mutex);
    *coordinator = true;
    line().reconsider();
}

void FileRequest::itemMoved(const QByteArray &from, const Url &to) {
    const QByteArray newPath = canonicalPath(to.path());
    const std::lock_guard lock(line().mutex);
    for (FileRequest *request : line().requests) {
        for (Place &place : request->m_places) {
            if (place.path != from && !isBelow(place.path, from))
                continue;
            const QByteArray rest = place.path.mid(from.size());
            place.path = newPath + rest;
            place.url =
                rest.isEmpty() ? to : Url::fromFilePath(to.path() + textOf(rest), place.url.hasFolderPath());
        }
    }
    line().reconsider();
}
