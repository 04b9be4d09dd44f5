#include "Platform/AudioDevices/PulseAudioDevices.h"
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

bool PulseAudioDevices::apply(const AudioSetup &setup, Error *error) {
    const Lock lock(*m_server);
    return !setup.active || m_server->isReady() || fail(error, Error::posix(ECONNREFUSED));
}

std::optional<float> PulseAudioDevices::inputGain(const QString &portUid) const {
    const Lock lock(*m_server);
    const PulseAudioPort *place = m_server->find(Direction::Input, portUid);
    if (!place)
        return {};
    return std::min(1.f, float(pa_cvolume_max(&place->volume)) / float(PA_VOLUME_NORM));
}

bool PulseAudioDevices::setInputGain(const QString &portUid, float gain, Error *error) {
    const Lock lock(*m_server);
    const PulseAudioPort *place = m_server->find(Direction::Input, portUid);
    if (!place || !m_server->isReady())
        return fail(error, Error::posix(ENODEV));
    // The channels keep their balance.
    pa_cvolume volume = place->volume;
    pa_cvolume_scale(&volume, pa_volume_t(std::lround(gain * float(PA_VOLUME_NORM))));
    const QByteArray device = place->device;
    bool isSet = false;
    const bool hasAnswer = m_server->finish(pa_context_set_source_volume_by_name(
        m_server->context(), device.constData(), &volume,
        [](pa_context *, int success, void *data) { *static_cast<bool *>(data) = success; }, &isSet));
    if (!hasAnswer || !isSet)
        return fail(error, m_server->error());
    m_server->noteVolume(device, volume);
    return true;
}

bool PulseAudioDevices::isOtherAudioPlaying() const {
    const Lock lock(*m_server);
    if (!m_server->isReady())
        return false;
    struct Search {
        uint32_t own;
        bool hasFound = false;
    } search{pa_context_get_index(m_server->context())};
    m_server->finish(pa_context_get_sink_input_info_list(
        m_server->context(),
        [](pa_context *, const pa_sink_input_info *info, int end, void *data) {
            Search &current = *static_cast<Search *>(data);
            if (!end && info && info->client != PA_INVALID_INDEX && info->client != current.own)
                current.hasFound |= !info->corked;
        },
        &search));
    return search.hasFound;
}

void PulseAudioDevices::requestRecordPermission(std::function<void(bool)> answer) {
    MainLoop::shared().post([answer = std::move(answer)] { answer(true); });
}

std::unique_ptr<AudioStream> PulseAudioDevices::open(Direction direction, const QString &portUid,
    std::shared_ptr<SampleRing> ring, std::function<void(const Error &)> failed, Error *error) {
    auto stream = std::make_unique<PulseAudioStream>(m_server, std::move(ring), std::move(failed));
    const Lock lock(*m_server);
    const PulseAudioPort *place = m_server->find(direction, portUid);
    if (!place || !m_server->isReady()) {
        fail(error, Error::posix(ENODEV));
        return nullptr;
    }
    if (!stream->connect(direction, *place, error))
        return nullptr;
    return stream;
}
