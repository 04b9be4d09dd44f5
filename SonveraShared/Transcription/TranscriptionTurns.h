#pragma once

#include <QList>

#include <memory>
#include <mutex>

class DispatchQueue;

/// Who works next: recognising takes all processors, and each who does it keeps a large model in memory. What
/// is being recorded comes first, then one whole memo after the other. A memo whose sound isn't there in time
/// lets the next one pass.
class TranscriptionTurns {
public:
    /// Called on one queue, one at a time.
    class Taker {
    public:
        virtual ~Taker() = default;
        virtual bool isLive() const = 0;
        virtual void takeTurn() = 0;
        /// Others work now: what is kept in memory for the next turn goes.
        virtual void rest() = 0;
    };

    static TranscriptionTurns &shared();
    /// For one turn.
    void ask(const std::shared_ptr<Taker> &taker);
    /// It takes no more turns.
    void leave(const Taker *taker);

private:
    TranscriptionTurns();
    void giveTurn();

    const std::shared_ptr<DispatchQueue> m_queue;
    std::mutex m_mutex;
    QList<std::shared_ptr<Taker>> m_waiting;
    /// The memo that is worked on.
    std::shared_ptr<Taker> m_current;
};
