#include "Platform/AudioDevices/WatchedStream.h"

#include <cerrno>

namespace {
constexpr double SecondsBetweenLooks = 1;
/// Wireless microphones need some time to begin. Looks are counted, not seconds: the machine may have slept.
constexpr int MostLooksWithoutSound = 5;
} // namespace

std::unique_ptr<AudioStream> WatchedStream::open(
    const AudioDevices::StreamRequest &request, const Open &open, Error *error) {
    auto watched = std::make_unique<WatchedStream>();
    watched->m_direction = request.direction;
    watched->m_ring = request.ring;
    // Who hears of a failure does so once.
    watched->m_failed = [hasFailed = std::make_shared<bool>(false), failed = request.failed](
                            const Error &reason) {
        if (!std::exchange(*hasFailed, true) && failed)
            failed(reason);
    };
    AudioDevices::StreamRequest own = request;
    own.failed = watched->m_failed;
    watched->m_stream = open(std::move(own), error);
    if (!watched->m_stream)
        return nullptr;
    watched->m_timer =
        MainLoop::shared().repeat(SecondsBetweenLooks, [self = watched.get()] { self->look(); });
    return watched;
}

void WatchedStream::look() {
    const bool isInput = m_direction == AudioDevices::Direction::Input;
    const qint64 moved = isInput ? m_ring->framesWritten() : m_ring->framesRead();
    const bool couldMove = isInput ? m_ring->space() > 0 : m_ring->available() > 0;
    m_looksWithoutSound = std::exchange(m_moved, moved) == moved && couldMove ? m_looksWithoutSound + 1 : 0;
    if (m_looksWithoutSound < MostLooksWithoutSound)
        return;
    m_timer.invalidate();
    // The call may end this stream.
    const auto failed = m_failed;
    failed(Error::posix(ETIMEDOUT));
}
