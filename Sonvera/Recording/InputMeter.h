#pragma once

#include "Platform/AudioDevices/CaptureEngine.h"
#include "Sonvera/Recording/LevelMeters.h"

/// Measures the microphone while nothing is recorded. Main thread only.
class InputMeter : public Object {
public:
    ~InputMeter() override;

    /// Calls when the microphone fails or goes for good; then nothing is measured any more.
    void setFailed(std::function<void(const Error &)> call) { m_failed = std::move(call); }
    bool start(Error *error = nullptr);
    void stop();
    /// One for each channel.
    QList<LevelMeters::Level> levels() const;

private:
    void fail(const Error &error);

    std::shared_ptr<CaptureEngine> m_engine;
    std::function<void(const Error &)> m_failed;
};
