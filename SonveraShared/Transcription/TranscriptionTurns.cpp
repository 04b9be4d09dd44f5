#include "SonveraShared/Transcription/TranscriptionTurns.h"

#include "Platform/Kernel/DispatchQueue.h"

#include <algorithm>

TranscriptionTurns::TranscriptionTurns()
    : m_queue(DispatchQueue::serial(u"Transcription"_s)) {}

TranscriptionTurns &TranscriptionTurns::shared() {
    static auto &turns = *new TranscriptionTurns;
    return turns;
}

void TranscriptionTurns::ask(const std::shared_ptr<Taker> &taker) {
    {
        const std::lock_guard lock(m_mutex);
        m_waiting.append(taker);
    }
    m_queue->async([this] { giveTurn(); });
}

void TranscriptionTurns::leave(const Taker *taker) {
    std::shared_ptr<Taker> former;
    const std::lock_guard lock(m_mutex);
    if (m_current.get() == taker)
        former.swap(m_current);
}

void TranscriptionTurns::giveTurn() {
    std::shared_ptr<Taker> next, resting;
    {
        const std::lock_guard lock(m_mutex);
        auto place = std::ranges::find_if(m_waiting, [](const auto &taker) { return taker->isLive(); });
        if (place == m_waiting.end())
            place = std::ranges::find(m_waiting, m_current);
        if (place == m_waiting.end())
            place = m_waiting.begin();
        next = *place;
        m_waiting.erase(place);
        if (!next->isLive() && next != m_current)
            resting = std::exchange(m_current, next);
    }
    if (resting)
        resting->rest();
    next->takeTurn();
}
