#include "Platform/AudioDevices/PulseAudioDevices.h"
#include "Platform/AudioDevices/AudioSession.h"
#include "Platform/AudioDevices/PulseAudioStream.h"

#include <algorithm>
#include <cerrno>
#include <cmath>

using Lock = PulseAudioServer::Lock;

PulseAudioDevices::PulseAudioDevices(const QByteArray &server)
    : m_server(std::make_shared<PulseAudioServer>(server)) {
    m_server->open();
}

PulseAudioDevices::~PulseAudioDevices() {
    m_server->close();
}

void PulseAudioDevices::setListener(Listener *listener) {
    m_server->setListener(listener);
}

QList<AudioPort> PulseAudioDevices::ports(Direction direction) const {
    const Lock lock(*m_server);
    m_server->waitForPorts();
    QList<AudioPort> result;
    for (const PulseAudioPort &place : m_server->ports(direction))
        result << place.port;
    return result;
}

bool PulseAudioDevices::arePortsKnown() const {
    const Lock lock(*m_server);
    return m_server->arePortsKnown();
}

bool PulseAudioDevices::apply(const AudioSetup &setup, Error *error) {
    if (!setup.active || !AudioCategory::records(setup.category))
        giveInputGainsBack();
    const Lock lock(*m_server);
    m_server->improveInputs(setup.mode != AudioMode::Measurement);
    return !setup.active || m_server->isReady() || fail(error, Error::posix(ECONNREFUSED));
}

bool PulseAudioDevices::canImproveInputs() const {
    const Lock lock(*m_server);
    return std::ranges::any_of(m_server->ports(Direction::Input),
        [](const PulseAudioPort &place) { return !place.original.isEmpty(); });
}

std::optional<float> PulseAudioDevices::inputGain(const QString &portUid) const {
    const Lock lock(*m_server);
    const PulseAudioPort *place = m_server->find(Direction::Input, portUid);
    if (!place)
        return {};
    return std::min(1.f, float(pa_cvolume_max(&place->volume)) / float(PA_VOLUME_NORM));
}

bool PulseAudioDevices::setInputGain(const QString &portUid, float gain, Error *error) {
    PulseAudioPort former;
    pa_cvolume volume;
    {
        const Lock lock(*m_server);
        const PulseAudioPort *place = m_server->find(Direction::Input, portUid);
        if (!place || !m_server->isReady())
            return fail(error, Error::posix(ENODEV));
        former = *place;
        // The channels keep their balance.
        volume = former.volume;
        pa_cvolume_scale(&volume, pa_volume_t(std::lround(gain * float(PA_VOLUME_NORM))));
        m_server->setVolume(former.device, volume);
    }
    m_changedVolumes.note(former, volume);
    return true;
}

void PulseAudioDevices::giveInputGainsBack() {
    m_changedVolumes.giveBack(*m_server);
}

bool PulseAudioDevices::isOtherAudioPlaying() const {
    const Lock lock(*m_server);
    return m_server->isOtherAudioPlaying();
}

void PulseAudioDevices::requestRecordPermission(std::function<void(bool)> answer) {
    MainLoop::shared().post([answer = std::move(answer)] { answer(true); });
}

std::unique_ptr<AudioStream> PulseAudioDevices::open(
    const QString &portUid, StreamRequest request, Error *error) {
    auto stream = std::make_unique<PulseAudioStream>(m_server, std::move(request));
    const Lock lock(*m_server);
    const PulseAudioPort *place = m_server->find(stream->direction(), portUid);
    if (!place || !m_server->isReady()) {
        fail(error, Error::posix(ENODEV));
        return nullptr;
    }
    if (!stream->connect(*place, error))
        return nullptr;
    return stream;
}
