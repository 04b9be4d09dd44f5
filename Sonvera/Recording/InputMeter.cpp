#include "Sonvera/Recording/InputMeter.h"

#include "SonveraShared/Audio/AudioSessionManager.h"

InputMeter::~InputMeter() {
    stop();
}

bool InputMeter::start(Error *error) {
    if (m_engine)
        return true;
    AudioSessionManager::sharedAudioSessionManager()->audioWillStart(this, AudioCategory::Record);
    m_engine = make<CaptureEngine>();
    m_engine->setMeteringEnabled(true);
    if (!m_engine->start(error)) {
        stop();
        return false;
    }
    m_engine->setConfigurationChanged([this] {
        // Another microphone has taken over, or none is left.
        Error problem;
        if (!m_engine->start(&problem))
            fail(problem);
    });
    m_engine->setFailed([this](const Error &problem) { fail(problem); });
    return true;
}

void InputMeter::stop() {
    if (const auto engine = std::exchange(m_engine, nullptr)) {
        engine->pause();
        AudioSessionManager::sharedAudioSessionManager()->audioDidStop(this);
    }
}

void InputMeter::fail(const Error &error) {
    const auto self = sharedFrom(this);
    stop();
    if (m_failed)
        m_failed(error);
}

QList<LevelMeters::Level> InputMeter::levels() const {
    QList<LevelMeters::Level> levels;
    for (int channel = 0; m_engine && channel < m_engine->inputFormat().channels; ++channel)
        levels.append({m_engine->averagePower(channel), m_engine->peakPower(channel)});
    return levels;
}
