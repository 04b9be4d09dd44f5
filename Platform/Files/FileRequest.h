#pragma once

#include "Platform/Files/FileCoordinator.h"

#include <condition_variable>
#include <thread>
#include <vector>

/// False for none. An access may outlive its presenter, whose address may then be another one's.
inline bool isSamePresenter(
    const std::weak_ptr<FilePresenter> &first, const std::weak_ptr<FilePresenter> &second) {
    const std::weak_ptr<FilePresenter> none;
    return (first.owner_before(none) || none.owner_before(first)) && !first.owner_before(second) &&
           !second.owner_before(first);
}

/// A coordinated call: what it wants to read and write, and whether its turn has come.
///
/// Everything that it wants is granted in one go, so that two calls can't each hold what the other one needs.
class FileRequest : public std::enable_shared_from_this<FileRequest> {
public:
    struct Place {
        Url url;
        bool writes = false;
        unsigned options = 0;
        /// As canonicalPath() gives it. Empty where nothing needs to be waited for.
        QByteArray path = {};
    };
    /// Who asks. Requests of one coordinator or one presenter never wait for each other.
    struct Owner {
        std::shared_ptr<std::atomic<bool>> coordinator;
        std::weak_ptr<FilePresenter> presenter;
        /// In seconds.
        std::optional<double> longestWait = {};
    };

    FileRequest(const Owner &owner, const std::vector<Place> &places);
    ~FileRequest();

    /// Blocks until the turn has come. False, with an error, when it never will.
    bool wait(Error *error);
    /// From now on, requests of this thread don't wait for this one; `false` ends that.
    void setThreadIsInside(bool isInside);
    /// Lets the others go on.
    void end();

    /// Where the item is now.
    Url url(size_t index) const;
    const std::vector<Place> &places() const { return m_places; }
    const Owner &owner() const { return m_owner; }

    // For the presenters that were asked to give a file up.
    void awaitAnswer();
    void answer(const Error &error);
    /// Calls `call` when the request has ended, or now if it has.
    void atEnd(std::function<void()> call);

    static void cancel(const std::shared_ptr<std::atomic<bool>> &coordinator);
    /// What was asked for at one path is now at another.
    static void itemMoved(const QByteArray &from, const Url &to);

private:
    enum class State { Made, Waiting, Granted, Failed, Ended };
    struct Line;
    static Line &line();

    bool mustWaitFor(const FileRequest &other) const;
    bool resolve();

    const Owner m_owner;
    std::vector<Place> m_places;
    std::thread::id m_thread;
    State m_state = State::Made;
    int m_awaitedAnswers = 0;
    Error m_error;
    std::condition_variable m_changed;
    std::vector<std::function<void()>> m_atEnd;
};
