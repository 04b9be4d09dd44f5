#pragma once

#include "SonveraShared/Audio/AudioSessionManager.h"

/// Holds the manager's lock. What there is to tell is told when the outermost one has let it go.
class AudioSessionManager::Work {
public:
    explicit Work(AudioSessionManager &manager)
        : m_manager(manager)
        , m_lock(manager.monitor()) {
        ++manager.m_depth;
    }
    ~Work();
    Work(const Work &) = delete;
    Work &operator=(const Work &) = delete;

private:
    AudioSessionManager &m_manager;
    std::unique_lock<std::recursive_mutex> m_lock;
};
